import type { DeployProgressEvent, DeployQuestion, DeployQuestionAnswer } from '@kelvaron/shared'
import type { DeployTrace } from '../remote/deploy-trace.ts'
import type { DeployRunContext } from '../remote/transport.ts'

interface LiveRun extends DeployRunContext {
  readonly targetId: string
  readonly stopping: AbortController
}

interface OpenQuestion {
  readonly run: LiveRun
  readonly question: DeployQuestion
  readonly answer: (answer: DeployQuestionAnswer) => void
}

/** The live runs. Answers and stops reach the run that they are meant for, and no other. */
export class RunContexts {
  readonly #trace: DeployTrace
  readonly #live = new Set<LiveRun>()
  readonly #questions = new Map<string, OpenQuestion>()
  #questionCount = 0

  constructor(trace: DeployTrace) {
    this.#trace = trace
  }

  /** `questionTimeoutMs`: 0 leaves questions open for ever. */
  newRunCtx(targetId: string, emit: (event: DeployProgressEvent) => void, questionTimeoutMs: number): DeployRunContext {
    const stopping = new AbortController()
    const run: LiveRun = {
      ...{ targetId, emit, stopping, signal: stopping.signal },
      askUser: (question, withdrawn) => this.#ask(run, question, questionTimeoutMs, withdrawn),
      stop: (reason) => this.#stop(run, reason),
    }
    this.#live.add(run)
    return run
  }

  /** False: no such question is open any more. */
  deployAnswer(qid: string, answer: DeployQuestionAnswer): boolean {
    const question = this.#questions.get(qid)
    // the answer itself may be a password
    this.#trace(`ANSWER ${question ? '' : 'for unknown '}qid=${qid} action=${answer.action}`)
    question?.answer(answer)
    return question !== undefined
  }

  /** Those of a target's run that wait for an answer. */
  openQuestions(targetId: string): readonly DeployQuestion[] {
    return [...this.#questions.values()].filter(({ run }) => run.targetId === targetId).map(({ question }) => question)
  }

  /** Without a target every run stops. The reason is what the user gets to read. */
  deployAbort(targetId?: string, reason?: string): void {
    for (const run of [...this.#live]) {
      if (targetId === undefined || run.targetId === targetId) this.#stop(run, reason)
    }
  }

  deployReleaseRuns(targetId: string): void {
    for (const run of [...this.#live]) {
      if (run.targetId !== targetId) continue
      this.#live.delete(run)
      for (const [qid, question] of this.#questions) if (question.run === run) this.#questions.delete(qid)
    }
  }

  #stop(run: LiveRun, reason = '用户手动停止'): void {
    run.stopping.abort(reason)
    for (const question of [...this.#questions.values()]) {
      if (question.run === run) question.answer({ action: 'abort' })
    }
  }

  #ask(
    run: LiveRun,
    question: Omit<DeployQuestion, 'qid'>,
    timeoutMs: number,
    withdrawn?: AbortSignal,
  ): Promise<DeployQuestionAnswer> {
    if (run.signal.aborted) return Promise.resolve({ action: 'abort' })
    const qid = `dq_${Date.now()}_${++this.#questionCount}`
    return new Promise((resolve) => {
      const withdraw = () => answer({ action: 'retry' })
      const answer = (answer: DeployQuestionAnswer) => {
        if (!this.#questions.delete(qid)) return
        clearTimeout(timer)
        withdrawn?.removeEventListener('abort', withdraw)
        resolve(answer)
        run.emit({ type: 'withdrawn', qid })
      }
      const timeOut = () => {
        this.#trace(`QUESTION timeout qid=${qid} auto-abort（${Math.round(timeoutMs / 60_000)}min）`)
        // a command that takes its time is no reason to end it
        answer({ action: question.reply === 'wait' ? 'retry' : 'abort' })
      }
      const timer = timeoutMs > 0 ? setTimeout(timeOut, timeoutMs) : undefined
      this.#questions.set(qid, { run, question: { qid, ...question }, answer })
      withdrawn?.addEventListener('abort', withdraw)
      this.#trace(`QUESTION shown qid=${qid} text=${question.text}`)
      try {
        run.emit({ type: 'question', qid, ...question })
      } catch {
        // nobody can answer what nobody has seen
        answer({ action: 'abort' })
      }
    })
  }
}
