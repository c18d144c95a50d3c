import { AGENTS, CLI_KINDS, type CliKind, factsOf, type KnownAgent } from './agents/agents.ts'

const VALUE = /(?:"[^"]*"|'[^']*'|[^\s"';&|])*/.source
/** What stands right before a program: variables for it alone, or a PowerShell `&`. Then the program, quoted or not. */
const PROGRAM = new RegExp(`^\\s*((?:\\w+=${VALUE}\\s+|env\\s+)*(?:&\\s+)?)("[^"]*"|'[^']*'|[^\\s;&|]+)`, 'i')
const STEP = /^(?:"[^"]*"|'[^']*'|[^"';&])*(?:&&|;)\s*/

interface CommandLine {
  /** What the line does before it comes to its agent, such as `nvm use 20 && `. */
  readonly steps: string
  readonly before: string
  readonly name: string
  /** As written, with all that stands before it. */
  readonly program: string
  readonly rest: string
}

/** Of the programs that a line starts one after the other, the first agent that we know; else the first of all. */
export function splitCommand(command: string): CommandLine | undefined {
  const [start, before = '', name] = PROGRAM.exec(command) ?? []
  if (start === undefined || name === undefined) return undefined
  const step = agentCalled(name) ? undefined : STEP.exec(command)?.[0]
  const later = step && splitCommand(command.slice(step.length))
  if (later && agentCalled(later.name)) {
    return { ...later, steps: step + later.steps, program: step + later.program }
  }
  return { steps: '', before, name, program: before + name, rest: command.slice(start.length).trim() }
}

/** The agent that a command line starts, whatever path or wrapper names it. */
export function agentOf(command: string): KnownAgent | undefined {
  return agentCalled(splitCommand(command)?.name ?? '')
}

function agentCalled(program: string): KnownAgent | undefined {
  const name = program
    .replace(/^["']|["']$/g, '')
    .replaceAll('\\', '/')
    .replace(/^.*\//s, '')
    .toLowerCase()
    .replace(/\.(?:cmd|exe|bat|ps1|com)$/, '')
  return AGENTS.find(({ key }) => key === name)
}

/** A variable, an option, a field of JSON or a header. */
const NAME_OF_KEY =
  /\b[\w-]*(?:KEY|SECRET|TOKEN|PASS|AUTH)[\w-]*(?:=|\s+=\s+|["']\s*=\s*|\\?["']?:\s*)|--[\w-]*(?:key|secret|token|password)[= ]|\bsshpass -p ?/
/** A short number is none: it says how many tokens an agent may use. What is hidden already stays as it is. */
const KEY =
  /(?!\*{3}|\d{1,7}(?![^\s;&|"']))(?:Bearer |Basic )?((?:"[^"]*"|'[^']*'|[^\s;&|"']+)(?:"[^"\s]*"|'[^'\s]*'|\w+)*)/
const KEY_IN_COMMAND = new RegExp(`(${NAME_OF_KEY.source})${KEY.source}`, 'gi')
/** Whatever stands before it. */
const KEY_BY_ITS_LOOK = /(?<=\bsk-)[\w-]{8,}|(?<=:\/\/)[^\s/@"']+(?=@)/g

/** Its user may write stars of his own, as in `echo "*** server ***"`. */
const HIDDEN_KEY = new RegExp(`(?:${NAME_OF_KEY.source}|\\bsk-|://)\\*{3}`, 'i')

/** A start command as others may see it: some users write a key before it. */
export function commandWithoutKeys(command: string): string {
  return command.replace(KEY_IN_COMMAND, '$1***').replace(KEY_BY_ITS_LOOK, '***')
}

/** What is shorter could be any word. */
const SHORTEST_KEY = 6

/** For what a terminal prints: its shell repeats the start command, perhaps in several rows. */
export function keyHider(command: string): (printed: string) => string {
  const named = [...command.matchAll(KEY_IN_COMMAND)].map(([, , key = '']) => key.replace(/["'\\]/g, ''))
  const keys = [...named, ...(command.match(KEY_BY_ITS_LOOK) ?? [])].filter(({ length }) => length >= SHORTEST_KEY)
  if (keys.length === 0) return (printed) => printed
  const inRows = keys.map((key) => [...key].map((sign) => sign.replace(/\W/, '\\$&')).join('\\s*'))
  const pattern = new RegExp(inRows.join('|'), 'g')
  return (printed) => printed.replace(pattern, (found) => found.replace(/\S/g, '*'))
}

/**
 * A command that comes back from others, with the keys of `own` where it is the same one. They go into no changed command:
 * it may name another address.
 */
export function commandWithOwnKeys(command: string, own: string | null | undefined): string {
  return own && commandWithoutKeys(own) === command ? own : command
}

/** Why a command that came back without its keys can't start anything; nothing where it can. */
export function missingKeyText(command: string): string | undefined {
  return HIDDEN_KEY.test(command) ? '启动命令里的密钥只留在原来的电脑上，请在这里重新填写命令' : undefined
}

/** Only for agents whose model provider can be switched. */
export function cliKeyFromCommand(command: string): CliKind | undefined {
  const agent = agentOf(command)
  return CLI_KINDS.find((kind) => kind === agent?.key)
}

/** Names settings of the user's own. The agent takes no others beside them. */
const OWN_SETTINGS = /\s--settings[\s=]/

/** A terminal with this agent can have a model provider of its own. */
export function hasOwnProvider(command: string): boolean {
  const cli = cliKeyFromCommand(command)
  return cli !== undefined && factsOf(cli).providers.perTerminal === true && !OWN_SETTINGS.test(command)
}

/** Also where the agent is started through another program. */
export function agentIn(command: string): KnownAgent | undefined {
  return agentOf(command) ?? AGENTS.find(({ key }) => new RegExp(`\\b${key}\\b`, 'i').test(command))
}

export function switchableIn(command: string): CliKind | undefined {
  const agent = agentIn(command)
  return CLI_KINDS.find((kind) => kind === agent?.key)
}
