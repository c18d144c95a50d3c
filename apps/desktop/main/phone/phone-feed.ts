import type { BridgeClient } from '../relay/bridge-client.ts'

/** What is typed comes back in a few letters; that much never waits. */
const ECHO_LENGTH = 4096
/** Between pieces of joined output. Some 1.5 MB go out in a second, far more than a phone can draw. */
const PAUSE_MS = 20
/** When more than this waits, it is left out, and the screen is drawn anew in its place. */
const MOST_HELD = 2 * 1024 * 1024
/** While a program prints without end, only its screen is of use: this often, and nothing in between. */
const DRAWING_INTERVAL_MS = 500

/** Empties the screen of the phone, with everything above it and all modes. */
const RESET = '\x1bc'

type PhoneLine = Pick<BridgeClient, 'isBridgeConnected' | 'catchingUp'>

/**
 * Brings the output of one terminal to the phone, no faster than the line takes it and somebody could read it. The program
 * never waits for that: where something had to be left out, a reset and the present screen follow.
 */
export class PhoneFeed {
  readonly #line: PhoneLine
  readonly #send: (data: string) => void
  readonly #draw: () => Promise<string> | string
  #held: string[] = []
  #heldLength = 0
  #hasGap = false
  #lastScreen: Promise<string> | string | undefined
  #draining: Promise<void> | undefined

  /** `draw` answers the text that draws the terminal's present screen. */
  constructor(line: PhoneLine, send: (data: string) => void, draw: () => Promise<string> | string) {
    this.#line = line
    this.#send = send
    this.#draw = draw
  }

  add(data: string): void {
    if (this.#hasGap) return
    if (!this.#draining && data.length <= ECHO_LENGTH && !this.#line.catchingUp()) {
      this.#send(data)
      return
    }
    this.#held.push(data)
    this.#heldLength += data.length
    if (this.#heldLength > MOST_HELD) this.#leaveOut()
    this.#draining ??= this.#drain()
  }

  /** Nobody knows what the phone has got of the output so far: after a lost connection. */
  redraw(): void {
    this.#leaveOut()
    this.#draining ??= this.#drain()
  }

  /** The terminal has ended, and its screen goes with it. Settles when the phone has been sent everything. */
  async end(): Promise<void> {
    if (this.#hasGap) this.#lastScreen = this.#draw()
    await this.#draining
  }

  #leaveOut(): void {
    this.#held = []
    this.#heldLength = 0
    this.#hasGap = true
  }

  async #drain(): Promise<void> {
    while (this.#hasGap || this.#held.length > 0) {
      for (let busy = this.#line.catchingUp(); busy; busy = this.#line.catchingUp()) await busy
      if (!this.#line.isBridgeConnected()) break
      if (this.#hasGap) await this.#drawAnew()
      else this.#send(this.#takeOldest())
      await pause(PAUSE_MS)
    }
    this.#draining = undefined
  }

  async #drawAnew(): Promise<void> {
    // the drawing holds what came until now; what comes from now on follows it
    this.#hasGap = false
    const screen = await (this.#lastScreen ?? this.#draw())
    if (!this.#hasGap) this.#send(RESET + screen)
    await pause(DRAWING_INTERVAL_MS)
  }

  #takeOldest(): string {
    const data = this.#held.shift() ?? ''
    this.#heldLength -= data.length
    return data
  }
}

function pause(ms: number): Promise<void> {
  return new Promise((resolve) => setTimeout(resolve, ms).unref())
}
