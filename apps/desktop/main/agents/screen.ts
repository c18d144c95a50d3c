import type { CliPermissionOption, PromptCliKind } from '@kelvaron/shared'

/** How one agent's screen reads. */
export interface ScreenRules {
  /** The input box. Without one the agent asks something, or another program is in front. */
  readonly boxes: readonly BoxShape[]
  /** What an empty box shows, with the sign before it. */
  readonly placeholders: readonly string[]
  /** The last two lines while the agent still loads behind its input box. */
  readonly early?: RegExp
  /** Any of these in the bottom lines tells that the agent works. */
  readonly work: readonly RegExp[]
  /** The first line of the frame in which it shows a command while that runs. */
  readonly running?: RegExp
  /** Programs that it has left running. When one ends, the agent goes on by itself. */
  readonly leftRunning?: RegExp
  /** Its account's limit is reached. It calls that a failure, and yet goes on by itself once the limit is over. */
  readonly awaitsLimit?: RegExp
  /** The signs before the chosen entry of its menus. */
  readonly cursor: string
  /** Questions other than those for permission, mostly known by the line of keys below them. */
  readonly questions: readonly RegExp[]
  /**
   * The keys below a menu whose answers the model has made up, without blanks. Whatever these read like, a yes there is no
   * permission.
   */
  readonly choice: RegExp
  /** Views that the user has opened in the box's place. */
  readonly panels: readonly RegExp[]
  /** The bottom line of a view that takes all keys while the box stays beside it. */
  readonly sidePanel?: RegExp
  /** Lines below its menus, where they name neither Esc nor Enter. */
  readonly keys?: RegExp
  /** Questions for permission. */
  readonly prompts: readonly PromptRule[]
  /** Stands in a prompt for the lines that a low pane has no room for, the command's among them. */
  readonly folded?: RegExp
  /** The beginning of what the user has sent. */
  readonly sent: RegExp
  /** The sign before the agent's own messages: an answer, an error, that it was interrupted. */
  readonly message: RegExp
  /** Lines that may stand between its last message and the input box. */
  readonly afterMessage: RegExp
  /** A message that says so: interrupted, or refused what it asked for. */
  readonly stopped: RegExp
  /** Stands in several lines above its last message when it has gone on without what its user refused. */
  readonly refused?: RegExp
  /** The newest `question` that it has put to its user beside its work, without waiting for the answer. */
  readonly asked?: RegExp
  /** The `count` of those that he hasn't answered, above its input box. */
  readonly unanswered?: RegExp
  /** A message that tells of a failure, with its `reason`. */
  readonly failed: RegExp
}

export interface BoxShape {
  readonly upper: RegExp
  /**
   * 1: what stands before the text, 2: the text. The `!` of a line for the shell belongs to the text: whatever comes behind
   * it would be run.
   */
  readonly prompt: RegExp
  readonly lower: RegExp
  /** Its upper edge when the text is taller than the pane: the prompt is out of sight. */
  readonly scrolled?: RegExp
}

export interface PromptRule {
  readonly cli: PromptCliKind
  /** Question and menu, made by `words` or `question`. */
  readonly pattern: RegExp
  /** With the key of each: to allow it once comes first, to refuse it last. */
  readonly options: readonly CliPermissionOption[]
  /** It only wants to be told to go on. */
  readonly isNotice?: true
  readonly place?: 'end' | 'anywhere'
  /** The line with which the dialog begins, where it is no edge. */
  readonly begins?: RegExp
  /** The first line of its menu, where that has no numbers. */
  readonly menu?: RegExp
  /** Its line in the menu while Enter allows it, where that isn't so from the start. */
  readonly allows?: RegExp
}

/** The same without blanks, line ends and borders: panes wrap lines wherever they end. */
export function words(...parts: readonly string[]): RegExp {
  return new RegExp(parts.join('').replaceAll(' ', ''), 'gi')
}

/** The question, with its own menu below and no other question between them. */
export function question(text: string, distance: number, menu: string): RegExp {
  return words(`(?:${text})(?:(?!${text})[^]){0,${distance}}?(?:${menu})`)
}

export const ENTER_OR_ESCAPE: readonly CliPermissionOption[] = [
  { label: '允许', key: '\r' },
  { label: '拒绝', key: '\x1b' },
]

export const DOWN = '\x1b[B'
/** For a menu whose cursor rests on its no: to its yes, and Enter there. */
export const DOWN_AND_ENTER = `${DOWN}\r`

/** A line drawn over the whole width. */
export const RULE = /^\s*─{10,}/

/**
 * An edge of a box that is only coloured, as its rows are up to their ends. Terminals draw some emoji wider than agents
 * think, and a part of them stays there.
 */
export const SHADE = /^[ \p{Emoji}\p{Emoji_Component}]{10,}$/u
