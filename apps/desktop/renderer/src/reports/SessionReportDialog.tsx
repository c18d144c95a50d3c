/*
 * A dialog with the day reports of the project that one terminal works on: a row for the chosen
 * day above a calendar to choose from. The hook supplies the project, its reports and today's
 * rounds, and its load function is called again after each change. Making, opening and deleting
 * all pass through run(), which lets one task work at a time and puts its text in the footer.
 * Deletes are asked about first, in the row for a single report and in the footer for ticked ones.
 */
import './day-reports.css'
import type { DayReport } from '@kelvaron/shared'
import { useState } from 'react'
import { askBridge } from '../base/bridge.ts'
import { useLocalDayKey } from '../base/day-key.ts'
import { Button, IconButton } from '../widgets/Button.tsx'
import { Dialog } from '../widgets/Dialog.tsx'
import { Notice, Spinner } from '../widgets/Feedback.tsx'
import { Heat } from './Heat.tsx'
import { ReportMonth } from './ReportMonth.tsx'
import { failureText, openDayReport } from './report-actions.ts'
import { reportText } from './session-report.ts'
import { useSessionReport } from './use-session-report.ts'

interface SessionReportDialogProps {
  readonly sessionId: string
  readonly onClose: () => void
  readonly onGotoStats: () => void
}

/** The day reports of what one terminal works on, in a calendar. */
export function SessionReportDialog({ sessionId, onClose, onGotoStats }: SessionReportDialogProps) {
  const today = useLocalDayKey()
  // A null unit means that the session has ended, an undefined one that it is still being read.
  // The two lead to different screens below, so they must not be merged into one falsy check.
  const [{ unit, reports, hasFailed, todayRounds }, load] = useSessionReport(sessionId)
  // Undefined stands for today, so an untouched dialog moves on to the new day at midnight.
  const [picked, setPicked] = useState<string>()
  const [message, setMessage] = useState('')
  // The task under way, if any. It locks the others, and its kind decides which button shows
  // itself busy.
  const [work, setWork] = useState<'making' | 'opening' | 'deleting'>()
  /** Ticked to be deleted together, on whatever days. */
  const [ticked, setTicked] = useState<readonly number[]>([])
  /** What the user is asked about: one report, or those that are ticked. */
  const [asked, setAsked] = useState<number | 'ticked'>()
  const date = picked ?? today
  // Undefined while the reports are still being read as well as on a day without one.
  const report = reports?.find((entry) => entry.date === date)

  // Each task returns its closing text, and an empty one leaves the message line blank. The old
  // message goes before the task starts, so it can't be taken for the new result.
  async function run(kind: 'making' | 'opening' | 'deleting', task: () => Promise<string>) {
    // A second press is dropped, not queued.
    if (work) return
    setWork(kind)
    setMessage('')
    setMessage(await task())
    setWork(undefined)
  }

  const make = () =>
    run('making', async () => {
      // With open: false the report is made without being asked to open; the row has its own
      // button for that.
      const result = await askBridge('reportSessionDoc', sessionId, { open: false })
      if (!result.answer?.ok) return failureText(result, '生成失败')
      // The list is read again before the text is returned, so the new report is in the row by the
      // time the message appears.
      await load()
      // An answer without a date is taken as made for today.
      const { date: madeFor = today } = result.answer
      if (madeFor === today) return '今日日报已生成（已存到本机，点行在浏览器查看）'
      // What a terminal does belongs to the day on which it was opened.
      setPicked(madeFor)
      // For a terminal opened on the 3rd and a report made on the 4th, the dialog jumps to the
      // 3rd, or the user would look at a day without the new report.
      return `终端是 ${madeFor} 打开的，日报已生成在那一天`
    })

  // Without a unit there is nothing to open, so the hint is returned instead. Otherwise the
  // helper's message is shown if it gives one.
  const open = () =>
    run('opening', async () =>
      unit ? ((await openDayReport({ ...unit, date }))?.text ?? '') : '这份日报还没生成，点 ↻ 生成',
    )

  // Serves both a single report, as a list of one id, and the ticked ones.
  const remove = (ids: readonly number[]) => {
    // Takes the question away first, so it isn't still on screen while the delete runs.
    setAsked(undefined)
    return run('deleting', async () => {
      // Copied, because the ids come in as a readonly list.
      const result = await askBridge('reportDeleteDays', [...ids])
      if (!result.answer?.ok) return failureText(result, '删除失败')
      // If the answer gives no count, all ids asked for are taken as deleted. Here, too, failed
      // counts old documents left behind: 3 deleted with 1 failed names both numbers.
      const { deleted = ids.length, failed = 0 } = result.answer
      // All ticks go, after a single delete as well, so no deleted id can stay in the list for the
      // next one. On a failure they are kept for another try.
      setTicked([])
      await load()
      return failed > 0
        ? `已删除 ${deleted} 份，${failed} 份老飞书文档没删掉（可能缺 drive 权限）`
        : `已删除 ${deleted} 份日报`
    })
  }

  return (
    <Dialog
      title="编程报告 · 当前终端"
      icon="report"
      width={520}
      className="session-report"
      onClose={onClose}
      closeButton
      tools={
        <>
          <IconButton
            icon="stats"
            label="打开统计页（各项目累计场次/时长/token 与趋势）"
            onClick={() => {
              onClose()
              onGotoStats()
            }}
          />
          <IconButton icon="refresh" label="刷新列表" onClick={() => void load()} />
        </>
      }
      footer={
        <>
          <span className="legend" title="与统计页同一套热力：每格 20 轮，绿→黄绿→黄→橙→红；格子越多当天编程越多">
            <Heat rounds={100} />
            每格 20 轮
          </span>
          <output className="legend__message">{asked === 'ticked' ? '' : message}</output>
          {asked === 'ticked' ? (
            <>
              <span>删除选中的 {ticked.length} 份日报？</span>
              <Button size="l" autoFocus onClick={() => setAsked(undefined)}>
                取消
              </Button>
              <Button size="l" look="danger" disabled={Boolean(work)} onClick={() => void remove(ticked)}>
                确认删除
              </Button>
            </>
          ) : (
            <>
              {ticked.length > 0 ? (
                <Button size="l" icon="trash" onClick={() => setAsked('ticked')}>
                  批量删除（{ticked.length}）
                </Button>
              ) : null}
              <Button size="l" look="primary" data-first-focus onClick={onClose}>
                关闭
              </Button>
            </>
          )}
        </>
      }
    >
      {unit === null ? (
        <p className="empty">会话已结束。结束后会自动上报，之后可在「统计 › 编程统计」里查看。</p>
      ) : unit === undefined ? (
        <div className="empty">
          <Spinner label="读取中…" />
        </div>
      ) : (
        <>
          {hasFailed ? (
            <Notice tone="busy" icon="alert">
              列表拉取失败（离线或未登录），只显示今日。
            </Notice>
          ) : null}
          <h3 className="part-title">{date === today ? '今日' : '所选日期'}</h3>
          <DateRow
            date={date}
            isToday={date === today}
            report={report}
            todayRounds={todayRounds}
            work={work}
            isTicked={report !== undefined && ticked.includes(report.id)}
            isAsked={report !== undefined && asked === report.id}
            onTick={(id) => setTicked((now) => (now.includes(id) ? now.filter((other) => other !== id) : [...now, id]))}
            onSay={setMessage}
            onOpen={() => void open()}
            onMake={() => void make()}
            onAsk={setAsked}
            onDelete={(id) => void remove([id])}
          />
          <h3 className="part-title">历史日历</h3>
          {reports ? (
            <ReportMonth reports={reports} today={today} date={date} todayRounds={todayRounds} onPick={setPicked} />
          ) : (
            <div className="empty">
              <Spinner label="读取中…" />
            </div>
          )}
          {reports?.length === 0 ? <p className="hint">还没有日报。每天一份，第二天起会出现在日历上。</p> : null}
        </>
      )}
    </Dialog>
  )
}

interface DateRowProps {
  readonly date: string
  readonly isToday: boolean
  readonly report: DayReport | undefined
  readonly todayRounds: number
  readonly work: 'making' | 'opening' | 'deleting' | undefined
  readonly isTicked: boolean
  /**
   * True for this report's own question only; the one about the ticked reports appears in the
   * footer.
   */
  readonly isAsked: boolean
  readonly onTick: (id: number) => void
  readonly onSay: (text: string) => void
  readonly onOpen: () => void
  readonly onMake: () => void
  /**
   * An id asks about that report; undefined takes the question back.
   */
  readonly onAsk: (id: number | undefined) => void
  readonly onDelete: (id: number) => void
}

const OPEN = '在浏览器打开这份日报（本机 HTML）'

/** The chosen day with its report, or how one is made. */
function DateRow(props: DateRowProps) {
  // A report whose id isn't above 0 can be opened, but gets neither a checkbox nor a delete
  // button. The empty span keeps the checkbox's place, so the text doesn't shift.
  const { date, isToday, report, todayRounds, work, isAsked, onSay, onAsk } = props
  // With 12 rounds today it reads 未生成 · 今日已 12 轮. Only the row for today uses it; other days say
  // that there is no report.
  const missing = todayRounds > 0 ? `未生成 · 今日已 ${todayRounds} 轮` : '未生成'
  const figures = report ? reportText(report) || '暂无统计' : isToday ? missing : '这天没有日报'
  const press = () => {
    // While the delete question is open, a press on the text does nothing, so the report isn't
    // opened by mistake.
    if (isAsked) return
    if (report) props.onOpen()
    else onSay(isToday ? '还没生成——点右侧 ↻ 生成' : `${date} 没有日报`)
  }
  return (
    <div className="report-row">
      {report && report.id > 0 ? (
        <input
          type="checkbox"
          className="check"
          title="选中以便批量删除"
          aria-label={`选中 ${date} 以便批量删除`}
          checked={props.isTicked}
          onChange={() => props.onTick(report.id)}
        />
      ) : (
        <span className="check-room" />
      )}
      <button
        type="button"
        className="report-row__text"
        title={report ? OPEN : isToday ? '还没生成，点 ↻ 生成' : undefined}
        onClick={press}
      >
        <span className="line">
          <span className="num">{date}</span>
          {isToday ? <span className="badge badge--accent">今天</span> : null}
        </span>
        <span className="hint num cut">{figures}</span>
      </button>
      {report && isAsked ? (
        <span className="line report-row__acts">
          确认删除？
          <Button look="danger" disabled={Boolean(work)} onClick={() => props.onDelete(report.id)}>
            删除
          </Button>
          <Button autoFocus onClick={() => onAsk(undefined)}>
            取消
          </Button>
        </span>
      ) : (
        <span className="report-row__acts">
          {isToday ? (
            <IconButton
              icon="refresh"
              label="刷新生成今日日报"
              busy={work === 'making'}
              disabled={Boolean(work)}
              onClick={props.onMake}
            />
          ) : null}
          {report ? <IconButton icon="external" label={OPEN} busy={work === 'opening'} onClick={props.onOpen} /> : null}
          {report && report.id > 0 ? (
            <IconButton icon="trash" label="删除这份日报" onClick={() => onAsk(report.id)} />
          ) : null}
        </span>
      )}
    </div>
  )
}
