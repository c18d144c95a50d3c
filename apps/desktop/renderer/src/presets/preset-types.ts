import {
  asText,
  type LooseRecord,
  makeId,
  type PermMode,
  type TerminalCreated,
  type TerminalKind,
  type TermPresetGroup,
  type TermPresetSession,
} from '@kelvaron/shared'

/** A login on another machine. The password is kept only as `safeEncrypt` made it. */
export interface SshLogin {
  readonly host: string
  readonly port?: number
  readonly user?: string
  readonly passwordEnc?: string
}

/** A saved terminal. */
export interface SessionPreset {
  readonly id: string
  readonly name: string
  /** What a local terminal runs first. */
  readonly command: string
  readonly cwd: string
  /** One of `SESSION_COLOR_TAGS`, or empty. */
  readonly color: string
  readonly type: TerminalKind
  readonly permMode: PermMode
  readonly ssh?: SshLogin
  readonly cli?: { readonly cmd: string }
}

export interface PresetGroup {
  readonly id: string
  readonly name: string
  readonly sessions: readonly SessionPreset[]
}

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

export function makePresetId(prefix: 'g' | 's'): string {
  return makeId(prefix, 4)
}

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

export function findPreset(groups: readonly PresetGroup[], presetId: string | undefined): SessionPreset | undefined {
  return presetId ? groups.flatMap((group) => group.sessions).find((preset) => preset.id === presetId) : undefined
}

export function groupOfPreset(groups: readonly PresetGroup[], presetId: string | undefined): PresetGroup | undefined {
  return presetId ? groups.find((group) => group.sessions.some((preset) => preset.id === presetId)) : undefined
}

type PlainField = 'command' | 'cwd' | 'color' | 'type' | 'permMode'

/** The fields that are stored under the same names wherever presets are kept. */
export function readPlainFields({ command, cwd, color, type, permMode }: LooseRecord): Pick<SessionPreset, PlainField> {
  return {
    command: asText(command),
    cwd: asText(cwd),
    color: asText(color),
    type: type === 'ssh' || type === 'cli' ? type : 'local',
    permMode: permMode === 'auto' || permMode === 'off' ? permMode : 'confirm',
  }
}

function presetFromStore(stored: TermPresetSession): SessionPreset {
  const host = asText(stored.sshHost)
  const port = Number(stored.sshPort)
  const passwordEnc = asText(stored.sshPasswordEnc)
  const cmd = asText(stored.cliCmd)
  return {
    id: stored.id,
    name: stored.name,
    ...readPlainFields(stored),
    ...(host && {
      ssh: { host, ...(port && { port }), user: asText(stored.sshUser), ...(passwordEnc && { passwordEnc }) },
    }),
    ...(cmd && { cli: { cmd } }),
  }
}

/** One odd group, such as an empty one from an earlier version's cloud, must not hide all others. */
export function presetGroupFromStore({ id, name, sessions }: TermPresetGroup): PresetGroup {
  return { id, name, sessions: Array.isArray(sessions) ? sessions.filter(Boolean).map(presetFromStore) : [] }
}

export function presetGroupToStore(group: PresetGroup, now = new Date()): TermPresetGroup {
  const time = now.toISOString()
  return {
    id: group.id,
    name: group.name,
    sortOrder: 0,
    createdAt: time,
    updatedAt: time,
    sessions: group.sessions.map((preset, sortOrder) => ({
      id: preset.id,
      name: preset.name,
      command: preset.command,
      cwd: preset.cwd,
      color: preset.color || null,
      type: preset.type,
      permMode: preset.permMode,
      sshHost: preset.ssh?.host || null,
      sshPort: preset.ssh?.port || null,
      sshUser: preset.ssh?.user || null,
      sshPasswordEnc: preset.ssh?.passwordEnc || null,
      cliCmd: preset.cli?.cmd || null,
      sortOrder,
      createdAt: time,
      updatedAt: time,
    })),
  }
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
