import { commandWithoutKeys, dayKeyOf, isDayKey, messageOf, type ReportConfig } from '@kelvaron/shared'
import type { Handlers } from '../host/handlers.ts'
import type { Host } from '../host/host.ts'
import { inTime } from '../kit/in-time.ts'
import type { TaskQueue } from '../tasks/task-queue.ts'
import type { Terminals } from '../terminals/terminals.ts'
import type { ReportApi } from './report-api.ts'
import type { ReportPages } from './report-html.ts'

const USUAL_DAYS = 14
const USUAL_CALENDAR_DAYS = 90

/** A cloud that hangs would keep the user waiting for each record that it has missed. */
const SENDING_MS = 20_000

/** Where the collaboration suite keeps its documents. */
const DOCUMENT_LINK = /^https:\/\/(?:[a-z0-9.-]+\.)?(?:feishu\.cn|larksuite\.com)\//i

interface ReportHandlerDeps {
  readonly api: ReportApi
  readonly pages: ReportPages
  readonly host: Pick<Host, 'openExternal'>
  readonly terminals: Pick<Terminals, 'shellStreamGetStats'>
  readonly queue: Pick<TaskQueue, 'taskQueuePeek'>
  /** Sends what the cloud has missed, such as while it was away. */
  readonly sendMissing: () => Promise<void>
  /** Whoever is logged in may have done nothing there yet. */
  readonly hasOwnWork: (sessionId: string) => boolean
  /** Brings the cloud's record of a running terminal up to date, and answers the record's id. */
  readonly pushLiveSessionRecord: (sessionId: string) => Promise<string | undefined>
  /** Adds the user's choices that are still on their way to the cloud. */
  readonly withWaiting: (config: ReportConfig) => ReportConfig
  readonly roundsTodayFor: (cwd: string, cliCmd: string) => number
}

export function reportHandlers(deps: ReportHandlerDeps): Handlers<'reports'> {
  const { api, pages, host, terminals, queue } = deps
  const completeRecords = () => inTime(deps.sendMissing(), SENDING_MS)
  return {
    reportGenerateNow: async (date) => {
      await completeRecords()
      return api.generateDayDocsNow(date)
    },
    reportFetchConfig: async () => {
      const config = await api.fetchReportConfig()
      return config && deps.withWaiting(config)
    },
    reportResolveSecLabel: () => api.resolveReportSecLabel(),
    reportList: () => api.listReportProjects(),
    reportDays: (cwd, cliCmd = '') => api.listReportDays(cwd, cliCmd),
    reportDeleteDays: (ids) => api.deleteReportDays(ids),
    reportDeleteProject: (cwd, cliCmd = '') => api.deleteReportProject(cwd, cliCmd),
    reportRecords: (days) => api.listReportRecordsRange(days || USUAL_DAYS),
    reportRoundCountsByDay: (days, unit) => api.listRoundCountsByDay(days || USUAL_CALENDAR_DAYS, unit),

    reportOpenLink: async (link) => {
      if (!DOCUMENT_LINK.test(link)) return { ok: false, error: '非法链接' }
      try {
        await host.openExternal(link)
        return { ok: true }
      } catch (error) {
        return { ok: false, error: messageOf(error) || '打开失败' }
      }
    },

    reportSessionLive: (sessionId) => {
      const stats = terminals.shellStreamGetStats(sessionId)
      const items = queue.taskQueuePeek(sessionId)?.items ?? []
      return {
        stats,
        tasks: items.map(({ title, status, result, startedAt, finishedAt }) => {
          return { title, status, result, startedAt, finishedAt }
        }),
        todayRounds: stats ? deps.roundsTodayFor(stats.cwd, stats.meta?.cmd ?? '') : 0,
      }
    },

    reportSessionDoc: async (sessionId, { open = true } = {}) => {
      const stats = terminals.shellStreamGetStats(sessionId)
      if (!stats) return { ok: false, error: '会话已结束（结束后会自动上报，稍后再生成）' }
      if (!deps.hasOwnWork(sessionId)) return { ok: false, error: '你在这个终端里还没有编程记录' }
      await completeRecords()
      const recordId = await deps.pushLiveSessionRecord(sessionId)
      if (!recordId) {
        return { ok: false, error: '上报云端失败（离线或未登录），请稍后重试' }
      }
      const answer = await api.requestSessionDoc(recordId)
      if (!answer.ok) return { ok: false, error: answer.error }
      const command = stats.meta?.cmd && commandWithoutKeys(stats.meta.cmd)
      const { html, url = '', title, project, cli = command, date = dayKeyOf(Date.now()) } = answer
      if (html) {
        const saved = await pages.saveAndOpenReport(html, { date, project, cli, cwd: stats.cwd }, open)
        return { ...saved, title, date }
      }
      // the system's opener also starts programs, and this address came over the network
      if (!/^https?:\/\//i.test(url)) return { ok: false, error: '云端返回的日报链接无效' }
      if (open) await host.openExternal(url).catch(() => {}) // the page has the link too
      return { ok: true, url }
    },

    reportOpenDay: async (wanted) => {
      const [cwd, cliCmd, date] = [wanted.cwd.trim(), commandWithoutKeys(wanted.cliCmd.trim()), wanted.date.trim()]
      if (!cwd) return { ok: false, error: '缺少项目目录' }
      if (!isDayKey(date)) return { ok: false, error: '缺少或非法的日期' }
      await completeRecords()
      const answer = await api.requestDayHtml(cwd, cliCmd, date)
      if (answer.ok && answer.html) {
        const { html, title, project, cli = cliCmd } = answer
        const saved = await pages.saveAndOpenReport(html, { date, project, cli, cwd })
        return { ...saved, title, date }
      }
      const error = answer.ok ? '' : answer.error
      const cached = await pages.openCachedReport({ date, cli: cliCmd, cwd })
      if (!cached.ok) return { ok: false, error: error || '生成失败' }
      const reason = error && `云端生成失败（${error}），`
      return { ok: true, filePath: cached.filePath, cached: true, warning: `${reason}已打开本机上次保存的版本` }
    },
  }
}
