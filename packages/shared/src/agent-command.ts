import { CLI_KINDS, type CliKind } from './providers.ts'

/** The program of a command line as it was written: quoted or not, with a PowerShell `&` before it. */
const PROGRAM = /^\s*(?:&\s+)?("[^"]*"|'[^']*'|\S+)/

/** The agent that a command line starts, whatever path or wrapper names it. */
export function cliKeyFromCommand(command: string): CliKind | undefined {
  const name = PROGRAM.exec(command)?.[1]
    ?.replace(/^["']|["']$/g, '')
    .replaceAll('\\', '/')
    .replace(/^.*\//s, '')
    .toLowerCase()
    .replace(/\.(?:cmd|exe|bat|ps1|com)$/, '')
  return CLI_KINDS.find((kind) => kind === name)
}

export function isClaudeCommand(command: string): boolean {
  return cliKeyFromCommand(command) === 'claude'
}
