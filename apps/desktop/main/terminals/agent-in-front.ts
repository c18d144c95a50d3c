import { CLI_KINDS } from '@kelvaron/shared'
import { AGENT_OF } from '../agents/agents.ts'
import { programsInFront, stoppedPrograms } from './foreground-program.ts'
import type { AgentInFront } from './terminals.ts'

const KINDS = CLI_KINDS.join('|')
/** An agent by the name of its program, of its script or of its process. */
const AGENT = new RegExp(`^(${KINDS})(?:[-_ ](?:code|cli)\\b.*)?(?:\\.\\w+)?$`, 'i')
const INTERPRETER = /^-?(?:node|bun|deno|python[\d.]*|ruby|(?:ba|z|fi|da|k|a)?sh)$/i
/** What runs behind these can't be seen from here. */
const DOOR =
  /^(?:docker|podman|nerdctl|kubectl|wsl|tmux|screen|zellij|ssh|mosh|sudo|doas|su|script|asciinema|expect|distrobox|toolbox)\b/i

/** `startCommand`: what an agent terminal was opened with. Its program counts as an agent, whatever its name. */
export function agentInFront(firstPid: number, startCommand = ''): AgentInFront {
  if (process.platform === 'win32') return 'unknown'
  try {
    return judgeGroup(programsInFront(firstPid), startCommand)
  } catch {
    // the terminal has just ended
    return 'unknown'
  }
}

/** Its user has put the agent to sleep with Ctrl+Z: it stands behind its shell, and goes on after `fg`. */
export function hasSleepingAgent(firstPid: number, startCommand = ''): boolean {
  if (process.platform === 'win32') return false
  try {
    return !['no', 'unknown'].includes(judgeGroup(stoppedPrograms(firstPid), startCommand))
  } catch {
    // the terminal has just ended
    return false
  }
}

/** `group`: the command lines of the programs in front. */
export function judgeGroup(group: Iterable<readonly string[]>, startCommand: string): AgentInFront {
  const own = namesOf(startCommand.trim().split(/\s+/)).filter((name) => !INTERPRETER.test(name) && !DOOR.test(name))
  let answer: AgentInFront = 'no'
  for (const command of group) {
    const names = namesOf(command)
    const named = names.flatMap((name) => AGENT.exec(name)?.[1]?.toLowerCase() ?? [])[0]
    const known = CLI_KINDS.find(
      (cli) => cli === named || scriptOf(command)?.includes(`/node_modules/${AGENT_OF[cli].pkg}/`),
    )
    if (known) return known
    if (names.some((name) => name && own.includes(name))) return 'yes'
    if (names.some((name) => DOOR.test(name))) answer = 'unknown'
  }
  return answer
}

function namesOf(command: readonly string[]): string[] {
  return [command[0], scriptOf(command)].flatMap((path) => (path ? [baseName(path)] : []))
}

function scriptOf([program = '', ...args]: readonly string[]): string | undefined {
  return INTERPRETER.test(baseName(program)) ? args.find((arg) => arg && !arg.startsWith('-')) : undefined
}

function baseName(path: string): string {
  return path.replace(/^.*\//s, '')
}
