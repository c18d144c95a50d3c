import type { DeployProgressEvent, DeployQuestion, DeployQuestionAnswer } from '@kelvaron/shared'
import type { DeployTrace } from '../remote/deploy-trace.ts'
import type { DeployRunContext } from '../remote/transport.ts'

interface OpenQuestion {
  readonly question: DeployQuestion
  readonly answer: (answer: DeployQuestionAnswer) => void
}

/** One run that goes on: it asks its user here, and is answered and stopped from outside. */
export class RunContext implements DeployRunContext {
  /** Of all runs: no two questions have the same id. */
  static #questionCount = 0
  readonly emit: (event: DeployProgressEvent) => void
  readonly #questionTimeoutMs: number
  readonly #trace: DeployTrace
  readonly #stopping = new AbortController()
  readonly #open = new Map<string, OpenQuestion>()

  /** `questionTimeoutMs`: 0 leaves questions open for ever. */
  constructor(emit: (event: DeployProgressEvent) => void, questionTimeoutMs: number, trace: DeployTrace) {
    this.emit = emit
    this.#questionTimeoutMs = questionTimeoutMs
    this.#trace = trace
  }

  get signal(): AbortSignal {
    return this.#stopping.signal
  }

  /** Those that wait for an answer. */
  get questions(): readonly DeployQuestion[] {
    return [...this.#open.values()].map(({ question }) => question)
  }

  /** False: it has no such question, or no longer. */
  answer(qid: string, answer: DeployQuestionAnswer): boolean {
    const open = this.#open.get(qid)
    if (!open) return false
    // the answer itself may be a password
    this.#trace(`ANSWER qid=${qid} action=${answer.action}`)
    open.answer(answer)
    return true
  }

  stop(reason = '用户手动停止'): void {
    this.#stopping.abort(reason)
    for (const { answer } of [...this.#open.values()]) answer({ action: 'abort' })
  }

  /** The run has ended: nobody waits for an answer any more. */
  release(): void {
    this.#open.clear()
  }

  askUser(question: Omit<DeployQuestion, 'qid'>, withdrawn?: AbortSignal): Promise<DeployQuestionAnswer> {
    if (this.signal.aborted) return Promise.resolve({ action: 'abort' })
    const qid = `dq_${Date.now()}_${++RunContext.#questionCount}`
    return new Promise((resolve) => {
      const withdraw = () => answer({ action: 'retry' })
      const answer = (answer: DeployQuestionAnswer) => {
        if (!this.#open.delete(qid)) return
        clearTimeout(timer)
        withdrawn?.removeEventListener('abort', withdraw)
        resolve(answer)
        this.emit({ type: 'withdrawn', qid })
      }
      const timeOut = () => {
        this.#trace(`QUESTION timeout qid=${qid} auto-abort（${Math.round(this.#questionTimeoutMs / 60_000)}min）`)
        // a command that takes its time is no reason to end it
        answer({ action: question.reply === 'wait' ? 'retry' : 'abort' })
      }
      const timer = this.#questionTimeoutMs > 0 ? setTimeout(timeOut, this.#questionTimeoutMs) : undefined
      this.#open.set(qid, { question: { qid, ...question }, answer })
      withdrawn?.addEventListener('abort', withdraw)
      this.#trace(`QUESTION shown qid=${qid} text=${question.text}`)
      try {
        this.emit({ type: 'question', qid, ...question })
      } catch {
        // nobody can answer what nobody has seen
        answer({ action: 'abort' })
      }
    })
  }
}
