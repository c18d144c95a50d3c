import { AGENTS, type AgentCommand, type AgentKey, agentOf } from '@kelvaron/shared'

type AgentKind = AgentKey | 'generic'

const OF_ANY: readonly AgentCommand[] = [
  { cmd: '/help', desc: '帮助' },
  { cmd: '/quit', desc: '退出' },
]

/** By the command that started the terminal; only without one does the terminal's name decide. */
export function cliKindOf(command: string, terminalName: string): AgentKind | undefined {
  if (command.trim()) return agentOf(command) ?? 'generic'
  return AGENTS.find(({ key }) => terminalName.toLowerCase().includes(key))?.key
}

export function quickCommandsFor(command: string, terminalName: string) {
  const kind = cliKindOf(command, terminalName)
  const agent = AGENTS.find(({ key }) => key === kind)
  return { title: `快捷命令 · ${agent?.label ?? 'AI CLI'}`, items: agent?.quickCommands ?? OF_ANY }
}
