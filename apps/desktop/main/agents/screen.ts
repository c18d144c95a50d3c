import type { CliPermissionOption, PromptCliKind } from '@kelvaron/shared'

export interface BoxShape {
  readonly upper: RegExp
  readonly prompt: RegExp
  readonly lower: RegExp
  /** Its upper edge when the text is taller than the pane: the prompt is out of sight. */
  readonly scrolled?: RegExp
}

export interface PromptRule {
  readonly cli: PromptCliKind
  readonly pattern: RegExp
  readonly options: readonly CliPermissionOption[]
  readonly isNotice?: true
  readonly place?: 'end' | 'anywhere'
  /** Where the dialog begins: at its own question, or at the edge above it. */
  readonly begins?: 'question' | 'edge'
}

/** How one agent's screen reads. */
export interface ScreenRules {
  readonly boxes: readonly BoxShape[]
  readonly placeholders: readonly string[]
  readonly idleFooters: readonly RegExp[]
  readonly busyFooters: readonly RegExp[]
  readonly spinners: readonly RegExp[]
  /** The sign before the chosen entry of its menus. */
  readonly cursor: string
  /** What it asks itself, by the line of keys below. */
  readonly questions: readonly RegExp[]
  /** What its user has opened. */
  readonly panels: readonly RegExp[]
  readonly sidePanel?: RegExp
  /** Lines that stay below its menus. */
  readonly footers?: readonly RegExp[]
  readonly prompts: readonly PromptRule[]
  /** Its box is there before it takes a prompt. */
  readonly boxBeforeReady?: true
}

/** The same without blanks, line ends and borders: panes wrap lines wherever they end. */
export function words(...parts: readonly string[]): RegExp {
  return new RegExp(parts.join('').replaceAll(' ', ''), 'gi')
}
export function question(text: string, distance: number, menu: string): RegExp {
  return words(`(?:${text})(?:(?!${text})[^]){0,${distance}}?(?:${menu})`)
}
export const ENTER_OR_ESCAPE: readonly CliPermissionOption[] = [
  { label: '允许', key: '\r' },
  { label: '拒绝', key: '\x1b' },
]
export const RULE = /^\s*─{10,}/
