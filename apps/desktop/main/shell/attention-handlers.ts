import type { AppView, HookInstallState } from '@kelvaron/shared'
import type { PromptRouting } from '../attention/prompt-routing.ts'
import type { Handlers } from '../host/handlers.ts'
import type { Host } from '../host/host.ts'
import { sendToAll } from '../host/send.ts'
import type { Sensing } from '../sensing/sensing.ts'
import type { Terminals } from '../terminals/terminals.ts'
import type { PermPopupWindow } from './perm-popup-window.ts'

export interface AttentionHandlersDeps {
  readonly host: Host
  readonly terminals: Pick<Terminals, 'shellStreamList'>
  readonly sensing: Pick<Sensing, 'getCliIdleState'>
  readonly prompts: PromptRouting
  readonly popup: PermPopupWindow
  readonly revealMainWindow: () => void
  readonly hookState: () => HookInstallState & { readonly lastEventAt: number }
}

/** Brings the main window forward on one of its views. */
export function showView(host: Host, revealMainWindow: () => void, nav?: string): void {
  const view: AppView = nav === 'deploy' || nav === 'schedule' ? nav : 'terminal'
  revealMainWindow()
  sendToAll(host, 'onNavSwitchTo', view)
}

/** What pages ask about agents and their prompts. */
export function attentionHandlers(deps: AttentionHandlersDeps): Handlers<'attention'> {
  const { host, terminals, sensing, prompts, popup } = deps
  return {
    termSenseHookState: () => deps.hookState(),
    cliIdleStateGet: (sessionId) => ({ state: sensing.getCliIdleState(sessionId) }),
    cliIdleStateAll: () => {
      const states: Record<string, 'busy' | 'idle'> = {}
      for (const { sessionId } of terminals.shellStreamList()) {
        const state = sensing.getCliIdleState(sessionId)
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
    taskDoneClicked: (nav) => showView(host, deps.revealMainWindow, nav),
  }
}
