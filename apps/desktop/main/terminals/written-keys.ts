import { cutText } from '@kelvaron/shared'
import { logOf } from '../kit/log.ts'
import type { Session } from './session-table.ts'

const log = logOf('Keys')

/** Enough to know a key or a command by. A task's whole text is none of the log's business. */
const SHOWN_LENGTH = 40

const isDebugging = Boolean(process.env.CLIPERM_DEBUG)

/** Tells what this application itself writes into agent terminals, and why, where `CLIPERM_DEBUG` is set. */
export function noteWrittenKeys({ id, kind }: Pick<Session, 'id' | 'kind'>, data: string, reason: string): void {
  if (isDebugging && kind === 'cli') log.info(`${id} ${JSON.stringify(cutText(data, SHOWN_LENGTH))}: ${reason}`)
}
