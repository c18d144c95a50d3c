import { compareNames, type PresetGroup, type SessionPreset, SSH_PORT } from '@kelvaron/shared'

/** Changes the preset list, whatever it has become by then. */
export type PresetEdit = (groups: readonly PresetGroup[]) => readonly PresetGroup[]

/** For agents that aren't in the catalogue. */
export const OTHER_TAG_COLOR = '#9ca3af'

/** Red, orange, yellow, green, cyan, blue, purple, grey. */
export const SESSION_COLOR_TAGS: readonly string[] = [
  '#f87171',
  '#fb923c',
  '#facc15',
  '#4ade80',
  '#22d3ee',
  '#60a5fa',
  '#c084fc',
  '#9ca3af',
]

export function sortPresetSessions(group: PresetGroup): readonly SessionPreset[] {
  return group.sessions.toSorted((a, b) => compareNames(a.name, b.name))
}

/** What a preset opens, in one line. */
export function presetSubtitle(preset: SessionPreset): string {
  if (preset.type === 'ssh' && preset.ssh?.host) {
    const { host, port, user } = preset.ssh
    return `${user ? `${user}@` : ''}${host}${port && port !== SSH_PORT ? `:${port}` : ''}`
  }
  return (preset.type === 'cli' ? preset.cli?.cmd : preset.command) || '—'
}
