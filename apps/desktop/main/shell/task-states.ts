import type { TaskQueueState } from '@kelvaron/shared'
import type { BridgeClient } from '../relay/bridge-client.ts'
import type { QueueFollowers } from '../tasks/queue-followers.ts'
import { deliverDesktopTaskState, newestState, slimTaskStateForBridge } from '../tasks/task-state-delivery.ts'
import type { AppWindows } from './open-windows.ts'

/** Each change of a queue goes to the windows that show it, and to the phone. */
export function showTaskStates(
  followers: QueueFollowers,
  windows: Pick<AppWindows, 'main' | 'tasks' | 'detail'>,
  phone: Pick<BridgeClient, 'isBridgeConnected' | 'sendBridgeEvent'>,
): (state: TaskQueueState) => void {
  return newestState((state) => {
    const { sessionId } = state
    deliverDesktopTaskState(state, followers, {
      terminalWindow: windows.main.window,
      taskWindow: windows.tasks.window,
      taskWindowSessionId: windows.tasks.sessionId ?? undefined,
      detailWindow: windows.detail.window,
    })
    if (phone.isBridgeConnected()) {
      phone.sendBridgeEvent({ type: 'task:state', sessionId, state: slimTaskStateForBridge(state) })
    }
  })
}
