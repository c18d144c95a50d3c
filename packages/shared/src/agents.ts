interface AgentRow {
  readonly key: string
  readonly label: string
  /** Its mark among the others. */
  readonly color: string
  /** The first one starts a new conversation. */
  readonly commands: readonly [AgentStart, ...AgentStart[]]
}

interface AgentStart {
  readonly cmd: string
  readonly desc: string
}

/** The coding agents that Pelora offers, in this order; the first command of the first is what every form begins with. */
export const CLI_COMMAND_PRESETS = [
  {
    key: 'claude',
    label: 'Claude Code',
    color: '#60a5fa',
    commands: [
      { cmd: 'claude', desc: '启动新会话' },
      { cmd: 'claude -c', desc: '继续上次会话' },
      { cmd: 'claude -p "提示词"', desc: '单次非交互输出' },
    ],
  },
  {
    key: 'codex',
    label: 'Codex',
    color: '#4ade80',
    commands: [
      { cmd: 'codex', desc: '启动交互会话' },
      { cmd: 'codex exec "任务描述"', desc: '非交互执行单个任务' },
    ],
  },
  {
    key: 'gemini',
    label: 'Gemini',
    color: '#c084fc',
    commands: [
      { cmd: 'gemini', desc: '启动交互会话' },
      { cmd: 'gemini -p "提示词"', desc: '单次非交互输出' },
    ],
  },
  { key: 'qoder', label: 'Qoder CLI', color: '#fb923c', commands: [{ cmd: 'qoder', desc: '启动交互会话' }] },
  {
    key: 'opencode',
    label: 'OpenCode',
    color: '#22d3ee',
    commands: [
      { cmd: 'opencode', desc: '启动交互会话' },
      { cmd: 'opencode run "任务描述"', desc: '非交互执行单个任务' },
    ],
  },
  {
    key: 'kimi',
    label: 'Kimi Code',
    color: '#f472b6',
    commands: [
      { cmd: 'kimi', desc: '启动交互会话' },
      { cmd: 'kimi --yolo', desc: 'YOLO 模式（跳过审批，仅限可信目录）' },
    ],
  },
] as const satisfies readonly AgentRow[]

export type AgentKey = (typeof CLI_COMMAND_PRESETS)[number]['key']
