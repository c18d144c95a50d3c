import { amount, anything, maybe, text } from '../readers.ts'
import { message, request } from './rows.ts'

/** The application itself, and what pages report of themselves. */
export const appRows = {
  appVersion: request<string>()(),
  quitApp: request<void>()(),
  reportRendererError: message(anything),
  debugLog: message(text),
  listAuditEntries: request<readonly unknown[]>()(maybe(amount)),
}
