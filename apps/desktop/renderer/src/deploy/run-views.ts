import {
  type DeployProgressEvent,
  type DeployQuestion,
  type DeployRunEnd,
  type DeployRunKind,
  type DeployRunStep,
  type DeployVersion,
  MOST_STEP_LINES,
} from '@kelvaron/shared'
import { DEPLOY_RUN_LABELS } from './deploy-words.ts'

export interface RunStepView extends DeployRunStep {
  /** Of its last beginning. */
  readonly startedAt?: number
}

/** The last run of one target. */
export interface DeployRunView {
  readonly kind: DeployRunKind
  readonly startedAt: number
  /** Missing while it runs. */
  readonly endedAt?: number
  /** Empty until the run has told its plan. */
  readonly steps: readonly RunStepView[]
  readonly isOver: boolean
  readonly isStopping: boolean
  readonly error?: string
  readonly warnings?: readonly string[]
  /** Of the steps, by key. */
  readonly openLogs: ReadonlySet<string>
  readonly isOpen: boolean
}

export interface OpenQuestion extends DeployQuestion {
  readonly targetId: string
  /** What the user is typing for this question and no other. */
  readonly answer: string
}

export interface RunViews {
  /** By target. */
  readonly runs: ReadonlyMap<string, DeployRunView>
  /** In the order in which they came. */
  readonly questions: readonly OpenQuestion[]
}

export const noRunViews: RunViews = { runs: new Map(), questions: [] }

export function isRunning(run: DeployRunView | undefined): boolean {
  return run !== undefined && !run.isOver
}

export function startRun(views: RunViews, targetId: string, kind: DeployRunKind, now: number): RunViews {
  const run: DeployRunView = {
    kind,
    startedAt: now,
    steps: [],
    isOver: false,
    isStopping: false,
    openLogs: new Set(),
    isOpen: true,
  }
  return { runs: new Map(views.runs).set(targetId, run), questions: withoutQuestionsOf(views, targetId) }
}

export function applyRunEvent(views: RunViews, targetId: string, event: DeployProgressEvent, now: number): RunViews {
  switch (event.type) {
    case 'plan':
      return changeRun(views, targetId, () => ({
        steps: event.steps.map(({ key, label }) => ({ key, label, status: 'pending', lines: [] })),
      }))
    case 'step':
      return changeRun(views, targetId, (run) => changeStatus(run, event.key, event.status, now))
    case 'line':
      return changeRun(views, targetId, (run) => ({
        steps: changeStep(run, event.key, (step) => withLine(step, event.line)),
      }))
    case 'question': {
      const { qid, text, detail, canSkip, reply, draft } = event
      const asked: OpenQuestion = { qid, text, detail, canSkip, reply, draft, targetId, answer: draft ?? '' }
      const questions = [...views.questions.filter((question) => question.qid !== qid), asked]
      return changeRun({ ...views, questions }, targetId, (run) =>
        run.kind === 'rollback'
          ? {}
          : { steps: run.steps.map((step) => (step.status === 'running' ? withLine(step, askedLine(text)) : step)) },
      )
    }
    case 'withdrawn':
      return { ...views, questions: views.questions.filter(({ qid }) => qid !== event.qid) }
    case 'experience':
    case 'backup':
    case 'done':
      return views
  }
}

export function endRun(
  views: RunViews,
  targetId: string,
  { ok, error, warnings }: DeployRunEnd,
  endedAt: number,
): RunViews {
  const ended = changeRun(views, targetId, (run) => {
    const steps = run.steps.map((step): RunStepView => {
      const isOpen = step.status === 'running' || (ok && step.status === 'pending')
      const last = !ok && step.status === 'running' ? withLine(step, '✗ 已停止') : step
      return isOpen ? { ...last, status: ok ? 'ok' : 'fail' } : last
    })
    const failed = steps.filter(({ status, lines }) => status === 'fail' && lines.length > 0)
    return {
      steps,
      endedAt,
      isOver: true,
      isStopping: false,
      openLogs: new Set(ok ? (run.kind === 'rollback' ? run.openLogs : []) : failed.map(({ key }) => key)),
      ...(!ok && { error: error || `${DEPLOY_RUN_LABELS[run.kind]}失败` }),
      ...(warnings && { warnings }),
    }
  })
  return { ...ended, questions: withoutQuestionsOf(views, targetId) }
}

/** How a change has ended that was cut off or failed, as its user left it before this page was there. */
export function recallRun(views: RunViews, change: DeployVersion): RunViews {
  const { targetId, at, steps, contentKey } = change
  const begun = startRun(views, targetId, contentKey ? 'rollback' : 'publish', at)
  const done = changeRun(begun, targetId, () => ({ steps }))
  return endRun(done, targetId, change, at)
}

export function changeRun(
  views: RunViews,
  targetId: string,
  change: (run: DeployRunView) => Partial<DeployRunView>,
): RunViews {
  const run = views.runs.get(targetId)
  return run ? { ...views, runs: new Map(views.runs).set(targetId, { ...run, ...change(run) }) } : views
}

export function toggleLog(run: DeployRunView, key: string): Partial<DeployRunView> {
  const openLogs = new Set(run.openLogs)
  if (!openLogs.delete(key)) openLogs.add(key)
  return { openLogs }
}

/** The selected target's first, so that an answer goes where the user looks. */
export function questionFor(views: RunViews, targetId: string): OpenQuestion | undefined {
  return views.questions.find((question) => question.targetId === targetId) ?? views.questions[0]
}

/** What goes on, and what comes after it. */
export function currentSteps({ steps }: DeployRunView): {
  now: RunStepView | undefined
  next: RunStepView | undefined
} {
  const now = steps.find(({ status }) => status === 'running')
  const next = steps.slice(now ? steps.indexOf(now) + 1 : 0).find(({ status }) => status === 'pending')
  return { now, next }
}

function changeStatus(
  run: DeployRunView,
  key: string,
  status: 'running' | 'ok' | 'fail',
  now: number,
): Partial<DeployRunView> {
  const openLogs = new Set(run.openLogs)
  if (status === 'running') openLogs.add(key)
  // a rollback is short, and its logs are what the user wants to read
  else if (run.kind !== 'rollback') openLogs.delete(key)
  return {
    openLogs,
    steps: changeStep(run, key, ({ ms: _, startedAt, ...step }) => {
      if (run.kind === 'rollback') return { ...step, status }
      if (status === 'running') return { ...step, status, startedAt: now }
      return { ...step, status, ...(startedAt !== undefined && { ms: now - startedAt }) }
    }),
  }
}

function changeStep(
  run: DeployRunView,
  key: string,
  change: (step: RunStepView) => RunStepView,
): readonly RunStepView[] {
  return run.steps.map((step) => (step.key === key ? change(step) : step))
}

function withLine(step: RunStepView, line: string): RunStepView {
  return { ...step, lines: [...step.lines.slice(1 - MOST_STEP_LINES), line] }
}

function askedLine(text: string): string {
  return `❓ 等待处理：${text}（问答框在执行卡下方）`
}

function withoutQuestionsOf({ questions }: RunViews, targetId: string): readonly OpenQuestion[] {
  return questions.filter((question) => question.targetId !== targetId)
}
