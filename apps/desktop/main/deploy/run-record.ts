import {
  amount,
  type DeployProgressEvent,
  type DeployRunKind,
  type DeployRunStep,
  type DeployTarget,
  deployRunEnd,
  deployRunKind,
  deployRunStep,
  filledText,
  listOf,
  MOST_STEP_LINES,
  maybe,
  oneOf,
  otherwise,
  type ReadBy,
  read,
  record,
  text,
  textOrEmpty,
} from '@kelvaron/shared'
import { commandsIn, takesAway } from '@kelvaron/shared/command-line'
import { backupRestoreOf } from './run/backup-command.ts'

const deployOrigin = oneOf('desktop', 'mobile')
export type DeployOrigin = ReadBy<typeof deployOrigin>

/** How a run went, or how it stands. */
export const deployRunRecord = record({
  ...deployRunEnd.entries,
  id: filledText,
  targetId: text,
  targetName: textOrEmpty,
  kind: otherwise(deployRunKind, 'publish'),
  via: otherwise(oneOf('git', 'local'), 'local'),
  origin: otherwise(deployOrigin, 'desktop'),
  startedAt: amount,
  finishedAt: amount,
  durationMs: amount,
  steps: otherwise(listOf(deployRunStep), []),
  stamp: maybe(text),
  versionKey: maybe(text),
})
export type DeployRunRecord = ReadBy<typeof deployRunRecord>

/** Which run it is, from its first moment on. */
export interface ActiveDeployRun {
  readonly runId: string
  readonly targetId: string
  readonly targetName: string
  readonly origin: DeployOrigin
  readonly startedAt: number
  readonly kind: DeployRunKind
  readonly versionKey?: string
}

/** A restore that undoes a move. After a mere copy everything is still in its place. */
const undoesMove = (restore: string) => commandsIn(restore).some(({ text }) => /^(?:mv|cp -an)\s/.test(text))

interface RecordedStep {
  readonly key: string
  readonly label: string
  readonly lines: string[]
  status: DeployRunStep['status']
  startedAt?: number
  ms?: number
}

type Event<Type extends DeployProgressEvent['type']> = Extract<DeployProgressEvent, { type: Type }>

/** Gathers from a run's events how it goes. */
export class RunRecorder {
  readonly #run: ActiveDeployRun
  readonly #target: DeployTarget
  #steps: readonly RecordedStep[] = []
  #stamp: string | undefined
  #backup: Event<'backup'>['backup'] | undefined
  /** Corrections that the page may have missed. */
  #learnt: readonly Event<'experience'>[] = []
  #end: Event<'done'> | undefined

  constructor(run: ActiveDeployRun, target: DeployTarget) {
    this.#run = run
    this.#target = target
  }

  get hasEnded(): boolean {
    return this.#end !== undefined
  }

  add(event: DeployProgressEvent, now: number): void {
    switch (event.type) {
      case 'plan':
        this.#stamp = event.stamp
        this.#steps = event.steps.map(({ key, label }) => ({ key, label, status: 'pending', lines: [] }))
        break
      case 'step':
        this.#changeStep(event.key, event.status, now)
        break
      case 'line':
        addLine(
          this.#steps.find(({ key }) => key === event.key),
          event.line,
        )
        break
      case 'question': {
        const running = this.#steps.find(({ status }) => status === 'running')
        addLine(running ?? this.#steps.at(-1), `❓ 等待处理：${event.text}`)
        break
      }
      case 'done':
        this.#end = event
        break
      case 'backup':
        this.#backup = event.backup
        break
      case 'experience':
        this.#learnt = [...this.#learnt, event]
        break
      case 'withdrawn':
        break
    }
  }

  /** The same again in short, for whoever has missed it. */
  retell(now: number): DeployProgressEvent[] {
    if (this.#steps.length === 0) return []
    const [plan, ...events] = retell(this.record(now))
    return [plan!, ...this.#learnt, ...(this.hasEnded ? events : events.slice(0, -1))]
  }

  end(now: number): Event<'done'> {
    return endOf(this.record(now))
  }

  record(now: number): DeployRunRecord {
    const { runId, ...run } = this.#run
    const { type: _, ...end } = this.#end ?? { type: 'done', ok: false }
    const backup = end.backup ?? this.#backup
    const hasTaken = backup?.restores.some((restore) => run.kind === 'rollback' || undoesMove(restore))
    const hasChanged = run.kind !== 'restart' && (end.ok || hasTaken || this.#hasWorkedOnServer())
    const steps = this.#steps.map(({ key, label, lines, status, ms }): DeployRunStep => {
      return { key, label, lines: [...lines], status, ...(ms !== undefined && { ms }) }
    })
    return {
      ...run,
      ...end,
      id: runId,
      via: this.#target.source === 'git' ? 'git' : 'local',
      finishedAt: now,
      durationMs: now - run.startedAt,
      ...(this.#stamp !== undefined && { stamp: this.#stamp }),
      ...(backup && { backup }),
      ...(hasChanged && { hasChanged }),
      steps,
    }
  }

  /** Building works on this computer, and a look at the service or at old backups changes nothing of it. */
  #hasWorkedOnServer(): boolean {
    // into an empty folder too, where there was nothing to put aside
    if (this.#run.kind === 'rollback') return this.#steps.some(({ lines }) => lines.some((line) => /^\$ /.test(line)))
    const harmless = new Set(['build', 'collect', 'gc', 'verify'])
    // a move that can't be undone has no record of its own
    const takes = (command: string) => takesAway(command) && !backupRestoreOf(command)
    for (const { id, kind, commands } of this.#target.steps) {
      if (/^(?:health|gc)$/.test(kind) || (kind === 'backup' && !commands.some(takes))) harmless.add(id)
    }
    return this.#steps.some(({ key, status }) => status !== 'pending' && !harmless.has(key))
  }

  #changeStep(key: string, status: 'running' | 'ok' | 'fail', now: number): void {
    const step = this.#steps.find((entry) => entry.key === key)
    if (!step) return
    step.status = status
    if (status === 'running') step.startedAt = now
    else if (step.startedAt !== undefined) step.ms = now - step.startedAt
  }
}

/** What never came to its end went as the whole run did; what never began did not fail. */
export function closed(run: DeployRunRecord): DeployRunRecord {
  const steps = run.steps.map((step): DeployRunStep => {
    const isOpen = step.status === 'running' || (run.ok && step.status === 'pending')
    return isOpen ? { ...step, status: run.ok ? 'ok' : 'fail' } : step
  })
  return { ...run, steps }
}

/** A run that ended with this program, as the next start finds it. */
export function cutOff(run: DeployRunRecord): DeployRunRecord {
  return closed({ ...run, ok: false, error: interruption(run, 'Pelora 中途退出') })
}

/** How far a run has come that ends now, and what that means for the site. */
export function interruption(run: DeployRunRecord, why: string): string {
  const step = run.steps.find(({ status }) => status === 'running') ?? run.steps.findLast(({ ms }) => ms !== undefined)
  const place = step ? `做到「${step.label}」` : '刚开始'
  return `${why}，${place}时中断。${meaningOf(run)}`
}

function meaningOf({ kind, hasChanged, backup }: DeployRunRecord): string {
  if (kind === 'restart') return '服务可能已停止，请再重启一次'
  if (!hasChanged) return '服务器上的文件没有改动'
  const way = backup?.restores.length ? '可以「还原」，也可以重新发布' : '请重新发布'
  return `服务器上的文件可能不全，或新旧混在一起，网站可能打不开：${way}`
}

/** The events of a run in short: its plan first, its end last. */
export function retell(run: DeployRunRecord): DeployProgressEvent[] {
  const { id, kind, startedAt, versionKey, stamp, steps } = run
  return [
    {
      type: 'plan',
      steps: steps.map(({ key, label }) => ({ key, label })),
      ...(stamp !== undefined && { stamp }),
      run: { runId: id, kind, startedAt, ...(versionKey !== undefined && { versionKey }) },
    },
    ...steps.flatMap(({ key, status, lines }): DeployProgressEvent[] => [
      ...(status === 'pending' ? [] : [{ type: 'step' as const, key, status }]),
      ...lines.map((line) => ({ type: 'line' as const, key, line })),
    ]),
    endOf(run),
  ]
}

export function endOf(run: DeployRunRecord): Event<'done'> {
  const end = read(deployRunEnd, run) ?? { ok: run.ok }
  return { type: 'done', runId: run.id, at: run.finishedAt, ...end }
}

function addLine(step: RecordedStep | undefined, line: string): void {
  if (!step) return
  step.lines.push(line)
  if (step.lines.length > MOST_STEP_LINES) step.lines.shift()
}
