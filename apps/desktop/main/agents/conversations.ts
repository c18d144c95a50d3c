import { realpathSync } from 'node:fs'
import { join } from 'node:path'
import { entriesOf } from '../kit/folder-look.ts'
import type { Places } from './places.ts'

/** Where an agent keeps its conversations, and how its command continues one. `words` stand behind the program. */
export interface Conversations {
  /** One to continue in this folder. What can't be judged may throw: that counts as a yes. */
  has(cwd: string, places: Places): boolean
  /** Where its transcripts name the model: they tell what worked in a folder before Pelora kept reports. */
  readonly transcripts?: Transcripts
  readonly switches: Switches
  continuesOne(words: readonly string[]): boolean
  /**
   * What the command needs besides, so that the conversation asks its provider for a model of now and not for the one with
   * which it began.
   */
  continuedWith?(words: readonly string[], cwd: string, places: Places): Promise<string>
  /** The same words for a fresh conversation. */
  fresh(words: readonly string[]): readonly string[]
  /** What stands right behind the program to go on with a certain one. */
  certain(conversation: string): string
  /** The one that this process of the agent has open: its user may have gone there without a word. */
  openIn?(pid: number, places: Places): string | undefined
}

/** Which words belong to an agent's switches, by its `--help`. All others are said to it. */
export interface Switches {
  /** Each takes the word behind it. */
  readonly one: string
  /** They take all words up to the next switch. */
  readonly several?: string
  /** They hold a message, or belong to one. */
  readonly said: RegExp
}

/** The words without anything that is said to the agent. */
export function onlySwitches(words: readonly string[], { one, several = '', said }: Switches): readonly string[] {
  let taken = 0
  return words.filter((word) => {
    const takesOne = one.split(/\s+/).includes(word)
    if (isArgument(word) && !takesOne) return taken-- > 0
    taken = several.split(/\s+/).includes(word) ? words.length : Number(takesOne)
    return !said.test(word)
  })
}

/** One file for each conversation. */
export interface Transcripts {
  folder(cwd: string, places: Places): string
  read(file: string): Promise<Transcript>
}

export interface Transcript {
  readonly first: number
  readonly last: number
  /** Empty while no model has answered. */
  readonly model: string
}

/** Agents know a folder that was reached through a link by its own name. */
export function realFolder(cwd: string): string {
  try {
    return realpathSync(cwd)
  } catch {
    return cwd
  }
}

const SEARCH_DEPTH = 3

export function holdsFile(folder: string, name: RegExp, depth = SEARCH_DEPTH): boolean {
  const entries = entriesOf(folder)
  if (entries.some((entry) => entry.isFile && name.test(entry.name))) return true
  return depth > 0 && entries.some((entry) => entry.isFolder && holdsFile(join(folder, entry.name), name, depth - 1))
}

const RESUME_SWITCHES = new Set(['-c', '--continue', '-r', '--resume'])
/** These name the conversation in the word behind them. */
const SWITCHES_WITH_ARGUMENT = new Set(['-r', '--resume'])

/** Three of the agents use the same switches. */
export const bySwitches: Pick<Conversations, 'continuesOne' | 'fresh' | 'certain'> = {
  continuesOne: (words) => words.some((word) => RESUME_SWITCHES.has(word.toLowerCase())),
  fresh: withoutResumeSwitches,
  certain: (conversation) => `--resume ${conversation}`,
}

function withoutResumeSwitches(words: readonly string[]): readonly string[] {
  return words.filter((word, index) => {
    if (RESUME_SWITCHES.has(word.toLowerCase())) return false
    const before = words[index - 1]?.toLowerCase() ?? ''
    if (!RESUME_SWITCHES.has(before) || !isArgument(word)) return true
    // a quoted text behind "continue" is what the user wants to say there
    return !SWITCHES_WITH_ARGUMENT.has(before) && (index > 1 || /^["']/.test(word))
  })
}

export function isArgument(word: string | undefined): boolean {
  return word !== undefined && !word.startsWith('-')
}
