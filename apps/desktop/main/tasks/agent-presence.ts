import type { Sensing } from '../sensing/sensing.ts'
import { isShell } from '../terminals/foreground-program.ts'
import type { Terminals } from '../terminals/terminals.ts'

/** Whatever is pressed now would answer the agent's question. */
export function isAsking(sensing: Pick<Sensing, 'isCliPromptPending' | 'isMenuOpen'>, sessionId: string): boolean {
  return sensing.isCliPromptPending(sessionId) || sensing.isMenuOpen(sessionId)
}

/** Text would go to another program: an editor or a pager that the user has opened, in the agent or after it. */
export function isOtherInFront(
  terminals: Pick<Terminals, 'shellStreamAgentInFront'>,
  sensing: Pick<Sensing, 'isInputCovered' | 'hasInputBox'>,
  sessionId: string,
): boolean {
  return sensing.isInputCovered(sessionId) || hasMadeRoom(terminals, sensing, sessionId)
}

/** Something that is no agent has taken its place. An agent that only its user knows still shows its box. */
export function hasMadeRoom(
  terminals: Pick<Terminals, 'shellStreamAgentInFront'>,
  sensing: Pick<Sensing, 'hasInputBox'>,
  sessionId: string,
): boolean {
  return !sensing.hasInputBox(sessionId) && terminals.shellStreamAgentInFront(sessionId) === 'no'
}

/** The agent has ended and the terminal is back at a shell, where a task would run as commands. */
export function isAgentGone(
  terminals: Pick<Terminals, 'shellStreamForegroundProgram'>,
  sensing: Pick<Sensing, 'looksLikeBareShell'>,
  sessionId: string,
): boolean {
  if (sensing.looksLikeBareShell(sessionId)) return true
  const program = terminals.shellStreamForegroundProgram(sessionId)
  return program !== undefined && isShell(program)
}
