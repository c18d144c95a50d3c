import {
  type DeployBackup,
  type DeployProgressEvent,
  type DeployTarget,
  type DeployVersion,
  versionStamp,
} from '@kelvaron/shared'
import { askBridge, type BridgeResult, callBridge } from '../base/bridge.ts'
import { showToast } from '../widgets/toasts.ts'
import { parseWorkDirStep } from './cards.ts'
import type { DeployCenter } from './deploy-center.ts'
import {
  applyRunEvent,
  type DeployRunKind,
  type DeployRunView,
  endRun,
  isRunning,
  type OpenQuestion,
  type RunOutcome,
  startRun,
} from './run-views.ts'
import { restoresOf, withBroughtBack, withOverrun, withoutOverrun, withPublished } from './version-history.ts'

interface RunResult extends RunOutcome {
  readonly backup?: DeployBackup
}

/** A run that this page has started and whose call has not come back yet. */
interface Launch {
  readonly target: DeployTarget
  readonly kind: DeployRunKind
  /** What to write down once it has ended well. */
  readonly onSuccess: (result: RunResult) => void
  isOver: boolean
}

/** Starts runs, follows them and those that were started elsewhere, and writes down what became of them. */
export class DeployRuns {
  readonly #center: DeployCenter
  readonly #launches = new Map<string, Launch>()
  /** Targets whose newest version is noted as overrun by the run that goes on, should its end be missed. */
  readonly #unfinished = new Set<string>()

  constructor(center: DeployCenter) {
    this.#center = center
  }

  /** Runs go on while the page is loaded anew, and may be waiting for an answer. */
  async catchUp(): Promise<void> {
    for (const event of (await callBridge('deployRunningGet')) ?? []) this.follow(event)
  }

  async publish(target: DeployTarget): Promise<void> {
    if (target.draft) return refuse('草稿配置不可发布——进编辑页点「保存」转为正式')
    const server = this.#center.serverOf(target)
    if (!server) return refuse('该配置未选择有效服务器，先在编辑页选好再发布')
    this.#center.change({ selectedId: target.id })
    await this.#launch(
      { target, kind: 'publish', onSuccess: ({ backup }) => this.#addVersion(target, backup), isOver: false },
      () => askBridge('deployExecute', { target, server }),
    )
  }

  async restart(target: DeployTarget): Promise<void> {
    if (target.draft) return refuse('草稿配置不可执行——进编辑页点「保存」转为正式')
    const server = this.#center.serverOf(target)
    if (!server) return refuse('该配置未选择有效服务器，先在编辑页选好')
    await this.#launch({ target, kind: 'restart', onSuccess: () => {}, isOver: false }, () =>
      askBridge('deployRestart', { target, server }),
    )
  }

  async rollback(target: DeployTarget, version: DeployVersion): Promise<void> {
    const server = this.#center.serverOf(target)
    if (!server) return refuse('该配置未选择有效服务器，先回编辑页选好')
    const restores = restoresOf(this.#center.state().versions, version)
    if (restores.length === 0) {
      return refuse(
        '这一版没有可用的还原映射：发布时没有备份步骤成功执行，或备份命令形态认不出来（只认 cp/mv 两操作数命令）。\n\n手动把备份换回去后，再点「发布」即可。',
      )
    }
    const { id, note } = version
    const onSuccess = () => this.#center.changeVersions((versions) => withBroughtBack(versions, version, Date.now()))
    await this.#launch({ target, kind: 'rollback', onSuccess, isOver: false }, () =>
      askBridge('deployRollback', { target, server, version: { id, note, restores } }),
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
    const input = reply ? answer : answer.trim() || undefined
    void callBridge('deployAnswer', qid, action, input)
    this.#center.changeViews((views) => ({
      ...views,
      questions: views.questions.filter((question) => question.qid !== qid),
    }))
  }

  /** Every event of every run of this computer comes by here, once. */
  readonly follow = (event: DeployProgressEvent): void => {
    const [only, ...others] = this.#launches.values()
    const targetId = event.targetId ?? (others.length === 0 ? only?.target.id : undefined)
    if (!targetId) return
    const launch = this.#launches.get(targetId)
    if (event.type === 'done') {
      if (launch) this.#end(launch, event)
      else this.#endFollowed(targetId, event)
    } else if (event.type === 'experience') {
      if (launch && launch.kind !== 'rollback') this.#learn(targetId, event)
    } else if (event.type === 'backup') {
      this.#notePutAside(targetId, event.backup)
    } else if (event.type === 'line') {
      this.#center.changeLogs((views) => applyRunEvent(views, targetId, event, Date.now()))
    } else {
      if (event.type === 'plan' && !launch) this.#startFollowed(targetId)
      if (event.type === 'question' && !this.#center.isWatched()) {
        showToast(`「${this.#center.target(targetId)?.name ?? ''}」在等你处理：${event.text}`, 'warn')
      }
      this.#center.changeViews((views) => applyRunEvent(views, targetId, event, Date.now()))
    }
  }

  async #launch(launch: Launch, call: () => Promise<BridgeResult<RunResult>>): Promise<void> {
    const { target, kind } = launch
    if (isRunning(this.#center.state().views.runs.get(target.id))) return
    this.#launches.set(target.id, launch)
    this.#center.change({ areDetailsShown: kind === 'rollback' && this.#center.state().areDetailsShown })
    this.#center.changeViews((views) => startRun(views, target.id, kind, Date.now()))
    const { answer, failure } = await call()
    this.#end(launch, answer ?? { ok: false, error: failure })
    // the user may have started the next run meanwhile
    if (this.#launches.get(target.id) === launch) this.#launches.delete(target.id)
  }

  /** The run tells that it is done, and a little later its call comes back. Whichever is first counts. */
  #end(launch: Launch, result: RunResult): void {
    if (launch.isOver) return
    launch.isOver = true
    const { target, kind, onSuccess } = launch
    const run = this.#center.state().views.runs.get(target.id)
    this.#center.changeViews((views) => endRun(views, target.id, result))
    const isNotedTooSoon = this.#unfinished.delete(target.id) && result.ok
    if (isNotedTooSoon) this.#center.changeVersions((versions) => withoutOverrun(versions, target.id))
    if (result.ok) onSuccess(result)
    else if (kind !== 'restart') this.#noteOverrun(target.id, run, result.backup)
  }

  /** The centre turns to a run that somebody has started on the phone, unless the user is with another one. */
  #startFollowed(targetId: string): void {
    const { selectedId, views } = this.#center.state()
    const isWithAnother = isRunning(views.runs.get(selectedId)) || views.questions.length > 0
    if (!isWithAnother) this.#center.change({ selectedId: targetId, areDetailsShown: false })
    this.#center.changeViews((now) => startRun(now, targetId, 'publish', Date.now()))
  }

  #endFollowed(targetId: string, result: RunResult): void {
    this.#unfinished.delete(targetId)
    const run = this.#center.state().views.runs.get(targetId)
    if (run?.isOver) return
    this.#center.changeViews((views) => endRun(views, targetId, result))
    this.#noteOverrun(targetId, run, result.backup)
  }

  /** Kept at once: when this program is ended in the middle, the old version must still be found. */
  #notePutAside(targetId: string, backup: DeployBackup): void {
    const { versions } = this.#center.state()
    const before = this.#unfinished.has(targetId) ? withoutOverrun(versions, targetId) : versions
    const after = withOverrun(before, targetId, backup)
    if (after === before) return
    this.#unfinished.add(targetId)
    this.#center.changeVersions(() => after)
  }

  /** The newest version may no longer be the one on the server. */
  #noteOverrun(targetId: string, run: DeployRunView | undefined, backup: DeployBackup | undefined): void {
    const hasSaved = Boolean(backup?.restores.length)
    if (!hasSaved && run && !hasChangedServer(run, this.#center.target(targetId))) return
    this.#center.changeVersions((versions) => withOverrun(versions, targetId, backup))
  }

  #addVersion(target: DeployTarget, backup: DeployBackup | undefined): void {
    const steps = this.#center.state().views.runs.get(target.id)?.steps ?? []
    const version: DeployVersion = {
      // two versions of one minute share it
      id: versionStamp(Date.now()),
      targetId: target.id,
      at: Date.now(),
      note: '',
      via: target.source === 'git' ? 'git' : 'local',
      ok: true,
      steps: steps.map(({ startedAt: _, ...step }) => step),
      ...(backup && { backup }),
    }
    this.#center.changeVersions((versions) => withPublished(versions, version))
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
  { stepId, index, newCmd }: { readonly stepId: string; readonly index: number; readonly newCmd: string },
): DeployTarget {
  const updatedAt = Date.now()
  if (stepId === 'build') return { ...target, localBuildCmd: newCmd, updatedAt }
  const steps = target.steps.map((step) => {
    const replaced = step.commands[index]
    if (step.id !== stepId || replaced === undefined) return step
    const notes = step.commands.map((_, at) => step.notes[at] ?? '').with(index, `执行中修正（原：${replaced}）`)
    const corrected = { ...step, commands: step.commands.with(index, newCmd), notes }
    // the editor makes the commands anew from the form
    const isTyped = step.params && (step.kind === 'update' || step.kind === 'restart')
    return isTyped ? { ...corrected, params: { ...step.params, ...parseWorkDirStep(corrected) } } : corrected
  })
  return { ...target, steps, updatedAt }
}

/** Building works on this computer, and a backup alone leaves the version as it was or says how to bring it back. */
function hasChangedServer({ steps }: DeployRunView, target: DeployTarget | undefined): boolean {
  const backups = target?.steps.filter(({ kind }) => kind === 'backup').map(({ id }) => id) ?? []
  const harmless = new Set(['build', 'collect', ...backups])
  return steps.some(({ key, status }) => status !== 'pending' && !harmless.has(key))
}

function refuse(reason: string): void {
  window.alert(reason)
}
