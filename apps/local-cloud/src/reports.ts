import { dayOf, isTimeZone, timeOf } from './days.ts'
import { reportPage } from './report-page.ts'
import {
  mergeRecord,
  type ReportRecord,
  ReportRecords,
  type StoredRecord,
  startOf,
  type Unit,
} from './report-records.ts'
import { type Answer, type CloudRequest, type Ground, Refusal, recordOf, type Section } from './sections.ts'

const DAY_MS = 24 * 60 * 60 * 1000
const AUTO_CHECK_MS = 60 * 1000
const NOTHING_RECORDED = '这一天没有记录'

/** Takes in what the desktops recorded and makes day reports of it. */
export function reportsSection({ file, folder, timeZoneOf }: Ground): Section {
  const records = new ReportRecords(folder)
  const configs = file.state.reportConfigs

  const push =
    (merges: boolean) =>
    (user: { id: string }, { body, query }: CloudRequest) => {
      const sent = recordOf(body) as unknown as ReportRecord
      if (typeof sent.sessionId !== 'string' || !Array.isArray(sent.tasks) || !Array.isArray(sent.rounds)) {
        throw new Refusal(400, '报告记录无法读取')
      }
      const record = merges ? mergeRecord(records.find(user.id, sent.sessionId), sent) : sent
      records.put(user.id, query.get('deviceId') ?? '', record)
      return { json: { ok: true } }
    }

  /** Makes the report of a unit's day afresh. Nothing when nothing was recorded. */
  const makeDay = (user: string, unit: Unit, date: string): StoredRecord[] | undefined => {
    const ofDay = records.ofDay(user, unit, date, timeZoneOf(user))
    if (!ofDay.length) return undefined
    records.putDay(user, unit, date, ofDay)
    return ofDay
  }

  const makeDays = (user: string, date: string): number => {
    const from = timeOf(date, 0, 0, timeZoneOf(user))
    const units = new Map(
      records
        .list(user, { from })
        .filter((record) => dayOf(startOf(record), timeZoneOf(user)) === date)
        .map((record) => [JSON.stringify([record.cwd, record.cliCmd ?? '']), unitOf(record)]),
    )
    return [...units.values()].filter((unit) => makeDay(user, unit, date)).length
  }

  const answerPage = (user: string, unit: Unit, date: string): Answer => {
    const ofDay = makeDay(user, unit, date)
    if (!ofDay) return { json: { ok: false, error: NOTHING_RECORDED, message: NOTHING_RECORDED } }
    const { project } = ofDay[0]!
    const html = reportPage({ records: ofDay, unit, date, timeZone: timeZoneOf(user) })
    return { json: { ok: true, html, title: `${project} · 编程日报 ${date}`, project, cli: unit.cliCmd, date } }
  }

  /**
   * Once a day at the wished time: before noon for the day before, else for today. This computer may have been off then,
   * as on each Friday evening and the weekend after it: what was missed is made up for.
   */
  const makeAutomatically = () => {
    for (const [user, { enabled, autoTime, reportedUpTo = '' }] of Object.entries(configs)) {
      const [hour, minute] = (autoTime ?? '').split(':').map(Number)
      if (enabled === false || hour === undefined || minute === undefined) continue
      const timeZone = timeZoneOf(user)
      const today = dayOf(Date.now(), timeZone)
      const isToCome = Date.now() < timeOf(today, hour, minute, timeZone)
      const daysAgo = Number(isToCome) + Number(hour < 12)
      const due = dayOf(timeOf(today, 12, 0, timeZone) - daysAgo * DAY_MS, timeZone)
      if (reportedUpTo === due) continue
      const since = records.list(user, { from: timeOf(reportedUpTo || due, 0, 0, timeZone) })
      const days = new Set(since.map((record) => dayOf(startOf(record), timeZone)))
      for (const day of days) if (day > reportedUpTo && day <= due) makeDays(user, day)
      configs[user] = { ...configs[user], reportedUpTo: due }
      file.save()
    }
  }
  makeAutomatically()
  const timer = setInterval(makeAutomatically, AUTO_CHECK_MS).unref()

  return {
    users: {
      'POST /api/v1/report/records': push(false),
      'POST /api/v1/report/records/partial': push(true),
      'GET /api/v1/report/config': (user) => {
        const { enabled, autoTime } = configs[user.id] ?? {}
        return { json: { enabled, autoTime, secLabelResolved: true } }
      },
      'PUT /api/v1/report/config': (user, { body }) => {
        const { tz, enabled, autoTime } = recordOf(body)
        configs[user.id] = {
          ...configs[user.id],
          ...(isTimeZone(tz) && { tz }),
          ...(typeof enabled === 'boolean' && { enabled }),
          ...(typeof autoTime === 'string' && { autoTime }),
        }
        file.save()
        return { json: { ok: true } }
      },

      'GET /api/v1/report/projects': (user, { query }) => ({
        json: { items: unitsOf(records.list(user.id, { device: query.get('deviceId') ?? '' })) },
      }),
      'GET /api/v1/report/records': (user, { query }) => {
        const days = Math.min(Math.max(Number(query.get('days')) || 1, 1), 3660)
        const timeZone = timeZoneOf(user.id)
        const from = timeOf(dayOf(Date.now() - days * DAY_MS, timeZone), 0, 0, timeZone)
        return { writtenJson: records.itemsJson(user.id, { device: query.get('deviceId') ?? '', from }) }
      },
      'GET /api/v1/report/days': (user, { query }) => ({
        json: { items: records.days(user.id, { cwd: query.get('cwd') ?? '', cliCmd: query.get('cli') ?? '' }) },
      }),

      'POST /api/v1/report/day-docs': (user, { body }) => {
        const { date } = body === undefined ? {} : recordOf(body)
        const day = typeof date === 'string' && date ? date : dayOf(Date.now(), timeZoneOf(user.id))
        return { json: { ok: true, produced: makeDays(user.id, day) } }
      },
      'POST /api/v1/report/session-doc': (user, { body }) => {
        const record = records.find(user.id, String(recordOf(body).sessionId))
        if (!record) return { json: { ok: false, error: NOTHING_RECORDED, message: NOTHING_RECORDED } }
        return answerPage(user.id, unitOf(record), dayOf(startOf(record), timeZoneOf(user.id)))
      },
      'POST /api/v1/report/day-html': (user, { body }) => {
        const { cwd, cliCmd, date } = recordOf(body)
        return answerPage(user.id, { cwd: String(cwd ?? ''), cliCmd: String(cliCmd ?? '') }, String(date))
      },
      'POST /api/v1/report/days/delete': (user, { body }) => {
        const { ids } = recordOf(body)
        const deleted = records.deleteDays(user.id, Array.isArray(ids) ? ids.map(Number) : [])
        return { json: { ok: true, deleted, failed: 0 } }
      },
      'POST /api/v1/report/projects/delete': (user, { body }) => {
        const { cwd, cliCmd } = recordOf(body)
        const deleted = records.deleteUnit(user.id, { cwd: String(cwd ?? ''), cliCmd: String(cliCmd ?? '') })
        const projectDeleted = deleted.records + deleted.days > 0
        return { json: { ok: true, recordsDeleted: deleted.records, projectDeleted, docsDeleted: 0, docsFailed: 0 } }
      },
      'POST /api/v1/report/sec-label/resolve': () => ({ json: { resolved: true, needLogin: false } }),
    },
    close() {
      clearInterval(timer)
      records.close()
    },
  }
}

function unitOf({ cwd, cliCmd = '' }: ReportRecord): Unit {
  return { cwd, cliCmd }
}

/** The records come newest first, so the first one of a unit says how it is called now. */
function unitsOf(records: readonly StoredRecord[]): unknown[] {
  const groups = Map.groupBy(records, (record) => JSON.stringify(unitOf(record)))
  return [...groups.values()].map((group) => {
    const latest = group[0]!
    const sum = (of: (record: ReportRecord) => number) => group.reduce((total, record) => total + of(record), 0)
    const tokens = (of: (tokens: NonNullable<ReportRecord['rounds'][number]['tokens']>) => number) =>
      sum(({ rounds }) => rounds.reduce((total, round) => total + (round.tokens ? of(round.tokens) : 0), 0))
    return {
      ...unitOf(latest),
      project: latest.project,
      label: latest.label,
      groupName: latest.group ?? '',
      sessionCount: group.length,
      totalActiveMs: sum(({ activeMs }) => activeMs),
      totalInputTokens: tokens(({ input, cacheRead = 0, cacheCreate = 0 }) => input + cacheRead + cacheCreate),
      totalOutputTokens: tokens(({ output }) => output),
      totalOutputBytes: sum(({ outputBytes }) => outputBytes),
      firstAt: startOf(group.at(-1)!),
      lastAt: startOf(latest),
    }
  })
}
