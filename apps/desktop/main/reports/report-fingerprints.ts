import { createHash } from 'node:crypto'
import type { ReportRecord, ReportRound, ReportTask } from '@kelvaron/shared'

export type Entries = Pick<ReportRecord, 'rounds' | 'tasks'>

/** What the cloud has of a terminal: for each round and task the fingerprint of the version that it took last. */
export class SentEntries {
  readonly #prints = new Map<string, string>()

  changedOf({ rounds, tasks }: Entries): Entries {
    return {
      rounds: rounds.filter((round) => this.#prints.get(roundKeyOf(round)) !== roundFingerprint(round)),
      tasks: tasks.filter((task) => this.#prints.get(taskKeyOf(task)) !== taskFingerprint(task)),
    }
  }

  /**
   * Taken before a request, since answers and summaries change while it is under way. The function answered notes that
   * exactly these versions have arrived.
   */
  sending({ rounds, tasks }: Entries): () => void {
    const prints = [
      ...rounds.map((round) => [roundKeyOf(round), roundFingerprint(round)] as const),
      ...tasks.map((task) => [taskKeyOf(task), taskFingerprint(task)] as const),
    ]
    return () => {
      for (const [key, print] of prints) this.#prints.set(key, print)
    }
  }
}

function roundKeyOf({ roundId, at }: ReportRound): string {
  return roundId || `at:${at}`
}

function taskKeyOf({ id, title }: ReportTask): string {
  return `task:${id || title}`
}

function roundFingerprint(round: ReportRound): string {
  const { roundId, at, question, requirement, summary, detail, model, tokens } = round
  return reportFingerprint([roundId, at, question, requirement, summary, detail, model, tokens?.input, tokens?.output])
}

function taskFingerprint(task: ReportTask): string {
  const { id, title, detail, status, result, resultDetail, finishedAt } = task
  return reportFingerprint([id || title, title, detail, status, result, resultDetail, finishedAt])
}

/** With the length before each field, so that none can run into the next one. */
function reportFingerprint(fields: readonly (string | number | undefined)[]): string {
  const hash = createHash('sha256')
  for (const field of fields) {
    const text = String(field ?? '')
    hash.update(`${text.length}:${text}`)
  }
  return hash.digest('hex')
}
