/*
 * Makes up terminal records by arithmetic on an index and derives the statistics from them. Apart
 * from the clock, the same arguments give the same records, with no random numbers involved.
 * `demoStatistics` builds the records once, groups them by folder into units and by date into
 * reported days, and its answers share these. Only the list of reported days changes afterwards,
 * when a report is generated.
 */
import { DAY_MS, dayKeyOf, MINUTE_MS, type ReportRecord, type ReportRound, type ReportUnit } from '@kelvaron/shared'
import type { DemoAnswers } from './demo-answers.ts'

const PROJECTS = [
  { project: '订单服务', folder: 'order-service', cliCmd: 'claude', group: '工作台', provider: 'Quessa网关' },
  { project: '管理后台', folder: 'admin-web', cliCmd: 'claude', group: '工作台', provider: 'Quessa网关' },
  { project: '移动端', folder: 'mobile-app', cliCmd: 'codex', group: '工作台', provider: 'Quessa大使 (Morvath)' },
  {
    project: '对账与清结算中台 · 历史数据迁移脚本',
    folder: 'settlement-migration',
    cliCmd: 'claude',
    group: '数据',
    provider: '',
  },
  { project: '官网改版', folder: 'site', cliCmd: 'gemini', group: undefined, provider: '备用线路' },
] as const
const LABELS = [
  '修复并发退款重复入账',
  '筛选条件跟随地址',
  '推送通道切换',
  '补齐 2024 年缺失的结算批次',
  '首屏改成静态输出',
]

/** Of so many terminals, spread over the working hours of the last days, and none at weekends. */
export function demoReports(count: number, days: number, root = '/code'): ReportRecord[] {
  const midnight = new Date().setHours(0, 0, 0, 0)
  return Array.from({ length: count }, (_, index) => {
    // Goes back one day per index and starts again at today after `days` of them, so 120 records
    // over 20 days give six rounds of the calendar.
    const day = midnight - (index % days) * DAY_MS
    const isWeekend = [0, 6].includes(new Date(day).getDay())
    // Two days back turns Saturday into Thursday and Sunday into Friday. The minute of the day
    // lies between 9:00 and 17:59: index 1 starts at 9:37, index 20 at 12:20.
    const startedAt = (isWeekend ? day - 2 * DAY_MS : day) + (9 * 60 + ((index * 37) % 540)) * MINUTE_MS
    // Today's working hours may still lie ahead, so a start is held to a minute ago at the latest.
    return demoReport(index, Math.min(startedAt, Date.now() - MINUTE_MS), root)
  })
}

function demoReport(index: number, startedAt: number, root: string): ReportRecord {
  // 7 and 16 share no factor, so 16 indexes in a row hit each place once. The table below then
  // gives the projects 6, 4, 3, 2 and 1 of them. Changing its length means changing the 16.
  const place = (index * 7) % 16
  const at = [0, 0, 0, 0, 0, 0, 1, 1, 1, 1, 2, 2, 2, 3, 3, 4][place] ?? 0
  // The three names taken out are kept from the spread below, where they return under other keys
  // or only when set.
  const { provider, group, folder, ...project } = PROJECTS[at] ?? PROJECTS[0]
  const minutes = 4 + ((index * 13) % 55)
  // Between 1 and 18 rounds, three minutes apart: index 1 has 6. The large factors in `cacheRead`
  // scatter the figures between 20,000 and 919,999.
  const rounds = Array.from({ length: 1 + ((index * 5) % 18) }, (_, number): ReportRound => {
    const cacheRead = 20_000 + ((index * 7919 + number * 104_729) % 900_000)
    return {
      roundId: `tsh_demo_${index}:${number + 1}`,
      at: startedAt + number * 3 * MINUTE_MS,
      question: '并发退款时偶尔会重复入账。查清原因并修掉，补上能复现的测试。',
      summary: '检查和写入放进了同一个事务，并加了唯一约束。',
      detail: '找到了：两个请求都在事务外读到「未退款」，随后各写了一笔流水。'.repeat(8),
      source: 'l2-claude',
      tokens: {
        input: 900 + index,
        output: 640 + number * 120,
        cacheRead,
        cacheCreate: 4000,
        requests: 1 + number * 2,
      },
    }
  })
  // Spreading an empty string or `undefined` adds nothing, so an absent group, provider or model
  // leaves no key at all, unlike a key with an empty value.
  return {
    ...project,
    cwd: `${root}/${folder}`,
    ...(group && { group }),
    ...(provider && { providerId: `p-${at}`, providerName: provider }),
    ...(at !== 3 && { model: at === 2 ? 'morvath-coder-2' : 'quessaai/auto' }),
    sessionId: `tsh_demo_${index}`,
    label: LABELS[at] ?? '',
    startedAt,
    endedAt: startedAt + minutes * MINUTE_MS,
    activeMs: minutes * MINUTE_MS,
    outputBytes: minutes * 40_000,
    exitCode: 0,
    summary: '并发退款不再重复入账，补了三个测试。',
    tasks: [],
    rounds,
  }
}

/** The statistics; `?reports=4000` fills a year, `?empty` has none. */
export function demoStatistics(scene: URLSearchParams): DemoAnswers {
  // The mere presence of `reports` stretches the span from 20 days to a year.
  const records = scene.has('empty')
    ? []
    : demoReports(Number(scene.get('reports') ?? 120), scene.has('reports') ? 365 : 20)
  const units = [...Map.groupBy(records, ({ cwd }) => cwd).values()].flatMap((group) => unitOf(group))
  // A set keeps the order of first appearance. The first two days met are left out, so there are
  // days with records and no report yet.
  let reported = [...new Set(records.map(({ startedAt }) => dayKeyOf(startedAt)))].slice(2)
  return {
    reportList: () => units,
    reportRecords: () => records,
    reportFetchConfig: () => ({ enabled: true, autoTime: '18:30', secLabelResolved: !scene.has('unlabelled') }),
    // Counts are taken from the records at each call, and `id` is the position from 1, so a newly
    // generated day in front moves the others up by one.
    reportDays: () =>
      reported.map((date, index) => {
        const day = records.filter(({ startedAt }) => dayKeyOf(startedAt) === date)
        const roundCount = day.reduce((sum, { rounds }) => sum + rounds.length, 0)
        return { id: index + 1, date, sessionCount: day.length, roundCount, activeMs: 0, updatedAt: Date.parse(date) }
      }),
    // Without a date it reports today. `count` is the number of units overall, whatever the date.
    reportGenerateNow: (date = dayKeyOf(Date.now())) => {
      reported = [date, ...reported]
      return { ok: true, count: units.length }
    },
    reportDeleteDays: (ids) => ({ ok: true, deleted: ids?.length ?? 0, failed: 0 }),
    reportOpenDay: () => ({ ok: true }),
    reportSessionDoc: () => ({ ok: true }),
    reportSessionLive: (sessionId) => {
      const now = Date.now()
      const figures = { createdAt: now, now, activeMs: 0, outputBytes: 0 }
      const stats = { sessionId, kind: 'cli', cwd: '/code/order-service', label: '', meta: { cmd: 'claude' } } as const
      return { stats: { ...stats, ...figures }, tasks: [], todayRounds: 46 }
    },
  }
}

/**
 * Folds the records of one folder into one unit. Names and labels come from the first record, so
 * the order of the input matters.
 */
function unitOf(records: readonly ReportRecord[]): readonly ReportUnit[] {
  const [latest] = records
  // Also keeps the minimum and maximum below from running over nothing, which would give
  // infinities.
  if (!latest) return []
  // The token totals use flat amounts per round, not the rounds' own figures: 6 rounds count as
  // 2,400,000 in and 5,400 out.
  const sum = (figureOf: (record: ReportRecord) => number) =>
    records.reduce((total, record) => total + figureOf(record), 0)
  const times = records.map(({ startedAt }) => startedAt)
  return [
    {
      ...{ cwd: latest.cwd, cliCmd: latest.cliCmd ?? '', project: latest.project, label: latest.label },
      groupName: latest.group ?? '',
      sessionCount: records.length,
      totalActiveMs: sum(({ activeMs }) => activeMs),
      totalInputTokens: sum(({ rounds }) => rounds.length * 400_000),
      totalOutputTokens: sum(({ rounds }) => rounds.length * 900),
      totalOutputBytes: sum(({ outputBytes }) => outputBytes),
      firstAt: Math.min(...times),
      lastAt: Math.max(...times),
    },
  ]
}
