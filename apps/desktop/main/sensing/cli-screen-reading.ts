import type { ScreenModel } from './cli-screen.ts'

/** A line that holds nothing but one prompt, the input box of an agent that waits. */
const BARE_PROMPT = /^\s*([>›]|你?[::：]|[$❯])\s*$/

/** The shortcut line under an idle input box. Only the bottom line counts, so an answer may speak of shortcuts. */
const SHORTCUT_LINES = [/[?？›]\s*(for|show)\s+shortcuts?/i, /[?？]\s*(查看|显示)?快捷键/]

/** What stands in input boxes that hold nothing, without its blanks. */
const CODEX_PLACEHOLDER = '›AskCodextodoanything'
const PLACEHOLDERS = [CODEX_PLACEHOLDER, '>Typeyourmessageor@path/to/file']

const BUSY_FOOTERS = [
  /(?:esc|ctrl\+?c)\s*(?:键)?\s*(?:to|即可)?\s*(?:interrupt|中断|打断)/i,
  // the same hint cut short by a narrow terminal
  /\besc\s+to\b/i,
  /\d+\s*(?:个)?\s*(?:sub-?agents?|子代理|子任务|后台任务|并行任务|background\s+tasks?)/i,
  // agents keep their normal input box while background shells run
  /[·•]\s*\d+\s+(?:个\s*)?shells?\b|\b\d+\s+(?:个\s*)?shells?\s*[·•]/i,
  /[·•]\s*(?:almost\s+done\s+)?thinking\s*\)/i,
  /[·•]\s*[A-Za-z][\w'-]*…\s*\(\s*\d+[msh]/i,
  /[↑↓]\s*[\d.]+[kM]?\s*tokens?\b/i,
]
const BUSY_FOOTER_LINES = 7

/** Spinners stand above the input box, further up than footers. */
const SPINNERS = [
  /^\s*[*✻✶✢✽✳]\s*[A-Za-z][\w'-]*…/,
  // the running time tells it from a bulleted line of an answer
  /^\s*[·•]\s*[A-Za-z][\w'-]*…\s*\(\s*\d+[msh]/i,
  /\(esc to cancel,\s*\d+/i,
  /^\s*(?:│\s*)?[⠋⠙⠹⠸⠼⠴⠦⠧⠇⠏]\s+\S/,
]
export const SPINNER_LINES = 10

const BARE_SHELL = /^(?:PS\s+[^>]{1,140}>|[A-Za-z]:\\[^>]{0,140}>|[^\s@]{1,60}@[\w.-]{1,80}:[^$#]{0,140}[$#])\s*$/

const WAITING_MENU = /❯\s*[1-9][.)]/

/** Menus of today's agents; also the unnumbered ones, which name the keys that leave them. */
const TODAYS_MENUS = [
  /^\s*›\s*\d+[.)]\s|│\s*●\s*\d+[.)]\s/m,
  /^\s*❯\s+\S[^\n]*\n[\s\S]*\besc to (?:cancel|exit|close)\b/im,
  /^\s*(?:.*·\s*)?(?:enter (?:select|continue)\s*·\s*esc back\b|enter to (?:select|confirm)\b)/im,
  // pages of settings and figures
  /^\s*←\/→ .*· esc (?:to )?close\s*$/im,
  /\(press esc to close\)|use enter to select|\(press enter to submit,/i,
]

/** It takes all keys, and the input box stays beside it. */
const SIDE_PANEL = /│ esc close · /

/** All lines here are given with the bottom one first and without blank ones. */
export function hasBusyHint(bottom: readonly string[]): boolean {
  const footers = bottom.slice(0, BUSY_FOOTER_LINES)
  const spinners = bottom.slice(0, SPINNER_LINES)
  return matchesAny(BUSY_FOOTERS, footers) || matchesAny(SPINNERS, spinners)
}

export function isIdlePrompt(bottom: readonly string[]): boolean {
  if (hasBusyHint(bottom)) return false
  return (
    matchesAny(SHORTCUT_LINES, bottom.slice(0, 1)) ||
    matchesAny([BARE_PROMPT], bottom.slice(0, 3)) ||
    hasPlaceholder(bottom, PLACEHOLDERS)
  )
}

/** The agent has left the terminal to its shell. */
export function isBareShell(bottom: readonly string[]): boolean {
  return BARE_SHELL.test(bottom[0]?.trim() ?? '')
}

/** An agent that was killed leaves its screen behind, and its shell goes on in the middle of it. */
export function isAtShell(screen: Pick<ScreenModel, 'bottomLines' | 'view' | 'cursor'>): boolean {
  return isBareShell(screen.bottomLines(1)) || isBareShell([screen.view()[screen.cursor.row] ?? ''])
}

/** Codex draws its input box seconds before it takes a prompt. */
export function isCodexBox(bottom: readonly string[]): boolean {
  return hasPlaceholder(bottom, [CODEX_PLACEHOLDER])
}

function hasPlaceholder(bottom: readonly string[], placeholders: readonly string[]): boolean {
  const lines = bottom.slice(0, 6).reverse()
  return lines.some((_, row) => isPlaceholder(lines, row, placeholders))
}

/** Narrow panes wrap it. */
function isPlaceholder(
  lines: readonly string[],
  from: number,
  placeholders: readonly string[] = PLACEHOLDERS,
): boolean {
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

/** Today's input boxes lie between two edges. What their user writes may hold the same edges. */
const BOXES: readonly { readonly upper: RegExp; readonly prompt: RegExp; readonly lower: RegExp }[] = [
  { upper: RULE, prompt: PROMPT_LINE, lower: RULE },
  { upper: /^\s*▄{10,}/, prompt: PROMPT_LINE, lower: /^\s*▀{10,}/ },
  // Gemini shades its box; without true colours, rows of blanks take the place of the half blocks
  { upper: /^ {10,}$/, prompt: /^ > /, lower: /^ {10,}$/ },
]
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
export function findInputBox(view: readonly string[]): InputBox | undefined {
  for (const { upper, prompt, lower } of BOXES) {
    const end = view.findLastIndex((line) => lower.test(line))
    const start = view.findLastIndex(
      (line, row) => row + 1 < end && upper.test(line) && prompt.test(view[row + 1] ?? ''),
    )
    const under = view.slice(end + 1).filter((line) => line.trim() !== '')
    if (start < 0 || under.length > LINES_UNDER_BOX || under.some((line) => QUESTION_LINE.test(line))) continue
    return promptAt(view, start + 1, boxTop(view, start))
  }
  const row = view.findLastIndex((line) => EDGELESS_BOX.test(line))
  return row < 0 ? undefined : promptAt(view, row, row)
}

/** Some have a status line above, between a hint and a ruled line; the blank lines over it are redrawn with the box. */
function boxTop(view: readonly string[], edge: number): number {
  let top = RULE.test(view[edge - 2] ?? '') ? Math.max(0, edge - 3) : edge
  while (top > 0 && view[top - 1]?.trim() === '') top--
  return top
}

/** The lowest line that begins like an input box, for agents that draw theirs differently. */
export function findPromptLine(view: readonly string[]): InputBox | undefined {
  const row = view.findLastIndex((line) => PROMPT_LINE.test(line))
  return row < 0 ? undefined : promptAt(view, row, row)
}

function promptAt(view: readonly string[], row: number, top: number): InputBox | undefined {
  const line = view[row] ?? ''
  const [, prompt, text] = PROMPT_LINE.exec(line) ?? []
  if (prompt === undefined || text === undefined) return undefined
  return { top, text: isPlaceholder(view, row) ? '' : text.trim(), row, column: prompt.length }
}

/** A selection menu waits for the user. A numbered list in an answer has no cursor before a number. */
export function hasOpenMenu(view: readonly string[]): boolean {
  if (SIDE_PANEL.test(view.findLast((line) => line.trim() !== '') ?? '')) return true
  // a message that begins with a number looks the same, above the input box and in it
  if (findInputBox(view)) return false
  const text = view.join('\n')
  return WAITING_MENU.test(text) || TODAYS_MENUS.some((pattern) => pattern.test(text))
}

const LINES_TO_PROMPT = 6

/** The first line of the idle input box, its upper border where it has one. */
export function findInputTop(lines: readonly string[]): number | undefined {
  const box = findInputBox(lines)
  if (box) return box.top
  const from = lines.findLastIndex((line) => line.trim() !== '') - LINES_TO_PROMPT
  const prompt = lines.findLastIndex((line, index) => index >= from && BARE_PROMPT.test(line))
  if (prompt < 0) return undefined
  return /^\s*[╭┌╔]/.test(lines[prompt - 1] ?? '') ? prompt - 1 : prompt
}

function matchesAny(patterns: readonly RegExp[], lines: readonly string[]): boolean {
  return patterns.some((pattern) => lines.some((line) => pattern.test(line)))
}
