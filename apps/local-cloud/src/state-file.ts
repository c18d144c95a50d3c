import { randomBytes } from 'node:crypto'
import { mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { dirname } from 'node:path'
import type { CloudUser } from './accounts.ts'
import type { DeploymentBook } from './deployment.ts'
import type { PairedDesktop } from './phones.ts'
import type { PlanBook } from './plans.ts'
import type { Reminder } from './reminders.ts'
import type { ReportConfig } from './reports.ts'
import type { AppVersion } from './versions.ts'

export interface CloudState {
  /** Where the cloud listens; kept, so that a later start finds a running one. */
  address: { port: number; secret: string }
  /** By the hash of the login token. */
  readonly logins: Record<string, CloudUser>
  /** By the user's id. */
  readonly settings: Record<string, { settings: Record<string, string>; updatedAt: number }>
  readonly presets: Record<string, readonly unknown[]>
  /** The desktops that the phones of a user were paired with. */
  readonly pairs: Record<string, readonly PairedDesktop[]>
  readonly plans: Record<string, PlanBook>
  readonly reminders: Record<string, readonly Reminder[]>
  readonly reportConfigs: Record<string, ReportConfig>
  /** By user and device. */
  readonly deployment: Record<string, DeploymentBook>
  /** Newest first; they belong to everybody. */
  versions: readonly AppVersion[]
}

/** The cloud's memory: one JSON file that only its owner can read, or nothing but memory for a cloud without one. */
export class StateFile {
  readonly state: CloudState
  readonly #file: string | undefined

  constructor(file: string | undefined) {
    this.#file = file
    // the records and packages of other sections lie beside it
    if (file) mkdirSync(dirname(file), { recursive: true })
    this.state = { ...emptyState(), ...(file && readState(file)) }
  }

  save(): void {
    if (!this.#file) return
    const temporary = `${this.#file}.tmp`
    writeFileSync(temporary, JSON.stringify(this.state, null, 2), { mode: 0o600 })
    renameSync(temporary, this.#file)
  }
}

function emptyState(): CloudState {
  return {
    address: { port: 0, secret: randomBytes(18).toString('base64url') },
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
