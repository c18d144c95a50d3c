import {
  amount,
  findPreset,
  groupOfPreset,
  type PresetGroup,
  type ReadBy,
  record,
  type SessionPreset,
  tableOf,
} from '@kelvaron/shared'

const MOST_FREQUENT = 6

const presetUse = record({ count: amount, lastAt: amount })
type PresetUse = ReadBy<typeof presetUse>

/** How often and when each preset was last opened. */
export const presetUses = tableOf(presetUse)
export type PresetUses = ReadBy<typeof presetUses>

interface FrequentPreset extends PresetUse {
  readonly preset: SessionPreset
  readonly group: string
}

function keepNewest(uses: PresetUses): PresetUses {
  const entries = Object.entries(uses)
  if (entries.length <= MOST_FREQUENT) return uses
  return Object.fromEntries(entries.sort(([, a], [, b]) => b.lastAt - a.lastAt).slice(0, MOST_FREQUENT))
}

export function countPresetUse(uses: PresetUses, presetId: string, now: number): PresetUses {
  return keepNewest({ ...uses, [presetId]: { count: (uses[presetId]?.count ?? 0) + 1, lastAt: now } })
}

export function forgetPresetUse(uses: PresetUses, presetId: string): PresetUses {
  const { [presetId]: _forgotten, ...others } = uses
  return others
}

/** Without the presets that no longer exist. The same object when nothing has to go. */
export function prunePresetUses(uses: PresetUses, groups: readonly PresetGroup[]): PresetUses {
  const known = new Set(groups.flatMap((group) => group.sessions.map((preset) => preset.id)))
  const kept = Object.entries(uses).filter(([id]) => known.has(id))
  return keepNewest(kept.length === Object.keys(uses).length ? uses : Object.fromEntries(kept))
}

/** The last used one first. */
export function frequentPresets(uses: PresetUses, groups: readonly PresetGroup[]): readonly FrequentPreset[] {
  return Object.entries(uses)
    .flatMap(([id, use]) => {
      const group = groupOfPreset(groups, id)
      const preset = findPreset(groups, id)
      return group && preset ? [{ ...use, preset, group: group.name }] : []
    })
    .sort((a, b) => b.lastAt - a.lastAt || b.count - a.count)
    .slice(0, MOST_FREQUENT)
}
