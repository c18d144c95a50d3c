import { read, text } from '@kelvaron/shared'
import type { Turns } from '../turns.ts'
import { readLastAssistantTurn } from './transcript.ts'

export const turns: Turns = {
  tellsState: true,
  asked: (event) => (event.hook_event_name === 'UserPromptSubmit' ? promptText(read(text, event.prompt)) : undefined),
  last: (event) => (event.hook_event_name === 'Stop' ? { text: event.last_assistant_message ?? '' } : undefined),
  async read(event, { askedAt, at }) {
    const answer = event.last_assistant_message ?? ''
    const turn = await readLastAssistantTurn({
      path: event.transcript_path ?? '',
      agentSessionId: event.session_id ?? '',
      askedAt,
      reportedAt: at,
      answer,
    })
    // the report itself holds the answer too, only without model and tokens
    const { text: detail, ...figures } = turn ?? { text: answer }
    return { detail, ...figures }
  },
  hasLeft: (event) => event.hook_event_name === 'SessionEnd',
}

/** Claude Code wraps what was pasted and shown folded. */
function promptText(prompt = ''): string {
  return prompt.replace(/<\/?pasted_content\b[^>]*>/g, '').trim()
}
