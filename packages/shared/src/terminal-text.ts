/**
 * Everything that steers a terminal instead of being shown: control sequences, the strings that carry titles, colours
 * and answers (also when the data ends inside one), single shifts and plain escapes with the character behind them.
 */
const CONTROL_SEQUENCE =
  /\x1b(?:\[[0-?]*[ -/]*[@-~]|\][\s\S]*?(?:\x07|\x1b\\|$)|[PX^_][\s\S]*?(?:\x1b\\|$)|O[\s\S]?|[ -/]+[0-~]|[\s\S]?)/g

/** Between these, a terminal's program takes text as pasted and not as typed. */
export const PASTE_START = '\x1b[200~'
export const PASTE_END = '\x1b[201~'

/** What agents take for a new line in a message; a plain return would send it. */
export const NEW_LINE_KEY = '\x1b\r'

export function stripControlSequences(text: string): string {
  return text.includes('\x1b') ? text.replace(CONTROL_SEQUENCE, '') : text
}

/**
 * Without the characters that make a page show others in another order than they stand there: what is a comment on a
 * card could be run.
 */
export function inWrittenOrder(text: string): string {
  return text.replace(/[\u202a-\u202e\u2066-\u2069]/g, '')
}

const CONTROL_STRING = '[\\s\\S]*?(?:\\x07|\\x1b\\\\)'

/** What every terminal answers to questions about its kind, cursor, modes, size, and colours of text and ground. */
const ANSWERS = [
  '\\[[?>=]?[\\d;]+[cn]',
  '\\[\\??\\d+;\\d+(?:;\\d+)?R',
  '\\[\\??[\\d;]+\\$y',
  '\\[[\\d;]+t',
  '\\[\\?\\d+u',
  `\\]1[01];${CONTROL_STRING}`,
  '[P_][\\s\\S]*?\\x1b\\\\',
]
/** What only a view knows: its other colours, focus changes and mouse moves. */
const VIEWS = [`\\]${CONTROL_STRING}`, '\\[[IO]', '\\[<[\\d;]+[Mm]', '\\[[\\d;]+M', '\\[M[\\s\\S]{3}']

const ANSWERS_ONLY = nothingBut(ANSWERS)
const REPORTS_ONLY = nothingBut([...ANSWERS, ...VIEWS])

function nothingBut(sequences: readonly string[]): RegExp {
  return new RegExp(`^(?:\\x1b(?:${sequences.join('|')}))+$`)
}

/** Is this data nothing but a terminal's own reports, so that nobody typed it? Arrow keys are typing. */
export function isTerminalReport(data: string): boolean {
  return data.startsWith('\x1b') && REPORTS_ONLY.test(data)
}

/** Are these answers that need no view of the terminal? */
export function isTerminalAnswer(data: string): boolean {
  return data.startsWith('\x1b') && ANSWERS_ONLY.test(data)
}

/**
 * The prompt of a shell on another machine, in its usual forms: `[user@host folder]#`, `user@host:folder$`, or anything
 * that ends with `]#` or `]$`.
 */
export const REMOTE_PROMPT =
  /(?:^|[\r\n])\[[^\]\r\n]{2,80}\][#$]\s?|(?:^|[\r\n])[A-Za-z0-9_.-]+@[A-Za-z0-9_.-]+:[^\r\n]{0,60}[$#]|\]\s?[#$]\s?$/
