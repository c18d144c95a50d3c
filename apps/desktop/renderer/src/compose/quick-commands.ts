import { AGENTS, type AgentKey, agentOf } from '@kelvaron/shared'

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

const OF_ANY: readonly Command[] = ['/help', '/quit']

/** By the command that started the terminal; only without one does the terminal's name decide. */
export function cliKindOf(command: string, terminalName: string): AgentKind | undefined {
  if (command.trim()) return agentOf(command) ?? 'generic'
  return AGENTS.find(({ key }) => terminalName.toLowerCase().includes(key))?.key
}

export interface QuickCommandMenu {
  readonly title: string
  readonly items: readonly { readonly command: string; readonly description: string }[]
}

export function quickCommandsFor(command: string, terminalName: string): QuickCommandMenu {
  const kind = cliKindOf(command, terminalName) ?? 'generic'
  const agent = AGENTS.find(({ key }) => key === kind)
  const commands: readonly Command[] = agent?.quickCommands ?? OF_ANY
  return {
    title: `快捷命令 · ${agent?.label ?? 'AI CLI'}`,
    items: commands.map((item) => ({ command: item, description: DESCRIPTIONS[item] })),
  }
}
