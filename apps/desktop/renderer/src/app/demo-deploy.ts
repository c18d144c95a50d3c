/*
 * Builds a sample deployment store out of small factory functions and plays scripted runs against
 * it. One shared list of steps feeds the targets, the logs of the versions and the plan of a run,
 * so a step id has to mean the same in the three places. The store reaches its reader as JSON in
 * localStorage, while a run reports through the callback given to the constructor. A run that
 * fails at the start step waits for an answer under its question id, and a stop under its target
 * id can settle the result first.
 */
import {
  type DeployProgressEvent,
  type DeployRunEnd,
  type DeployServer,
  type DeployStep,
  type DeployTarget,
  type DeployVersion,
  HOUR_MS,
} from '@kelvaron/shared'

/** A deployment centre in use, and runs that go their way, for looking at screens in a plain browser. */

const server = (id: string, name: string, host: string, rest: Partial<DeployServer> = {}): DeployServer => ({
  id,
  name,
  host,
  port: 22,
  user: 'deploy',
  authType: 'password',
  passwordSet: true,
  sshPasswordEnc: 'ZGVtbw==',
  from: 'manual',
  lastTest: { ok: true, ms: 186, at: Date.now() },
  updatedAt: 1,
  ...rest,
})

/**
 * The ids are what targets refer to by `serverId`. An override of `undefined` still replaces the
 * default in the spread, so `s-3` has no last test, and JSON leaves the key out of the stored
 * store.
 */
const servers = [
  server('s-1', '华东生产 · 订单主节点', '10.0.8.21'),
  server('s-2', '华东生产 · 管理后台', '10.0.8.22', { lastTest: { ok: true, ms: 203, at: 1 } }),
  server('s-3', '对账与清结算中台 · 华东一区灰度节点（只读副本）', 'settlement-canary-03.east.internal.example', {
    port: 2222,
    user: 'release',
    authType: 'key',
    keyPath: '~/.ssh/release_ed25519',
    lastTest: undefined,
  }),
  server('s-4', '预发布机', 'stage-01', { from: 'ssh-preset' }),
  server('s-5', '旧消息网关', 'stage-02', {
    user: 'root',
    from: 'ssh-preset',
    lastTest: { ok: false, ms: 900, at: 1, error: '密码可能不对（服务器再次要求输密码）' },
  }),
]

/**
 * The prefix is part of the key that runs use: `step('r', …)` becomes `st_r`, which `DemoRuns.run`
 * compares literally to find the step that fails.
 */
const step = (id: string, kind: DeployStep['kind'], name: string, commands: string[], rest = {}): DeployStep => ({
  id: `st_${id}`,
  kind,
  name,
  commands,
  notes: [],
  ...rest,
})

const steps = [
  step('b', 'backup', '云端备份', [
    'mkdir -p /data/backup/order/bak-20260101-0000',
    'mv /srv/order/app/* /data/backup/order/bak-20260101-0000/',
  ]),
  step('u', 'upload', '上传文件', [], { uploadPath: '/srv/order/app' }),
  step('r', 'restart', '启动服务', ['cd /srv/order', 'sh restart.sh']),
  step('h', 'health', '健康检查', ['curl -s -m 10 http://127.0.0.1:8080/health']),
  step('g', 'gc', '删除历史', ['cd /data/backup/order'], {
    params: { root: '/data/backup/order', mode: 'count', count: 5 },
  }),
]

/**
 * Targets hold the same `steps` array, not copies, so changing it in place for one would change
 * the others too. `rest` comes last and wins over the defaults.
 */
const target = (id: string, name: string, serverId: string, group: string, rest: Partial<DeployTarget> = {}) => ({
  id: `t-${id}`,
  name,
  serverId,
  group,
  source: 'local' as const,
  flowOrder: [],
  localArtifactDir: 'D:\\work\\order-service',
  localBuildCmd: 'build.bat --profile production --skip-tests',
  uploadPath: '/srv/order/app',
  remoteDir: '/srv/order/app',
  backupRoot: '/data/backup/order',
  trusted: false,
  verifiedAt: 1,
  steps,
  updatedAt: 1,
  ...rest,
})

const targets: readonly DeployTarget[] = [
  target('1', '订单服务', 's-1', '生产'),
  target('2', '管理后台', 's-2', '生产'),
  target('3', '对账与清结算中台 · 华东一区灰度节点', 's-3', '生产'),
  target('4', '订单服务 · 预发', 's-4', '预发布'),
  target('5', '消息网关', 's-5', '预发布', { source: 'none', draft: true }),
  target('6', '官网', 's-4', ''),
  target('7', '内部文档', 's-4', ''),
]

const restores = [
  'mv /data/backup/order/bak-20260729-1206/* /srv/order/app',
  'cp -f /data/backup/order/bak-20260729-1206/conf/app.yml /srv/order/conf/app.yml',
]

/**
 * The time is counted back from the moment the module loads: 0.2 hours is 12 minutes ago. Each log
 * entry takes the id of its step as `key`, which ties it to the target's step.
 */
const version = (targetId: string, id: string, hoursAgo: number, rest: Partial<DeployVersion> = {}): DeployVersion => ({
  id,
  key: id,
  targetId: `t-${targetId}`,
  at: Date.now() - hoursAgo * HOUR_MS,
  note: '',
  via: 'local',
  ok: true,
  steps: steps.map(({ id: key, name: label }) => ({
    key,
    label,
    status: 'ok',
    lines: [`（${label}）`, '✓'],
    ms: 3400,
  })),
  backup: { root: '/data/backup/order', restores },
  ...rest,
})

/**
 * `replacedKey` names the `key` of an older entry for the same target, so the first three form a
 * chain: 1206 replaced 1904, which replaced 0948.
 */
const versions = [
  version('1', 'v20260729-1206', 2, { replacedKey: 'v20260728-1904' }),
  version('1', 'v20260728-1904', 19, { replacedKey: 'v20260724-0948' }),
  version('1', 'v20260724-0948', 47, { note: '回滚至 v20260724-0948' }),
  version('1', 'v20260721-2210', 170),
  version('2', 'v20260729-1012', 4),
  version('3', 'v20260717-0930', 290),
  version('4', 'v20260729-1420', 0.2),
]

export const demoDeployStore = { servers, targets, versions }

/**
 * Replaces whatever was stored under this key. It has to run before the store is read, and an
 * empty store still has its three lists.
 */
export function seedDeployStore(empty: boolean): void {
  const store = empty ? { servers: [], targets: [], versions: [] } : demoDeployStore
  localStorage.setItem('kelvaron-deploy-v1', JSON.stringify(store))
}

const FAILED = `$ sh restart.sh
order-api  starting
Error: listen EADDRINUSE: address already in use 0.0.0.0:8080
order-api  exited, code 1
端口被占用：原来的服务还在运行，先在启动命令前面加一行停掉它的命令
服务可能没起来或探测手段不适用——确认已启动可跳过，或输入修正命令
中止之后点「还原」，就能回到发布前的内容`

/**
 * Eight entries: two before the configured five and one after them. The middle keys are the step
 * ids unchanged.
 */
const plan = [
  { key: 'build', label: '本地构建' },
  { key: 'collect', label: '定位制品' },
  ...steps.map(({ id: key, name: label }) => ({ key, label })),
  { key: 'verify', label: '健康与汇总' },
]

/** Runs until the start of the service, which fails where the configuration's name asks for it. */
export class DemoRuns {
  readonly #tell: (event: DeployProgressEvent) => void
  /**
   * Resolvers by target id. A second run of the same target replaces the entry, so `stop` then
   * reaches the newer run.
   */
  readonly #ends = new Map<string, (result: DeployRunEnd) => void>()
  /**
   * Resolvers by question id, filled in when a run starts to wait.
   */
  readonly #answers = new Map<string, (action: string) => void>()

  constructor(tell: (event: DeployProgressEvent) => void) {
    this.#tell = tell
  }

  async run({ id: targetId, name }: DeployTarget): Promise<DeployRunEnd> {
    const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms))
    // The executor of a promise runs at once, so `stop` can find the resolver before the first
    // event is told.
    const ended = new Promise<DeployRunEnd>((resolve) => this.#ends.set(targetId, resolve))
    const work = async (): Promise<DeployRunEnd> => {
      this.#tell({ targetId, type: 'plan', steps: plan })
      for (const { key, label } of plan) {
        this.#tell({ targetId, type: 'step', key, status: 'running' })
        const isStart = key === 'st_r'
        // The start step prints 14 lines at 200 ms, about 2.8 seconds; the others print 4 at 20
        // ms, about 80 ms. With four steps before it, the question comes after roughly 3.1
        // seconds.
        for (let line = 0; line < (isStart ? 14 : 4); line++) {
          this.#tell({ targetId, type: 'line', key, line: line === 0 ? `$ ${label}` : ` order-api  ${label} ${line}` })
          await pause(isStart ? 200 : 20)
        }
        // The check is by display name: one target gets through, and the others fail here.
        // Renaming that target in the list above would make it fail as well.
        if (isStart && name !== '管理后台') {
          this.#tell({ targetId, type: 'step', key, status: 'fail' })
          const qid = `dq_${targetId}`
          this.#tell({
            targetId,
            type: 'question',
            qid,
            text: '步骤「启动服务」：启动的进程几秒内就退出了',
            detail: FAILED,
            canSkip: true,
          })
          // The loop stands still until `answer` is called with this id. Anything but `abort` goes
          // on, and the step just told as failed is then told as `ok`.
          const action = await new Promise<string>((resolve) => this.#answers.set(qid, resolve))
          if (action === 'abort') return { ok: false, error: '用户中止：步骤「启动服务」失败' }
        }
        this.#tell({ targetId, type: 'step', key, status: 'ok' })
      }
      return { ok: true, backup: { restores } }
    }
    // Whichever settles first gives the result: the script reaching its end or an abort, or `stop`
    // resolving `ended`.
    const result = await Promise.race([work(), ended])
    // The fields of the result are spread into the event, so a listener finds `ok` with `error` or
    // `backup` beside `type`.
    this.#tell({ targetId, type: 'done', ...result })
    return result
  }

  /**
   * An id that no run has asked about is ignored. Answering twice changes nothing, because a
   * promise settles once.
   */
  answer(qid: string, action: string): void {
    this.#answers.get(qid)?.(action)
  }

  stop(targetId: string): void {
    this.#ends.get(targetId)?.({ ok: false, error: '用户手动停止' })
  }
}
