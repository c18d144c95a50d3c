import { readFileSync, rmSync } from 'node:fs'
import { type ReadBy, type ReportConfig, read, record, reportConfig, tableOf, text } from '@kelvaron/shared'
import { maySendAs } from '../cloud/cloud-auth.ts'
import { type CloudAccess, CloudClient } from '../cloud/cloud-request.ts'
import { atomicWrite, onceFree } from '../kit/atomic-write.ts'
import { logOf } from '../kit/log.ts'

const log = logOf('Report')

const TIMEOUT_MS = 8000
const DEFAULT_TIME_ZONE = 'Asia/Shanghai'

const { enabled, autoTime } = reportConfig.entries
const choices = record({ enabled, autoTime })
/** By user. */
const waitingChoices = tableOf(choices)
/** Earlier versions kept only one user's. */
const olderChoices = record({ userId: text })

type ReportConfigPatch = ReadBy<typeof choices>

interface ReportConfigPushDeps {
  readonly file: string
  readonly access: CloudAccess
  readonly getUserId: () => string
}

/** Tells the cloud whether and when to make day reports by itself. What it hasn't taken waits in a file. */
export class ReportConfigPush {
  readonly #deps: ReportConfigPushDeps
  readonly #cloud: CloudClient
  /** One after the other, or an older choice could arrive last. */
  #sending: Promise<unknown> = Promise.resolve()

  constructor(deps: ReportConfigPushDeps) {
    this.#deps = deps
    this.#cloud = new CloudClient(deps.access)
  }

  async pushReportConfig(patch: ReportConfigPatch): Promise<void> {
    const userId = this.#deps.getUserId()
    this.#note(userId, { ...this.#waiting(), ...patch })
    await this.#send(() => (maySendAs(this.#deps.getUserId(), userId) ? patch : {}))
  }

  async flushPendingReportConfig(): Promise<void> {
    await this.#send(() => this.#waiting())
  }

  /** The cloud's answer with what it hasn't been told yet: a switch must not jump back because the cloud was away. */
  withWaiting(config: ReportConfig): ReportConfig {
    const { enabled = config.enabled, autoTime = config.autoTime } = this.#waiting()
    return { ...config, enabled, autoTime }
  }

  #send(read: () => ReportConfigPatch): Promise<unknown> {
    this.#sending = this.#sending.then(async () => {
      const userId = this.#deps.getUserId()
      const { enabled, autoTime } = read()
      if (enabled === undefined && autoTime === undefined) return
      if (!(await this.#put({ enabled, autoTime }))) return
      // chosen anew meanwhile, it has a push of its own
      const waiting = this.#waiting(userId)
      this.#note(userId, {
        ...waiting,
        ...(waiting.enabled === enabled && { enabled: undefined }),
        ...(waiting.autoTime === autoTime && { autoTime: undefined }),
      })
    })
    return this.#sending
  }

  async #put(config: ReportConfigPatch): Promise<boolean> {
    const { access } = this.#deps
    if (!access.getEffectiveToken()) return false
    const tz = Intl.DateTimeFormat().resolvedOptions().timeZone || DEFAULT_TIME_ZONE
    const call = { method: 'PUT', body: { tz, ...config }, timeoutMs: TIMEOUT_MS } as const
    try {
      const response = await this.#cloud.send('/api/v1/report/config', call)
      await response.body?.cancel()
      return response.ok
    } catch {
      return false // it goes out after the next registration
    }
  }

  /** Somebody else's choice is none of his, but what was chosen before a login. */
  #waiting(userId = this.#deps.getUserId()): ReportConfigPatch {
    const own = Object.entries(this.#all()).filter(([owner]) => maySendAs(userId, owner))
    return Object.assign({}, ...own.map(([, waiting]) => waiting))
  }

  #all(): ReadBy<typeof waitingChoices> {
    try {
      const stored: unknown = JSON.parse(readFileSync(this.#deps.file, 'utf8'))
      const older = read(olderChoices, stored)
      return read(waitingChoices, older ? { [older.userId]: stored } : stored) ?? {}
    } catch {
      return {} // nothing waits
    }
  }

  #note(userId: string, waiting: ReportConfigPatch): void {
    const { file } = this.#deps
    const others = Object.entries(this.#all()).filter(([owner]) => !maySendAs(userId, owner))
    const isEmpty = waiting.enabled === undefined && waiting.autoTime === undefined
    const all = isEmpty ? others : [...others, [userId, waiting]]
    try {
      if (all.length === 0) onceFree(() => rmSync(file, { force: true }))
      else atomicWrite(file, JSON.stringify(Object.fromEntries(all)))
    } catch (error) {
      log.warn('config persist failed:', error)
    }
  }
}
