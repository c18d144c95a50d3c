import type { Sensing } from '../sensing/sensing.ts'
import { isAgentGone } from '../tasks/agent-presence.ts'
import type { Terminals } from '../terminals/terminals.ts'

export interface WorkView {
  readonly terminals: Pick<Terminals, 'shellStreamList' | 'shellStreamForegroundProgram'>
  readonly screens: Pick<Sensing, 'looksLikeBareShell' | 'isCliPromptPending'>
}

/** The terminals whose agents would be cut off in the middle of their work. One that asks waits to go on with it. */
export function agentsAtWork({ terminals, screens }: WorkView): readonly { sessionId: string; label: string }[] {
  return terminals
    .shellStreamList()
    .filter(
      ({ sessionId, kind, cliState }) =>
        kind === 'cli' &&
        (cliState === 'busy' || screens.isCliPromptPending(sessionId)) &&
        !isAgentGone(terminals, screens, sessionId),
    )
}
