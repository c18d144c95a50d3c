import { HEAP } from '../agents/common.ts'
import type { ScreenRules } from '../agents/screen.ts'
import type { ScreenModel } from './cli-screen.ts'

/** A line that holds nothing but one prompt, the input box of an agent that waits. */
const BARE_PROMPT = /^\s*([>›]|你?[::：]|[$❯])\s*$/

const BUSY_FOOTER_LINES = 10

export const SPINNER_LINES = 10

const BARE_SHELL = /^(?:PS\s+[^>]{1,140}>|[A-Za-z]:\\[^>]{0,140}>|[^\s@]{1,60}@[\w.-]{1,80}:[^$#]{0,140}[$#])\s*$/

/** All lines here are given with the bottom one first and without blank ones. */
export function hasBusyHint(bottom: readonly string[], rules: ScreenRules = HEAP): boolean {
  const footers = bottom.slice(0, BUSY_FOOTER_LINES)
  const spinners = bottom.slice(0, SPINNER_LINES)
  return matchesAny(rules.busyFooters, footers) || matchesAny(rules.spinners, spinners)
}

export function isIdlePrompt(bottom: readonly string[], rules: ScreenRules = HEAP): boolean {
  if (hasBusyHint(bottom, rules)) return false
  return (
    matchesAny(rules.idleFooters, bottom.slice(0, 1)) ||
    matchesAny([BARE_PROMPT], bottom.slice(0, 3)) ||
    hasPlaceholder(bottom, rules.placeholders)
  )
}

/** The agent has left the terminal to its shell. */
export function isBareShell(bottom: readonly string[]): boolean {
  return BARE_SHELL.test(bottom[0]?.trim() ?? '')
}

/** An agent that was killed leaves its screen behind, and its shell goes on in the middle of it. */
export function isAtShell(screen: Pick<ScreenModel, 'bottomLines' | 'view' | 'cursor'>): boolean {
  return (
    isBareShell(screen.bottomLines(1)) ||
    isBareShell([(screen.view()[screen.cursor.row] ?? '').slice(0, screen.cursor.column)])
  )
}

/** Codex draws its input box seconds before it takes a prompt. */
export function isCodexBox(bottom: readonly string[]): boolean {
  return hasPlaceholder(bottom, ['›AskCodextodoanything'])
}

function hasPlaceholder(bottom: readonly string[], placeholders: readonly string[]): boolean {
  const lines = bottom.slice(0, 6).reverse()
  return lines.some((_, row) => isPlaceholder(lines, row, placeholders))
}

/** Narrow panes wrap it. */
function isPlaceholder(lines: readonly string[], from: number, placeholders: readonly string[]): boolean {
  let text = ''
  for (const line of lines.slice(from)) {
    text += line.replace(/\s/g, '')
    if (placeholders.includes(text)) return true
    if (!placeholders.some((placeholder) => placeholder.startsWith(text))) return false
  }
  return false
}

export interface InputBox {
  /** Index of the upper edge, or of the prompt where there is no edge. */
  readonly top: number
  /** What stands behind the prompt; a placeholder counts as nothing. */
  readonly text: string
  /** Where the text begins. */
  readonly row: number
  readonly column: number
}

const RULE = /^\s*─{10,}/
const PROMPT_LINE = /^(\s*(?:│\s*)?[>›❯]\s?|你[:：])(.*?)(?:\s*│)?\s*$/

/** Kimi's has no edges, and nothing stands below it. What the agent says is indented. */
const EDGELESS_BOX = /^你[:：]/

/** Status lines under an input box. */
const LINES_UNDER_BOX = 6
/** A message that was sent looks like the box, but has the agent's question under it. */
const QUESTION_LINE = /^\s*(?:[╭│╰]|[❯›●→]\s*\d)/

/**
 * The input box near the bottom. An agent that asks has none: with one on screen, nothing in it or above it waits for an
 * answer, whatever it reads like.
 */
export function findInputBox(view: readonly string[], rules: ScreenRules = HEAP): InputBox | undefined {
  for (const { upper, prompt, lower, scrolled } of rules.boxes) {
    const end = view.findLastIndex((line) => lower.test(line))
    const start = view.findLastIndex(
      (line, row) => row + 1 < end && (scrolled?.test(line) || (upper.test(line) && prompt.test(view[row + 1] ?? ''))),
    )
    const under = view.slice(end + 1).filter((line) => line.trim() !== '')
    if (start < 0 || under.length > LINES_UNDER_BOX || under.some((line) => QUESTION_LINE.test(line))) continue
    if (scrolled?.test(view[start] ?? '')) {
      return {
        top: start,
        row: start + 1,
        column: 2,
        text: view
          .slice(start + 1, end)
          .join('\n')
          .trim(),
      }
    }
    return promptAt(view, start + 1, boxTop(view, start), rules, prompt)
  }
  const row = view.findLastIndex((line) => EDGELESS_BOX.test(line))
  return row < 0 || rules !== HEAP ? undefined : promptAt(view, row, row, rules)
}

/** Some have a status line above, between a hint and a ruled line; the blank lines over it are redrawn with the box. */
function boxTop(view: readonly string[], edge: number): number {
  let top = RULE.test(view[edge - 2] ?? '') ? Math.max(0, edge - 3) : edge
  while (top > 0 && view[top - 1]?.trim() === '') top--
  return top
}

/** The lowest line that begins like an input box, for agents that draw theirs differently. */
export function findPromptLine(view: readonly string[], rules: ScreenRules = HEAP): InputBox | undefined {
  const row = view.findLastIndex((line) => PROMPT_LINE.test(line))
  return row < 0 ? undefined : promptAt(view, row, row, rules)
}

function promptAt(
  view: readonly string[],
  row: number,
  top: number,
  rules: ScreenRules,
  shape = PROMPT_LINE,
): InputBox | undefined {
  const line = view[row] ?? ''
  const [, prompt, text] = shape.exec(line) ?? []
  if (prompt === undefined || text === undefined) return undefined
  return { top, text: isPlaceholder(view, row, rules.placeholders) ? '' : text.trim(), row, column: prompt.length }
}

/** A selection menu waits for the user. A numbered list in an answer has no cursor before a number. */
export function hasOpenMenu(view: readonly string[], rules: ScreenRules = HEAP): boolean {
  if (rules.sidePanel?.test(view.findLast((line) => line.trim() !== '') ?? '')) return true
  // a message that begins with a number looks the same, above the input box and in it
  if (findInputBox(view, rules)) return false
  const text = view.join('\n')
  const entry = new RegExp(`^[\\s│]*[${rules.cursor}]\\s*\\[?\\d+[.)\\]]\\s`, 'm')
  return [entry, ...rules.questions, ...rules.panels].some((pattern) => pattern.test(text))
}

const LINES_TO_PROMPT = 6

/** The first line of the idle input box, its upper border where it has one. */
export function findInputTop(lines: readonly string[], rules: ScreenRules = HEAP): number | undefined {
  const box = findInputBox(lines, rules)
  if (box) return box.top
  const from = lines.findLastIndex((line) => line.trim() !== '') - LINES_TO_PROMPT
  const prompt = lines.findLastIndex((line, index) => index >= from && BARE_PROMPT.test(line))
  if (prompt < 0) return undefined
  return /^\s*[╭┌╔]/.test(lines[prompt - 1] ?? '') ? prompt - 1 : prompt
}

function matchesAny(patterns: readonly RegExp[], lines: readonly string[]): boolean {
  return patterns.some((pattern) => lines.some((line) => pattern.test(line)))
}

/** The agent's own question, where its rules tell it from what the user has opened. */
export function hasQuestion(view: readonly string[], rules: ScreenRules = HEAP): boolean {
  if (findInputBox(view, rules)) return false
  const text = view.join('\n')
  return rules.questions.some((pattern) => pattern.test(text))
}
