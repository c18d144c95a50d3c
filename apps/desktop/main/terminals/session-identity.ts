import type { TermPresetGroup } from '@kelvaron/shared'
import type { Session } from './session-table.ts'

/** A terminal without a group of its own belongs to the group of its preset. */
export function identityOf(
  session: Session | undefined,
  presetId: string | undefined,
  groups: readonly TermPresetGroup[],
): { group: string; name: string } {
  const name = session?.label || '终端'
  if (session?.group) return { group: session.group, name }
  const holder = presetId && groups.find((group) => group.name && group.sessions?.some(({ id }) => id === presetId))
  return { group: holder ? holder.name : '', name }
}
