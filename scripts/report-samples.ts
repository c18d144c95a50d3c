/*
 * Makes up report records and posts them to a local cloud. All variety comes from arithmetic on
 * the index, not from chance, so the same arguments give the same projects, lengths and token
 * counts; only the times follow today's date. `sampleReports` sets the start of each record,
 * `sampleReport` fills in the rest, and `sendReports` uploads them with several senders at once.
 */
import type { LocalCloud } from '@kelvaron/local-cloud'
import type { ReportRecord, ReportRound } from '@kelvaron/shared'

const MINUTE_MS = 60_000
const DAY_MS = 24 * 60 * MINUTE_MS
/** Requests under way at a time. */
const SENDERS = 20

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
/**
 * Matched to `PROJECTS` by position: a project added there needs its label here, or it gets an
 * empty one.
 */
const LABELS = [
  '修复并发退款重复入账',
  '筛选条件跟随地址',
  '推送通道切换',
  '补齐 2024 年缺失的结算批次',
  '首屏改成静态输出',
]

/** So many terminals, spread over the working hours of the last days, and none at weekends. */
export function sampleReports(count: number, days: number, root = '/work'): ReportRecord[] {
  const midnight = new Date().setHours(0, 0, 0, 0)
  return Array.from({ length: count }, (_, index) => {
    // Goes round the days: with 7 days, index 0 and 7 fall on today and index 6 six days back.
    const day = midnight - (index % days) * DAY_MS
    const isWeekend = [0, 6].includes(new Date(day).getDay())
    // Two days back turns Saturday into Thursday and Sunday into Friday. The start lies between
    // 9:00 and 17:59: index 15 gives 555 % 540 = 15, so 9:15.
    const startedAt = (isWeekend ? day - 2 * DAY_MS : day) + (9 * 60 + ((index * 37) % 540)) * MINUTE_MS
    // Today's working hours may still lie ahead; such a start is moved to a minute ago.
    return sampleReport(index, Math.min(startedAt, Date.now() - MINUTE_MS), root)
  })
}

function sampleReport(index: number, startedAt: number, root: string): ReportRecord {
  // 7 and 16 share no divisor, so 16 indexes in a row meet each place once: six records for the
  // first project, then four, three, two and one. Index 2 gives place 14, which is project 3.
  const place = (index * 7) % 16
  const at = [0, 0, 0, 0, 0, 0, 1, 1, 1, 1, 2, 2, 2, 3, 3, 4][place] ?? 0
  const { provider, group, folder, ...project } = PROJECTS[at] ?? PROJECTS[0]
  const minutes = 4 + ((index * 13) % 55)
  const rounds = Array.from({ length: 1 + ((index * 5) % 18) }, (_, number): ReportRound => {
    const cacheRead = 20_000 + ((index * 7919 + number * 104_729) % 900_000)
    return {
      roundId: `tsh_sample_${index}:${number + 1}`,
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
  // Group, provider and model are spread in only where they exist, so that the key is missing
  // altogether instead of being empty. Project 3 has neither provider nor model.
  return {
    ...project,
    cwd: `${root}/${folder}`,
    ...(group && { group }),
    ...(provider && { providerId: `p-${at}`, providerName: provider }),
    ...(at !== 3 && { model: at === 2 ? 'morvath-coder-2' : 'quessaai/auto' }),
    sessionId: `tsh_sample_${index}`,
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

/** As if this computer had recorded them. */
export async function sendReports(
  cloud: LocalCloud,
  deviceId: string,
  records: readonly ReportRecord[],
): Promise<void> {
  // One iterator shared by all senders: each takes the next record when it is done with its last,
  // so no record is sent twice. An array here would make every sender post everything.
  const waiting = records.values()
  const headers = { authorization: `Bearer ${cloud.loginToken()}`, 'content-type': 'application/json' }
  const send = async () => {
    for (const record of waiting) {
      const url = `${cloud.url}/api/v1/report/records?deviceId=${encodeURIComponent(deviceId)}`
      const answer = await fetch(url, { method: 'POST', headers, body: JSON.stringify(record) })
      // `fetch` does not reject on an error status, so it is checked here. The first refusal
      // rejects the whole call.
      if (!answer.ok) throw new Error(`The cloud refused a report: ${answer.status}`)
    }
  }
  await Promise.all(Array.from({ length: SENDERS }, send))
}
