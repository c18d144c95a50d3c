import { randomTail } from '@kelvaron/shared'
import { steadyNow } from '../../kit/clock.ts'
import { CommandOutput } from './command-output.ts'
import { isAboutOwnFile, mayOpenShell } from './command-rules.ts'
import { LineFeed } from './line-feed.ts'
import {
  looksLikePrompt,
  mayAsk,
  passwordQuestionsIn,
  promptRequest,
  type Question,
  questionIn,
} from './remote-shell-text.ts'
import type { LineListener } from './transport.ts'

/** The shell still draws its prompt, or a line typed before goes on at once. */
const SETTLE_MS = 30
/** What runs in the background may never be silent. */
const LONGEST_SETTLE_MS = 300

/** What was typed has not been seen, whatever else has come. */
const NO_ECHO_MS = 3000

const LIKELY_PROMPT_MS = 300
const UNKNOWN_PROMPT_MS = 2600
/** A shell that was asked for our prompt and doesn't show it by now was not there yet. */
const PROMPT_AGAIN_MS = 5000
const MOST_PROMPT_REQUESTS = 3
/** What was asked for it behind a command, and is silent for so long, is no shell. A busy server takes its time. */
const NO_SHELL_MS = 20_000

const QUESTION_MS = 700
/** What only may be a question, such as `Unpacking: `. */
const DOUBTFUL_QUESTION_MS = 5000
const INNER_PROMPT_MS = 1500
const MOST_ANSWERS = 10
/** Builds print now and then. */
const PRINTING_MS = 90_000

/** Simple shells take no longer line, and run the beginning of one. */
const MOST_BYTES = 4000
const MOST_BYTES_IN_BUSYBOX = 1000

export type CommandEnd = {
  /** Without the typed command and the prompt. */
  readonly output: string
} & (
  | { readonly state: 'free'; readonly status: number }
  /** The command waits for an answer. */
  | { readonly state: 'asks'; readonly question: Question }
  /** The time is over, and the command still runs. Not even its echo has come when the connection is `silent`. */
  | { readonly state: 'late'; readonly sign: 'prints' | 'runs' | 'silent' }
  | { readonly state: 'gone' }
  | { readonly state: 'stopped' }
)

type End = CommandEnd extends infer Each ? (Each extends unknown ? Omit<Each, 'output'> : never) : never

/** What a shell has noted of itself before its prompt. */
export interface Note {
  /** Of the state that it has kept on the server; 0 when that was impossible. */
  readonly serial: number
  readonly processId: string
  readonly folder: string
}

interface Prompt {
  readonly at: number
  /** Of the command before it. */
  readonly status: number
}

/** Why a command can't be typed as it is, whatever the shell. */
export function untypeable(command: string, mostBytes = MOST_BYTES): string | undefined {
  if (/[\x00-\x08\x0a-\x1f\x7f]/.test(command)) return '命令里有换行或控制字符：每行只能写一条命令'
  const isTooLong = Buffer.byteLength(command) > mostBytes
  return isTooLong ? `命令太长（超过 ${mostBytes} 字节）：请写成服务器上的脚本再执行` : undefined
}

/** All that is known of one command, from its typing to the prompt behind it. */
class Turn {
  readonly command: string
  readonly output: CommandOutput
  readonly lines: LineFeed | undefined
  /** Prompts up to there have been seen. */
  readTo = 0
  /** The shell's prompt has come back. */
  back: Prompt | undefined
  /** Only a prompt with this serial shows that the shell has read everything. */
  awaited = 0
  /** Answers were typed that the command may have left to the shell. */
  hasTypedAhead = false
  /** How many were given in the user's name. */
  answers = 0
  /** What was printed up to here has had its answer, or was shown to the user. */
  answeredTo = 0
  /** What may be the prompt of a shell that the command has opened. */
  innerPrompt: { readonly line: string; readonly place: number } | undefined
  /** How often our prompt was asked for, and when last. */
  requests = 0
  requestedAt = 0

  constructor(command: string, onLine: LineListener | undefined) {
    this.command = command
    this.output = new CommandOutput(command)
    this.lines = onLine && new LineFeed(onLine)
  }
}

/**
 * A shell behind an SSH client in a terminal. It gets a prompt of our own, which no program can print by accident: the
 * command has ended when it comes back, and it says how. Nothing is typed before, but answers to what a command asks.
 */
export class RemoteShell {
  readonly #write: (keys: string) => boolean
  readonly #name = `pl-${randomTail(8)}`
  /** Others may have put something before it, such as `(venv)`. */
  readonly #prompt = new RegExp(
    `(?:\\([^()\\s]+\\) )?\\[${this.#name}:(\\d*):(\\d+)(-?)(?: (\\d+) (\\d+) ([^]*?))?\\]\\$`,
    'g',
  )
  /** Stands in each prompt that was asked for, so that an older one can't be taken for it. */
  #serial = 0
  /** Of the last prompt. Nothing: its shell hasn't learnt to note anything. */
  note: Note | undefined
  /** The serial in the prompt of each shell, the inner ones last. */
  #levels: readonly number[] = []
  #state: 'busy' | 'free' | 'gone' = 'busy'
  #turn = new Turn('', undefined)
  #mostBytes = MOST_BYTES
  /** A password for what runs now. A line that dies at that moment no longer hides it. */
  #secret = ''
  /** When anything was typed or printed last. */
  #changedAt = 0
  /** Of whoever waits. */
  #finish: ((end: End) => void) | undefined
  #look: () => number | undefined = () => undefined
  #nextLook: NodeJS.Timeout | undefined

  constructor(write: (keys: string) => boolean) {
    this.#write = write
  }

  /** How many shells there are: `su`, `docker exec` and the like put another one in front of the login's own. */
  get depth(): number {
    return this.#levels.length
  }

  /** `free`: nothing runs, so that a command can be typed. `gone`: the terminal has ended. */
  get state(): 'busy' | 'free' | 'gone' {
    return this.#state
  }

  /** Why the shell in front can't be given this command. */
  untypeable(command: string): string | undefined {
    return untypeable(command, this.#mostBytes)
  }

  /** Whoever holds the terminal types the `secret` at the first question. Not every key asks for its passphrase. */
  login(limitMs: number, secret: 'password' | 'passphrase' | undefined): Promise<CommandEnd> {
    this.#begin('')
    return this.#wait(limitMs, () => this.#lookAtLogin(secret))
  }

  /** Throws when the last command may still run: it would get these keys. */
  run(command: string, limitMs: number, onLine?: LineListener): Promise<CommandEnd> {
    if (this.#state === 'busy') throw new Error('The shell is not known to wait for a command')
    const problem = this.untypeable(command)
    if (problem) throw new Error(problem)
    this.#begin(command, onLine)
    // a tab would ask for completion
    this.#type(`${command.replaceAll('\t', ' ')}\r`)
    return this.wait(limitMs)
  }

  /** Goes on waiting for a command that still runs. */
  wait(limitMs: number): Promise<CommandEnd> {
    return this.#wait(limitMs, () => this.#lookAtCommand())
  }

  /** For the command that still runs: an answer with its Enter, or Ctrl-C. */
  press(keys: string, isSecret = false): void {
    const turn = this.#turn
    if (this.#state === 'free') return
    if (isSecret) this.#secret = keys.trim()
    turn.hasTypedAhead = true
    turn.answeredTo = turn.output.length
    this.#type(keys)
  }

  stop(): void {
    this.#finish?.({ state: 'stopped' })
  }

  /** The terminal has ended. */
  end(): void {
    this.#state = 'gone'
    this.#finish?.({ state: 'gone' })
  }

  /** Everything that the terminal prints. */
  feed(chunk: string): void {
    const turn = this.#turn
    this.#changedAt = steadyNow()
    const output = turn.output.add(this.#secret ? chunk.replaceAll(`${this.#secret}\r`, '\r') : chunk)
    this.#findPrompts()
    // quick commands bring their output and the prompt at once
    const ownLength = Math.max(0, output.length - turn.output.lengthBehindEnd)
    if (turn.requests === 0) turn.lines?.add(output.slice(0, ownLength))
    this.#lookAgain()
  }

  #begin(command: string, onLine?: LineListener): void {
    this.#state = 'busy'
    this.#secret = ''
    this.#turn = new Turn(command, onLine)
    this.#changedAt = steadyNow()
  }

  #type(keys: string): void {
    this.#changedAt = steadyNow()
    if (this.#state !== 'gone' && !this.#write(keys)) this.end()
  }

  async #wait(limitMs: number, look: () => number | undefined): Promise<CommandEnd> {
    if (this.#state === 'gone') return this.#report({ state: 'gone' })
    if (this.#state === 'free') return this.#report({ state: 'free', status: this.#turn.back?.status ?? 0 })
    let limit: NodeJS.Timeout | undefined
    const end = await new Promise<End>((resolve) => {
      this.#finish = resolve
      this.#look = look
      limit = setTimeout(() => resolve({ state: 'late', sign: this.#signOfLife() }), limitMs)
      this.#lookAgain()
    })
    clearTimeout(limit)
    clearTimeout(this.#nextLook)
    this.#finish = undefined
    // half of a question may stand there when the time is over
    if (end.state !== 'late') this.#turn.answeredTo = this.#turn.output.length
    return this.#report(end)
  }

  #signOfLife(): 'prints' | 'runs' | 'silent' {
    if (this.#turn.output.length === 0) return 'silent'
    return steadyNow() - this.#changedAt < PRINTING_MS ? 'prints' : 'runs'
  }

  #report(end: End): CommandEnd {
    const turn = this.#turn
    turn.lines?.end(turn.output.lastLine())
    return { ...end, output: turn.output.text() }
  }

  /** After everything that is printed, and when the silence behind it has lasted long enough to mean something. */
  #lookAgain(): void {
    clearTimeout(this.#nextLook)
    const waitMs = this.#finish && this.#look()
    if (waitMs !== undefined) this.#nextLook = setTimeout(() => this.#lookAgain(), Math.max(1, waitMs))
  }

  #findPrompts(): void {
    const turn = this.#turn
    const { tail, length } = turn.output
    for (const match of tail.matchAll(this.#prompt)) {
      const { 0: prompt, 1: serial, 2: status, 3: busybox, 4: kept, 5: processId, 6: folder = '', index } = match
      const place = length - tail.length + index
      // a shell may draw its prompt anew while a line is typed, such as when a job in the background has ended
      if (place < turn.readTo || turn.output.start < 0 || place < turn.output.start) continue
      turn.readTo = place + prompt.length
      // where a line is full, older Windows begins another, and bash may write the letter there twice
      this.note = processId
        ? { serial: Number(kept), processId, folder: folder.replace(/(.)\r(?=\1)|[\r\n]/g, '') }
        : undefined
      this.#mostBytes = busybox ? MOST_BYTES_IN_BUSYBOX : MOST_BYTES
      // a shell that was only left the look of the prompt has no serial
      const level = serial ? Number(serial) : Number.POSITIVE_INFINITY
      this.#levels = [...this.#levels.filter((outer) => outer < level), level]
      if (level === turn.awaited) turn.awaited = 0
      if (turn.back) continue
      turn.back = { at: steadyNow(), status: Number(status) }
      turn.output.endAt(turn.innerPrompt?.place ?? place)
    }
  }

  /** Each look answers after how long it wants to look again, if nothing is printed before. */
  #lookAtPrompt({ at, status }: Prompt): number | undefined {
    const turn = this.#turn
    const now = steadyNow()
    if (now - this.#changedAt < SETTLE_MS && now - at < LONGEST_SETTLE_MS) return SETTLE_MS
    if (turn.hasTypedAhead) {
      // the shell may still have to read what the command has left; this line comes after that
      turn.hasTypedAhead = false
      turn.awaited = ++this.#serial
      this.#levels = this.#levels.slice(0, -1)
      this.#type(` pl=${this.#serial}\r`)
    }
    if (turn.awaited > 0) return undefined
    this.#state = 'free'
    this.#finish?.({ state: 'free', status })
    return undefined
  }

  #lookAtLogin(secret: 'password' | 'passphrase' | undefined): number | undefined {
    const turn = this.#turn
    if (turn.back) return this.#lookAtPrompt(turn.back)
    const now = steadyNow()
    // it names itself in what it doesn't understand
    if (turn.requests > 0 && /^fish: /m.test(turn.output.tail)) {
      this.#finish?.({ state: 'asks', question: 'more input' })
      return undefined
    }
    if (turn.requests > 0 && now - turn.requestedAt < PROMPT_AGAIN_MS) {
      return PROMPT_AGAIN_MS - (now - turn.requestedAt)
    }
    const line = turn.output.lineSince(turn.answeredTo)
    const asked = passwordQuestionsIn(turn.output.text())
    const question = questionIn(line)
    if (question === 'password' && secret && asked < 2) return undefined
    if (question) return this.#whenQuiet(QUESTION_MS, () => this.#finish?.({ state: 'asks', question }))
    const look = looksLikePrompt(line)
    const request = () => this.#requestPrompt()
    if (look === 'certainly') return this.#whenQuiet(SETTLE_MS, request)
    // a greeting may look like anything
    if (line.trim() === '' || (secret === 'password' && asked === 0)) return undefined
    if (look === 'perhaps' || line.trimEnd().endsWith('>')) return this.#whenQuiet(LIKELY_PROMPT_MS, request)
    if (!mayAsk(line)) return this.#whenQuiet(UNKNOWN_PROMPT_MS, request)
    return this.#whenQuiet(DOUBTFUL_QUESTION_MS, () => this.#finish?.({ state: 'asks', question: 'choice' }))
  }

  #lookAtCommand(): number | undefined {
    const turn = this.#turn
    if (turn.back) return this.#lookAtPrompt(turn.back)
    const line = turn.output.lineSince(turn.answeredTo)
    // half an echo may look like a question
    if (turn.output.start < 0) {
      return turn.output.length > 0 ? this.#whenQuiet(NO_ECHO_MS, () => this.#skipEcho()) : undefined
    }
    // what was asked for our prompt shows it soon, or is no shell
    const hasMorePrompt = line.trimEnd().endsWith(`[${this.#name}]>`)
    if (hasMorePrompt || turn.requests > 0) {
      const afterMs = turn.requests > 0 ? NO_SHELL_MS : SETTLE_MS
      return this.#whenQuiet(afterMs, () => this.#finish?.({ state: 'asks', question: 'more input' }))
    }
    const question = questionIn(line)
    if (question) return this.#whenQuiet(QUESTION_MS, () => this.#answer(line, question))
    const look = looksLikePrompt(line)
    if (look !== 'no' && mayOpenShell(turn.command)) {
      const afterMs = look === 'certainly' ? LIKELY_PROMPT_MS : INNER_PROMPT_MS
      return this.#whenQuiet(afterMs, () => this.#tryInnerShell(line))
    }
    if (!mayAsk(line)) return undefined
    return this.#whenQuiet(DOUBTFUL_QUESTION_MS, () => this.#finish?.({ state: 'asks', question: 'choice' }))
  }

  #skipEcho(): void {
    if (!this.#turn.output.skipEcho()) return
    // a prompt that is found now may be from before the command: only one that is asked for anew will do
    this.#turn.hasTypedAhead = true
    this.#findPrompts()
    this.#lookAgain()
  }

  #whenQuiet(ms: number, act: () => void): number | undefined {
    const leftMs = this.#changedAt + ms - steadyNow()
    if (leftMs > 0) return leftMs
    act()
    return undefined
  }

  #answer(line: string, question: Question): void {
    const turn = this.#turn
    if (question === 'choice' && isAboutOwnFile(line, turn.command) && turn.answers < MOST_ANSWERS) {
      turn.answers += 1
      turn.lines?.add('\n（已自动回答 y）\n')
      this.press('y\r')
    } else this.#finish?.({ state: 'asks', question })
  }

  /** A shell answers an empty line with its prompt, a running program doesn't. Only then is it asked for ours. */
  #tryInnerShell(line: string): void {
    const turn = this.#turn
    const withoutNumbers = (text = '') => text.replace(/\d+/g, '0').trim()
    if (turn.innerPrompt && withoutNumbers(turn.innerPrompt.line) === withoutNumbers(line)) {
      // what comes from here on is no output of the command
      turn.output.endAt(turn.innerPrompt.place)
      this.#requestPrompt()
    } else {
      turn.innerPrompt = { line, place: turn.output.length - line.length }
      this.press('\r')
    }
  }

  #requestPrompt(): void {
    const turn = this.#turn
    if (turn.requests >= MOST_PROMPT_REQUESTS) {
      this.#finish?.({ state: 'asks', question: 'more input' })
      return
    }
    turn.requests += 1
    turn.requestedAt = steadyNow()
    turn.answeredTo = turn.output.length
    turn.hasTypedAhead = false
    turn.awaited = ++this.#serial
    this.#type(`${promptRequest(this.#name, this.#serial)}\r`)
  }
}
