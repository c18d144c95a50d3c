import { CLI_KINDS, type CliKind, cliKeyFromCommand } from '@kelvaron/shared'
import { commandsIn } from '@kelvaron/shared/command-line'
import { agentOfProcess, INTERPRETER, namesOf } from '../agents/agent-process.ts'
import { AGENT_OF } from '../agents/agents.ts'
import type { Places } from '../agents/places.ts'
import { hasOwnSettings } from '../agents/settings-readers.ts'
import { logOf } from '../kit/log.ts'
import { groupAtWork, ifSeen, isShell, lineForKeys, programsInFront, stoppedPrograms } from './foreground-program.ts'
import type { AgentInFront, ProgramActivity, Terminal } from './terminals.ts'

const log = logOf('Shell')

/** What runs behind these can't be seen from here. */
const DOOR =
  /^(?:docker|podman|nerdctl|kubectl|wsl|tmux|screen|zellij|ssh|mosh|sudo|doas|su|script|asciinema|expect|distrobox|toolbox)\b/i

/** `startCommand`: what an agent terminal was opened with. Its program counts as an agent, whatever its name. */
export function agentInFront(firstPid: number, startCommand = ''): AgentInFront {
  return ifSeen(() => judgeGroup(programsInFront(firstPid), startCommand)) ?? 'unknown'
}

/**
 * The agent reads nothing: its user has put it to sleep with Ctrl+Z, and it stands behind its shell until `fg`; or somebody
 * has halted it where it is.
 */
export function hasSleepingAgent(firstPid: number, startCommand = ''): boolean {
  const stopped = ifSeen(() => judgeGroup(stoppedPrograms(firstPid), startCommand))
  if (!stopped || !isAgent(stopped)) return false
  // its user may have started another one since
  return lineForKeys(firstPid)?.inFront === 'asleep' || !isAgent(agentInFront(firstPid, startCommand))
}

/** What the programs do that have a terminal's keyboard. Nothing where what they do can't be seen from here. */
export async function activityInFront(firstPid: number, startCommand = ''): Promise<ProgramActivity | undefined> {
  const group = await groupAtWork(firstPid)
  if (!group) return undefined
  const commands = group.map(({ command }) => command)
  if (judgeGroup(commands, startCommand) === 'unknown') return undefined
  return {
    isAtRest: group.every(({ isAtRest }) => isAtRest),
    workMs: group.reduce((sum, { workMs }) => sum + workMs, 0),
  }
}

/**
 * Whether the agent that a terminal was opened for was started with settings from here. Nothing where it isn't in front, or
 * the system doesn't tell.
 */
export async function hasSettingsFromHere(firstPid: number, startCommand = ''): Promise<boolean | undefined> {
  const cli = cliKeyFromCommand(startCommand)
  const agent = (await groupAtWork(firstPid))?.find(({ command }) => agentOfProcess(command) === cli)
  return agent && hasOwnSettings(agent.command)
}

/**
 * The conversation that the agent in front has open, where it notes that; empty where the command that the terminal was
 * opened with can't go on with it.
 */
export function openConversation(firstPid: number, startCommand = '', places: Places): string | undefined {
  const cli = cliKeyFromCommand(startCommand)
  const agent = lineForKeys(firstPid)?.agent
  if (!cli || !agent) return undefined
  return agentInFront(firstPid) === cli ? AGENT_OF[cli].conversations.openIn?.(Number(agent), places) : ''
}

/** Which agent works in a terminal. Its start command may be a script or an alias of the user's. */
export function cliIn(terminal: Readonly<Terminal>): CliKind | undefined {
  const inFront = terminal.agentInFront()
  return CLI_KINDS.find((cli) => cli === inFront) ?? cliKeyFromCommand(terminal.meta?.cmd ?? '')
}

export function readableFile(file: string, terminal: Readonly<Terminal>, places: Places): string {
  const cli = cliIn(terminal)
  try {
    return (cli && AGENT_OF[cli].readableFile?.(file, terminal.cwd, places)) ?? file
  } catch (error) {
    log.warn('copying a file for the agent failed:', error)
    return file
  }
}

function isAgent(program: AgentInFront): boolean {
  return program !== 'no' && program !== 'unknown'
}

/** `group`: the command lines of the programs in front. */
export function judgeGroup(group: Iterable<readonly string[]>, startCommand: string): AgentInFront {
  const own = commandsIn(startCommand)
    .flatMap(({ program, args }) => namesOf([program, ...args.map(({ text }) => text)]))
    .filter((name) => !INTERPRETER.test(name) && !DOOR.test(name))
  let answer: AgentInFront = 'no'
  for (const command of group) {
    const known = agentOfProcess(command)
    if (known) return known
    const names = namesOf(command)
    const isStarted = names.some((name) => name && own.includes(name))
    // a script of its user's may have started one that we know
    if (isStarted && !isShell(command[0] ?? '')) return 'yes'
    if (isStarted) answer = 'yes'
    else if (answer === 'no' && names.some((name) => DOOR.test(name))) answer = 'unknown'
  }
  return answer
}
