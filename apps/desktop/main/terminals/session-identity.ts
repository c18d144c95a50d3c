import type { TermPresetGroup } from '@kelvaron/shared'
import type { Session } from './session-table.ts'

/** Which preset each terminal came from, as the terminal page last said. */
export class PresetBindings {
  readonly #presets = new Map<string, string>()

  /** Takes the page's whole table. */
  replace(binds: Readonly<Record<string, string>>): void {
    this.#presets.clear()
    for (const [sessionId, presetId] of Object.entries(binds)) this.#presets.set(sessionId, presetId)
  }

  presetOf(sessionId: string): string | undefined {
    return this.#presets.get(sessionId)
  }
}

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
