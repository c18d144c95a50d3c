import type { PhoneHandlers } from '@kelvaron/shared'
import type { Host } from '../host/host.ts'
import { sendToAll } from '../host/send.ts'
import { CompletionNotices, type CompletionNoticesDeps } from './completion-notices.ts'
import { PromptRouting, type PromptRoutingDeps } from './prompt-routing.ts'

/** Who is told that an agent asks or has finished: the windows, the user, the phone. */
export function openAttention(options: {
  readonly host: Host
  readonly terminals: PromptRoutingDeps['terminals'] & CompletionNoticesDeps['terminals']
  readonly sensing: PromptRoutingDeps['sensing'] & CompletionNoticesDeps['sensing']
  readonly queue: CompletionNoticesDeps['queue']
  readonly windows: {
    readonly popup: PromptRoutingDeps['popup']
    isUserHere(): boolean
    showView(nav?: string, sessionId?: string): void
  }
  readonly plans: { isAtWork(sessionId: string): boolean }
  readonly tell: CompletionNoticesDeps['tell']
  readonly phone: PromptRoutingDeps['phone']
  readonly noticeLog: string
}) {
  const { host, terminals, sensing, queue, windows, plans, phone, noticeLog, tell } = options
  const { popup } = windows
  const prompts = new PromptRouting({
    terminals,
    sensing,
    popup,
    phone,
    notifyWhenAway: (title, body, sessionId) => {
      const onClick = () => windows.showView('terminal', sessionId)
      if (!windows.isUserHere() && !plans.isAtWork(sessionId)) host.notify({ title, body, onClick })
    },
    expireCard: (sessionId) => sendToAll(host, 'onCliPermExpire', { sessionId }),
  })
  const notices = new CompletionNotices({
    terminals,
    sensing,
    queue,
    pushIdleState: (event) => sendToAll(host, 'onCliIdleState', event),
    tell,
    logFile: noticeLog,
  })
  const phoneHandlers: PhoneHandlers<'attention'> = {
    'cli:perm:decide': (decision) => prompts.resolveCliPerm(decision),
  }
  return {
    prompts,
    notices,
    phoneHandlers,
    dispose() {
      prompts.dispose()
      notices.dispose()
    },
  }
}
