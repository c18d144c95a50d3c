import type { TerminalKind } from '@kelvaron/shared'
import { Icon, type IconName } from '../widgets/Icon.tsx'

const KIND_ICONS: Readonly<Record<TerminalKind, IconName>> = { local: 'shell', ssh: 'server', cli: 'agent' }

export function PresetTypeIcon({ type, size = 12 }: { readonly type: TerminalKind; readonly size?: 12 | 14 }) {
  return <Icon name={KIND_ICONS[type]} size={size} />
}
