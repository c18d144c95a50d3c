import type { HookStateAnswer } from '@kelvaron/shared'
import type { PromptRouting } from '../attention/prompt-routing.ts'
import type { Handlers } from '../host/handlers.ts'
import { steadyNow } from '../kit/clock.ts'
import type { Terminals } from '../terminals/terminals.ts'
import { agentsAtWork, hasNoAgent, type WorkView } from './agents-at-work.ts'
import type { AppWindows } from './open-windows.ts'

/** A busy agent shows by then what was typed into it, or that it works on it. */
const TYPING_SHOWS_MS = 10_000

interface AttentionHandlersDeps {
  readonly terminals: WorkView['terminals'] & Pick<Terminals, 'terminal'>
  readonly queue: WorkView['queue']
  readonly sensing: WorkView['sensing']
  readonly prompts: PromptRouting
  readonly windows: Pick<AppWindows, 'popup' | 'showView'>
  readonly hookState: () => HookStateAnswer
}

/** What pages ask about agents and their prompts. */
export function attentionHandlers(deps: AttentionHandlersDeps): Handlers<'attention'> {
  const { terminals, sensing, prompts, windows } = deps
  const { popup } = windows
  return {
    termSenseHookState: () => deps.hookState(),
    agentsAtWork: () => agentsAtWork(deps).map(({ sessionId }) => sessionId),
    cliIdleStateGet: (sessionId) => {
      const agent = sensing.agent(sessionId)
      const terminal = terminals.terminal(sessionId)
      // its user may have put it to sleep, or opened another program in it
      const isInFront = terminal.agentInFront() !== 'no'
      const isTyping = steadyNow() - terminal.lastUserStdinAt < TYPING_SHOWS_MS
      return {
        state: agent.state,
        isAsking: agent.waitsForAnswer || agent.asksBeside,
        isGone: terminal.kind === undefined || hasNoAgent(agent),
        mayEnd: isInFront && agent.isAtRest && agent.leftRunning === '' && !isTyping,
      }
    },
    cliIdleStateAll: () => {
      const states: Record<string, 'busy' | 'idle'> = {}
      for (const { sessionId } of terminals.shellStreamList()) {
        const { state } = sensing.agent(sessionId)
        if (state !== 'unknown') states[sessionId] = state
      }
      return states
    },
    cliPermDecide: (sessionId, key, promptId) => prompts.resolveCliPerm({ sessionId, key, promptId }),
    cliPermDismiss: (sessionId, promptId) => {
      prompts.dismiss(sessionId, promptId)
      return { ok: true }
    },
    permPopupReady: () => popup.pageReady(),
    permPopupSetVisible: (visible) => popup.setVisible(visible),
    permPopupResize: (contentHeight) => popup.resize(contentHeight),
    taskDoneClicked: (nav, sessionId) => windows.showView(nav, sessionId),
  }
}
