import type { Sensing } from '../sensing/sensing.ts'
import { isShell } from '../terminals/foreground-program.ts'
import type { Terminals } from '../terminals/terminals.ts'

/** Whatever is pressed now would answer the agent's question. */
export function isAsking(sensing: Pick<Sensing, 'isCliPromptPending' | 'isMenuOpen'>, sessionId: string): boolean {
  return sensing.isCliPromptPending(sessionId) || sensing.isMenuOpen(sessionId)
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
