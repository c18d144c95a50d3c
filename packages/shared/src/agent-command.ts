import { AGENTS, type AgentKey, CLI_KINDS, type CliKind, factsOf, type KnownAgent } from './agents/agents.ts'

/** The first word of a command line, quoted or not: once with a PowerShell `&` before it, once alone. */
const PROGRAM = /^\s*((?:&\s+)?("[^"]*"|'[^']*'|\S+))/

interface CommandLine {
  /** As written, with a PowerShell `&` before it. */
  readonly program: string
  readonly rest: string
}

export function splitCommand(command: string): CommandLine | undefined {
  const [start, program] = PROGRAM.exec(command) ?? []
  return start === undefined || program === undefined
    ? undefined
    : { program, rest: command.slice(start.length).trim() }
}

/** The command with a switch right behind the program, where it can't be taken for a part of anything else. */
export function withSwitch(command: string, written: string): string {
  const [start] = PROGRAM.exec(command) ?? []
  return start === undefined ? command : `${start} ${written}${command.slice(start.length)}`
}

/** The agent that a command line starts, whatever path or wrapper names it. */
export function agentOf(command: string): AgentKey | undefined {
  const name = PROGRAM.exec(command)?.[2]
    ?.replace(/^["']|["']$/g, '')
    .replaceAll('\\', '/')
    .replace(/^.*\//s, '')
    .toLowerCase()
    .replace(/\.(?:cmd|exe|bat|ps1|com)$/, '')
  return AGENTS.find(({ key }) => key === name)?.key
}

export function agentRowOf(command: string): KnownAgent | undefined {
  const agent = agentOf(command)
  return AGENTS.find(({ key }) => key === agent)
}

const KEY_IN_COMMAND =
  /(\b\w*(?:KEY|SECRET|TOKEN|PASSWORD|PASSWD|AUTH)\w*(?:=|["']:\s*)|--[\w-]*(?:key|secret|token|password)[= ])("[^"]*"|'[^']*'|[^\s;&|]+)/gi
/** Whatever stands before it. */
const KEY_BY_ITS_LOOK = /\bsk-[\w-]{8,}|(?<=:\/\/)[^\s/@"']+(?=@)/g

/** A start command as others may see it: some users write a key before it. */
export function commandWithoutKeys(command: string): string {
  return command.replace(KEY_IN_COMMAND, '$1***').replace(KEY_BY_ITS_LOOK, '***')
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
  return command.includes('***') ? '启动命令里的密钥只留在原来的电脑上，请在这里重新填写命令' : undefined
}

/** Only for agents whose model provider can be switched. */
export function cliKeyFromCommand(command: string): CliKind | undefined {
  const agent = agentOf(command)
  return CLI_KINDS.find((kind) => kind === agent)
}

/** A terminal with this agent can have a model provider of its own. */
export function hasOwnProvider(command: string): boolean {
  const cli = cliKeyFromCommand(command)
  return cli !== undefined && factsOf(cli).providers.perTerminal === true
}

/** Also where the agent is started through another program. */
export function agentIn(command: string): KnownAgent | undefined {
  return agentRowOf(command) ?? AGENTS.find(({ key }) => new RegExp(`\\b${key}\\b`, 'i').test(command))
}

export function switchableIn(command: string): CliKind | undefined {
  const key = agentIn(command)?.key
  return CLI_KINDS.find((kind) => kind === key)
}
