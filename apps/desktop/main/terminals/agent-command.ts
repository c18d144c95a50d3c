import { type CliKind, cliKeyFromCommand, splitCommand } from '@kelvaron/shared'
import { AGENT_OF } from '../agents/agents.ts'
import type { Places } from '../agents/places.ts'

/** As written, with their quotes. */
function wordsOf(text: string): string[] {
  return text.match(/(?:"(?:\\[\s\S]|[^"\\])*"?|'[^']*'?|[^\s"'])+/g) ?? []
}

export function isResumeStyleCommand(command: string, cli = cliKeyFromCommand(command)): boolean {
  return cli !== undefined && AGENT_OF[cli].conversations.continuesOne(splitCommand(command)?.rest.split(/\s+/) ?? [])
}

/** The same command as a fresh conversation. */
export function toBareCommand(command: string, cli: CliKind | undefined): string {
  const line = splitCommand(command)
  if (!cli || !line) return command.trim()
  return [line.program, ...AGENT_OF[cli].conversations.fresh(wordsOf(line.rest))].join(' ')
}

/** What a command that continues a conversation needs besides. */
export async function continuedWith(command: string, cwd: string, places: Places): Promise<string> {
  const cli = cliKeyFromCommand(command)
  const words = wordsOf(splitCommand(command)?.rest ?? '')
  const { conversations } = cli ? AGENT_OF[cli] : {}
  return conversations?.continuesOne(words) ? ((await conversations.continuedWith?.(words, cwd, places)) ?? '') : ''
}
