import { createHash } from 'node:crypto'

/** A stored value that doesn't open for this user. It equals no text, and is kept as it stands. */
export interface UnreadableValue {
  readonly stored: string
}

export type WrittenValue = string | UnreadableValue
/** Null: the key was absent. */
export type PriorValue = WrittenValue | null

/** An agent's file as it was before our first switch, word for word. */
export interface KeptFile {
  readonly text: WrittenValue
  /** Tells what we wrote there last from what somebody else has made of it. */
  readonly written: string
}

/** What a switch has written into an agent's files, and what stood there before. Every way back rests on this. */
export interface ProviderWriteState {
  readonly activeId: string
  readonly writtenKeys: Readonly<Record<string, WrittenValue>>
  /** From before the first switch, however many followed. */
  readonly priorValues: Readonly<Record<string, PriorValue>>
  /** Tables of a TOML file that are ours. */
  readonly sections?: readonly string[]
  /** By file name, as long as nobody else changes the file. */
  readonly files?: Readonly<Record<string, KeptFile>>
  readonly at: string
}

/** Collects what one switch writes. */
export class WriteRecord {
  /** Of the switch before, if the agent is switched already. */
  readonly previous: ProviderWriteState | null
  readonly #written: Record<string, string> = {}
  readonly #prior: Record<string, PriorValue>
  readonly #files: Record<string, KeptFile> = {}
  /** The tables of a TOML file that are ours now. */
  sections: readonly string[] | undefined

  constructor(previous: ProviderWriteState | null) {
    this.previous = previous
    this.#prior = { ...previous?.priorValues }
  }

  /**
   * Remembers what a key held before our first switch. A value that we were about to write anyway was a provider set by
   * hand and is now taken over: the way back removes it.
   */
  notePrior(key: string, current: string | null, next?: string): void {
    if (!(key in this.#prior)) this.#prior[key] = current === next ? null : current
  }

  priorOf(key: string): PriorValue {
    return this.#prior[key] ?? null
  }

  forgetPrior(key: string): void {
    this.#prior[key] = null
  }

  noteWritten(key: string, value: string): void {
    this.#written[key] = value
  }

  /** `before` is undefined for a new file. */
  noteFile(name: string, before: string | undefined, after: string): void {
    const text = this.previous ? originalOf(this.previous, name, before) : before
    if (text !== undefined) this.#files[name] = { text, written: fingerprint(after) }
  }

  /** The provider before wrote this key and this one doesn't. */
  isStale(key: string): boolean {
    return this.previous !== null && key in this.previous.writtenKeys && !(key in this.#written)
  }

  finish(activeId: string, now: number): ProviderWriteState {
    return {
      activeId,
      writtenKeys: this.#written,
      priorValues: this.#prior,
      ...(this.sections && { sections: this.sections }),
      files: this.#files,
      at: new Date(now).toISOString(),
    }
  }
}

/** The file's text from before our first switch; nothing when somebody else has changed the file since. */
export function originalOf(state: ProviderWriteState, name: string, current: string | undefined): string | undefined {
  const kept = state.files?.[name]
  if (typeof kept?.text !== 'string' || current === undefined) return undefined
  return kept.written === fingerprint(current) ? kept.text : undefined
}

function fingerprint(text: string): string {
  return createHash('sha256').update(text).digest('base64')
}

export type RestoreStep = { readonly to: string | null } | 'keep' | 'skip'

/** What the way back does to one key: only a value that is still ours is changed. `skip`: someone else has changed it. */
export function restoreStep(state: ProviderWriteState, key: string, current: string | null): RestoreStep {
  const prior = state.priorValues[key] ?? null
  const written = state.writtenKeys[key]
  if (current === prior) return 'keep'
  if (prior !== null && typeof prior !== 'string') return 'skip'
  const isOurs = written === undefined ? current === null : current === written
  return isOurs ? { to: prior } : 'skip'
}
