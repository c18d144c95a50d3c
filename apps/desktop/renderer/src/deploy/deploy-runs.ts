import {
  type DeployProgressEvent,
  type DeployRunEnd,
  type DeployRunKind,
  type DeployTarget,
  type DeployVersion,
  OLD_FILES_LOST,
  versionMark,
  versionStamp,
} from '@kelvaron/shared'
import { askBridge, type BridgeResult, callBridge } from '../base/bridge.ts'
import { showToast } from '../widgets/toasts.ts'
import { parseWorkDirStep } from './cards.ts'
import type { DeployCenter } from './deploy-center.ts'
import { applyRunEvent, endRun, isRunning, type OpenQuestion, recallRun, startRun } from './run-views.ts'
import {
  copyOf,
  restoresOf,
  versionsOf,
  withChange,
  withoutCopy,
  withoutOverwritten,
  withoutRemoved,
} from './version-history.ts'

/** `at`: when it was, for a run of which this page hears later. */
type ChangeEnd = DeployRunEnd & { readonly at?: number }

/** A run of which this page knows, whoever has started it. */
interface KnownRun {
  readonly kind: DeployRunKind
  readonly target: DeployTarget | undefined
  /** Of a rollback: what it brings back. */
  readonly version: DeployVersion | undefined
  /** Missing until the run has begun to tell of itself. */
  readonly runId?: string | undefined
  readonly stamp?: string | undefined
  isOver: boolean
}

/** Starts runs, follows them and those that were started elsewhere, and writes down what became of them. */
export class DeployRuns {
  readonly #center: DeployCenter
  /** The last one of each target. */
  readonly #known = new Map<string, KnownRun>()

  constructor(center: DeployCenter) {
    this.#center = center
  }

  /**
   * Runs go on while the page is loaded anew, and may be waiting for an answer. Others have ended without its hearing of
   * it, or with this program.
   */
  async catchUp(): Promise<void> {
    const known = this.#center.state().versions.flatMap(({ key }) => key ?? [])
    for (const event of (await callBridge('deployRunningGet', known)) ?? []) this.follow(event)
    const { targets, versions, views } = this.#center.state()
    for (const { id } of targets) {
      const [last] = versionsOf(versions, id)
      if (last && !last.ok && last.steps.length > 0 && !views.runs.has(id)) {
        this.#center.changeViews((now) => recallRun(now, last))
      }
    }
  }

  async publish(target: DeployTarget): Promise<void> {
    if (target.draft) return refuse('草稿配置不可发布——进编辑页点「保存」转为正式')
    const server = this.#center.serverOf(target)
    if (!server) return refuse('该配置未选择有效服务器，先在编辑页选好再发布')
    this.#center.change({ selectedId: target.id })
    await this.#launch('publish', target, undefined, () => askBridge('deployExecute', { target, server }))
  }

  async restart(target: DeployTarget): Promise<void> {
    if (target.draft) return refuse('草稿配置不可执行——进编辑页点「保存」转为正式')
    const server = this.#center.serverOf(target)
    if (!server) return refuse('该配置未选择有效服务器，先在编辑页选好')
    await this.#launch('restart', target, undefined, () => askBridge('deployRestart', { target, server }))
  }

  async rollback(target: DeployTarget, version: DeployVersion): Promise<void> {
    const server = this.#center.serverOf(target)
    if (!server) return refuse('该配置未选择有效服务器，先回编辑页选好')
    const { versions } = this.#center.state()
    const restores = restoresOf(versions, version)
    if (restores.length === 0) {
      return refuse(
        '这一版没有可以还原的备份：发布时没有备份成功，或备份命令认不出来（只认 cp、mv）。需要时请在服务器上手动把备份换回去。',
      )
    }
    const { id, key } = version
    const { files, left } = copyOf(versions, version) ?? {}
    const known = versions.map((own) => versionMark(own.targetId, own.id))
    const order = { id, ...(key && { key }), restores, ...(files && { files }), ...(left && { left }), known }
    await this.#launch('rollback', target, version, () =>
      askBridge('deployRollback', { target, server, version: order }),
    )
  }

  stop(targetId: string): void {
    this.#center.changeViews((views) => {
      const run = views.runs.get(targetId)
      return {
        runs: run ? new Map(views.runs).set(targetId, { ...run, isStopping: true }) : views.runs,
        questions: views.questions.filter((question) => question.targetId !== targetId),
      }
    })
    void callBridge('deployAbort', targetId)
  }

  type(qid: string, answer: string): void {
    this.#center.changeViews((views) => ({
      ...views,
      questions: views.questions.map((question) => (question.qid === qid ? { ...question, answer } : question)),
    }))
  }

  answer({ qid, answer, reply }: OpenQuestion, action: 'retry' | 'skip' | 'abort'): void {
    // a password may begin with a blank
    void callBridge('deployAnswer', qid, action, reply ? answer : answer.trim()).then((taken) => {
      if (taken?.ok === false) showToast('这个问题已经处理过了，刚才的选择没有生效', 'warn')
    })
    this.#center.changeViews((views) => ({
      ...views,
      questions: views.questions.filter((question) => question.qid !== qid),
    }))
  }

  /** Every event of every run of this computer comes by here, once. */
  readonly follow = (event: DeployProgressEvent): void => {
    const busy = [...this.#known.values()].filter(({ isOver }) => !isOver)
    const targetId = event.targetId ?? (busy.length === 1 ? busy[0]?.target?.id : undefined)
    if (!targetId) return
    if (event.type === 'plan') this.#meet(targetId, event)
    const run = this.#known.get(targetId)
    if (event.type === 'done') {
      if (run) this.#end(targetId, run, event)
    } else if (event.type === 'experience') {
      if (run && run.kind !== 'rollback') this.#learn(targetId, event)
    } else if (event.type === 'line') {
      this.#center.changeLogs((views) => applyRunEvent(views, targetId, event, Date.now()))
    } else {
      if (event.type === 'question' && !this.#center.isWatched()) {
        showToast(`「${this.#center.target(targetId)?.name ?? ''}」在等你处理：${event.text}`, 'warn')
      }
      this.#center.changeViews((views) => applyRunEvent(views, targetId, event, Date.now()))
    }
  }

  async #launch(
    kind: DeployRunKind,
    target: DeployTarget,
    version: DeployVersion | undefined,
    call: () => Promise<BridgeResult<DeployRunEnd>>,
  ): Promise<void> {
    if (isRunning(this.#center.state().views.runs.get(target.id))) return
    const run: KnownRun = { kind, target, version, isOver: false }
    this.#begin(target.id, run)
    this.#center.change({ areDetailsShown: kind === 'rollback' && this.#center.state().areDetailsShown })
    const { answer, failure } = await call()
    // the user may have started the next run meanwhile
    const now = this.#known.get(target.id)
    if (now && !run.isOver) this.#end(target.id, now, answer ?? { ok: false, error: failure })
  }

  #begin(targetId: string, run: KnownRun, startedAt = Date.now()): void {
    this.#known.set(targetId, run)
    this.#center.changeViews((views) => startRun(views, targetId, run.kind, startedAt))
  }

  /** A run tells what it will do: one that was started here, or on the phone, or before this page was loaded anew. */
  #meet(targetId: string, { run: info, stamp }: Extract<DeployProgressEvent, { type: 'plan' }>): void {
    const known = this.#known.get(targetId)
    if (known && !known.isOver) {
      this.#known.set(targetId, Object.assign(known, { runId: info?.runId, stamp }))
      return
    }
    const { selectedId, views, versions } = this.#center.state()
    const isWithAnother = isRunning(views.runs.get(selectedId)) || views.questions.length > 0
    // the centre turns to it, unless the user is with another one
    if (!isWithAnother) this.#center.change({ selectedId: targetId, areDetailsShown: false })
    const version = versionsOf(versions, targetId).find(({ key }) => info?.versionKey && key === info.versionKey)
    const target = this.#center.target(targetId)
    const run = { kind: info?.kind ?? 'publish', target, version, runId: info?.runId, stamp, isOver: false }
    this.#begin(targetId, run, info?.startedAt)
  }

  /** The run tells that it is done, and a little later its call comes back. Whichever is first counts. */
  #end(targetId: string, run: KnownRun, result: ChangeEnd): void {
    if (run.isOver) return
    run.isOver = true
    this.#center.changeViews((views) => endRun(views, targetId, result, result.at ?? Date.now()))
    const { version } = run
    const { removed, backup, replaced } = result
    // every save writes the whole history, and the page stands still meanwhile
    this.#center.changeVersions((before) => {
      let versions = before
      if (result.isBackupGone && version) versions = withoutCopy(versions, version)
      if (backup) versions = withoutOverwritten(versions, targetId, backup.restores)
      if (result.hasChanged) versions = withChange(versions, this.#changeOf(targetId, run, result), replaced)
      return removed ? withoutRemoved(versions, targetId, removed) : versions
    })
  }

  #changeOf(
    targetId: string,
    run: KnownRun,
    { ok, error, backup, warnings, at = Date.now() }: ChangeEnd,
  ): DeployVersion {
    const { kind, target, version, runId, stamp } = run
    const steps = this.#center.state().views.runs.get(targetId)?.steps ?? []
    const isReturn = kind === 'rollback'
    const isTold = warnings?.includes(OLD_FILES_LOST)
    const published = backup?.restores.length === 0 && !isTold ? '发布前的内容不能自动还原' : ''
    const done = isReturn ? `回滚至 ${version?.id ?? ''}` : published
    const note = ok ? done : isReturn ? '回滚没有完成' : '发布没有完成'
    return {
      id: stamp ?? versionStamp(at),
      ...(runId && { key: runId }),
      targetId,
      at,
      note,
      via: version?.via ?? (target?.source === 'git' ? 'git' : 'local'),
      ok,
      steps: steps.map(({ startedAt: _, ...step }) => step),
      ...(backup && { backup }),
      ...(warnings && { warnings }),
      ...(error && { error }),
      ...(isReturn && version?.key && { contentKey: version.contentKey ?? version.key }),
    }
  }

  /** A command that was corrected during the run and then worked. */
  #learn(targetId: string, event: Extract<DeployProgressEvent, { type: 'experience' }>): void {
    const target = this.#center.target(targetId)
    if (!target) return
    const targets = this.#center
      .state()
      .targets.map((other) => (other === target ? withExperience(other, event) : other))
    this.#center.change({ targets })
  }
}

function withExperience(
  target: DeployTarget,
  { stepId, index, oldCmd = '', newCmd }: Extract<DeployProgressEvent, { type: 'experience' }>,
): DeployTarget {
  const updatedAt = Date.now()
  if (stepId === 'build') return { ...target, localBuildCmd: newCmd, updatedAt }
  if (stepId === 'collect') return { ...target, artifactPath: newCmd, updatedAt }
  const steps = target.steps.map((step) => {
    const place = step.commands[index] === oldCmd ? index : step.commands.indexOf(oldCmd)
    if (step.id !== stepId || place < 0) return step
    const notes = step.commands.map((_, at) => step.notes[at] ?? '').with(place, `执行中修正（原：${oldCmd}）`)
    const corrected = { ...step, commands: step.commands.with(place, newCmd), notes }
    // the editor makes the commands anew from the form
    const isTyped = step.params && (step.kind === 'update' || step.kind === 'restart')
    return isTyped ? { ...corrected, params: { ...step.params, ...parseWorkDirStep(corrected) } } : corrected
  })
  return { ...target, steps, updatedAt }
}

function refuse(reason: string): void {
  window.alert(reason)
}
