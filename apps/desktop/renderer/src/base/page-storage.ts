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
    else globalThis.localStorage.setItem(key, value)
    return true
  } catch {
    return false
  }
}

/** The stored value as JSON, or undefined when there is none or it cannot be read. Check what comes back. */
export function readPageJson(key: string): unknown {
  const text = readPageValue(key)
  if (text === null) return undefined
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}

export function writePageJson(key: string, value: unknown): boolean {
  return writePageValue(key, JSON.stringify(value))
}
