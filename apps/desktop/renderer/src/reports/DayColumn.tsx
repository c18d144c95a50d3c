/*
 * Lists the days of one project, today first and the earlier ones below, and lets each day's
 * report be opened, made or deleted. The reports come over the bridge on mount and again when the
 * project or the store's dayTurn changes; they are then merged with the project's own sessions
 * into rows. Making a report goes through the store, whose state tells which row is busy, while
 * opening and deleting run in the column and speak through the store's message line. Deleting
 * takes two steps: a row only names the report, and the dialog's confirmation does the work.
 */
import type { DayReport, ReportUnit } from '@kelvaron/shared'
import { type ReactNode, useEffect, useMemo, useState } from 'react'
import { askBridge, callBridge } from '../base/bridge.ts'
import { useLocalDayKey } from '../base/day-key.ts'
import { Button, IconButton } from '../widgets/Button.tsx'
import { classNames } from '../widgets/class-names.ts'
import { ConfirmDialog } from '../widgets/Dialog.tsx'
import { Empty, Spinner } from '../widgets/Feedback.tsx'
import { type DayRow, dayRowsOf } from './day-rows.ts'
import { Heat } from './Heat.tsx'
import { failureText, openDayReport } from './report-actions.ts'
import type { ReportState, ReportStore } from './report-store.ts'
import { dayFiguresText, unitKey } from './stats-shared.ts'

interface DayColumnProps {
  readonly store: ReportStore
  readonly state: ReportState
  readonly unit: ReportUnit
}

/** The days of one project, with their reports to open, make and delete. */
export function DayColumn({ store, state, unit }: DayColumnProps) {
  const { cwd, cliCmd } = unit
  const { dayTurn } = state
  const { sessions } = state.usage
  const today = useLocalDayKey()
  /** null when they couldn't be had. */
  const [reports, setReports] = useState<readonly DayReport[] | null>()
  // The report the dialog asks about. Undefined keeps the dialog closed.
  const [deleted, setDeleted] = useState<DayReport>()
  // Date of the report being opened, or empty when none is. It serves both as the lock in open()
  // and as the sign for the one row that shows itself busy.
  const [opening, setOpening] = useState('')

  // biome-ignore lint/correctness/useExhaustiveDependencies: the turn stands for what has changed in the cloud
  useEffect(() => {
    // The cleanup turns this off, so a late answer for a project or turn that has been left can't
    // replace the newer list.
    let isWanted = true
    // A question still on screen belongs to the earlier list, so it goes before the new one is
    // fetched.
    setDeleted(undefined)
    void callBridge('reportDays', cwd, cliCmd).then((days) => {
      // A missing answer is stored as null, because undefined already means that the list is still
      // being read.
      if (isWanted) setReports(days ?? null)
    })
    return () => {
      isWanted = false
    }
  }, [cwd, cliCmd, dayTurn])

  // Hooks must run before the early returns below, so an empty list stands in while there are no
  // reports. Rows built that way are not rendered: both undefined and null return first.
  const rows = useMemo(() => {
    const own = sessions.filter((session) => session.unit === unitKey({ cwd, cliCmd }))
    return dayRowsOf(own, reports ?? [], today)
  }, [sessions, reports, cwd, cliCmd, today])

  async function open(date: string) {
    // One report at a time: while any date is being opened, presses on every row are dropped.
    if (opening) return
    store.hush()
    setOpening(date)
    const message = await openDayReport({ cwd, cliCmd, date })
    setOpening('')
    // A message is only shown if the helper hands one back; otherwise the line stays hushed.
    if (message) store.say(message.text, message.isBad)
  }

  async function remove(report: DayReport) {
    // Closed before the call goes out, so the same confirmation can't be pressed again while the
    // delete is running.
    setDeleted(undefined)
    store.hush()
    const result = await askBridge('reportDeleteDays', [report.id])
    if (!result.answer?.ok) {
      store.say(failureText(result, '删除失败'), true)
      return
    }
    // Counts old documents left behind, not reports that were kept. With failed = 2 the delete
    // still went through, but the message names the 2 and is marked as bad; a missing count is
    // taken as 0.
    const { failed = 0 } = result.answer
    store.say(
      failed > 0 ? `已删除，但有 ${failed} 篇老飞书文档没删掉（可能缺 drive 权限）` : '已删除这份日报',
      failed > 0,
    )
    // The rows still hold the deleted report until the list is fetched anew, which the effect
    // above does when dayTurn changes.
    store.dayReportsChanged()
  }

  // Undefined shows the spinner and null the retry button. An empty list passes both checks and
  // still gives the row for today.
  if (reports === undefined) {
    return (
      <div className="empty">
        <Spinner label="读取中…" />
      </div>
    )
  }
  if (reports === null) {
    return (
      <Empty icon="cloud" title="日报列表拉取失败（离线或未登录）。">
        <Button
          onClick={() => {
            // Brings the spinner back at once, instead of leaving the failure on screen until the
            // next answer.
            setReports(undefined)
            store.dayReportsChanged()
          }}
        >
          重试
        </Button>
      </Empty>
    )
  }
  const common = (row: DayRow) => {
    return { row, store, isOpening: opening === row.date, onOpen: () => void open(row.date) }
  }
  return (
    <>
      <ul>
        <TodayRow {...common(rows.today)} isMaking={state.isMakingToday} />
        {rows.earlier.map((row) => (
          <EarlierRow key={row.date} {...common(row)} madeDate={state.madeDate} onDelete={setDeleted} />
        ))}
      </ul>
      {rows.earlier.length > 0 ? null : (
        <p className="hint day-none">还没有更早的日期。有编程会话的日子会按天列在这里，生成报告后可直接打开。</p>
      )}
      {deleted ? (
        <ConfirmDialog
          danger
          title="删除日报"
          confirm="删除"
          onClose={() => setDeleted(undefined)}
          onConfirm={() => void remove(deleted)}
        >
          确定删除 <strong>{deleted.date}</strong> 的日报吗？
          <p className="hint">{dayFiguresText(deleted) || '暂无统计'}</p>
          <br />
          删除后该天会从日报列表移除；会话明细不受影响，之后仍可重新生成。
        </ConfirmDialog>
      ) : null}
    </>
  )
}

interface RowProps {
  readonly row: DayRow
  readonly store: ReportStore
  readonly isOpening: boolean
  readonly onOpen: () => void
}

const NOT_MADE = '还没生成——点右侧 ↻ 生成'

/**
 * Today's row stays even without sessions or a report. Its refresh button makes the reports of all
 * projects for today, not just this one's.
 */
function TodayRow({ row, store, isOpening, onOpen, isMaking }: RowProps & { readonly isMaking: boolean }) {
  const { report, sessionCount } = row
  // With 3 sessions and no report, the figures show the day's numbers while the title and a press
  // say that it isn't made yet. With 0 sessions the figures fall back to idle, whose text depends
  // on whether a report exists.
  const missing = sessionCount > 0 ? NOT_MADE : '今天还没有本机会话'
  const idle = report ? '今日日报已生成 · 本机今天还没有会话' : missing
  return (
    <Day
      row={row}
      isToday
      title={report ? '在浏览器打开今日日报（本机 HTML）' : missing}
      figures={sessionCount > 0 ? dayFiguresText(row) : idle}
      onPress={report ? onOpen : () => store.say(missing)}
    >
      <IconButton
        icon="refresh"
        label="生成/刷新今日日报（当天全部项目各一篇）"
        busy={isMaking}
        onClick={() => void store.makeToday()}
      />
      {report ? (
        <IconButton icon="external" label="在浏览器打开今日日报（本机 HTML）" busy={isOpening} onClick={onOpen} />
      ) : null}
    </Day>
  )
}

interface EarlierRowProps extends RowProps {
  /** The day whose reports are being made, of this project or another. */
  readonly madeDate: string | undefined
  /**
   * Only asks for the delete; the column opens its dialog for this report.
   */
  readonly onDelete: (report: DayReport) => void
}

/**
 * While any day is being made, the refresh button of every earlier row without a report is
 * disabled, but only the row with that date shows itself busy. Open and delete appear once there
 * is a report.
 */
function EarlierRow({ row, store, isOpening, onOpen, madeDate, onDelete }: EarlierRowProps) {
  const { date, report } = row
  const title = report ? '在浏览器打开这份日报（本机 HTML）' : '这天有编程会话，但还没生成日报——点右侧 ↻ 生成'
  return (
    <Day
      row={row}
      title={title}
      figures={dayFiguresText(row) || '暂无统计'}
      onPress={report ? onOpen : () => store.say(NOT_MADE)}
    >
      {report ? (
        <>
          <IconButton icon="external" label={title} busy={isOpening} onClick={onOpen} />
          <IconButton icon="trash" label="删除这份日报" onClick={() => onDelete(report)} />
        </>
      ) : (
        <IconButton
          icon="refresh"
          label={`生成 ${date} 的日报（按当天全部项目各一篇）`}
          busy={madeDate === date}
          disabled={Boolean(madeDate)}
          onClick={() => void store.makeDay(date)}
        />
      )}
    </Day>
  )
}

interface DayProps {
  readonly row: DayRow
  readonly isToday?: boolean
  readonly title: string
  readonly figures: string
  readonly onPress: () => void
  readonly children: ReactNode
}

function Day({ row, isToday, title, figures, onPress, children }: DayProps) {
  const { date, report, sessionCount, roundCount } = row
  // An earlier day without a report is marked as not made in any case, today only from its first
  // session on.
  const isMissing = !report && (!isToday || sessionCount > 0)
  return (
    <li className={classNames('day-row', !report && 'day-row--none')}>
      <Heat rounds={roundCount} isStanding />
      <button type="button" className="day-row__text" title={title} onClick={onPress}>
        <span className="line">
          <span className="num">{date}</span>
          {isToday ? <span className="badge badge--accent">今天</span> : null}
          {isMissing ? <span className="badge">未生成</span> : null}
        </span>
        <span className="hint num cut">{figures}</span>
      </button>
      <span className="day-row__acts">{children}</span>
    </li>
  )
}
