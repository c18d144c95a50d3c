import type { DayReport, ReportFigures, ReportUnit, RoundFigures } from '@kelvaron/shared'

export function recordOf(rest: Partial<ReportFigures> = {}): ReportFigures {
  return {
    sessionId: 'tsh_1',
    project: 'shop',
    cwd: '/code/shop',
    cliCmd: 'claude',
    label: '',
    startedAt: 0,
    endedAt: 0,
    activeMs: 0,
    outputBytes: 0,
    rounds: [],
    ...rest,
  }
}

export function roundOf(rest: Partial<RoundFigures> = {}): RoundFigures {
  return { roundId: '', at: 0, ...rest }
}

export function unitOf(rest: Partial<ReportUnit> = {}): ReportUnit {
  return {
    cwd: '/code/shop',
    cliCmd: 'claude',
    project: 'shop',
    label: '',
    groupName: '',
    sessionCount: 0,
    totalActiveMs: 0,
    totalInputTokens: 0,
    totalOutputTokens: 0,
    totalOutputBytes: 0,
    firstAt: 0,
    lastAt: 0,
    ...rest,
  }
}

export function dayReportOf(date: string, rest: Partial<DayReport> = {}): DayReport {
  return { id: 1, date, sessionCount: 0, roundCount: 0, activeMs: 0, updatedAt: 0, ...rest }
}
