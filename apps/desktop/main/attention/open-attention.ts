import type { Host } from '../host/host.ts'
import { sendToAll } from '../host/send.ts'
import { steadyClock } from '../kit/clock.ts'
import { CompletionNotices, type CompletionNoticesDeps } from './completion-notices.ts'
import { PromptRouting, type PromptRoutingDeps } from './prompt-routing.ts'

/** Who is told that an agent asks or has finished: the windows, the user, the phone. */
export function openAttention(options: {
  readonly host: Host
  readonly terminals: PromptRoutingDeps['terminals'] & CompletionNoticesDeps['terminals']
  readonly screens: PromptRoutingDeps['sensing'] & CompletionNoticesDeps['sensing']
  readonly queue: CompletionNoticesDeps['queue']
  readonly windows: {
    readonly popup: PromptRoutingDeps['popup'] & CompletionNoticesDeps['popup']
    isMainFocused(): boolean
    reveal(): void
    /** Brings the main window forward on the terminals. */
    showView(): void
  }
  readonly phone: PromptRoutingDeps['phone']
  readonly noticeLog: string
}) {
  const { host, terminals, screens, queue, windows, phone, noticeLog } = options
  const { popup } = windows
  const prompts = new PromptRouting({
    terminals,
    sensing: screens,
    popup,
    phone,
    notifyWhenAway: (title, body) => {
      if (!windows.isMainFocused()) host.notify({ title, body, onClick: () => windows.reveal() })
    },
    expireCard: (sessionId) => sendToAll(host, 'onCliPermExpire', { sessionId }),
    clock: steadyClock,
  })
  const notices = new CompletionNotices({
    terminals,
    sensing: screens,
    queue,
    popup,
    pushIdleState: (event) => sendToAll(host, 'onCliIdleState', event),
    notify: (title, body) => host.notify({ title, body, onClick: () => windows.showView() }),
    logFile: noticeLog,
  })
  return {
    prompts,
    notices,
    dispose() {
      prompts.dispose()
      notices.dispose()
    },
  }
}
