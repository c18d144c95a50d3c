import { collapseSpace, cutMiddle, inWrittenOrder, stripControlSequences } from '@kelvaron/shared'
import type { PromptRule, ScreenRules } from '../agents/screen.ts'
import { findInputBox, isBareShell } from './screen-reading.ts'

/** How much of the screen's end is looked at. */
export const PROMPT_LINES = 40
/** Room for a task list that the agent draws under its prompt. */
const BOTTOM_LINES = 8
/** An entry of a menu wraps to as many lines in the narrowest pane. */
const ENTRY_LINES = 5

/** Each agent has its own signs before the chosen one. */
const MENU_ENTRY = /^[^\p{L}\p{N}]*\d[.)]\s/u
export const FIRST_ENTRY = /^[^\p{L}\p{N}]*1[.)\]]\s/u
export const DIALOG_EDGE = /^\s*(?:─{10,}|╭─)/
const LAYOUT = /[\s\u2500-\u257f]+/g
/** The keys that a menu takes, below it. A shell that has only printed them goes on behind them. */
const MENU_FOOTER = /\b(?:esc|enter|tab|ctrl)\b.*[^$#%>❯\s]$|^[↑↓]$/i
/** The status line of a program around the agent. */
const MULTIPLEXER_LINE = /^\[[^\]]+\]\s*\d+:/

interface PromptScope {
  /** A yes/no question in a plain shell is none of an agent's. */
  readonly isAgentTerminal: boolean
  readonly noticesOnly: boolean
}

export interface PromptHit {
  readonly rule: PromptRule
  /** By which the screen was read. */
  readonly rules: ScreenRules
  /** The end of the screen, without blank lines below it. */
  readonly lines: readonly string[]
  readonly text: string
  readonly startRow: number
  /** Where its menu begins. */
  readonly menuRow: number
  /** Its menu is the last thing on the screen, as that of a live prompt mostly is. */
  readonly isAtEnd: boolean
}

export function findPrompt(tail: readonly string[], scope: PromptScope, rules: ScreenRules): PromptHit | undefined {
  const lines = tail.slice(0, tail.findLastIndex((line) => line.trim() !== '') + 1)
  // an agent takes its input box away while it asks, and itself when it ends
  if (findInputBox(lines, rules) !== undefined || isBareShell(lines.slice(-1))) return undefined
  const screen = withoutLayout(lines)
  let lowest: PromptHit | undefined
  for (const rule of rules.prompts) {
    if (!rule.isNotice && scope.noticesOnly) continue
    if (rule.cli === 'generic' && !scope.isAgentTerminal) continue
    // a question that an agent only quotes stands above its own
    for (const hit of matchRule(rule, lines, screen, rules)) if (!lowest || hit.menuRow > lowest.menuRow) lowest = hit
  }
  return lowest
}

interface ScreenText {
  readonly text: string
  rowAt(index: number): number
}

function withoutLayout(lines: readonly string[]): ScreenText {
  let text = ''
  const ends = lines.map((line) => {
    text += line.replace(LAYOUT, '')
    return text.length
  })
  return { text, rowAt: (index) => ends.findIndex((end) => index < end) }
}

function* matchRule(
  rule: PromptRule,
  lines: readonly string[],
  screen: ScreenText,
  rules: ScreenRules,
): Generator<PromptHit> {
  for (const match of screen.text.matchAll(rule.pattern)) {
    const [text] = match
    if (rules.choice.test(screen.text.slice(match.index + text.length))) continue
    const endRow = screen.rowAt(match.index + text.length - 1)
    const lastEntry = lastEntryRow(lines, endRow)
    const isAtEnd = isEndOfScreen(lines, lastEntry, rules.keys)
    if (rule.place === 'end' && !isAtEnd) continue
    if (rule.place === undefined && lastEntry < lines.length - BOTTOM_LINES) continue
    const firstEntry = lines.slice(0, endRow + 1).findLastIndex((line) => FIRST_ENTRY.test(line))
    const startRow = screen.rowAt(match.index)
    yield { rule, rules, lines, text, startRow, menuRow: firstEntry < startRow ? endRow : firstEntry, isAtEnd }
  }
}

function lastEntryRow(lines: readonly string[], from: number): number {
  let last = from
  for (let row = from + 1; row < lines.length && row <= last + ENTRY_LINES; row++) {
    if (MENU_ENTRY.test(lines[row] ?? '')) last = row
  }
  return last
}

/** Enter may not choose the first entry of the menu: somebody has pressed an arrow key, or a low pane doesn't show it. */
export function isCursorAway({ lines, startRow, menuRow, rule: { allows } }: PromptHit): boolean {
  if (allows) return !lines.slice(startRow).some((line) => allows.test(line))
  if (!lines.some((line) => FIRST_ENTRY.test(line))) return true
  return lines.slice(menuRow).some((line) => /^[\s│]*[^\s│\p{L}\p{N}]\s*[2-9][.)]\s/u.test(line))
}

function isEndOfScreen(lines: readonly string[], lastEntry: number, keys: RegExp | undefined): boolean {
  let belongs = true
  return lines.slice(lastEntry + 1).every((line) => {
    const text = line.replace(BORDERS, '')
    const isRestOfLine = belongs && text !== '' && /^[\s│]{2}/.test(line)
    belongs = isRestOfLine || MENU_FOOTER.test(text) || MULTIPLEXER_LINE.test(text) || keys?.test(line) === true
    return belongs || text === ''
  })
}

/** The first line of the dialog that a prompt stands in, where the agent draws one. */
function dialogStart({ lines, startRow, rule, rules }: PromptHit): number | undefined {
  if (rule.cli === 'generic') return undefined
  // some agents begin with the question and name the command below it
  const { begins } = rule
  if (begins) {
    if (!lines.some((line, row) => row > startRow && FIRST_ENTRY.test(line))) return undefined
    // a command that holds such a question itself must not hide what stands above that
    const above = lines.slice(0, startRow)
    const message = above.findLastIndex((line) => rules.message.test(line))
    const first = above.findIndex((line, row) => row > message && begins.test(line))
    return first < 0 ? startRow : first
  }
  const edge = lines.findLastIndex((line, row) => row < startRow && DIALOG_EDGE.test(line))
  return edge < 0 ? undefined : edge + 1
}

const CONTEXT_LINES = 16
/** Title and command rows; spinner rows, which change all the time, don't carry these. */
const CONTEXT_ANCHOR =
  /(?:⏺|Running|running|run:|execute|Execute|requesting approval|requires approval|manual approval required|Apply these|approval to|▶|→|\$|\+\d+|&&|\|\||Bash\(|\bcd )/
const COMMAND_HEADER = /Bash command|Bash\(|shell command|command to run|执行命令|Run:/i

/**
 * Tells prompts apart: the same text for one prompt however often it is drawn and its lines are wrapped, another for the
 * same question about another command.
 */
export function promptSignature(hit: PromptHit): string {
  const { rule, rules, lines, text, startRow } = hit
  // white space, borders and menu cursors depend on the width of the window and on the arrow keys
  const layout = new RegExp(`[\\s\\u2500-\\u257f${rules.cursor}]+`, 'g')
  const start = dialogStart(hit)
  const rows = start === undefined ? [...commandRows(lines, startRow), text] : dialogRows(lines.slice(start), hit)
  return `${rule.cli}:${rows.join('\n').replace(layout, '')}`
}

/** The signature is that of the same prompt, in which a narrow pane may have cut long lines short. */
export function isShortened(signature: string, whole: string): boolean {
  const parts = signature.split(/\.{3}|…/)
  let end = 0
  const isInOrder = parts.every((part) => {
    const start = whole.indexOf(part, end)
    end = start + part.length
    return start >= 0
  })
  return isInOrder && whole.startsWith(parts[0] ?? '') && whole.endsWith(parts.at(-1) ?? '')
}

function commandRows(lines: readonly string[], startRow: number): string[] {
  const above = lines.slice(Math.max(0, startRow - CONTEXT_LINES), startRow).map((line) => line.trim())
  return above.flatMap((line, row) => {
    const rows = line !== '' && CONTEXT_ANCHOR.test(line) ? [line] : []
    const command = COMMAND_HEADER.test(line) ? above.slice(row + 1).find((next) => next !== '') : undefined
    return command === undefined ? rows : [...rows, `CMD:${command}`]
  })
}

const EXCERPT_LENGTH = 400
const MOST_LINES = 14
const FOLDED_HINT = '（窗格太小，内容可能没有显示完整：放大终端就能看全）'
const EXCERPT_LINES = 8
export const BORDERS = /^[\s\u2500-\u257f]+|[\s\u2500-\u257f]+$/g

/**
 * What the user has to know to decide. `wish`: what the agent says that it wants, where it says so. A narrow pane may show
 * less of it, or only its end.
 */
export function promptExcerpt(hit: PromptHit, columns: number, wish = ''): string {
  const { lines, rule, rules } = hit
  const start = dialogStart(hit)
  // the dialog is taller than the pane: its start, with the command, has left the screen
  const isEndOnly = start === undefined && rule.cli !== 'generic' && !rule.isNotice
  const dialog = () => dialogRows(joinBroken(lines.slice(start), columns), hit)
  const shown = isEndOnly ? dialog().slice(-EXCERPT_LINES) : start === undefined ? rowsAround(hit) : dialog()
  // for a long command it only says that it asks
  const wanted = /^approve (.+)/s.exec(stripControlSequences(wish))?.[1]?.trim() ?? ''
  const isShown = collapseSpace(shown.join('\n')).includes(collapseSpace(wanted.replace(/^\w+: /, '')))
  // a low pane may have no room for anything but the question
  const isCut =
    isEndOnly || (rule.begins && shown.length < 2) || lines.slice(start).some((line) => rules.folded?.test(line))
  const hints = isCut ? [FOLDED_HINT] : []
  const text = inWrittenOrder(withoutMiddle([...hints, ...(isShown ? [] : [wanted]), ...shown]).join('\n')).trim()
  // whoever allows a command has to know that there is more of it, and how it ends
  const noteOn = (hidden: number) => `\n…（省略 ${hidden} 字，完整内容请看终端）…\n`
  return cutMiddle(text, EXCERPT_LENGTH, noteOn) || '(权限确认)'
}

/** A card has room for all of it: whoever has to scroll would allow a line that he hasn't seen. */
function withoutMiddle(lines: readonly string[]): readonly string[] {
  const hidden = lines.length - MOST_LINES
  if (hidden <= 0) return lines
  const half = MOST_LINES / 2
  return [...lines.slice(0, half), `…（省略 ${hidden} 行，完整内容请看终端）…`, ...lines.slice(-half)]
}

/** Of the text of a prompt: the screen shows only a part of it. */
export function isFolded(excerpt: string): boolean {
  return excerpt.startsWith(FOLDED_HINT)
}

function dialogRows(lines: readonly string[], { rule }: PromptHit): string[] {
  const menu = lines.findLastIndex((line) => (rule.menu ?? FIRST_ENTRY).test(line))
  return lines
    .slice(0, menu < 0 ? undefined : menu)
    .map((line) => line.replace(BORDERS, ''))
    .filter((line) => line !== '')
}

/** A word that is longer than its line goes on in the next one. */
function joinBroken(lines: readonly string[], columns: number): string[] {
  const joined: string[] = []
  let isBroken = false
  for (const line of lines) {
    if (isBroken) joined.push(`${joined.pop()}${line.replace(BORDERS, '')}`)
    else joined.push(line)
    isBroken = /[^\s\u2500-\u257f]$/.test(line) && line.length >= columns - 1
  }
  return joined
}

function rowsAround({ lines, startRow }: PromptHit): string[] {
  const start = Math.max(0, startRow - 3)
  return lines.slice(start, start + EXCERPT_LINES).map((line) => line.trimEnd())
}
