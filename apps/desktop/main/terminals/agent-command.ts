import { type CliKind, cliKeyFromCommand, splitCommand, withSwitch } from '@kelvaron/shared'
import { commandsIn } from '@kelvaron/shared/command-line'
import { AGENT_OF } from '../agents/agents.ts'
import type { Places } from '../agents/places.ts'

/** What the agent gets, as written with its quotes, and the commands behind it: `claude -c || claude`. */
function partsOf(command: string): { readonly words: readonly string[]; readonly others: string } {
  // its path may be one of Windows, which no such shell could read
  const line = `agent ${splitCommand(command)?.rest ?? ''}`
  const end = commandsIn(line)[0]?.text.length
  const [, ...words] = line.slice(0, end).match(/(?:"(?:\\[\s\S]|[^"\\])*"?|'[^']*'?|[^\s"'])+/g) ?? []
  return { words, others: line.slice(end).trimEnd() }
}

export function isResumeStyleCommand(command: string, cli = cliKeyFromCommand(command)): boolean {
  return cli !== undefined && AGENT_OF[cli].conversations.continuesOne(partsOf(command).words)
}

/** The same command as a fresh conversation. */
export function toBareCommand(command: string, cli: CliKind | undefined): string {
  const program = splitCommand(command)?.program
  if (!cli || !program) return command.trim()
  const { words, others } = partsOf(command)
  // it says itself how to begin where there is nothing to continue
  const [, instead = ''] = /^\s*\|\|(.*)$/s.exec(others) ?? []
  if (cliKeyFromCommand(instead) === cli) return toBareCommand(instead, cli)
  return [program, ...AGENT_OF[cli].conversations.fresh(words)].join(' ') + others
}

/** The same command, going on with this very conversation: several agents may work in one folder. */
export function withConversation(command: string, conversation: string): string {
  const cli = cliKeyFromCommand(command)
  return cli ? withSwitch(toBareCommand(command, cli), AGENT_OF[cli].conversations.certain(conversation)) : command
}

/** What a command that continues a conversation needs besides. */
export async function continuedWith(command: string, cwd: string, places: Places): Promise<string> {
  const cli = cliKeyFromCommand(command)
  const { words } = partsOf(command)
  const { conversations } = cli ? AGENT_OF[cli] : {}
  return conversations?.continuesOne(words) ? ((await conversations.continuedWith?.(words, cwd, places)) ?? '') : ''
}
