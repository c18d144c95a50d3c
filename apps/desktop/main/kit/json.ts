export type JsonObject = Record<string, unknown>

export function isJsonObject(value: unknown): value is JsonObject {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
}

/** What is wrong with a text that is no JSON. The parser also quotes the text around the fault, and that may be a key. */
export function parseFault(error: unknown): string {
  return String(error instanceof Error ? error.message : error).replace(/, (?:\.\.\.)?".*$/s, '')
}
