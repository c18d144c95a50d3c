/** Which project's rounds are counted. */
export interface RoundScope {
  readonly cwd: string
  readonly cliCmd?: string
}

export type RoundsByDay = Readonly<Record<string, number>>

interface Wish {
  readonly days: number
  readonly scope: RoundScope | undefined
}

type Ask = (days: number, scope: RoundScope | undefined) => Promise<RoundsByDay | undefined>

/** Loads how much was coded on each day: one request at a time, and only for more days or another project than before. */
export class RoundCounts {
  readonly #ask: Ask
  readonly #onRounds: (rounds: RoundsByDay | undefined) => void
  #wish: Wish = { days: 0, scope: undefined }
  #loadedDays = 0
  #busy = false

  constructor(ask: Ask, onRounds: (rounds: RoundsByDay | undefined) => void) {
    this.#ask = ask
    this.#onRounds = onRounds
  }

  async want(days: number, scope: RoundScope | undefined): Promise<void> {
    if (!isSameScope(scope, this.#wish.scope)) {
      this.#wish = { days, scope }
      this.#loadedDays = 0
      this.#onRounds(undefined)
    } else if (days > this.#wish.days) this.#wish = { days, scope: this.#wish.scope }
    if (this.#busy) return
    this.#busy = true
    try {
      await this.#load()
    } finally {
      this.#busy = false
    }
  }

  async #load(): Promise<void> {
    while (this.#wish.days > this.#loadedDays) {
      const { days, scope } = this.#wish
      const rounds = await this.#ask(days, scope)
      if (scope !== this.#wish.scope) continue
      if (!rounds) return
      this.#loadedDays = days
      this.#onRounds(rounds)
    }
  }
}

function isSameScope(one: RoundScope | undefined, other: RoundScope | undefined): boolean {
  return one?.cwd === other?.cwd && one?.cliCmd === other?.cliCmd
}
