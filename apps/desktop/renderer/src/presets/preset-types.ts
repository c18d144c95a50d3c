import {
  DEFAULT_AGENT_COMMAND,
  makePresetId,
  type PermMode,
  type PresetGroup,
  type SessionPreset,
  SSH_PORT,
  type TerminalCreated,
  type TerminalKind,
} from '@kelvaron/shared'

/** Changes the preset list, whatever it has become by then. */
export type PresetEdit = (groups: readonly PresetGroup[]) => readonly PresetGroup[]

/** A new preset, filled in from a running terminal. */
export interface PresetDraft {
  readonly type: TerminalKind
  readonly groupId: string
  readonly cwd: string
  readonly command: string
  readonly cliCmdText: string
  readonly permMode: PermMode
  readonly sshHost: string
  readonly sshPort: string
  readonly sshUser: string
}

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

const DEFAULT_GROUP_NAME = '默认分组'

const byChineseName = new Intl.Collator('zh')

export function sortPresetSessions(group: PresetGroup): readonly SessionPreset[] {
  return group.sessions.toSorted((a, b) => byChineseName.compare(a.name, b.name))
}

/** What a preset opens, in one line. */
export function presetSubtitle(preset: SessionPreset): string {
  if (preset.type === 'ssh' && preset.ssh?.host) {
    const { host, port, user } = preset.ssh
    return `${user ? `${user}@` : ''}${host}${port && port !== SSH_PORT ? `:${port}` : ''}`
  }
  return (preset.type === 'cli' ? preset.cli?.cmd : preset.command) || '—'
}

/** The form that saves a running terminal. Without any group, the answer's `groups` hold a new one. */
export function presetDraftFromSession(
  groups: readonly PresetGroup[],
  terminal: Pick<TerminalCreated, 'cwd' | 'meta'> & { readonly kind: TerminalKind; readonly permMode: PermMode },
): { groups: readonly PresetGroup[]; draft: PresetDraft; createdGroup: boolean } {
  const createdGroup = groups.length === 0
  const usable = createdGroup ? [{ id: makePresetId('g'), name: DEFAULT_GROUP_NAME, sessions: [] }] : groups
  const { kind, meta, cwd, permMode } = terminal
  const login = kind === 'ssh' ? meta : undefined
  return {
    groups: usable,
    createdGroup,
    draft: {
      type: kind,
      groupId: usable[0]?.id ?? '',
      cwd,
      command: kind === 'local' ? (meta?.cmd ?? '') : '',
      cliCmdText: kind === 'cli' ? meta?.cmd || DEFAULT_AGENT_COMMAND : '',
      permMode,
      sshHost: login?.host ?? '',
      sshPort: login?.port ? String(login.port) : '',
      sshUser: login?.user ?? '',
    },
  }
}
