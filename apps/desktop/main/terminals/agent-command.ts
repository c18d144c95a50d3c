import { resolve } from 'node:path'
import { agentOf, type CliKind, cliKeyFromCommand, splitCommand } from '@kelvaron/shared'
import { commandsIn } from '@kelvaron/shared/command-line'
import { AGENT_OF } from '../agents/agents.ts'
import { onlySwitches } from '../agents/conversations.ts'
import type { Places } from '../agents/places.ts'

/** Its path may be one of Windows, which no such shell could read. */
const withoutPath = (command: string, cli: CliKind) => `${cli} ${splitCommand(command)?.rest ?? ''}`.trimEnd()

/** What the agent gets, as written with its quotes, and the commands behind it: `claude -c || claude`. */
function partsOf(command: string, cli: CliKind): { readonly words: readonly string[]; readonly others: string } {
  const line = withoutPath(command, cli)
  const [start] = commandsIn(line)
  return { words: start?.args.map(({ typed }) => typed) ?? [], others: line.slice(start?.text.length) }
}

/**
 * With a switch for the agent wherever the line starts it. Right behind its name it can't be taken for a part of anything
 * else.
 */
export function withSwitch(command: string, written: string): string {
  const cli = cliKeyFromCommand(command)
  if (!cli) return command
  const line = withoutPath(command, cli)
  const starts = commandsIn(line).filter(({ text }) => cliKeyFromCommand(text) === cli)
  const changed = starts.reduceRight((whole, { at, text }) => {
    const { program, rest } = splitCommand(text)!
    return `${whole.slice(0, at)}${program} ${written} ${rest}`.trimEnd() + whole.slice(at + text.length)
  }, line)
  return splitCommand(command)?.program + changed.slice(cli.length)
}

/** For an agent that starts while its user may be away. */
export function withoutUpdate(command: string): string {
  const cli = cliKeyFromCommand(command)
  const written = cli && AGENT_OF[cli].noUpdateSwitch
  return written ? withSwitch(command, written) : command
}

export function isResumeStyleCommand(command: string): boolean {
  const cli = cliKeyFromCommand(command)
  return cli !== undefined && AGENT_OF[cli].conversations.continuesOne(partsOf(command, cli).words)
}

/** The same command as a fresh conversation. */
export function toBareCommand(command: string): string {
  const cli = cliKeyFromCommand(command)
  const { steps = '', program } = splitCommand(command) ?? {}
  if (!cli || !program) return command.trim()
  const { words, others } = partsOf(command, cli)
  // it says itself how to begin where there is nothing to continue
  const [, instead = ''] = /^\s*\|\|(.*)$/s.exec(others) ?? []
  if (cliKeyFromCommand(instead) === cli) return steps + toBareCommand(instead)
  return [program, ...AGENT_OF[cli].conversations.fresh(words)].join(' ') + others
}

/**
 * For an agent that starts again unasked. Nothing is said to it in its user's name: of his command only the switches come
 * along, with the very conversation that it had, where that is known.
 */
export function goingOn(command: string, conversation: string | undefined): string {
  const cli = cliKeyFromCommand(command)
  const { program = '' } = splitCommand(command) ?? {}
  // nobody knows the switches of those that are only started
  if (!cli) return agentOf(command) ? program : command
  const { switches, fresh, certain } = AGENT_OF[cli].conversations
  const own = onlySwitches(partsOf(command, cli).words, switches)
  const words = conversation ? [certain(conversation), ...fresh(own)] : own
  return [program, ...words].join(' ')
}

const LEADS_TO = /(?:^|[;&]\s*)cd\s+("[^"]*"|'[^']*'|[^\s;&]+)/

/** Where the agent of a line such as `cd app && claude` works. */
export function folderOfAgent(command: string, folder: string, home: string): string {
  const [, typed = ''] = LEADS_TO.exec(splitCommand(command)?.steps ?? '') ?? []
  return resolve(folder, typed.replace(/^["']|["']$/g, '').replace(/^(?:~|\$HOME)(?=$|[/\\])/, home))
}

/** What a command that continues a conversation needs besides. */
export async function continuedWith(command: string, cwd: string, places: Places): Promise<string> {
  const cli = cliKeyFromCommand(command)
  if (!cli) return ''
  return (await AGENT_OF[cli].conversations.continuedWith?.(partsOf(command, cli).words, cwd, places)) ?? ''
}
