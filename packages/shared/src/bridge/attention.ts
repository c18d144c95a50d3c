import { amount, flag, maybe, text } from '../readers.ts'
import type { CliIdleStateEvent, CliPermRequest, HookStateAnswer, TaskDoneNotice } from '../sensing.ts'
import type { CliIdleState } from '../terminals.ts'
import { event, message, type Outcome, request } from './rows.ts'

const sessionId = text
const promptId = text

/** What the agents are doing, their questions, and the cards that tell of both. */
export const attentionRows = {
  termSenseHookState: request<HookStateAnswer>()(),
  /** The terminals whose agents would be cut off in the middle of their work. */
  agentsAtWork: request<readonly string[]>()(),
  /**
   * `hasDraft`: a text that nobody has sent yet stands in the agent's input box, or its user has just typed. `isGone`: the
   * agent has ended, or never started, and has left the terminal to its shell; nothing while its user has another program
   * in front. `hasLeftRunning`: a server, a build or the like, which would end with the agent.
   */
  cliIdleStateGet: request<{
    state: CliIdleState
    isAsking: boolean
    hasDraft: boolean
    hasLeftRunning: boolean
    isGone: boolean | undefined
  }>()(sessionId),
  cliIdleStateAll: request<Readonly<Record<string, 'busy' | 'idle'>>>()(),
  onCliIdleState: event<CliIdleStateEvent>(),
  onCliAsking: event<{ sessionId: string; asking: boolean }>(),
  /** The answer is the text that its option writes to the terminal. It counts for the card's own prompt alone. */
  cliPermDecide: request<Outcome>()(sessionId, text, promptId),
  cliPermDismiss: request<Outcome>()(sessionId, promptId),
  onCliPermRequest: event<CliPermRequest>(),
  onCliPermExpire: event<{ sessionId: string }>(),
  permPopupReady: message(),
  permPopupSetVisible: message(flag),
  /** To the height of its content. */
  permPopupResize: message(amount),
  onTaskDoneShow: event<TaskDoneNotice>(),
  /** Brings a view forward, and a terminal in it. */
  taskDoneClicked: message(maybe(text), maybe(sessionId)),
}
