import type { CliPermRequest, TaskDoneNotice } from '@kelvaron/shared'

/** More completion cards than this would cover the screen. */
const MOST_DONE_CARDS = 3
export const DONE_CARD_MS = 10_000

/** One card for each terminal: a newer request takes the place of the older one, at the end. */
export function withRequest(cards: readonly CliPermRequest[], request: CliPermRequest): CliPermRequest[] {
  return [...withoutTerminal(cards, request.sessionId), request]
}

export function withoutTerminal(cards: readonly CliPermRequest[], sessionId: string): CliPermRequest[] {
  return cards.filter((card) => card.sessionId !== sessionId)
}

/** The next one of its terminal may have come while it was pressed. */
export function withoutPrompt(cards: readonly CliPermRequest[], promptId: string): CliPermRequest[] {
  return cards.filter((card) => card.promptId !== promptId)
}

/** The oldest makes room. */
export function withNotice(cards: readonly TaskDoneNotice[], notice: TaskDoneNotice): TaskDoneNotice[] {
  return [...cards.slice(1 - MOST_DONE_CARDS), notice]
}

/** The icon already says how it went. */
export function titleWithoutMark(title: string): string {
  return title.replace(/^[✅❌]\s*/u, '')
}
