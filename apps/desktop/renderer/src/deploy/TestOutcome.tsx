import type { ServerTestResult } from '@kelvaron/shared'
import { classNames } from '../widgets/class-names.ts'

interface TestOutcomeProps {
  readonly result: ServerTestResult
  /** What to look at when the failure has no words, where there is room for them. */
  readonly advice?: string
}

/** How the last login went. */
export function TestOutcome({ result: { ok, ms, error }, advice }: TestOutcomeProps) {
  const reason = error || advice
  const text = ok ? `连通 · ${ms}ms` : `连不通${reason ? ` · ${reason}` : ''}`
  return (
    <span className={classNames('hint server__test', !ok && 'hint--bad')} title={error || text}>
      <span className={ok ? 'dot dot--idle' : 'dot dot--fail'} />
      <span className={classNames('num', !advice && 'cut')}>{text}</span>
    </span>
  )
}
