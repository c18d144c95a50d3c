import {
  type CliPermRequest,
  MINUTE_MS,
  type TaskItem,
  type TaskQueueState,
  type TerminalSessionInfo,
  type TermPresetGroup,
} from '@kelvaron/shared'

/** An ordinary working afternoon, for looking at screens in a plain browser. */

const NOON = new Date().setHours(13, 52, 8, 0)

function terminal(id: string, label: string, rest: Partial<TerminalSessionInfo>): TerminalSessionInfo {
  return {
    sessionId: id,
    label,
    cwd: `D:\\work\\${id}`,
    permMode: 'confirm',
    idleTimeoutMs: 7_200_000,
    doneNotify: true,
    hidden: false,
    cols: 120,
    rows: 32,
    kind: 'cli',
    meta: { cmd: 'claude' },
    group: '工作台',
    providerId: null,
    effectiveProviderId: 'p-1',
    createdAt: NOON,
    cliState: 'idle',
    busy: false,
    ...rest,
  }
}

export const demoTerminals: readonly TerminalSessionInfo[] = [
  terminal('order-service', '订单服务', { cliState: 'busy', busy: true, lastTaskSummary: '修复并发退款重复入账' }),
  terminal('admin-web', '管理后台', { permMode: 'auto', lastTaskSummary: '列表页筛选条件跟随地址' }),
  terminal('mobile-app', '移动端', { meta: { cmd: 'codex' }, lastTaskSummary: '接入推送网关' }),
  terminal('staging', '预发布机', { kind: 'ssh', meta: { host: 'staging.example', user: 'deploy', port: 22 } }),
  terminal('site', '官网改版', { permMode: 'off', meta: { cmd: 'gemini' } }),
]

export const demoTape = [
  '\x1b[32m●\x1b[0m \x1b[1m修改\x1b[0m src/refund/refund.view.ts \x1b[32m+4\x1b[0m \x1b[31m-1\x1b[0m',
  '\x1b[97m●\x1b[0m 详情里多了「操作人」一行，旧单据没有记录时显示为空。',
  '',
  '> 并发退款时偶尔会重复入账。查清原因并修掉，补上能复现的测试。',
  '',
  '\x1b[32m●\x1b[0m \x1b[1m运行\x1b[0m ./dev test refund',
  '  \x1b[32m√\x1b[0m 单次退款只写一笔流水 \x1b[90m18 ms\x1b[0m',
  '  \x1b[32m√\x1b[0m 同一订单并发退款 50 次，只入账一次 \x1b[90m412 ms\x1b[0m',
  '',
  '\x1b[33m✻ 正在跑完整测试…\x1b[0m \x1b[90m1m12s · 4.2k tokens · esc 中断\x1b[0m',
  '',
].join('\r\n')

function task(order: number, title: string, rest: Partial<TaskItem>): TaskItem {
  return {
    id: `t-${order}`,
    title,
    detail: title,
    origin: 'manual',
    status: 'queued',
    order,
    createdAt: NOON + order * MINUTE_MS,
    ...rest,
  }
}

const done = (from: number, minutes: number): Partial<TaskItem> => ({
  status: 'done',
  startedAt: NOON + from * MINUTE_MS,
  finishedAt: NOON + (from + minutes) * MINUTE_MS,
  result: '已完成，测试全部通过。',
})

export function demoQueue(sessionId: string): TaskQueueState {
  return {
    sessionId,
    status: 'running',
    currentTaskId: 't-4',
    updatedAt: Date.now(),
    items: [
      task(1, '退款单详情里带出操作人', done(0, 3)),
      task(2, '对账任务每日 02:00 汇总差异', { ...done(9, 11), origin: 'plan' }),
      task(3, '看一下 ledger 表的索引', { ...done(22, 1), origin: 'cli' }),
      task(4, '并发退款重复入账，查因并修掉', { status: 'executing', startedAt: Date.now() - 72_000 }),
      task(5, '退款失败时给出可读的原因', {}),
      task(6, '重复入账的历史单据批量冲正', { quote: { taskId: 't-4', title: '并发退款重复入账，查因并修掉' } }),
      task(7, '网关超时时改成可配置', { status: 'paused', origin: 'phone' }),
    ],
  }
}

export const demoPresets: readonly TermPresetGroup[] = [
  {
    id: 'g-1',
    name: '工作台',
    sessions: [
      { id: 's-1', name: '订单服务', type: 'cli', cwd: 'D:\\work\\order-service', cliCmd: 'claude' },
      { id: 's-2', name: '管理后台', type: 'cli', cwd: 'D:\\work\\admin-web', cliCmd: 'claude' },
    ],
  },
  { id: 'g-2', name: '服务器', sessions: [{ id: 's-3', name: '预发布机', type: 'ssh' }] },
]

export const demoPermission: CliPermRequest = {
  promptId: 'prompt-1',
  sessionId: 'mobile-app',
  cliKind: 'codex',
  promptText: '执行命令\n  ./dev add push-gateway --dry-run\n\n是否允许执行？',
  options: [
    { label: '批准', key: 'y' },
    { label: '拒绝', key: 'n' },
  ],
  notice: false,
  terminalLabel: '移动端',
  terminalKind: 'cli',
}

/** Looks like a code to scan; nothing reads it. */
export const demoCode = `data:image/svg+xml,${encodeURIComponent(
  `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 25 25" shape-rendering="crispEdges">${Array.from(
    { length: 625 },
    (_, at) => ((at * 7919) % 97 < 46 ? `<path d="M${at % 25} ${Math.floor(at / 25)}h1v1h-1z"/>` : ''),
  ).join('')}</svg>`,
)}`
