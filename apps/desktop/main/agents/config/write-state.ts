import { createHash } from 'node:crypto'
import { normalizeUrl } from '@kelvaron/shared'
import type { OpenSettings, SettingsFiles } from './agent-settings.ts'

/** A stored value that doesn't open for this user. It equals no text, and is kept as it stands. */
interface UnreadableValue {
  readonly stored: string
}

export type WrittenValue = string | UnreadableValue
/** Null: the key was absent. */
export type PriorValue = WrittenValue | null

/** An agent's file as it was before our first switch, word for word. */
interface KeptFile {
  readonly text: WrittenValue
  /** Tells what we wrote there last from what somebody else has made of it. */
  readonly written: string
  /** What the last switch found there, in case it was interrupted. */
  readonly replaced?: string | undefined
}

/**
 * What a switch writes into an agent's files, and what stood there before. It is on disk before those files change, so
 * that every way back can rest on it.
 */
export interface ProviderWriteState {
  /** Empty after the way back, as long as the files still say something to agents that run (`besideOwn`). */
  readonly activeId: string
  readonly writtenKeys: Readonly<Record<string, WrittenValue>>
  /** Values of ours that the last switch replaces: where it was interrupted, they still stand in the files. */
  readonly replacedKeys?: Readonly<Record<string, WrittenValue>> | undefined
  /** From before the first switch, however many followed. */
  readonly priorValues: Readonly<Record<string, PriorValue>>
  /** By file name, as long as nobody else changes the file. */
  readonly files?: Readonly<Record<string, KeptFile>>
  /** Where they lay behind all links: agents and editors put a file into a link's place, and leave the key there. */
  readonly places?: Readonly<Record<string, string>> | undefined
  readonly at: string
  /** Stands here while the agent's files change: what a crash has cut off is done at the next start. */
  readonly begun?: 'switch' | 'way back' | undefined
}

/** By key; null removes it. */
export type Values = Readonly<Record<string, string | null>>
/** `pointer` is the key that leads the agent to its provider: what stands beside it belongs to that provider. */
type Leading = Pick<SettingsFiles, 'pointer' | 'isCredential'>

/**
 * Whether a key's place is ours to fill: it holds what we wrote, or nothing. Where this computer can't open what we wrote,
 * as after a move to a new one, what stands there counts as that: it could never be taken away otherwise.
 */
export function isOurs(state: ProviderWriteState, key: string, current: string | null): boolean {
  const written = state.writtenKeys[key]
  return current === null || current === written || current === state.replacedKeys?.[key] || typeof written === 'object'
}

/** What a switch changes and what it has to remember. */
export function planSwitch(
  previous: ProviderWriteState | null,
  wanted: Values,
  { pointer, isCredential }: Leading,
  settings: OpenSettings,
): Pick<ProviderWriteState, 'writtenKeys' | 'replacedKeys' | 'priorValues'> & { readonly changes: Values } {
  const writtenKeys: Record<string, string> = {}
  const replacedKeys: Record<string, string> = {}
  const priorValues: Record<string, PriorValue> = { ...previous?.priorValues }
  const changes: Record<string, string | null> = {}
  const provider = settings.get(pointer)
  const isKey = (key: string) => key !== pointer && isCredential(key)
  const keys = Object.keys(wanted).filter(isKey)
  const isKnownKey = (key: string) => keys.some((ours) => wanted[ours] && wanted[ours] === settings.get(key))
  const isSameProvider = normalizeUrl(provider ?? '') === normalizeUrl(wanted[pointer] ?? '')
  // a provider that somebody has set by hand is taken over, and goes with the way back: whole, with its key and its models
  const isTakenOver = !previous && isSameProvider && keys.some(isKnownKey)
  // somebody has led the agent back meanwhile, so what stands there is the user's own again
  const isBack = previous !== null && provider === priorValues[pointer] && provider !== previous.writtenKeys[pointer]

  for (const key of new Set([...Object.keys(wanted), ...Object.keys(priorValues)])) {
    const current = settings.get(key)
    const isKnown = key in priorValues
    const wasOurs = current !== null && isKnown && previous !== null && isOurs(previous, key, current)
    if (!isKnown && (current !== null || wanted[key] !== null)) {
      priorValues[key] = isTakenOver ? null : current
    } else if (isBack && current !== null && !wasOurs) priorValues[key] = current
    if (wasOurs) replacedKeys[key] = current

    const value = wanted[key]
    const prior = priorValues[key] ?? null
    if (typeof value === 'string') writtenKeys[key] = value
    // what only the provider before needed goes back to what it was
    changes[key] = value === undefined ? (typeof prior === 'string' ? prior : null) : value
  }
  return { changes, writtenKeys, replacedKeys, priorValues }
}

export interface WayBack {
  readonly changes: Values
  /** Somebody else has changed these. */
  readonly skipped: readonly string[]
  /** The user had his own here, and this computer can't open them. */
  readonly unopened: readonly string[]
  /** Not everything has its place in the files yet. So the record stays, with these changes. */
  readonly kept: Pick<ProviderWriteState, 'writtenKeys' | 'replacedKeys'> | undefined
  /** Somebody else's provider, which the agent goes on using. */
  readonly elsewhere: string
}

/** Stands in the place of a key that nobody may get; without any, the agent would send its login's. */
export const NO_KEY = 'none'

/**
 * What the way back changes: only values that are still ours. A key goes nowhere but beside the address beside which it
 * stood; as long as somebody else's address is there, it is kept.
 */
export function planWayBack(
  state: ProviderWriteState,
  { pointer, isCredential }: Leading,
  settings: OpenSettings,
): WayBack {
  const { priorValues } = state
  const provider = settings.get(pointer)
  const isElsewhere = provider !== (priorValues[pointer] ?? null) && !isOurs(state, pointer, provider)
  const changes: Record<string, string | null> = {}
  const skipped: string[] = []
  const unopened: string[] = []
  const readable = Object.entries(state.writtenKeys).filter(([, written]) => typeof written === 'string')
  const writtenKeys: Record<string, WrittenValue> = Object.fromEntries(readable)
  const replacedKeys = { ...state.replacedKeys }
  let isKept = false
  for (const [key, prior] of Object.entries(priorValues)) {
    const current = settings.get(key)
    if (current === prior) continue
    const isReadable = prior === null || typeof prior === 'string'
    const isHidden = isElsewhere && isCredential(key)
    const wasOurs = isOurs(state, key, current)
    // beside a key of theirs nothing is left to do where the user had none
    if (!isReadable || (isHidden && (prior !== null || wasOurs))) isKept = true
    if (!wasOurs) skipped.push(key)
    else if (!isHidden) {
      changes[key] = isReadable ? prior : null
      if (!isReadable) unopened.push(key)
    } else if (current) {
      changes[key] = NO_KEY
      writtenKeys[key] = NO_KEY
      replacedKeys[key] = current
    }
  }
  const kept = isKept ? { writtenKeys, replacedKeys } : undefined
  return { changes, skipped, unopened, kept, elsewhere: isElsewhere ? (provider ?? '') : '' }
}

/** Remembers a file before it changes. `own` is what of it is the user's; undefined for a new file. */
export function keepFile(
  previous: ProviderWriteState | null,
  name: string,
  { found, own, next }: { readonly found: string | undefined; readonly own: string | undefined; readonly next: string },
): KeptFile | undefined {
  const text = previous ? originalOf(previous, name, found) : own
  if (text === undefined) return undefined
  return { text, written: fingerprint(next), ...(found !== undefined && { replaced: fingerprint(found) }) }
}

/** The file's text from before our first switch; nothing when somebody else has changed the file since. */
export function originalOf(state: ProviderWriteState, name: string, current: string | undefined): string | undefined {
  const kept = state.files?.[name]
  if (typeof kept?.text !== 'string') return undefined
  if (current === undefined) return kept.text
  const found = fingerprint(current)
  return kept.written === found || kept.replaced === found ? kept.text : undefined
}

export function fingerprint(text: string): string {
  return createHash('sha256').update(text).digest('base64')
}
