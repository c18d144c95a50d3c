import { type ReadBy, type Reader, readJson } from '@kelvaron/shared'

/**
 * What a page remembers for itself (sizes, folded groups). The browser may refuse its storage or have run out of room;
 * then the page goes on without memory.
 */
export function readPageValue(key: string): string | null {
  try {
    return globalThis.localStorage.getItem(key)
  } catch {
    return null
  }
}

/** The names of all values whose name begins with `prefix`. */
export function listPageKeys(prefix: string): string[] {
  try {
    return Object.keys(globalThis.localStorage).filter((key) => key.startsWith(prefix))
  } catch {
    return []
  }
}

/** null removes the value. Answers whether it was kept. */
export function writePageValue(key: string, value: string | null): boolean {
  try {
    if (value === null) globalThis.localStorage.removeItem(key)
    // each write also goes to the other windows and the disk, and the page stands still for a long one
    else if (value !== globalThis.localStorage.getItem(key)) globalThis.localStorage.setItem(key, value)
    return true
  } catch {
    return false
  }
}

/** undefined when nothing is stored or it cannot be read. */
export function readPageJson<Some extends Reader>(key: string, reader: Some): ReadBy<Some> | undefined {
  return readJson(reader, readPageValue(key) ?? '')
}

export function writePageJson(key: string, value: unknown): boolean {
  return writePageValue(key, JSON.stringify(value))
}
