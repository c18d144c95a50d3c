import { type BoxShape, RULE, type ScreenRules, SHADE } from '../agents/screen.ts'
import type { ScreenModel } from './screen-model.ts'

/** An agent says that it works above its input box or below it. */
export const WORK_LINES = 10

const BARE_SHELL = /^(?:PS\s+[^>]{1,140}>|[A-Za-z]:\\[^>]{0,140}>|[^\s@]{1,60}@[\w.-]{1,80}:[^$#]{0,140}[$#])\s*$/

/** All lines here are given with the bottom one first and without blank ones. */
export function hasBusyHint(bottom: readonly string[], rules: ScreenRules): boolean {
  return bottom.slice(0, WORK_LINES).some((line) => rules.work.some((pattern) => pattern.test(line)))
}

/** The last words of the command that the agent runs and shows, empty where it has printed none; nothing without one. */
export function runningCommand(view: readonly string[], { running }: ScreenRules): string | undefined {
  const start = view.findLastIndex((line) => running?.test(line))
  if (start < 0) return undefined
  const output = view.slice(start + 1)
  const end = output.findIndex((line) => /^\s*╰─/.test(line))
  const lines = output.slice(0, end < 0 ? undefined : end).map((line) => line.replaceAll('│', '').trim())
  return lines.findLast((line) => line !== '') ?? ''
}

/** The agent has left the terminal to its shell. */
export function isBareShell(bottom: readonly string[]): boolean {
  return BARE_SHELL.test(bottom[0]?.trim() ?? '')
}

/** An agent that was killed leaves its screen behind, and its shell goes on in the middle of it. */
export function showsShell(screen: Pick<ScreenModel, 'bottomLines' | 'view' | 'cursor'>): boolean {
  return (
    isBareShell(screen.bottomLines(1)) ||
    isBareShell([(screen.view()[screen.cursor.row] ?? '').slice(0, screen.cursor.column)])
  )
}

/** The agent has drawn its input box, and may still ask something before it takes a prompt. */
export function hasEarlyBox(bottom: readonly string[], rules: ScreenRules): boolean {
  return rules.early?.test(bottom.slice(0, 2).toReversed().join('\n')) ?? false
}

/** Narrow panes wrap it. */
function isPlaceholder(lines: readonly string[], from: number, placeholders: readonly string[]): boolean {
  const wanted = placeholders.map(withoutBlanks)
  let text = ''
  for (const line of lines.slice(from)) {
    text += withoutBlanks(line)
    if (wanted.includes(text)) return true
    if (!wanted.some((placeholder) => placeholder.startsWith(text))) return false
  }
  return false
}

function withoutBlanks(text: string): string {
  return text.replace(/\s/g, '')
}

export interface InputBox {
  /** Index of the first line that is drawn with it. */
  readonly top: number
  /** What stands behind the prompt; a placeholder counts as nothing. */
  readonly text: string
  /** Where the text begins. */
  readonly row: number
  readonly column: number
  /** All that stands between its edges. */
  readonly lines: readonly string[]
}

/** What its terminal answered after the agent had stopped listening: nobody typed it. */
const LATE_ANSWER = /^\s*\d+(?:;\d+)+[cR]\s*$/

/** Of a text that is taller than the box, an arrow at the edge points to what is out of sight. */
const SHADED_ROW = /^.{9,}[\s↑↓]$/

/** Status lines under an input box. Users of Claude Code have up to ten of their own there. */
const LINES_UNDER_BOX = 12

/**
 * The input box near the bottom. An agent that asks has none: with one on screen, nothing in it or above it waits for an
 * answer, whatever it reads like.
 */
export function findInputBox(view: readonly string[], rules: ScreenRules): InputBox | undefined {
  // a message that was sent looks like the box, but has the agent's question under it; its user's status is indented more
  const questions = [new RegExp(`^ ?(?:[╭│╰]|[${rules.cursor}]\\s*\\d)`, 'm'), ...rules.questions]
  for (const shape of rules.boxes) {
    const { prompt, lower, scrolled } = shape
    const end = view.findLastIndex((line) => lower.test(line))
    const start = upperEdge(view, end, shape)
    const under = view.slice(end + 1).filter((line) => line.trim() !== '')
    if (start < 0 || under.length > LINES_UNDER_BOX) continue
    if (questions.some((pattern) => pattern.test(under.join('\n')))) continue
    const lines = view.slice(start + 1, end).map((line) => line.replaceAll('│', '').trim())
    if (scrolled?.test(view[start] ?? '')) {
      return { top: start, row: start + 1, column: 2, text: textOf(lines), lines }
    }
    const found = promptAt(view, start + 1, boxTop(view, start), rules, prompt)
    // its first line in sight may be a blank one
    return found && { ...found, text: found.isEmpty ? '' : found.text || textOf(lines.slice(1)), lines }
  }
  return undefined
}

/** Of a text that is taller than the box, nothing but blank lines may be in sight. */
function textOf(lines: readonly string[]): string {
  const text = lines.join('\n')
  return text.trim() || text
}

function upperEdge(view: readonly string[], end: number, { upper, prompt, scrolled }: BoxShape): number {
  const isEdge = (line: string, row: number) =>
    row + 1 < end && (scrolled?.test(line) || (upper.test(line) && prompt.test(view[row + 1] ?? '')))
  if (upper !== SHADE) return view.findLastIndex(isEdge)
  // a dialog is coloured like a box, and has such lines anywhere
  const top = view.findLastIndex((line, row) => row < end && !SHADED_ROW.test(line)) + 1
  return isEdge(view[top] ?? '', top) ? top : -1
}

/** Some have a status line above, between a hint and a ruled line; the blank lines over it are redrawn with the box. */
function boxTop(view: readonly string[], edge: number): number {
  let top = RULE.test(view[edge - 2] ?? '') ? Math.max(0, edge - 3) : edge
  while (top > 0 && view[top - 1]?.trim() === '') top--
  return top
}

function promptAt(
  view: readonly string[],
  row: number,
  top: number,
  rules: ScreenRules,
  shape: RegExp,
): (Omit<InputBox, 'lines'> & { readonly isEmpty: boolean }) | undefined {
  const line = view[row] ?? ''
  const [, prompt, text] = shape.exec(line) ?? []
  if (prompt === undefined || text === undefined) return undefined
  const isEmpty = isPlaceholder(view, row, rules.placeholders) || LATE_ANSWER.test(text)
  return { top, isEmpty, text: text.trim(), row, column: prompt.length }
}

/** A selection menu waits for the user. A numbered list in an answer has no cursor before a number. */
export function hasOpenMenu(view: readonly string[], rules: ScreenRules): boolean {
  if (rules.sidePanel?.test(view.findLast((line) => line.trim() !== '') ?? '')) return true
  // a message that begins with a number looks the same, above the input box and in it
  if (findInputBox(view, rules)) return false
  const text = view.join('\n')
  const entry = new RegExp(`^[\\s│]*[${rules.cursor}]\\s*\\[?\\d+[.)\\]]\\s`, 'm')
  return [entry, ...rules.questions, ...rules.panels].some((pattern) => pattern.test(text))
}

/** The agent's own question, where its rules tell it from what the user has opened. */
export function hasQuestion(view: readonly string[], rules: ScreenRules): boolean {
  if (findInputBox(view, rules)) return false
  const text = view.join('\n')
  return rules.questions.some((pattern) => pattern.test(text))
}
