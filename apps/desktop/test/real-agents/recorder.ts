import { homedir, hostname } from 'node:os'
import { setTimeout as wait } from 'node:timers/promises'
import { gzipSync } from 'node:zlib'
import { spawn } from '@lydell/node-pty'
import xterm from '@xterm/headless'
import { STATE_REPORT_ANSWER } from '../../main/sensing/agent-reports.ts'
import { waitFor } from '../support/wait-for.ts'
import type { Step } from './recorded-scenes.ts'
import { screenLines } from './screen-lines.ts'

/** Agents take an Enter within some 30 ms of the last letter for part of a paste. */
const LETTER_MS = 25
const BEFORE_ENTER_MS = 150

/** Agents draw an answer's end, and some ask the model once more, within this time. */
const QUIET_MS = 2000

/** What a scene waits for. */
interface RecordedModel {
  readonly asked: { readonly length: number }
  readonly quietMs: number
  onAnswer(what: string): void
}

interface RecorderOptions {
  readonly cwd: string
  readonly env: Readonly<Record<string, string>>
  readonly size: readonly [cols: number, rows: number]
  readonly model: RecordedModel
  readonly ready: RegExp
  readonly question: RegExp
}

/** A terminal that keeps what is drawn, typed and resized in it, as asciicast v2. */
export class Recorder {
  readonly #events: (readonly [time: number, type: 'o' | 'i' | 'r' | 'm', data: string])[] = []
  readonly #startedAt = performance.now()
  readonly #options: RecorderOptions
  readonly #screen
  readonly #pty
  /** How often the model had been asked when the last message was begun. */
  #askedBefore = 0

  constructor(options: RecorderOptions) {
    this.#options = options
    const [cols, rows] = options.size
    this.#screen = new xterm.Terminal({ cols, rows, allowProposedApi: true })
    const { cwd, env } = options
    this.#pty = spawn('bash', [], { name: 'xterm-256color', cols, rows, cwd, env: { ...env } })
    // a terminal answers what the agent asks it
    this.#screen.onData((data) => this.#pty.write(data))
    this.#screen.parser.registerOscHandler(7501, (data) => {
      if (data === '?') this.#pty.write(STATE_REPORT_ANSWER)
      return true
    })
    this.#pty.onData((data) => {
      this.#note('o', data)
      this.#screen.write(data)
    })
    options.model.onAnswer = (what) => this.#note('m', `model: ${what}`)
  }

  async play(step: Step): Promise<void> {
    const { model, ready, question } = this.#options
    switch (step[0]) {
      case 'start':
        // no input: whoever replays this has no user at the shell
        this.#pty.write(`${step[1]}\r`)
        await this.#shows(step[2] === 'question' ? question : ready)
        return wait(1500)
      case 'say':
        await this.play(['type', step[1]])
        await this.play(['press', '\r'])
        return this.play(['asked'])
      case 'asked':
        await waitFor(() => model.asked.length > this.#askedBefore, 'the model to be asked')
        return
      case 'type':
        this.#askedBefore = model.asked.length
        for (const letter of step[1]) {
          this.#write(letter)
          await wait(LETTER_MS)
        }
        return wait(BEFORE_ENTER_MS)
      case 'paste':
        return this.#write(`\x1b[200~${step[1]}\x1b[201~`)
      case 'press':
        this.#write(step[1])
        return wait(BEFORE_ENTER_MS)
      case 'wait':
        return wait(step[1] * 1000)
      case 'answered': {
        // the key before this may let the agent ask once more
        const from = performance.now()
        const isQuiet = () => Math.min(model.quietMs, performance.now() - from) > QUIET_MS
        await waitFor(isQuiet, 'the end of the answer', 60_000)
        return
      }
      case 'mark':
        return this.#note('m', step[1])
      case 'resize':
        this.#note('r', `${step[1]}x${step[2]}`)
        this.#pty.resize(step[1], step[2])
        return this.#screen.resize(step[1], step[2])
    }
  }

  /** The recording, packed. It names nothing of this machine. */
  pack(title: string, version: string): Buffer {
    const [width, height] = this.#options.size
    const header = { version: 2, width, height, title, env: { TERM: 'xterm-256color' }, agentVersion: version }
    const text = [header, ...this.#events].map((line) => JSON.stringify(line)).join('\n')
    const found = [homedir(), process.cwd(), `@${hostname()}`].find((name) => text.includes(name))
    if (found) throw new Error(`The recording ${title} holds ${found}`)
    return gzipSync(text, { level: 9 })
  }

  /** What stands on the screen, for whoever looks for a fault. */
  screen(): string {
    return screenLines(this.#screen).join('\n')
  }

  /** The same between two frames: what is being drawn holds parts of both. */
  async frame(): Promise<string> {
    let frame = ''
    await waitFor(() => {
      frame = this.screen()
      return !this.#screen.modes.synchronizedOutputMode
    }, 'the end of a frame')
    return frame
  }

  close(): void {
    this.#options.model.onAnswer = () => {}
    this.#pty.kill('SIGHUP')
    this.#screen.dispose()
  }

  #write(data: string): void {
    this.#note('i', data)
    this.#pty.write(data)
  }

  async #shows(pattern: RegExp): Promise<void> {
    await waitFor(
      () => pattern.test(this.screen()),
      () => `${pattern} on this screen:\n${this.screen()}`,
    )
  }

  #note(type: 'o' | 'i' | 'r' | 'm', data: string): void {
    this.#events.push([Math.round(performance.now() - this.#startedAt) / 1000, type, data])
  }
}
