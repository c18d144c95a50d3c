import {
  makePresetId,
  type PermMode,
  type PresetGroup,
  type SessionPreset,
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

export interface AgentRow {
  readonly key: string
  readonly label: string
  readonly commands: readonly { readonly cmd: string; readonly desc: string }[]
}

/** The first command of the first row is what every form starts with. */
export const CLI_COMMAND_PRESETS: readonly AgentRow[] = [
  {
    key: 'claude',
    label: 'Claude Code',
    commands: [
      { cmd: 'claude', desc: '启动新会话' },
      { cmd: 'claude -c', desc: '继续上次会话' },
      { cmd: 'claude -p "提示词"', desc: '单次非交互输出' },
    ],
  },
  {
    key: 'codex',
    label: 'Codex',
    commands: [
      { cmd: 'codex', desc: '启动交互会话' },
      { cmd: 'codex exec "任务描述"', desc: '非交互执行单个任务' },
    ],
  },
  {
    key: 'gemini',
    label: 'Gemini',
    commands: [
      { cmd: 'gemini', desc: '启动交互会话' },
      { cmd: 'gemini -p "提示词"', desc: '单次非交互输出' },
    ],
  },
  { key: 'qoder', label: 'Qoder CLI', commands: [{ cmd: 'qoder', desc: '启动交互会话' }] },
  {
    key: 'opencode',
    label: 'OpenCode',
    commands: [
      { cmd: 'opencode', desc: '启动交互会话' },
      { cmd: 'opencode run "任务描述"', desc: '非交互执行单个任务' },
    ],
  },
  {
    key: 'kimi',
    label: 'Kimi Code',
    commands: [
      { cmd: 'kimi', desc: '启动交互会话' },
      { cmd: 'kimi --yolo', desc: 'YOLO 模式（跳过审批，仅限可信目录）' },
    ],
  },
]

/** One for each row of `CLI_COMMAND_PRESETS`. */
export const CLI_TAG_COLORS: readonly string[] = ['#60a5fa', '#4ade80', '#c084fc', '#fb923c', '#22d3ee', '#f472b6']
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
    return `${user ? `${user}@` : ''}${host}${port && port !== 22 ? `:${port}` : ''}`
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
      cliCmdText: kind === 'cli' ? meta?.cmd || 'claude' : '',
      permMode,
      sshHost: login?.host ?? '',
      sshPort: login?.port ? String(login.port) : '',
      sshUser: login?.user ?? '',
    },
  }
}
