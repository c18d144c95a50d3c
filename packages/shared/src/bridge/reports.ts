import { amount, maybe, record, text } from '../readers.ts'
import { request } from './rows.ts'

export const reportRows = {
  /** How many rounds each of the last days saw, by its date. */
  reportRoundCountsByDay: request<Readonly<Record<string, number>>>()(
    maybe(amount),
    maybe(record({ cwd: maybe(text), cliCmd: maybe(text) })),
  ),
}
