/** Silence after which the connection is probed. */
const PONG_STALE_MS = 90_000
/** Time the probe is given before the connection is dropped. */
const SILENT_PROBE_GRACE_MS = 20_000
/** Longest time without an acknowledged registration. */
const REGISTER_ACK_STALE_MS = 150_000

export type Verdict =
  | { readonly kind: 'alive' }
  | { readonly kind: 'probe'; readonly silentMs: number }
  | { readonly kind: 'silent'; readonly probedMs: number }
  | { readonly kind: 'unregistered'; readonly sinceMs: number }

/**
 * Tells a quiet connection from a dead one. A half-open connection swallows everything without an error, so only what
 * comes in counts; one lost pong is no proof.
 */
export class BridgeLiveness {
  #lastInboundAt: number
  #lastRegisteredAt: number
  #probedAt: number | undefined

  constructor(openedAt: number) {
    this.#lastInboundAt = openedAt
    this.#lastRegisteredAt = openedAt
  }

  inbound(now: number): void {
    this.#lastInboundAt = now
    this.#probedAt = undefined
  }

  registered(now: number): void {
    this.#lastRegisteredAt = now
  }

  /** Asked at each heartbeat. */
  judge(now: number): Verdict {
    const silentMs = now - this.#lastInboundAt
    const probedMs = this.#probedAt === undefined ? 0 : now - this.#probedAt
    if (silentMs > PONG_STALE_MS && probedMs > SILENT_PROBE_GRACE_MS) return { kind: 'silent', probedMs }

    const sinceMs = now - this.#lastRegisteredAt
    if (sinceMs > REGISTER_ACK_STALE_MS) return { kind: 'unregistered', sinceMs }
    if (silentMs <= PONG_STALE_MS || this.#probedAt !== undefined) return { kind: 'alive' }
    this.#probedAt = now
    return { kind: 'probe', silentMs }
  }
}
