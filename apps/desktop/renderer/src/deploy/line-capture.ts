import { isTerminalReport, REMOTE_PROMPT, stripControlSequences } from '@kelvaron/shared'
import { commandsIn } from '@kelvaron/shared/command-line'
import type { ShownLine } from '../emulator/shown-line.ts'

/** What a chunk of output holds when the remote shell has come to its prompt. */
const SHOWS_PROMPT = /[$#❯%>]\s*$|[$#❯%]\s/
/** A login that prints this much has come to its end, whatever its prompt looks like. */
const LOGGED_IN_AFTER = 500

const PROMPT_END = /[$#❯%>]\s$/
/** `$ `, or one word before the mark, such as `web-01% `. */
const USUAL_PROMPT = /^\s*\S*[$#❯%>]\s+/
/** Whatever is typed behind these is an answer to a program. */
const QUESTION_END = /[:：?？)\]]\s*$/
const SECRET_QUESTION = /(?:password|passwd|passphrase|密码|口令)[^:：]*[:：]\s*$/i

/** The keys of one line that the user has ended. */
interface EnteredLine {
  readonly typed: string
  /** Nothing but plain characters was typed: they are the command, whatever the screen shows of them by now. */
  readonly isExact: boolean
  /** What stood before the cursor when the line was begun. */
  readonly prompt: string
  /** What stood at the end of the line by then: some shells show the time there. */
  readonly rightPrompt: string
  /** It was ended while the screen asked for a password. */
  readonly isSecret: boolean
}

/** How shells say that a folder can't be entered. No prompt stands before it. */
const NOT_ENTERED = /^[^$#%>❯]*\bcd: /

const CTRL_C = '\x03'
const BACKSPACES = '\x7f\b'

/**
 * Finds out which commands the user gives to a remote shell. A line counts once the shell has shown it behind its
 * prompt: passwords are never shown, answers to programs stand behind a question, and what the shell completed or
 * recalled is on the screen alone.
 */
export class LineCapture {
  readonly #onCommand: (command: string) => void
  #isReady = false
  #received = 0
  #typed = ''
  #isExact = true
  #prompt: string | undefined
  #rightPrompt = ''
  #entered: EnteredLine[] = []
  #continued = ''
  /** A `cd` counts once it is known that the shell has gone there: all that follows would run elsewhere. */
  #leaving: string | undefined

  constructor(onCommand: (command: string) => void) {
    this.#onCommand = onCommand
  }

  /** Answers whether the login is over; until then nothing is a command. */
  receive(output: string): boolean {
    if (this.#isReady) return true
    this.#received += output.length
    this.#isReady = this.#received > LOGGED_IN_AFTER || SHOWS_PROMPT.test(stripControlSequences(output))
    return this.#isReady
  }

  /** Keys or a paste, with the line that the cursor is in; none while a program has the whole screen for itself. */
  input(data: string, line: ShownLine | undefined, isPasted = false): void {
    if (!isPasted && isTerminalReport(data)) return
    if (!line) {
      this.#beginLine()
      return
    }
    if (!this.#isReady) {
      this.#isExact = /[\r\n]$/.test(data)
      return
    }
    if (this.#prompt === undefined) {
      this.#prompt = line.text.slice(0, line.cursor)
      this.#rightPrompt = line.text.slice(line.cursor).trim()
    }
    // an arrow or another key that moves about in the line
    if (data.startsWith('\x1b') && !isPasted) this.#isExact = false
    else for (const character of data) this.#type(character, line)
    // begun in the middle of a paste, before its prompt was there
    if (this.#typed) this.#prompt ??= ''
  }

  /** The cursor has left a line downwards: the shell has taken it, or a program has printed it. */
  lineLeft({ text, isFull }: ShownLine): void {
    if (isFull) return
    if (text.trim()) this.#settleLeaving(text)
    if (SECRET_QUESTION.test(text)) this.#forgetSecret()
    for (const [at, line] of this.#entered.entries()) {
      const command = commandIn(text, line)
      if (!command) continue
      this.#entered = this.#entered.slice(at + 1)
      this.#report(command)
      return
    }
  }

  get isWaiting(): boolean {
    return this.#entered.length > 0 || this.#leaving !== undefined
  }

  /** All output so far is on the screen, up to the line with the cursor. */
  outputShown(line: ShownLine | undefined): void {
    if (line?.text.trim() && !NOT_ENTERED.test(line.text)) this.#settleLeaving(line.text)
  }

  #settleLeaving(answer: string): void {
    const command = this.#leaving
    this.#leaving = undefined
    if (command !== undefined && !NOT_ENTERED.test(answer)) this.#onCommand(command)
  }

  /** The question was answered by the first line that was ended there, else by one that was typed ahead. */
  #forgetSecret(): void {
    const at = Math.max(
      0,
      this.#entered.findIndex(({ isSecret }) => isSecret),
    )
    const secret = this.#entered[at]?.typed
    this.#entered = this.#entered.slice(at + 1).filter(({ typed }) => typed !== secret)
  }

  #type(character: string, { text }: ShownLine): void {
    if (character === '\r' || character === '\n') {
      if (this.#typed.trim() || !this.#isExact) {
        this.#entered.push({
          typed: this.#typed.trim(),
          isExact: this.#isExact,
          prompt: this.#prompt ?? '',
          rightPrompt: this.#rightPrompt,
          isSecret: SECRET_QUESTION.test(text),
        })
      }
      this.#beginLine()
    } else if (character === CTRL_C) {
      this.#beginLine()
      this.#entered = []
      this.#continued = ''
    } else if (BACKSPACES.includes(character)) {
      this.#typed = [...this.#typed].slice(0, -1).join('')
    } else if (character < ' ') {
      this.#isExact = false
    } else {
      this.#typed += character
    }
  }

  #beginLine(): void {
    this.#typed = ''
    this.#isExact = true
    this.#prompt = undefined
    this.#rightPrompt = ''
  }

  /** A line that ends in a backslash goes on in the next. */
  #report(command: string): void {
    this.#continued += command.replace(/\\$/, '')
    if (command.endsWith('\\')) return
    const whole = this.#continued
    this.#continued = ''
    if (commandsIn(whole)[0]?.program === 'cd') this.#leaving = whole
    else this.#onCommand(whole)
  }
}

/** The command that the shell shows in this line, if it is the one that was entered. */
function commandIn(whole: string, { typed, isExact, prompt, rightPrompt }: EnteredLine): string | undefined {
  const end = whole.trimEnd()
  const text = rightPrompt && end.endsWith(rightPrompt) ? end.slice(0, -rightPrompt.length).trimEnd() : whole
  const isBehindPrompt = prompt.trim() !== '' && !QUESTION_END.test(prompt) && text.startsWith(prompt)
  const shown = isBehindPrompt ? text.slice(prompt.length).trim() : behindUsualPrompt(text)
  if (!isExact) return shown
  return (shown !== undefined && looksLike(shown, typed)) || isShownTwice(text, typed) ? typed : undefined
}

/** Typed while another command ran: first it stands there alone, then the prompt comes behind it, and it once more. */
function isShownTwice(text: string, typed: string): boolean {
  const before = text.slice(0, -typed.length)
  return text.endsWith(typed) && PROMPT_END.test(before) && before[0] === typed[0]
}

/** For a line that was begun before the prompt was there. */
function behindUsualPrompt(text: string): string | undefined {
  const prompt = REMOTE_PROMPT.exec(text) ?? USUAL_PROMPT.exec(text)
  return prompt ? text.slice(prompt.index + prompt[0].length).trim() || undefined : undefined
}

/** Simple shells show question marks for everything but plain letters. */
function looksLike(shown: string, typed: string): boolean {
  const plain = (text: string) => text.replace(/[^\x20-\x7e]/gu, '?')
  return shown === typed || plain(shown) === plain(typed)
}

const PASSWORD_PROMPT = /(?:password|passwd|passphrase)[^\r\n:：]*[:：][^\S\n]*(?=\r?\n|$)/gi

/** On the first connection the client asks, in English, whether this is the right server. */
export function asksAboutHost(login: string): boolean {
  return /continue connecting \(yes\/no[^\n]*$/.test(stripControlSequences(login))
}

/** The first question of a login is answered with the stored password; a second one means that it was refused. */
export function asksPasswordAgain(login: string): boolean {
  return (stripControlSequences(login).match(PASSWORD_PROMPT)?.length ?? 0) > 1
}
