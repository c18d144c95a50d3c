import { type CliPermissionOption, cutText, type PromptCliKind } from '@kelvaron/shared'
import { findInputBox, hasBusyHint, isBareShell } from './cli-screen-reading.ts'

export interface PromptRule {
  readonly cli: PromptCliKind
  readonly pattern: RegExp
  readonly options: readonly CliPermissionOption[]
  /** Nothing to decide: the agent only wants to be told to go on. */
  readonly isNotice?: boolean
  /** The agent's menu is the last thing on screen; the same words further up are an old prompt or an answer. */
  readonly isAtBottom: boolean
}

/**
 * Esc refuses in every version seen. Digits don't: today's third entry allows everything from then on, and a menu of two
 * entries ignores it, so that an Enter behind it would approve.
 */
const ENTER_OR_ESCAPE: readonly CliPermissionOption[] = [
  { label: '允许', key: '\r' },
  { label: '拒绝', key: '\x1b' },
]
const CODEX_LETTERS: readonly CliPermissionOption[] = [
  { label: '批准', key: 'y' },
  { label: '拒绝', key: 'n' },
]

/** The first rule that matches tells whose prompt it is. */
const PROMPT_RULES: readonly PromptRule[] = [
  {
    cli: 'claude',
    // the notice's words alone may be echoed in the conversation
    pattern:
      /(?:auto mode to no longer charge for classifier requests|isn['’]t eligible because your requests go through|auto-mode-classifier-billing)[\s\S]{0,1200}?Enter to continue/gi,
    options: [{ label: '继续', key: '\r' }],
    isNotice: true,
    isAtBottom: true,
  },
  {
    cli: 'claude',
    pattern:
      /(?:allow this action|requires permission|requires approval|manual approval required|compound command contains|permission to (?:run|execute|use|make|write)|do you want to (?:proceed|make this edit|write this file|create|delete|overwrite|modify|edit|run|use|allow|install)|allow [a-z_\- ]+ to (?:run|use|execute))[\s\S]{0,220}?(?:\d+\.\s*yes\b|yes\s*\/\s*no|\[y\/n\])|允许执行|需要确认权限/gi,
    options: ENTER_OR_ESCAPE,
    isAtBottom: true,
  },
  {
    cli: 'claude',
    // only permission prompts have these; a task list may push them far up
    pattern:
      /Esc to cancel(?:\s*·\s*(?:Tab to amend|ctrl\+e to explain)(?:\s*·\s*(?:Tab to amend|ctrl\+e to explain))?)|tab to amend\s*·\s*esc to cancel/gi,
    options: ENTER_OR_ESCAPE,
    isAtBottom: false,
  },
  {
    cli: 'codex',
    pattern: /requires approval|approve (?:this |the )?(?:command|action)|press y to approve|批准该命令/gi,
    options: CODEX_LETTERS,
    isAtBottom: true,
  },
  {
    cli: 'codex',
    // another agent asks in the same words, with another cursor and other keys
    pattern: /would you like to [^?\n]{3,80}\?[^❯]{0,2000}?\d\.\s*yes\b/gi,
    options: CODEX_LETTERS,
    isAtBottom: false,
  },
  {
    cli: 'gemini',
    pattern: /(?:allow execution of|apply this change\?)[\s\S]{0,900}?\d\.\s*allow once/gi,
    options: ENTER_OR_ESCAPE,
    isAtBottom: false,
  },
  {
    cli: 'kimi',
    pattern:
      /is requesting approval to|approve once|approve for this session|reject with feedback|reject, tell the model/gi,
    options: [
      { label: '允许一次', key: '1\r' },
      { label: '本会话允许', key: '2\r' },
      { label: '拒绝', key: '3\r' },
    ],
    isAtBottom: false,
  },
  {
    cli: 'generic',
    pattern: /\((y\/n|yes\/no)\)|\[y\/n\]|\[Y\/n\]|（是\/否）/gi,
    options: [
      { label: '是', key: 'y' },
      { label: '否', key: 'n' },
    ],
    isAtBottom: true,
  },
]

/** How much of the screen's end is looked at. */
export const PROMPT_LINES = 40
/** Room for a task list that the agent draws under its prompt. */
const BOTTOM_LINES = 8

export interface PromptScope {
  /** A yes/no question in a plain shell is none of an agent's. */
  readonly isAgentTerminal: boolean
  readonly noticesOnly: boolean
}

export interface PromptHit {
  readonly rule: PromptRule
  /** The end of the screen, without blank lines below it. */
  readonly lines: readonly string[]
  readonly text: string
  readonly startRow: number
}

export function findPrompt(tail: readonly string[], scope: PromptScope): PromptHit | undefined {
  const lines = tail.slice(0, tail.findLastIndex((line) => line.trim() !== '') + 1)
  // an agent takes its input box away while it asks, and itself when it ends
  const isOver = findInputBox(lines) !== undefined || isBareShell(lines.slice(-1))
  for (const rule of PROMPT_RULES) {
    if (!rule.isNotice && (scope.noticesOnly || isOver)) continue
    if (rule.cli === 'generic' && !scope.isAgentTerminal) continue
    const hit = matchRule(rule, lines)
    if (hit) return hit
  }
  return undefined
}

function matchRule(rule: PromptRule, lines: readonly string[]): PromptHit | undefined {
  const text = lines.join('\n')
  const rowAt = (index: number) => text.slice(0, index).split('\n').length - 1
  for (const match of text.matchAll(rule.pattern)) {
    const endRow = rowAt(match.index + match[0].length - 1)
    if (rule.isAtBottom && endRow < lines.length - BOTTOM_LINES) continue
    return { rule, lines, text: match[0], startRow: rowAt(match.index) }
  }
  return undefined
}

const FIRST_ENTRY = /^[\s│❯›●→]*1[.)]\s/
const DIALOG_EDGE = /^\s*(?:─{10,}|╭─)/

/** The first line of the dialog that a prompt stands in, where the agent draws one. */
function dialogStart({ lines, startRow, rule }: PromptHit): number | undefined {
  if (rule.cli === 'generic' || (rule.cli === 'codex' && rule.isAtBottom)) return undefined
  // these two begin with the question and name the command below it
  if (rule.cli === 'codex' || rule.cli === 'kimi') {
    return lines.some((line, row) => row > startRow && FIRST_ENTRY.test(line)) ? startRow : undefined
  }
  const edge = lines.findLastIndex((line, row) => row < startRow && DIALOG_EDGE.test(line))
  return edge < 0 ? undefined : edge + 1
}

const CONTEXT_LINES = 16
/** Title and command rows; spinner rows, which change all the time, don't carry these. */
const CONTEXT_ANCHOR =
  /(?:⏺|Running|running|run:|execute|Execute|requesting approval|requires approval|manual approval required|Apply these|approval to|▶|→|\$|\+\d+|&&|\|\||Bash\(|\bcd )/
const COMMAND_HEADER = /Bash command|Bash\(|shell command|command to run|执行命令|Run:/i

/** White space, borders and menu cursors depend on the width of the window and on the arrow keys. */
const LAYOUT = /[\s\u2500-\u257f❯›●→]+/g

/**
 * Tells prompts apart: the same text for one prompt however often it is drawn and its lines are wrapped, another for the
 * same question about another command.
 */
export function promptSignature(hit: PromptHit): string {
  const { rule, lines, text, startRow } = hit
  const start = dialogStart(hit)
  const rows = start === undefined ? [...commandRows(lines, startRow), text] : dialogRows(lines.slice(start))
  return `${rule.cli}:${rows.join('\n').replace(LAYOUT, '')}`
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
const EXCERPT_LINES = 8
const BORDERS = /^[\s\u2500-\u257f]+|[\s\u2500-\u257f]+$/g

/** What the user has to know to decide. */
export function promptExcerpt(hit: PromptHit): string {
  const start = dialogStart(hit)
  const rows = start === undefined ? rowsAround(hit) : dialogRows(hit.lines.slice(start))
  return cutText(rows.join('\n').trim(), EXCERPT_LENGTH) || '(权限确认)'
}

function dialogRows(lines: readonly string[]): string[] {
  const menu = lines.findLastIndex((line) => FIRST_ENTRY.test(line))
  return lines
    .slice(0, menu < 0 ? undefined : menu)
    .map((line) => line.replace(BORDERS, ''))
    .filter((line) => line !== '' && !hasBusyHint([line]))
}

function rowsAround({ rule, lines }: PromptHit): string[] {
  const first = lines.findIndex((line) => line.search(rule.pattern) >= 0)
  const start = Math.max(0, first < 0 ? lines.length - EXCERPT_LINES - 1 : first - 3)
  return lines.slice(start, start + EXCERPT_LINES).map((line) => line.trimEnd())
}
