/*
 * Asks the cloud for recorded sessions, day reports and their settings, has reports made or
 * deleted, and turns what comes back into checked values or a sentence for the user. Most reading
 * goes through #list, which gives null on failure; most actions go through #do, which gives ok:
 * false with a reason. Both stop before sending when there is no token, and both rely on #ask for
 * the HTTP call. It throws when the user has changed while the cloud was working, and they catch
 * that like a broken connection.
 */
import {
  amount,
  amountOrZero,
  anything,
  commandWithoutKeys,
  cutText,
  type DayReport,
  dayKeyOf,
  dayReport,
  flag,
  listOf,
  MOST_REPORT_DAYS,
  maybe,
  messageOf,
  openRecord,
  otherwise,
  type ReadBy,
  type Reader,
  type ReportConfig,
  type ReportFigures,
  type ReportUnit,
  read,
  readJson,
  record,
  reportConfig,
  reportFigures,
  reportUnit,
  sameFolder,
  text,
} from '@kelvaron/shared'
import { netErrText, TIMED_OUT } from '../cloud/cloud-auth.ts'
import { type CloudAccess, type CloudCall, CloudClient } from '../cloud/cloud-request.ts'
import { logOf } from '../kit/log.ts'

const log = logOf('Report')

const BASE = '/api/v1/report'

/** Answers of many megabytes. */
const RECORDS_TIMEOUT_MS = 30_000
const LIST_TIMEOUT_MS = 10_000
/** The cloud reads and writes whole days for these. */
const GENERATE_TIMEOUT_MS = 180_000
const DAY_TIMEOUT_MS = 120_000

const NOT_LOGGED_IN = '未登录云端账号'
const NO_PAGES = '云服务还不支持日报页面，请联系它的管理员升级。'

/** The cloud puts its reasons in one of the two. */
const reply = openRecord({ ok: maybe(flag), error: maybe(text), message: maybe(text) })
const produced = record({ produced: amountOrZero })
/**
 * All fields may be missing, so a bare { ok: true } still reads as a page; whoever asks for one
 * has to look for html or url himself.
 */
const page = record({
  html: maybe(text),
  url: maybe(text),
  title: maybe(text),
  project: maybe(text),
  cli: maybe(text),
  date: maybe(text),
})
const deletedDays = record({ deleted: amountOrZero, failed: amountOrZero })
const deletedUnit = record({
  recordsDeleted: maybe(amount),
  projectDeleted: maybe(flag),
  docsDeleted: maybe(amount),
  docsFailed: maybe(amount),
})
const secLabel = record({
  resolved: otherwise(flag, false),
  needLogin: otherwise(flag, false),
  reason: maybe(text),
  message: maybe(text),
})

/**
 * status is there only when the HTTP status itself was a failure, not for a missing login, a
 * timeout or a refusal sent with status 200.
 */
export type Refused = { readonly ok: false; readonly error: string; readonly status?: number }

/** A day report as the cloud drew it, or where it keeps it. */
type ReportPage = ReadBy<typeof page>

/**
 * One POST as #do sends it. refused is also what the user reads when a successful answer doesn't
 * fit its reader.
 */
interface Errand {
  readonly path: string
  readonly body?: unknown
  readonly timeoutMs: number
  /** What the user reads when the cloud takes too long. */
  readonly timedOut: string
  /** What the user reads when the cloud refuses and doesn't say why. */
  readonly refused: string
}

interface ReportApiDeps {
  readonly access: CloudAccess
  readonly getUserId: () => string
  readonly getDeviceId: () => string
  /** Fills in what older records don't say. */
  readonly enrich: (records: readonly ReportFigures[]) => Promise<readonly ReportFigures[]>
}

/** What is asked of the cloud about the reports. Nothing here throws; a list is null when there was no answer. */
export class ReportApi {
  readonly #access: CloudAccess
  readonly #cloud: CloudClient
  readonly #getUserId: () => string
  readonly #getDeviceId: () => string
  readonly #enrich: ReportApiDeps['enrich']

  constructor({ access, getUserId, getDeviceId, enrich }: ReportApiDeps) {
    this.#access = access
    this.#cloud = new CloudClient(access)
    this.#getUserId = getUserId
    this.#getDeviceId = getDeviceId
    this.#enrich = enrich
  }

  /** Of today where no day is given. */
  async generateDayDocsNow(date?: string): Promise<{ ok: true; count: number } | Refused> {
    const answer = await this.#do(produced, {
      path: '/day-docs',
      body: date ? { date } : {},
      timeoutMs: GENERATE_TIMEOUT_MS,
      timedOut: '生成超时（正在逐篇重写文档），稍后再试',
      refused: '生成失败',
    })
    if (!answer.ok) return answer
    const count = answer.value.produced
    // Nothing produced is a success to the cloud, but the user asked for a report, so a count of 0
    // becomes a refusal with a reason.
    return count > 0 ? { ok: true, count } : { ok: false, error: '今天还没有编程记录' }
  }

  /**
   * Content comes before an address, but an address alone is enough here, unlike in
   * requestDayHtml. Only with neither of them is the cloud said to lack pages.
   */
  async requestSessionDoc(sessionId: string): Promise<({ ok: true } & ReportPage) | Refused> {
    const answer = await this.#do(page, {
      path: '/session-doc',
      body: { sessionId },
      timeoutMs: GENERATE_TIMEOUT_MS,
      timedOut: '生成超时（云端正在汇总日报），请稍后再点一次',
      refused: '生成失败',
    })
    if (!answer.ok) return answer
    const { html, url } = answer.value
    if (html) return { ok: true, ...answer.value }
    return url ? { ok: true, url } : { ok: false, error: NO_PAGES }
  }

  async requestDayHtml(cwd: string, cliCmd: string, date: string): Promise<({ ok: true } & ReportPage) | Refused> {
    const answer = await this.#do(page, {
      path: '/day-html',
      body: { cwd, cliCmd: commandWithoutKeys(cliCmd), date },
      timeoutMs: DAY_TIMEOUT_MS,
      timedOut: '生成超时（云端正在汇总日报），请稍后再试',
      refused: '生成失败',
    })
    if (answer.ok) return answer.value.html ? { ok: true, ...answer.value } : { ok: false, error: NO_PAGES }
    // A cloud that doesn't know the route answers 404, which means the same to the user as a page
    // without content; other failures keep their own reason.
    return answer.status === 404 ? { ok: false, error: NO_PAGES } : answer
  }

  /** What was recorded on this computer; of all of the user's where the cloud can't tell them apart. */
  async listReportProjects(): Promise<readonly ReportUnit[] | null> {
    // An empty list is an answer too and is returned; only null leads to the second request. With
    // two timeouts in a row the caller waits about 20 seconds.
    const own = await this.#list(`/projects?deviceId=${this.#device()}`, reportUnit, LIST_TIMEOUT_MS)
    if (own) return own
    const all = await this.#list('/projects', reportUnit, LIST_TIMEOUT_MS)
    if (all) log.info('本机维度项目列表拉取失败，已退回账号级数据')
    return all
  }

  async listReportRecordsRange(days: number): Promise<readonly ReportFigures[] | null> {
    const records = await this.#records(days)
    if (!records) return null
    try {
      // The await has to stay: without it a rejected promise would leave the method past the
      // catch, and the records would be lost with it.
      return await this.#enrich(records)
    } catch (error) {
      log.warn('enrichment failed:', error)
      return records
    }
  }

  /** By the local date of the terminal's start. Only the counts go to the page: the records are megabytes. */
  async listRoundCountsByDay(
    days: number,
    { cwd = '', cliCmd = '' }: { readonly cwd?: string; readonly cliCmd?: string } = {},
  ): Promise<Readonly<Record<string, number>> | null> {
    // Taken straight from #records, since counting needs nothing that enrich fills in.
    const records = await this.#records(days)
    if (!records) return null
    const command = commandWithoutKeys(cliCmd.trim())
    const counts: Record<string, number> = {}
    for (const { startedAt, endedAt, rounds, ...unit } of records) {
      // A start of 0 counts as unknown and the end takes its place; a record with neither is left
      // out, as it has no day.
      const time = startedAt || endedAt
      // An empty filter lets everything pass. Folders are compared by sameFolder, so \code\shop
      // finds /code/Shop/, while commands have to be equal to the letter.
      const isWanted = (!cwd || sameFolder(unit.cwd, cwd)) && (!command || unit.cliCmd === command)
      if (!time || !isWanted) continue
      const day = dayKeyOf(time)
      // Rounds are added up, not sessions: two records of one day with 3 and 2 rounds give 5.
      counts[day] = (counts[day] ?? 0) + rounds.length
    }
    return counts
  }

  async deleteReportProject(
    cwd: string,
    cliCmd: string,
  ): Promise<({ ok: true } & ReadBy<typeof deletedUnit>) | Refused> {
    const answer = await this.#do(deletedUnit, {
      path: '/projects/delete',
      body: { cwd, cliCmd: commandWithoutKeys(cliCmd) },
      timeoutMs: DAY_TIMEOUT_MS,
      timedOut: '删除超时（云端正在逐篇删飞书日报），请稍后重试或到飞书里确认',
      refused: '删除失败',
    })
    return answer.ok ? { ok: true, ...answer.value } : answer
  }

  /** Newest first. */
  async listReportDays(cwd: string, cliCmd: string): Promise<readonly DayReport[] | null> {
    // The folder goes through URLSearchParams because its slashes, spaces or ampersands would
    // otherwise break the query. The command is called cli here, but cliCmd in the bodies of the
    // POSTs.
    return this.#list(
      `/days?${new URLSearchParams({ cwd, cli: commandWithoutKeys(cliCmd) })}`,
      dayReport,
      LIST_TIMEOUT_MS,
    )
  }

  async deleteReportDays(
    ids: readonly number[],
  ): Promise<{ ok: boolean; deleted?: number; failed?: number; error?: string }> {
    // Nothing to delete is done already, without a request and even without a login.
    if (ids.length === 0) return { ok: true, deleted: 0, failed: 0 }
    const answer = await this.#do(deletedDays, {
      path: '/days/delete',
      body: { ids },
      timeoutMs: 60_000,
      timedOut: '删除超时，请稍后刷新列表确认',
      refused: '',
    })
    if (answer.ok) return { ok: true, ...answer.value }
    const { error, refusal } = answer
    // A refusal with status 200 may come after part of the work: { ok: false, deleted: 2, failed:
    // 1 } hands on both numbers. Without such a body, as after a timeout or a failed status, there
    // is only the error.
    return refusal === undefined ? { ok: false, error } : { ok: false, ...read(deletedDays, refusal) }
  }

  async resolveReportSecLabel(): Promise<{ resolved: boolean; needLogin?: boolean; reason?: string }> {
    if (!this.#access.getEffectiveToken()) return { resolved: false, needLogin: true, reason: '未登录' }
    try {
      // Goes past #do, since the answer says resolved instead of ok and the caller wants to know
      // whether a login is needed. So the token check and the catch are repeated here.
      const answer = await this.#ask('/sec-label/resolve', { method: 'POST', timeoutMs: 20_000 })
      const { message, reason, ...label } = read(secLabel, answer.body) ?? { resolved: false, needLogin: false }
      if (!answer.isOk) return { resolved: false, needLogin: true, reason: message || `HTTP ${answer.status}` }
      // The key reason is added only when there is a text for it; reason goes before message.
      return { ...label, ...((reason || message) && { reason: reason || message }) }
    } catch (error) {
      return { resolved: false, reason: whyNot(error, '解析超时（飞书接口慢），稍后再试') }
    }
  }

  async fetchReportConfig(): Promise<ReportConfig | null> {
    if (!this.#access.getEffectiveToken()) return null
    return (await this.#cloud.json(`${BASE}/config`, reportConfig, { timeoutMs: 8000 })) ?? null
  }

  #records(days: number): Promise<readonly ReportFigures[] | null> {
    // Rounded first, then kept between 1 and MOST_REPORT_DAYS: 0.4 becomes 0 and then 1, 14.6
    // becomes 15.
    const wanted = Math.min(Math.max(Math.round(days), 1), MOST_REPORT_DAYS)
    return this.#list(`/records?days=${wanted}&deviceId=${this.#device()}`, reportFigures, RECORDS_TIMEOUT_MS)
  }

  #device(): string {
    return encodeURIComponent(this.#getDeviceId())
  }

  /**
   * Gives the entries, or null for a missing token, a failed status, a refusal or an error on the
   * way. Callers depend on that difference: an empty list means that the cloud has nothing.
   */
  async #list<Some extends Reader>(
    path: string,
    entry: Some,
    timeoutMs: number,
  ): Promise<readonly ReadBy<Some>[] | null> {
    if (!this.#access.getEffectiveToken()) return null
    // For the log, without the query and so without device id or folder.
    const name = path.replace(/\?.*/, '')
    try {
      const { isOk, status, body } = await this.#ask(path, { timeoutMs })
      const answer = read(openRecord({ ...reply.entries, items: otherwise(listOf(entry), []) }), body)
      // Only an explicit false is a refusal; an answer that has no ok at all counts as a success.
      if (isOk && answer && answer.ok !== false) return answer.items
      log.warn(isOk ? `list ${name} rejected: ${answer?.error || 'unknown'}` : `list ${name} failed: HTTP ${status}`)
    } catch (error) {
      log.warn(`list ${name} error: ${cutText(messageOf(error), 200)}`)
    }
    return null
  }

  /**
   * Sends one errand and doesn't throw: each way out is a value or a sentence to show. refusal
   * carries the raw body of a refusal with status 200, for callers that find more in it than the
   * reason.
   */
  async #do<Some extends Reader>(
    reader: Some,
    { path, body, timeoutMs, timedOut, refused }: Errand,
  ): Promise<{ ok: true; value: ReadBy<Some> } | (Refused & { readonly refusal?: unknown })> {
    if (!this.#access.getEffectiveToken()) return { ok: false, error: NOT_LOGGED_IN }
    try {
      const answer = await this.#ask(path, { method: 'POST', body, timeoutMs })
      const { status } = answer
      const { ok, error, message } = read(reply, answer.body) ?? {}
      // The order of the two texts differs from the line below: with { message: '磁盘已满', error: 'x'
      // } and status 500 the user reads the message, in a refusal with status 200 the error.
      if (!answer.isOk) return { ok: false, error: message || error || `HTTP ${status}`, status }
      if (ok === false) return { ok: false, error: error || message || refused, refusal: answer.body }
      const value = read(reader, answer.body ?? {})
      return value ? { ok: true, value } : { ok: false, error: refused }
    } catch (error) {
      return { ok: false, error: whyNot(error, timedOut) }
    }
  }

  /**
   * Throws when nobody answers, or another than the cloud, such as the login page of a hotel's network. Reports take
   * minutes: whoever has logged in meanwhile doesn't get to see another one's.
   */
  async #ask(path: string, call: CloudCall): Promise<{ isOk: boolean; status: number; body: unknown }> {
    // Taken down before the request goes out; read any later, it could already be the next user's
    // id and the comparison below would find no change.
    const userId = this.#getUserId()
    const response = await this.#cloud.send(BASE + path, call)
    const json = await response.text()
    // Compared only after the whole body has arrived, as the user can also change while it is
    // being read.
    if (userId !== this.#getUserId()) throw new Error('登录的账号已更换，请重新操作')
    // a refusal may be a page, as gateways write them
    const body = response.ok ? JSON.parse(json || '{}') : readJson(anything, json)
    return { isOk: response.ok, status: response.status, body }
  }
}

/**
 * Only the timeout gets the errand's own words, since what to do next depends on what was asked;
 * other errors keep the text of netErrText.
 */
function whyNot(error: unknown, timedOut: string): string {
  const reason = netErrText(error)
  return reason === TIMED_OUT ? timedOut : reason
}
