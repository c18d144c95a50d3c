import { jsonText, parseJsonLoose } from '../../kit/cli-config-io.ts'
import { isJsonObject, type JsonObject } from '../../kit/json.ts'
import { SwitchRefusal } from './agent-settings.ts'

/** A JSON file whose values are reached by their path. */
export class JsonSettings {
  readonly #old: string | undefined
  readonly content: JsonObject
  readonly #before: string

  /** `refusal` is for a file that holds anything but an object. */
  constructor(text: string | undefined, refusal: string) {
    const content = text?.trim() ? parseJsonLoose(text) : {}
    if (!isJsonObject(content)) throw new SwitchRefusal(refusal)
    this.#old = text
    this.content = content
    this.#before = JSON.stringify(content)
  }

  /** Numbers and switches are written bare at times; the agents read their text. */
  get(...path: readonly string[]): string | null {
    const found = path.reduce((at: unknown, key) => (isJsonObject(at) ? at[key] : undefined), this.content)
    if (found === undefined || found === null || isJsonObject(found)) return null
    return typeof found === 'string' ? found : JSON.stringify(found)
  }

  /** Null removes the value, and whatever holds nothing without it. */
  set(value: string | boolean | null, ...path: readonly string[]): void {
    setDeep(this.content, path, value)
  }

  get text(): string | undefined {
    return JSON.stringify(this.content) === this.#before ? this.#old : jsonText(this.content)
  }
}

function setDeep(at: JsonObject, [key = '', ...rest]: readonly string[], value: string | boolean | null): void {
  if (rest.length === 0) {
    if (value === null) delete at[key]
    else at[key] = value
    return
  }
  const inner = isJsonObject(at[key]) ? at[key] : {}
  setDeep(inner, rest, value)
  if (value === null && Object.keys(inner).length === 0) delete at[key]
  else at[key] = inner
}
