import type { AgentReading } from '../sensing/sensing.ts'
import { isShell } from '../terminals/foreground-program.ts'
import type { Terminals } from '../terminals/terminals.ts'

type Asked = Pick<Terminals, 'shellStreamForegroundProgram' | 'shellStreamAgentInFront' | 'shellStreamHasSleepingAgent'>

/**
 * Whether an agent is there to read what is written. `asleep`: not before its user wakes it up, and its shell may get the keys.
 * `gone`: it has ended, and a task would run as commands.
 */
export function presenceOf(terminals: Asked, agent: AgentReading, sessionId: string): 'there' | 'asleep' | 'gone' {
  if (terminals.shellStreamHasSleepingAgent(sessionId)) return 'asleep'
  return isShellInFront(terminals, agent, sessionId) ? 'gone' : 'there'
}

/** The terminal is back at its shell. The agent has ended, or sleeps behind it. */
export function isShellInFront(
  terminals: Pick<Asked, 'shellStreamForegroundProgram'>,
  agent: Pick<AgentReading, 'isAtShell'>,
  sessionId: string,
): boolean {
  if (agent.isAtShell) return true
  const program = terminals.shellStreamForegroundProgram(sessionId)
  return program !== undefined && isShell(program)
}

/** What has taken the agent's place is no agent, such as a pager. One that only its user knows still shows its box. */
export function isOtherInFront(
  terminals: Pick<Asked, 'shellStreamAgentInFront'>,
  agent: Pick<AgentReading, 'hasInputBox'>,
  sessionId: string,
): boolean {
  return !agent.hasInputBox && terminals.shellStreamAgentInFront(sessionId) === 'no'
}
