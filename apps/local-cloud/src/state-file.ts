import { randomBytes } from 'node:crypto'
import { mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { dirname } from 'node:path'
import type { CloudState } from './state.ts'

/** The cloud's memory: one JSON file that only its owner can read, or nothing but memory for a cloud without one. */
export class StateFile {
  readonly state: CloudState
  readonly #file: string | undefined

  constructor(file: string | undefined) {
    this.#file = file
    // the records and packages of other sections lie beside it
    if (file) mkdirSync(dirname(file), { recursive: true })
    this.state = { ...emptyState(), ...(file && readState(file)) }
    // what earlier versions kept there stood in the address of the login page, which others could read
    this.state.address.path ??= newPath()
  }

  save(): void {
    if (!this.#file) return
    const temporary = `${this.#file}.tmp`
    writeFileSync(temporary, JSON.stringify(this.state, null, 2), { mode: 0o600 })
    renameSync(temporary, this.#file)
  }
}

function newPath(): string {
  return randomBytes(18).toString('base64url')
}

function emptyState(): CloudState {
  return {
    address: { port: 0, path: newPath() },
    logins: {},
    settings: {},
    presets: {},
    pairs: {},
    plans: {},
    reminders: {},
    reportConfigs: {},
    deployment: {},
    versions: [],
  }
}

/** Nothing when there is no file yet. A damaged one is moved aside: logging in again brings everything needed back. */
export function readState(file: string): CloudState | undefined {
  let text: string
  try {
    text = readFileSync(file, 'utf8')
  } catch {
    return undefined
  }
  try {
    return JSON.parse(text) as CloudState
  } catch {
    renameSync(file, `${file}.broken`)
    return undefined
  }
}
