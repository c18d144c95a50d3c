import {
  amount,
  amountOrZero,
  filledText,
  flag,
  listOf,
  maybe,
  oneOf,
  openRecord,
  otherwise,
  type ReadBy,
  record,
  text,
  textOrEmpty,
} from './readers.ts'

/** Reports go back ten years at most. */
export const MOST_REPORT_DAYS = 3660

/** A file of a task, as far as it is known where it lies. */
const reportFile = record({ name: textOrEmpty, fileUrl: maybe(text), filePath: maybe(text) })
export type ReportFile = ReadBy<typeof reportFile>

const reportTask = record({
  id: textOrEmpty,
  title: textOrEmpty,
  detail: textOrEmpty,
  status: textOrEmpty,
  result: maybe(text),
  resultDetail: maybe(text),
  startedAt: maybe(amount),
  finishedAt: maybe(amount),
  attachments: maybe(listOf(reportFile)),
  /** The pictures by their place in the text. */
  imageAnchors: maybe(listOf(record({ at: amountOrZero, ...reportFile.entries }))),
})
export type ReportTask = ReadBy<typeof reportTask>

const tokenUse = record({
  input: amountOrZero,
  output: amountOrZero,
  cacheRead: maybe(amount),
  cacheCreate: maybe(amount),
  requests: maybe(amount),
})

/** The cloud knows no others. */
export const reportSource = otherwise(oneOf('l1-watermark', 'l2-claude', 'l2-codex'), 'l1-watermark')

/** One answer of an agent, and what it was asked. */
const reportRound = record({
  roundId: textOrEmpty,
  at: amountOrZero,
  taskId: maybe(text),
  question: maybe(text),
  /** A few words for what was wanted. */
  requirement: maybe(text),
  summary: textOrEmpty,
  detail: textOrEmpty,
  providerId: maybe(text),
  providerName: maybe(text),
  model: maybe(text),
  source: reportSource,
  tokens: maybe(tokenUse),
})
export type ReportRound = ReadBy<typeof reportRound>

/** What one terminal did, from its start to its end. */
export const reportRecord = openRecord({
  sessionId: filledText,
  project: textOrEmpty,
  cwd: textOrEmpty,
  cliCmd: maybe(text),
  label: textOrEmpty,
  group: maybe(text),
  /** The same, as the cloud answers it. */
  groupName: maybe(text),
  providerId: maybe(text),
  providerName: maybe(text),
  model: maybe(text),
  startedAt: amountOrZero,
  /** Of a running terminal: when the figures were read. */
  endedAt: amountOrZero,
  activeMs: amountOrZero,
  outputBytes: amountOrZero,
  /** -1 while it runs. */
  exitCode: amountOrZero,
  summary: textOrEmpty,
  tasks: otherwise(listOf(reportTask), []),
  /** Oldest first. */
  rounds: otherwise(listOf(reportRound), []),
})
export type ReportRecord = ReadBy<typeof reportRecord>

const { roundId, at, providerId, providerName, model, tokens } = reportRound.entries
const { tasks: _tasks, summary: _summary, exitCode: _exitCode, group: _group, ...figures } = reportRecord.entries
/** A record without its texts, which are nearly all of it: for a year of statistics they would be a hundred megabytes. */
export const reportFigures = record({
  ...figures,
  rounds: otherwise(listOf(record({ roundId, at, providerId, providerName, model, tokens })), []),
})
export type ReportFigures = ReadBy<typeof reportFigures>
export type RoundFigures = ReportFigures['rounds'][number]

/** A folder with an agent command: what a day report is about. */
export const reportUnit = openRecord({
  cwd: textOrEmpty,
  cliCmd: textOrEmpty,
  project: textOrEmpty,
  label: textOrEmpty,
  groupName: textOrEmpty,
  sessionCount: amountOrZero,
  totalActiveMs: amountOrZero,
  totalInputTokens: amountOrZero,
  totalOutputTokens: amountOrZero,
  totalOutputBytes: amountOrZero,
  firstAt: amountOrZero,
  lastAt: amountOrZero,
})
export type ReportUnit = ReadBy<typeof reportUnit>

export const dayReport = record({
  id: amount,
  /** `yyyy-MM-dd`. */
  date: text,
  sessionCount: amountOrZero,
  roundCount: amountOrZero,
  activeMs: amountOrZero,
  updatedAt: amountOrZero,
})
export type DayReport = ReadBy<typeof dayReport>

/** What was never set is missing. */
export const reportConfig = record({ enabled: maybe(flag), autoTime: maybe(text), secLabelResolved: maybe(flag) })
export type ReportConfig = ReadBy<typeof reportConfig>

/** A unit's day. */
export const reportDayRef = record({ cwd: textOrEmpty, cliCmd: textOrEmpty, date: textOrEmpty })
export type ReportDayRef = ReadBy<typeof reportDayRef>
