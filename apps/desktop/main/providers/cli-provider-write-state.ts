import {
  filledText,
  listOf,
  maybe,
  orNull,
  otherwise,
  type ReadBy,
  record,
  tableOf,
  text,
  textOrEmpty,
} from '@kelvaron/shared'
import type { PriorValue, ProviderWriteState, WrittenValue } from '../agents/config/write-state.ts'
import type { ProviderCrypto } from './provider-crypto.ts'

/** Its values are protected texts. */
export const storedWriteState = record({
  activeId: filledText,
  writtenKeys: otherwise(tableOf(text), {}),
  priorValues: otherwise(tableOf(orNull(text)), {}),
  sections: maybe(listOf(text)),
  files: otherwise(tableOf(record({ text, written: text })), {}),
  at: textOrEmpty,
})
type StoredWriteState = ReadBy<typeof storedWriteState>

/** Tells a protected value in the store's file from a plain one. */
const PROTECTED = 'kelvaron-protected:'

/** The values may be keys, so none of them is stored in plain text. */
export function protectWriteState(state: ProviderWriteState, crypto: ProviderCrypto): StoredWriteState {
  const protect = (value: PriorValue): string | null => {
    if (value === null) return null
    if (typeof value !== 'string') return value.stored
    try {
      return PROTECTED + crypto.encrypt(value)
    } catch {
      // better lost than readable
      return PROTECTED
    }
  }
  const { writtenKeys, priorValues, files = {} } = state
  return {
    ...state,
    writtenKeys: mapValues(writtenKeys, (value) => protect(value) ?? ''),
    priorValues: mapValues(priorValues, protect),
    files: mapValues(files, ({ text, written }) => ({ text: protect(text) ?? '', written })),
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
    priorValues: mapValues(stored.priorValues, (value) => (value === null ? null : open(value))),
    files: mapValues(stored.files, ({ text, written }) => ({ text: open(text), written })),
  }
}

function mapValues<From, To>(map: Readonly<Record<string, From>>, change: (value: From) => To): Record<string, To> {
  return Object.fromEntries(Object.entries(map).map(([key, value]) => [key, change(value)]))
}
