import type { ScreenRules } from '../agents/screen.ts'
import { findInputBox } from './screen-reading.ts'

/** Some draw one beside the conversation. */
const SCROLL_BAR = /(?<![▀▄█])[▀▄█]$/

export interface LastMessage {
  readonly text: string
  /** It says that the agent was interrupted, or refused what it asked for. */
  readonly wasStopped: boolean
  /** The agent has gone on without what its user refused. */
  readonly wasRefused?: true
  /** Why the agent has failed. */
  readonly failure?: string
}

/**
 * What an agent has said last since its user's last message, as its screen shows it. `boxTop`: where the input box begins,
 * for whoever knows it. Some agents draw a frame like it around what was sent.
 */
export function lastMessage(
  lines: readonly string[],
  rules: ScreenRules,
  boxTop = findInputBox(lines, rules)?.top,
): LastMessage {
  const above = lines.slice(0, boxTop).map((line) => line.replace(SCROLL_BAR, ''))
  // without an input box a menu may be open, whose cursor is the sign of what was sent as well
  const isEntry = (line: string) => boxTop === undefined && /^\S \d\. /.test(line)
  const sent = above.findLastIndex((line) => rules.sent.test(line) && !isEntry(line))
  const begin = above.findLastIndex((line, row) => row > sent && rules.message.test(line))
  // of a long one only the end may be left, and other programs have other signs
  const start = begin < 0 ? sent + 1 : begin
  const end = above.findLastIndex((line) => line.trim() !== '' && !rules.afterMessage.test(line))
  const shown = above.slice(start, end + 1)
  const message = shown.join('\n')
  const wasRefused = rules.refused?.test(above.slice(sent + 1).join('\n')) ?? false
  const failure = rules.failed.exec(message)?.groups?.reason
  return {
    text: withoutSign(shown, rules.message),
    wasStopped: rules.stopped.test(message) || wasRefused,
    ...(wasRefused && { wasRefused }),
    // the words of a server stand in its own record
    ...(failure !== undefined && { failure: /"(?:message|detail)":\s*"([^"]+)"/.exec(failure)?.[1] ?? failure.trim() }),
  }
}

/** The lines below the first are indented like it. Others are no longer part of it, such as those of a status or a panel. */
function withoutSign([first = '', ...others]: readonly string[], message: RegExp): string {
  const indent = ' '.repeat(message.exec(first)?.[0].length ?? 0)
  const end = others.findIndex((line) => line.trim() !== '' && !line.startsWith(indent))
  const rest = end < 0 ? others : others.slice(0, end)
  return [first, ...rest]
    .map((line) => line.slice(indent.length))
    .map((line) => line.trimEnd())
    .join('\n')
    .trim()
}
