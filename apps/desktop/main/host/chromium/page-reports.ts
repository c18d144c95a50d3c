import type { ConsoleMessage } from '../host.ts'
import type { RemoteObject } from './devtools.ts'

/** Codes of the load failures that people meet; the others count as a general failure. */
const NET_ERRORS: Readonly<Record<string, number>> = {
  'net::ERR_ABORTED': -3,
  'net::ERR_TIMED_OUT': -7,
  'net::ERR_CONNECTION_RESET': -101,
  'net::ERR_CONNECTION_REFUSED': -102,
  'net::ERR_NAME_NOT_RESOLVED': -105,
  'net::ERR_INTERNET_DISCONNECTED': -106,
  'net::ERR_ADDRESS_UNREACHABLE': -109,
  'net::ERR_CONNECTION_TIMED_OUT': -118,
}
const GENERAL_FAILURE = -2

const CONSOLE_LEVELS: Readonly<Record<string, ConsoleMessage['level']>> = {
  debug: 'debug',
  verbose: 'debug',
  warning: 'warning',
  error: 'error',
  assert: 'error',
}

export function errorCodeOf(description: string): number {
  return NET_ERRORS[description] ?? GENERAL_FAILURE
}

export function consoleLevelOf(type: string): ConsoleMessage['level'] {
  return CONSOLE_LEVELS[type] ?? 'info'
}

/** What a page has logged, as text. */
export function describe(object: RemoteObject): string {
  if (object.value !== undefined) return typeof object.value === 'string' ? object.value : JSON.stringify(object.value)
  return object.description ?? object.unserializableValue ?? object.type
}
