import type { DeployProgressEvent, DeployQuestion, DeployQuestionAnswer } from '@kelvaron/shared'
import type { DeployTrace } from '../remote/deploy-trace.ts'
import type { DeployRunContext, DeployRunContexts } from '../remote/transport.ts'

interface OpenQuestion {
  readonly run: RunContext
  readonly question: DeployQuestion
  readonly answer: (answer: DeployQuestionAnswer) => void
}

/** The live runs. Answers and stops reach the run that they are meant for, and no other. */
export class RunContexts implements DeployRunContexts {
  readonly #trace: DeployTrace
  readonly #live = new Set<RunContext>()
  readonly #questions = new Map<string, OpenQuestion>()
  #questionCount = 0

  constructor(trace: DeployTrace) {
    this.#trace = trace
  }

  newRunCtx(targetId: string, emit: (event: DeployProgressEvent) => void, questionTimeoutMs: number): DeployRunContext {
    const run: RunContext = new RunContext(targetId, emit, {
      ask: (question, withdrawn) => this.#ask(run, question, questionTimeoutMs, withdrawn),
      stop: (reason) => this.#stop(run, reason),
    })
    this.#live.add(run)
    return run
  }

  deployAnswer(qid: string, answer: DeployQuestionAnswer): boolean {
    const question = this.#questions.get(qid)
    // the answer itself may be a password
    this.#trace(`ANSWER ${question ? '' : 'for unknown '}qid=${qid} action=${answer.action}`)
    question?.answer(answer)
    return question !== undefined
  }

  openQuestions(targetId: string): readonly DeployQuestion[] {
    return [...this.#questions.values()].filter(({ run }) => run.targetId === targetId).map(({ question }) => question)
  }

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

  #stop(run: RunContext, reason = '用户手动停止'): void {
    run.stopping.abort(reason)
    for (const question of [...this.#questions.values()]) {
      if (question.run === run) question.answer({ action: 'abort' })
    }
  }

  #ask(
    run: RunContext,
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

class RunContext implements DeployRunContext {
  readonly targetId: string
  readonly stopping = new AbortController()
  readonly signal = this.stopping.signal
  readonly emit: (event: DeployProgressEvent) => void
  readonly askUser: DeployRunContext['askUser']
  readonly stop: DeployRunContext['stop']

  constructor(
    targetId: string,
    emit: (event: DeployProgressEvent) => void,
    { ask, stop }: { readonly ask: DeployRunContext['askUser']; readonly stop: DeployRunContext['stop'] },
  ) {
    this.targetId = targetId
    this.emit = emit
    this.askUser = ask
    this.stop = stop
  }
}
