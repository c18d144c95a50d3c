import { CLI_KINDS, type CliKind } from '@kelvaron/shared'
import { AGENT_OF } from './agents.ts'

const KINDS = CLI_KINDS.join('|')
/** An agent by the name of its program, of its script or of its process. */
const AGENT = new RegExp(`^(${KINDS})(?:[-_ ](?:code|cli)\\b.*)?(?:\\.\\w+)?$`, 'i')
export const INTERPRETER = /^-?(?:node|bun|deno|python[\d.]*|ruby|(?:ba|z|fi|da|k|a)?sh)(?:\.exe)?$/i

/** The agent that runs with this command line. */
export function agentOfProcess(command: readonly string[]): CliKind | undefined {
  const named = namesOf(command).flatMap((name) => AGENT.exec(name)?.[1]?.toLowerCase() ?? [])[0]
  return CLI_KINDS.find((cli) => cli === named || scriptOf(command)?.includes(`/node_modules/${AGENT_OF[cli].pkg}/`))
}

/** What a command line starts: the program, and the script that it reads. */
export function namesOf(command: readonly string[]): string[] {
  return [command[0], scriptOf(command)].flatMap((path) => (path ? [baseName(path)] : []))
}

function scriptOf([program = '', ...args]: readonly string[]): string | undefined {
  return INTERPRETER.test(baseName(program)) ? args.find((arg) => arg && !arg.startsWith('-')) : undefined
}

function baseName(path: string): string {
  return path.replace(/^.*\//s, '')
}
