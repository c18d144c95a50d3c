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
   * `isGone`: the agent has ended, or never started; nothing while its user has another program in front. `mayEnd`: it is
   * there, nothing works, asks or waits for its user, and no server or the like would end with it.
   */
  cliIdleStateGet: request<{
    state: CliIdleState
    isAsking: boolean
    isGone: boolean | undefined
    mayEnd: boolean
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
