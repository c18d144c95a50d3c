import { cutText, type WorkInProgress } from '@kelvaron/shared'
import type { Handlers } from '../host/handlers.ts'
import { logOf } from '../kit/log.ts'
import { appendLogLine, timed } from '../kit/log-file.ts'

const log = logOf('Renderer')

/** Enough of a stack to find the place. */
const STACK_LENGTH = 8000

interface AppHandlersDeps {
  readonly currentVersion: () => string
  readonly hasTray: boolean
  readonly workInProgress: () => WorkInProgress
  readonly requestQuit: () => void
  readonly listAuditEntries: (limit: number) => readonly unknown[]
  readonly chatDebugLog: string
}

/** What pages ask of the application itself, and what they report of themselves. */
export function appHandlers(deps: AppHandlersDeps): Handlers<'app'> {
  return {
    appVersion: () => deps.currentVersion(),
    hasTray: () => deps.hasTray,
    workInProgress: () => deps.workInProgress(),
    quitApp: deps.requestQuit,
    listAuditEntries: (limit) => deps.listAuditEntries(limit || 30),
    reportRendererError: (stack) => log.error(`UI crash reported:\n${cutText(String(stack), STACK_LENGTH)}`),
    debugLog: (message) => appendLogLine(deps.chatDebugLog, timed(message)),
  }
}
