import {
  type DeployProgressEvent,
  type DeployQuestionAnswer,
  type DeployRunEnd,
  type DeployServer,
  type DeployTarget,
  messageOf,
  type Outcome,
  randomTail,
} from '@kelvaron/shared'
import type { HostWindow } from '../host/host.ts'
import { sendTo } from '../host/send.ts'
import { inTime } from '../kit/in-time.ts'
import { Listeners } from '../kit/listeners.ts'
import type { BridgeMessage } from '../relay/bridge-client.ts'
import type { LocalDeployState } from './deploy-local-state.ts'
import { type DeployTrace, traceLine } from './remote/deploy-trace.ts'
import { CalmLines } from './run/calm-lines.ts'
import { RunContext } from './run/run-context.ts'
import type { RollbackVersion, RunOrder } from './run/run-order.ts'
import type { DeployRunner } from './run/runner.ts'
import type { RunHistory } from './run-history.ts'
import type { RunNotice } from './run-notice.ts'
import {
  type ActiveDeployRun,
  closed,
  type DeployOrigin,
  type DeployRunRecord,
  interruption,
  RunRecorder,
  retell,
} from './run-record.ts'

const JUST_MS = 20_000
/** Nobody may be at the desktop, and the target would stay busy. */
const PHONE_QUESTION_MS = 10 * 60_000

/** Longer than a run needs to end its command on the server, unless the line is dead. */
const STOP_MS = 10_000

/** `outcome` fails when the run broke down; until then the target is busy. */
export type Launch =
  | { readonly ok: true; readonly runId: string; readonly outcome: Promise<DeployRunEnd> }
  | { readonly ok: false; readonly error: string }

interface LiveRun {
  readonly run: ActiveDeployRun
  readonly recorder: RunRecorder
  readonly context: RunContext
}

type Executors = Pick<DeployRunner, 'deployExecute' | 'deployRollback' | 'deployRestartExecute'>

/** The gate through which each run goes: one at a time for a target, and everybody who looks on hears of it. */
export class DeployRuns {
  readonly #executors: Executors
  readonly #trace: DeployTrace
  readonly #state: Pick<LocalDeployState, 'getLocalDeployState'>
  readonly #history: Pick<RunHistory, 'add' | 'note' | 'recent'>
  readonly #tellPhone: (frame: BridgeMessage) => void
  readonly #mainWindow: () => HostWindow | undefined
  readonly #notice: Pick<RunNotice, 'asks'>
  /** By the id of their target, in the order in which they began. */
  readonly #live = new Map<string, LiveRun>()
  readonly #changed = new Listeners<[count: number]>('[deploy-runs] count')

  constructor(deps: {
    readonly executors: Executors
    readonly trace: DeployTrace
    readonly state: Pick<LocalDeployState, 'getLocalDeployState'>
    readonly history: Pick<RunHistory, 'add' | 'note' | 'recent'>
    readonly tellPhone: (frame: BridgeMessage) => void
    readonly mainWindow: () => HostWindow | undefined
    readonly notice: Pick<RunNotice, 'asks'>
  }) {
    this.#executors = deps.executors
    this.#trace = deps.trace
    this.#state = deps.state
    this.#history = deps.history
    this.#tellPhone = deps.tellPhone
    this.#mainWindow = deps.mainWindow
    this.#notice = deps.notice
  }

  launchDeployRun(window: HostWindow, target: DeployTarget, server: DeployServer, origin: DeployOrigin): Launch {
    return this.#launch(window, target, server, { origin, kind: 'publish' }, (order) =>
      this.#executors.deployExecute(order),
    )
  }

  launchDeployRollback(
    window: HostWindow,
    target: DeployTarget,
    server: DeployServer,
    version: RollbackVersion,
  ): Launch {
    const what = { origin: 'desktop', kind: 'rollback', ...(version.key && { versionKey: version.key }) } as const
    return this.#launch(window, target, server, what, (order) => this.#executors.deployRollback(order, version))
  }

  launchDeployRestart(window: HostWindow, target: DeployTarget, server: DeployServer): Launch {
    return this.#launch(window, target, server, { origin: 'desktop', kind: 'restart' }, (order) =>
      this.#executors.deployRestartExecute(order),
    )
  }

  /** For the phone, which then follows the events. */
  launchDeployRunById(targetId: string): Outcome & { readonly runId?: string; readonly targetName?: string } {
    if (!targetId) return { ok: false, error: '缺少 targetId' }
    const busy = this.#busyText(targetId)
    if (busy) return { ok: false, error: busy }
    const { servers, targets } = this.#state.getLocalDeployState()
    if (targets.length === 0) {
      return { ok: false, error: '电脑端还没有可用的发布配置（请在电脑端打开「发布中心」同步一次后重试）' }
    }
    const target = targets.find(({ id }) => id === targetId)
    if (!target) return { ok: false, error: '发布配置不存在（可能已在电脑端删除），请刷新后重试' }
    if (target.draft) return { ok: false, error: '草稿配置不能发布——请先在电脑端完善并取消草稿' }
    const server = servers.find(({ id }) => id === target.serverId)
    if (!server) return { ok: false, error: '该配置未绑定服务器——请在电脑端编辑配置' }
    const window = this.#mainWindow()
    if (!window) return { ok: false, error: '桌面窗口不可用' }

    const launch = this.launchDeployRun(window, target, server, 'mobile')
    if (!launch.ok) return launch
    // the phone hears of a failure through the events
    launch.outcome.catch(() => undefined)
    return { ok: true, runId: launch.runId, targetName: target.name }
  }

  /** The one that began first. */
  getActiveDeployRun(): ActiveDeployRun | undefined {
    return this.#live.values().next().value?.run
  }

  activeNames(): string[] {
    return [...this.#live.values()].map(({ run }) => run.targetName)
  }

  getActiveDeployRunCount(): number {
    return this.#live.size
  }

  /**
   * For a page that comes late. It has to be able to answer and to stop what goes on, and it may lack what has ended: a
   * crash takes away what pages have stored last. `known` are the runs that it has noted.
   */
  retellRuns(known: readonly string[]): DeployProgressEvent[] {
    const now = Date.now()
    const targets = new Set(this.#state.getLocalDeployState().targets.map(({ id }) => id))
    const isMissed = ({ id, targetId, hasChanged, finishedAt }: DeployRunRecord) =>
      targets.has(targetId) && !known.includes(id) && (hasChanged === true || now - finishedAt < JUST_MS)
    const ended = this.#history.recent.filter(isMissed).toReversed()
    const active = [...this.#live].flatMap(([targetId, { recorder, context }]) => {
      const questions = context.questions.map((question) => ({ type: 'question' as const, ...question }))
      return [...recorder.retell(now), ...questions].map((event) => ({ ...event, targetId }))
    })
    return [...ended.flatMap((run) => retell(run).map((event) => ({ ...event, targetId: run.targetId }))), ...active]
  }

  /**
   * After a lost connection, and for a phone that comes later: nobody else may be there to answer, and until then the run
   * stands still.
   */
  tellPhoneAgain(): void {
    for (const [targetId, { run, context }] of this.#live) {
      for (const question of context.questions) {
        const event = { type: 'question', ...question, targetId }
        this.#tellPhone({ type: 'deploy:progress', runId: run.runId, targetId, event })
      }
    }
  }

  /** False: no such question is open any more. */
  deployAnswer(qid: string, answer: DeployQuestionAnswer): boolean {
    const isTaken = [...this.#live.values()].some(({ context }) => context.answer(qid, answer))
    if (!isTaken) this.#trace(`ANSWER for unknown qid=${qid} action=${answer.action}`)
    return isTaken
  }

  /** Without a target every run ends. The user gets to read why, how far it has come, and what that means. */
  stop(targetId?: string, why?: string): void {
    for (const [id, { context }] of this.#live) if (targetId === undefined || id === targetId) context.stop(why)
  }

  /** Before the program ends. It settles when no command runs on any server any more, if that comes soon. */
  async stopAll(): Promise<void> {
    if (this.#live.size === 0) return
    const ended = new Promise<void>((resolve) => {
      this.#changed.add((count) => count === 0 && resolve())
    })
    this.stop(undefined, 'Pelora 中途退出')
    await inTime(ended, STOP_MS)
  }

  onActiveDeployRunsChange(listener: (count: number) => void): () => void {
    return this.#changed.add(listener)
  }

  /** The first run that has failed since has put it aside. */
  #lastWhole(targetId: string): readonly string[] {
    const changes = this.#history.recent.filter((run) => run.targetId === targetId && run.hasChanged)
    const whole = changes.findIndex(({ ok }) => ok)
    const failed = whole < 0 ? changes : changes.slice(0, whole)
    return failed.at(-1)?.backup?.restores ?? []
  }

  #busyText(targetId: string): string | undefined {
    const { run } = this.#live.get(targetId) ?? {}
    return run && `「${run.targetName}」正在发布中，等它结束（其它配置不受影响，可同时发）`
  }

  #launch(
    window: HostWindow,
    target: DeployTarget,
    server: DeployServer,
    what: Pick<ActiveDeployRun, 'origin' | 'kind' | 'versionKey'>,
    execute: (order: RunOrder) => Promise<DeployRunEnd>,
  ): Launch {
    const busy = this.#busyText(target.id)
    if (busy) return { ok: false, error: busy }
    const startedAt = Date.now()
    const run = {
      runId: `run_${startedAt}_${randomTail(6)}`,
      targetId: target.id,
      targetName: target.name,
      startedAt,
      ...what,
    }
    return { ok: true, runId: run.runId, outcome: this.#follow(run, window, target, server, execute) }
  }

  async #follow(
    run: ActiveDeployRun,
    window: HostWindow,
    target: DeployTarget,
    server: DeployServer,
    execute: (order: RunOrder) => Promise<DeployRunEnd>,
  ): Promise<DeployRunEnd> {
    const { targetId, origin } = run
    const recorder = new RunRecorder(run, target)
    const lines = new CalmLines((event) => this.#tell(run, recorder, window, event))
    const questionTimeoutMs = origin === 'mobile' ? PHONE_QUESTION_MS : 0
    const context = new RunContext((event) => lines.emit(event), questionTimeoutMs, this.#trace)
    this.#live.set(targetId, { run, recorder, context })
    this.#changed.emit(this.#live.size)
    try {
      const result = await execute({
        ...{ run: context, target, server, lastWhole: this.#lastWhole(targetId) },
        copies: this.#history.recent.flatMap((run) => (run.targetId === targetId && run.backup?.restores) || []),
        interruption: (why) => {
          lines.flush()
          return interruption(recorder.record(Date.now()), why)
        },
      })
      const { hasChanged } = recorder.record(Date.now())
      return hasChanged ? { ...result, hasChanged } : result
    } catch (error) {
      // whoever looks on would wait for ever
      if (!recorder.hasEnded) context.emit({ type: 'done', ok: false, error: messageOf(error) || '执行异常' })
      throw error
    } finally {
      this.#live.delete(targetId)
      context.release()
      // the answer doesn't wait for the cloud: the page notes the new version only when it has it
      void this.#history.add(closed(recorder.record(Date.now())))
      this.#changed.emit(this.#live.size)
    }
  }

  #tell(run: ActiveDeployRun, recorder: RunRecorder, window: HostWindow, said: DeployProgressEvent): void {
    const { runId, targetId, startedAt, kind, versionKey } = run
    const now = Date.now()
    this.#trace(`${kind === 'publish' ? '' : `${kind} `}${traceLine(said)}`)
    recorder.add(said, now)
    // before the run does anything else: this program may end at any moment
    if (said.type !== 'line') this.#history.note(recorder.record(now))
    if (said.type === 'backup') return
    // a command that only takes its time needs nobody
    if (said.type === 'question' && said.reply !== 'wait' && !this.#mainWindow()?.isFocused()) {
      this.#notice.asks(run, said.text)
    }
    const info = { runId, kind, startedAt, ...(versionKey && { versionKey }) }
    const event = said.type === 'plan' ? { ...said, run: info } : said.type === 'done' ? recorder.end(now) : said
    const told = { ...event, targetId }
    sendTo(window, 'onDeployProgress', told)
    this.#tellPhone({ type: 'deploy:progress', runId, targetId, event: told })
  }
}
