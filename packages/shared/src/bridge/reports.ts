import { amount, flag, listOf, maybe, otherwise, record, text, textOrEmpty } from '../readers.ts'
import { type DayReport, type ReportConfig, type ReportFigures, type ReportUnit, reportDayRef } from '../reports.ts'
import type { TaskItem } from '../tasks.ts'
import type { TerminalSessionStats } from '../terminals.ts'
import { type Outcome, request } from './rows.ts'

const sessionId = text
const folder = textOrEmpty
const agentCommand = maybe(text)

interface TerminalReport {
  /** null for a terminal that has ended. */
  readonly stats: TerminalSessionStats | null
  readonly tasks: readonly Pick<TaskItem, 'title' | 'status' | 'result' | 'startedAt' | 'finishedAt'>[]
  /** Of the terminal's folder and agent, today, in all terminals that run. */
  readonly todayRounds: number
}

/** A saved page that the browser has opened. `url` where the cloud keeps the report elsewhere. */
interface OpenedReport extends Outcome {
  readonly filePath?: string
  readonly url?: string
  readonly title?: string
  readonly date?: string
  /** The cloud couldn't be asked: this is the copy saved last. */
  readonly cached?: boolean
  readonly warning?: string
}

/** What was done. A list is null when the cloud couldn't be asked, and empty when there is nothing. */
export const reportRows = {
  reportGenerateNow: request<Outcome & { readonly count?: number }>()(maybe(text)),
  reportFetchConfig: request<ReportConfig | null>()(),
  reportResolveSecLabel: request<{ resolved: boolean; needLogin?: boolean; reason?: string }>()(),
  reportOpenLink: request<Outcome>()(text),
  reportSessionLive: request<TerminalReport>()(sessionId),
  reportSessionDoc: request<OpenedReport>()(sessionId, maybe(record({ open: maybe(flag) }))),
  reportOpenDay: request<OpenedReport>()(reportDayRef),
  reportList: request<readonly ReportUnit[] | null>()(maybe(amount)),
  reportDays: request<readonly DayReport[] | null>()(folder, agentCommand),
  reportDeleteDays: request<Outcome & { readonly deleted?: number; readonly failed?: number }>()(
    otherwise(listOf(amount), []),
  ),
  reportDeleteProject: request<Outcome>()(folder, agentCommand),
  /** Of the last days. */
  reportRecords: request<readonly ReportFigures[] | null>()(maybe(amount)),
  /** How many rounds each of the last days saw, by its date. */
  reportRoundCountsByDay: request<Readonly<Record<string, number>> | null>()(
    maybe(amount),
    maybe(record({ cwd: maybe(text), cliCmd: maybe(text) })),
  ),
}
