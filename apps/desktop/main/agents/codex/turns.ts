import { join } from 'node:path'
import { cutText } from '@kelvaron/shared'
import type { Turns } from '../turns.ts'
import { folder } from './providers.ts'
import { findCodexRollout, findCodexRolloutByFolder, lastCodexTurn } from './rollout.ts'

const MAX_CODEX_QUESTION = 2000

export const turns: Turns = {
  tellsState: true,
  last: (event) =>
    event.hook_event_name === 'CodexNotify' && event.type === 'agent-turn-complete'
      ? { text: event['last-assistant-message'] ?? '', prompt: event['input-messages']?.at(-1) ?? '' }
      : undefined,
  async read(event, { places, at }) {
    const sessions = join(folder(places), 'sessions')
    const threadId = event['thread-id']
    const rollout = threadId
      ? await findCodexRollout(sessions, threadId)
      : await findCodexRolloutByFolder(sessions, event.cwd ?? '', at)
    // Codex asks its model for a title in a thread of its own and reports that as a turn too
    if (threadId && !rollout) return undefined
    const detail = event['last-assistant-message']?.trim() ?? ''
    const question = codexQuestion(event['input-messages'])
    const turn = rollout && detail ? await lastCodexTurn(rollout).catch(() => undefined) : undefined
    return { detail, ...(question && { question }), ...(rollout && turn && { ...turn, countsSince: rollout }) }
  },
}

/** The last thing that the user said before the answer. */
function codexQuestion(messages: readonly string[] = []): string {
  return cutText(messages.findLast((message) => message.trim() !== '')?.trim() ?? '', MAX_CODEX_QUESTION)
}
