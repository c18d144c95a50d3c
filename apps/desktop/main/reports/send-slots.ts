import { messageOf } from '@kelvaron/shared'
import { logOf } from '../kit/log.ts'

const log = logOf('Report')

/**
 * `skip`: there was nothing to send. `unsupported`: the cloud takes whole records only.
 */
export type PushOutcome = 'ok' | 'skip' | 'fail' | 'unsupported'

/** What says more replaces what says less. */
const PUSH_KIND_PRIORITY = { delta: 0, full: 1, final: 2 } as const
export type PushKind = keyof typeof PUSH_KIND_PRIORITY

/** Reads what there is to send when it runs, not when it was wished for. */
type Push = () => Promise<PushOutcome>

interface Job {
  kind: PushKind
  push: Push
  readonly outcome: Promise<PushOutcome>
  readonly settle: (outcome: PushOutcome) => void
}

/** One push of each terminal at a time, and at most one that waits: whoever comes meanwhile joins it. */
export class SendSlots {
  readonly #slots = new Map<string, { active: Job; pending?: Job }>()

  enqueueSessionPush(sessionId: string, kind: PushKind, push: Push): Promise<PushOutcome> {
    const slot = this.#slots.get(sessionId)
    if (slot?.active.kind === 'final') return slot.active.outcome
    const { pending } = slot ?? {}
    if (pending) {
      if (PUSH_KIND_PRIORITY[kind] >= PUSH_KIND_PRIORITY[pending.kind]) Object.assign(pending, { kind, push })
      return pending.outcome
    }
    const { promise: outcome, resolve: settle } = Promise.withResolvers<PushOutcome>()
    const job: Job = { kind, push, outcome, settle }
    if (slot) slot.pending = job
    else {
      this.#slots.set(sessionId, { active: job })
      void this.#drain(sessionId)
    }
    return outcome
  }

  async #drain(sessionId: string): Promise<void> {
    for (let slot = this.#slots.get(sessionId); slot; slot = this.#slots.get(sessionId)) {
      const { active } = slot
      const outcome = await active.push().catch((error): PushOutcome => {
        log.warn(`queued push failed: ${messageOf(error)}`)
        return 'fail'
      })
      // what joined while this one was under way comes next
      if (slot.pending) this.#slots.set(sessionId, { active: slot.pending })
      else this.#slots.delete(sessionId)
      active.settle(outcome)
    }
  }
}
