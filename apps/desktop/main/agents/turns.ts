import { amount, anything, filledText, listOf, maybe, type ReadBy, record, text } from '@kelvaron/shared'
import type { Places } from './places.ts'

export interface RoundTokens {
  readonly input: number
  readonly output: number
  readonly cacheRead?: number
  readonly cacheCreate?: number
  readonly requests?: number
}

/** What a turn has used with one more request. */
export function addRequest(sum: RoundTokens | undefined, used: RoundTokens): Required<RoundTokens> {
  return {
    input: (sum?.input ?? 0) + used.input,
    output: (sum?.output ?? 0) + used.output,
    cacheRead: (sum?.cacheRead ?? 0) + (used.cacheRead ?? 0),
    cacheCreate: (sum?.cacheCreate ?? 0) + (used.cacheCreate ?? 0),
    requests: (sum?.requests ?? 0) + 1,
  }
}

/** One line of a terminal's event file: the agent's own record with the terminal and the time added. */
export const spoolEvent = record({
  _kelvaronSessionId: filledText,
  _at: maybe(amount),
  /** Earlier versions left it out. */
  _agent: maybe(text),
  /** `CodexNotify` for Codex, whose own words stand in the fields with hyphens. */
  hook_event_name: maybe(text),
  /** Each agent has its own form. */
  prompt: maybe(anything),
  transcript_path: maybe(text),
  session_id: maybe(text),
  last_assistant_message: maybe(text),
  type: maybe(text),
  cwd: maybe(text),
  'thread-id': maybe(text),
  'input-messages': maybe(listOf(text)),
  'last-assistant-message': maybe(text),
})
export type SpoolEvent = ReadBy<typeof spoolEvent>

/** What an agent has said in one turn, from its report and from the file in which it keeps the conversation. */
export interface EndedTurn {
  readonly detail: string
  /** What the user had asked, where the same report says it. */
  readonly question?: string
  readonly model?: string
  readonly tokens?: RoundTokens
  /** It counts from the beginning of the conversation, which is named here. */
  readonly countsSince?: string
  /** What stood there before this turn, where that can be seen. */
  readonly countedBefore?: RoundTokens
}

/** What an agent that reports no turns has written down of one. */
export interface Used extends Pick<EndedTurn, 'model' | 'tokens'> {
  readonly conversation: string | undefined
}

/** How an agent's own reports are read. */
export interface Turns {
  /** They also tell when it works and when it has finished. Without it the screen tells that sooner. */
  readonly tellsState?: true
  /** In an event of its own, before the turn. */
  asked?(event: SpoolEvent): string | undefined
  /** The words at the end of a turn; nothing for any other event. */
  last(event: SpoolEvent): { readonly text: string; readonly prompt?: string } | undefined
  /** Reads more where there is more. Nothing: this was no turn of the user's. */
  read(
    event: SpoolEvent,
    around: { readonly places: Places; readonly askedAt: number; readonly at: number },
  ): Promise<EndedTurn | undefined>
  hasLeft?(event: SpoolEvent): boolean
}
