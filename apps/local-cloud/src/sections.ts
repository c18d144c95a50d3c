import type { IncomingMessage } from 'node:http'
import type { Accounts } from './accounts.ts'
import type { Phones } from './phones.ts'
import type { Relay } from './relay.ts'
import type { CloudUser } from './state.ts'
import type { StateFile } from './state-file.ts'

/** What the sections of the service stand on. */
export interface Ground {
  readonly accounts: Accounts
  readonly relay: Relay
  readonly phones: Phones
  /** Small records; whatever grows lies in files of its own in `folder`. */
  readonly file: StateFile
  /** Nothing in a cloud that forgets everything when it closes. */
  readonly folder: string | undefined
  /** The base address, without a slash at its end. */
  url(): string
  /** By whose clock a user's days and reminders count. */
  timeZoneOf(userId: string): string
}

/** One subject of the service: its addresses and what they do. A part such as `:id` fits any text. */
export interface Section {
  /** Need no login. */
  readonly open?: Readonly<Record<string, Route>>
  /** For whoever is logged in. */
  readonly users?: Readonly<Record<string, UserRoute>>
  close?(): void
}

export type Route = (request: CloudRequest) => Answer | Promise<Answer>
type UserRoute = (user: CloudUser, request: CloudRequest) => Answer | Promise<Answer>

export interface CloudRequest {
  readonly method: string
  readonly path: string
  /** What stood in the place of the address's `:names`. */
  readonly parameters: Readonly<Record<string, string>>
  readonly query: URLSearchParams
  readonly headers: IncomingMessage['headers']
  /** The parsed JSON or form; nothing for a request without a body, and for a form with files. */
  readonly body: unknown
  /** A form with files, which may be larger than the memory. */
  readonly files?: IncomingMessage
}

export interface Answer {
  readonly status?: number
  readonly json?: unknown
  /** JSON that nobody has to write any more. */
  readonly writtenJson?: Buffer
  readonly html?: string
  /** A file on disk. */
  readonly file?: { readonly path: string; readonly name: string }
}

/** Answered as `status` with the text that the user sees. */
export class Refusal extends Error {
  readonly status: number

  constructor(status: number, text: string) {
    super(text)
    this.status = status
  }
}

export function failure(status: number, text: string): Answer {
  return { status, json: { ok: false, error: text, message: text } }
}

/** The body of a request that can't do without one. */
export function recordOf(value: unknown): Readonly<Record<string, unknown>> {
  if (typeof value !== 'object' || value === null || Array.isArray(value)) throw new Refusal(400, '请求内容无法读取')
  return value as Readonly<Record<string, unknown>>
}
