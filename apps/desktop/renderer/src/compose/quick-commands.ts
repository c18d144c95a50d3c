import { type AgentKey, agentOf, CLI_COMMAND_PRESETS } from '@kelvaron/shared'

type AgentKind = AgentKey | 'generic'

const DESCRIPTIONS = {
  '/clear': '清空对话',
  '/compact': '压缩历史',
  '/compress': '压缩历史',
  '/resume': '恢复会话',
  '/model': '切模型',
  '/models': '切模型',
  '/init': '建配置',
  '/cost': '看花费',
  '/review': '审代码',
  '/diff': '看改动',
  '/status': '看状态',
  '/plan': '计划模式',
  '/mcp': '看 MCP',
  '/memory show': '看记忆',
  '/memory': '看记忆',
  '/stats': '看统计',
  '/tools': '看工具',
  '/login': '登录',
  '/quest': '看任务',
  '/new': '新会话',
  '/sessions': '会话列表',
  '/undo': '撤销',
  '/redo': '重做',
  '/share': '分享会话',
  '/help': '帮助',
  '/exit': '退出',
  '/quit': '退出',
} as const

type Command = keyof typeof DESCRIPTIONS

const QUICK_COMMANDS: Readonly<Record<AgentKind, readonly Command[]>> = {
  claude: ['/clear', '/compact', '/resume', '/model', '/init', '/cost', '/review', '/exit'],
  codex: ['/init', '/model', '/review', '/diff', '/status', '/plan', '/mcp', '/quit'],
  gemini: ['/clear', '/compress', '/memory show', '/stats', '/tools', '/mcp', '/resume', '/quit'],
  kimi: ['/init', '/compact', '/plan', '/review', '/memory', '/login', '/quit', '/help'],
  qoder: ['/clear', '/review', '/resume', '/quest', '/help'],
  opencode: ['/init', '/new', '/sessions', '/models', '/undo', '/redo', '/share', '/exit'],
  generic: ['/help', '/quit'],
}

/** By the command that started the terminal; only without one does the terminal's name decide. */
export function cliKindOf(command: string, terminalName: string): AgentKind | undefined {
  if (command.trim()) return agentOf(command) ?? 'generic'
  return CLI_COMMAND_PRESETS.find(({ key }) => terminalName.toLowerCase().includes(key))?.key
}

export interface QuickCommandMenu {
  readonly title: string
  readonly items: readonly { readonly command: string; readonly description: string }[]
}

export function quickCommandsFor(command: string, terminalName: string): QuickCommandMenu {
  const kind = cliKindOf(command, terminalName) ?? 'generic'
  const label = CLI_COMMAND_PRESETS.find(({ key }) => key === kind)?.label ?? 'AI CLI'
  return {
    title: `快捷命令 · ${label}`,
    items: QUICK_COMMANDS[kind].map((item) => ({ command: item, description: DESCRIPTIONS[item] })),
  }
}
