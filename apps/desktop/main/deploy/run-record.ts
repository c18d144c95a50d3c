import {
  amount,
  type DeployProgressEvent,
  type DeployRunStep,
  deployRunStep,
  filledText,
  flag,
  listOf,
  maybe,
  oneOf,
  otherwise,
  type ReadBy,
  record,
  text,
  textOrEmpty,
} from '@kelvaron/shared'

const deployOrigin = oneOf('desktop', 'mobile')
export type DeployOrigin = ReadBy<typeof deployOrigin>

/** How a finished run went. */
export const deployRunRecord = record({
  id: filledText,
  targetId: text,
  targetName: textOrEmpty,
  via: otherwise(oneOf('git', 'local'), 'local'),
  ok: flag,
  error: maybe(text),
  warnings: maybe(listOf(text)),
  origin: otherwise(deployOrigin, 'desktop'),
  startedAt: amount,
  finishedAt: amount,
  durationMs: amount,
  steps: otherwise(listOf(deployRunStep), []),
})
export type DeployRunRecord = ReadBy<typeof deployRunRecord>

/** Whatever a step prints, so much stays. */
const KEPT_LINES = 200

interface RecordedStep {
  readonly key: string
  readonly label: string
  readonly lines: string[]
  status: DeployRunStep['status']
  startedAt?: number
  ms?: number
}

/** Gathers from a run's events how its steps went. */
export class RunRecorder {
  #steps: readonly RecordedStep[] = []
  /** What can't be seen from the steps: which run this is, what it has put aside, what it has learnt. */
  #told: readonly DeployProgressEvent[] = []
  #plan: Extract<DeployProgressEvent, { type: 'plan' }> | undefined
  #end: Extract<DeployProgressEvent, { type: 'done' }> | undefined

  get hasEnded(): boolean {
    return this.#end !== undefined
  }

  add(event: DeployProgressEvent, now: number): void {
    switch (event.type) {
      case 'plan':
        this.#plan = event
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
      case 'experience':
      case 'backup':
        this.#told = [...this.#told, event]
        break
      case 'withdrawn':
        break
    }
  }

  /** The same again in short, for whoever has missed it. */
  retell(): DeployProgressEvent[] {
    if (!this.#plan) return []
    return [
      this.#plan,
      ...this.#told,
      ...this.#steps.flatMap(({ key, status, lines }): DeployProgressEvent[] => [
        ...(status === 'pending' ? [] : [{ type: 'step' as const, key, status }]),
        ...lines.map((line) => ({ type: 'line' as const, key, line })),
      ]),
      ...(this.#end ? [this.#end] : []),
    ]
  }

  /** What was never finished went as the whole run did. */
  finish(): Pick<DeployRunRecord, 'ok' | 'error' | 'warnings' | 'steps'> {
    const { ok, error, warnings } = this.#end ?? { ok: false }
    const steps = this.#steps.map(({ key, label, lines, status, ms }): DeployRunStep => {
      const isOver = status === 'ok' || status === 'fail'
      return { key, label, lines, status: isOver ? status : ok ? 'ok' : 'fail', ...(ms !== undefined && { ms }) }
    })
    return { ok, ...(error !== undefined && { error }), ...(warnings && { warnings }), steps }
  }

  #changeStep(key: string, status: 'running' | 'ok' | 'fail', now: number): void {
    const step = this.#steps.find((entry) => entry.key === key)
    if (!step) return
    step.status = status
    if (status === 'running') step.startedAt = now
    else if (step.startedAt !== undefined) step.ms = now - step.startedAt
  }
}

function addLine(step: RecordedStep | undefined, line: string): void {
  if (!step) return
  step.lines.push(line)
  if (step.lines.length > KEPT_LINES) step.lines.shift()
}
