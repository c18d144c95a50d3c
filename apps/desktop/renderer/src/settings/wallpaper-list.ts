import { filledText, listOf, readJson, record } from '@kelvaron/shared'
import type { BackgroundImageEntry } from '../base/theme-manager.ts'

type List = readonly BackgroundImageEntry[]

const wallpapers = listOf(record({ id: filledText, dataUrl: filledText }))

/** The list with each picture of `more` that it does not have yet. */
export function withMissing(list: List, more: List): List {
  return [...list, ...more.filter((entry) => !list.some((known) => known.dataUrl === entry.dataUrl))]
}

interface WallpaperStore {
  /** undefined: the list could not be read. */
  readonly read: () => Promise<string | null | undefined>
  readonly write: (text: string) => void
  readonly newId: () => string
  readonly defaults: List
}

/** The pictures offered as backgrounds. Keeps what is stored safe from a list that could not be read. */
export class WallpaperList {
  readonly #store: WallpaperStore
  #list: List = []
  #readable = false

  constructor(store: WallpaperStore) {
    this.#store = store
  }

  /** The list to show. The current background always has its card. */
  async load(current: string | null): Promise<List> {
    this.#list = current ? [{ id: this.#store.newId(), dataUrl: current }] : []
    await this.#readStored()
    return this.#list
  }

  /** Changes the list and stores it. After a failed read the change is made to what is stored, or else only shown. */
  async change(edit: (list: List) => List): Promise<List> {
    if (!this.#readable) await this.#readStored()
    this.#list = edit(this.#list)
    if (this.#readable) this.#save()
    return this.#list
  }

  /** Takes over what is stored. Pictures that are shown already keep their place in it or stand in front. */
  async #readStored(): Promise<void> {
    const text = await this.#store.read()
    if (text === undefined) return
    this.#readable = true
    const stored = readJson(wallpapers, text ?? '')
    const shown = this.#list
    const list = stored ?? this.#store.defaults
    const missing = shown.filter((entry) => !list.some((known) => known.dataUrl === entry.dataUrl))
    // A card that is on the screen keeps its id, or a press on its button would mean nothing.
    this.#list = [...missing, ...list.map((entry) => shown.find(({ dataUrl }) => dataUrl === entry.dataUrl) ?? entry)]
    if (!stored || missing.length > 0) this.#save()
  }

  #save(): void {
    this.#store.write(JSON.stringify(this.#list))
  }
}
