import type { DayReport } from '@kelvaron/shared'
import { useCallback, useEffect, useRef, useState } from 'react'
import { callBridge } from '../base/bridge.ts'
import { roundsOfToday } from './session-report.ts'

interface SessionReport {
  /** What the terminal's day reports are about; nothing until that is known, null once it has ended. */
  readonly unit: { readonly cwd: string; readonly cliCmd: string } | null | undefined
  /** Nothing until they are known. */
  readonly reports: readonly DayReport[] | undefined
  readonly hasFailed: boolean
  readonly todayRounds: number
}

const NOTHING: SessionReport = { unit: undefined, reports: undefined, hasFailed: false, todayRounds: 0 }

/** What is known of a terminal's day reports, and how to ask anew. Nothing refreshes by itself. */
export function useSessionReport(sessionId: string): [SessionReport, () => Promise<void>] {
  const [report, setReport] = useState(NOTHING)
  const turn = useRef(0)

  const load = useCallback(async () => {
    turn.current += 1
    const own = turn.current
    /** An answer to an older question changes nothing. */
    const change = (part: (now: SessionReport) => Partial<SessionReport>) => {
      if (own === turn.current) setReport((now) => ({ ...now, ...part(now) }))
    }
    const live = await callBridge('reportSessionLive', sessionId)
    const stats = live?.stats
    if (!stats) {
      change(() => ({ unit: null }))
      return
    }
    const unit = { cwd: stats.cwd, cliCmd: stats.meta?.cmd ?? '' }
    change(() => ({ unit, todayRounds: live.todayRounds }))
    void callBridge('reportRecords', 1).then((records) => {
      const rounds = roundsOfToday(records ?? [], unit, new Date().setHours(0, 0, 0, 0))
      change((now) => ({ todayRounds: Math.max(now.todayRounds, rounds) }))
    })
    const reports = await callBridge('reportDays', unit.cwd, unit.cliCmd)
    change(() => ({ reports: reports ?? [], hasFailed: !reports }))
  }, [sessionId])

  useEffect(() => {
    void load()
    return () => {
      turn.current += 1
    }
  }, [load])
  return [report, load]
}
