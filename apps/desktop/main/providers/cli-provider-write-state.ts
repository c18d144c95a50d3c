import {
  maybe,
  oneOf,
  orNull,
  otherwise,
  type ReadBy,
  readJson,
  record,
  tableOf,
  text,
  textOrEmpty,
} from '@kelvaron/shared'
import type { ProviderWriteState, WrittenValue } from '../agents/config/write-state.ts'
import type { ProviderCrypto } from './provider-crypto.ts'

/** What a switch has written and replaced. The values are protected texts. */
export const storedWriteState = record({
  activeId: textOrEmpty,
  writtenKeys: otherwise(tableOf(text), {}),
  replacedKeys: maybe(tableOf(text)),
  priorValues: otherwise(tableOf(orNull(text)), {}),
  files: otherwise(tableOf(record({ text, written: text, replaced: maybe(text) })), {}),
  /** A table as JSON: earlier versions take one that they don't know for lost data. */
  places: maybe(text),
  at: textOrEmpty,
  begun: maybe(oneOf('switch', 'way back')),
})
type StoredWriteState = ReadBy<typeof storedWriteState>

/** Tells a protected value in the store's file from a plain one. */
const PROTECTED = 'kelvaron-protected:'

/** The values may be keys, so none of them is stored in plain text. Throws where they can't be protected. */
export function protectWriteState(state: ProviderWriteState, crypto: ProviderCrypto): StoredWriteState {
  const protect = (value: WrittenValue) =>
    typeof value === 'string' ? PROTECTED + crypto.encrypt(value) : value.stored
  const { writtenKeys, replacedKeys, priorValues, files = {}, places } = state
  return {
    ...state,
    writtenKeys: mapValues(writtenKeys, protect),
    replacedKeys: replacedKeys && mapValues(replacedKeys, protect),
    priorValues: mapValues(priorValues, (value) => (value === null ? null : protect(value))),
    files: mapValues(files, (file) => ({ ...file, text: protect(file.text) })),
    places: places && JSON.stringify(places),
  }
}

export function openWriteState(stored: StoredWriteState, crypto: ProviderCrypto): ProviderWriteState {
  const open = (value: string): WrittenValue => {
    if (!value.startsWith(PROTECTED)) return value
    try {
      return crypto.decrypt(value.slice(PROTECTED.length))
    } catch {
      return { stored: value }
    }
  }
  return {
    ...stored,
    writtenKeys: mapValues(stored.writtenKeys, open),
    replacedKeys: stored.replacedKeys && mapValues(stored.replacedKeys, open),
    priorValues: mapValues(stored.priorValues, (value) => (value === null ? null : open(value))),
    files: mapValues(stored.files, (file) => ({ ...file, text: open(file.text) })),
    places: readJson(tableOf(text), stored.places ?? ''),
  }
}

function mapValues<From, To>(map: Readonly<Record<string, From>>, change: (value: From) => To): Record<string, To> {
  return Object.fromEntries(Object.entries(map).map(([key, value]) => [key, change(value)]))
}
