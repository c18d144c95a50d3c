import type { Outcome } from './bridge/rows.ts'
import { amount, maybe, record, text, textOrEmpty } from './readers.ts'

/** The newest package of the phone's app, as far as the cloud told. */
export interface PhoneAppLatest extends Outcome {
  readonly version?: string
  readonly fileName?: string
  readonly fileSize?: number
  readonly url?: string
  /** A picture of the address to scan, as a data URL. */
  readonly qr?: string
}

export const phoneAppDownload = record({
  url: textOrEmpty,
  version: maybe(text),
  fileName: maybe(text),
  fileSize: maybe(amount),
  /** Where to save it; without one the user is asked. */
  path: maybe(text),
})

export interface PhoneAppSaved extends Outcome {
  readonly canceled?: boolean
  readonly path?: string
}
