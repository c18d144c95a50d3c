/** Only steps of the same kind grow together into one. */
export type EditKind = 'insert' | 'delete' | 'other'

/** After a pause of this length, typing begins a new step. */
const MERGE_MS = 700
const MOST_STEPS = 200
/** In all steps together, counted by their `size`. */
const MOST_CHARACTERS = 8_000_000

/** The steps that undo and redo go through. The browser's own history knows nothing of chips. */
export class ComposeHistory<Snapshot extends { readonly size: number }> {
  #steps: Snapshot[]
  #index = 0
  #kind: EditKind = 'other'
  #time = 0

  constructor(first: Snapshot) {
    this.#steps = [first]
  }

  push(snapshot: Snapshot, kind: EditKind, now: number): void {
    const continues =
      kind !== 'other' &&
      kind === this.#kind &&
      now - this.#time < MERGE_MS &&
      this.#index > 0 &&
      this.#index === this.#steps.length - 1
    this.#steps.splice(continues ? this.#index : this.#index + 1)
    this.#steps.push(snapshot)
    this.#dropOldest()
    this.#index = this.#steps.length - 1
    this.#kind = kind
    this.#time = now
  }

  undo(): Snapshot | undefined {
    return this.#go(-1)
  }

  redo(): Snapshot | undefined {
    return this.#go(1)
  }

  #go(by: -1 | 1): Snapshot | undefined {
    const snapshot = this.#steps[this.#index + by]
    if (!snapshot) return undefined
    this.#index += by
    this.#kind = 'other'
    return snapshot
  }

  #dropOldest(): void {
    let total = this.#steps.reduce((sum, { size }) => sum + size, 0)
    while (this.#steps.length > 1 && (this.#steps.length > MOST_STEPS || total > MOST_CHARACTERS)) {
      total -= this.#steps.shift()?.size ?? 0
    }
  }
}

/** How an input event counts; `inputType` is the browser's name for what happened. */
export function editKindOf(inputType: string): EditKind {
  if (/^insert(?:Text|CompositionText|ReplacementText)$/.test(inputType)) return 'insert'
  return /^delete(?:Content|Word|SoftLine|HardLine)/.test(inputType) ? 'delete' : 'other'
}
