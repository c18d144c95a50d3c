import { amount, anything, maybe, text } from '../readers.ts'
import type { WorkInProgress } from '../windows.ts'
import { event, message, request } from './rows.ts'

/** The application itself, and what pages report of themselves. */
export const appRows = {
  appVersion: request<string>()(),
  /** Not every desktop has one. */
  hasTray: request<boolean>()(),
  workInProgress: request<WorkInProgress>()(),
  quitApp: request<void>()(),
  /** The user wants to quit in the middle of this; `quitApp` is the yes. */
  onQuitAsked: event<WorkInProgress>(),
  reportRendererError: message(anything),
  debugLog: message(text),
  listAuditEntries: request<readonly unknown[]>()(maybe(amount)),
}
