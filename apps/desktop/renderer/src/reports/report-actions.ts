import type { Outcome, ReportDayRef } from '@kelvaron/shared'
import { askBridge, type BridgeResult } from '../base/bridge.ts'

export interface Message {
  readonly text: string
  readonly isBad: boolean
}

export function failureText({ answer, failure }: BridgeResult<Outcome>, fallback: string): string {
  return answer?.error || failure || fallback
}

/** Shows a day report in the browser. Answers what there is to say about it, which usually is nothing. */
export async function openDayReport(day: ReportDayRef): Promise<Message | undefined> {
  const result = await askBridge('reportOpenDay', day)
  if (!result.answer?.ok) return { text: failureText(result, '打开日报失败'), isBad: true }
  const { warning } = result.answer
  return warning ? { text: warning, isBad: false } : undefined
}
