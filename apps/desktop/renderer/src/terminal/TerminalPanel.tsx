import type { ScheduleDraft } from '@kelvaron/shared'
import { Empty } from '../widgets/feedback.tsx'

export interface TerminalPanelProps {
  /** Told whether at least one terminal is open. */
  readonly onActiveChange: (active: boolean) => void
  readonly onConvertToSchedule: (draft: ScheduleDraft) => void
  readonly onGotoStats: () => void
}

export function TerminalPanel(_props: TerminalPanelProps) {
  return <Empty icon="terminal" title="终端即将就绪" />
}
