import { AGENTS, type AgentCommand, agentOf } from '@kelvaron/shared'

const OF_ANY: readonly AgentCommand[] = [
  { cmd: '/help', desc: '帮助' },
  { cmd: '/quit', desc: '退出' },
]

/** By the command that started the terminal; only without one does the terminal's name decide. */
export function quickCommandsFor(command: string, terminalName: string) {
  const agent = command.trim() ? agentOf(command) : AGENTS.find(({ key }) => terminalName.toLowerCase().includes(key))
  return { title: `快捷命令 · ${agent?.label ?? 'AI CLI'}`, items: agent?.quickCommands ?? OF_ANY }
}
