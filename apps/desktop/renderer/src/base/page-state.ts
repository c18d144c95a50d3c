/** A state that outlives the components that show it, with `useSyncExternalStore(it.subscribe, it.state)`. */
export class PageState<State extends object> {
  #state: State
  readonly #listeners = new Set<() => void>()

  constructor(state: State) {
    this.#state = state
  }

  readonly state = (): State => this.#state

  readonly subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener)
    return () => this.#listeners.delete(listener)
  }

  /** Somebody shows it. */
  isWatched(): boolean {
    return this.#listeners.size > 0
  }

  protected set(change: Partial<State>): void {
    this.put(change)
    this.draw()
  }

  /** Shown with the next drawing. */
  protected put(change: Partial<State>): void {
    this.#state = { ...this.#state, ...change }
  }

  protected draw(): void {
    for (const listener of this.#listeners) listener()
  }
}
