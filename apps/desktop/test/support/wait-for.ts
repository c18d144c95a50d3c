import { setTimeout as wait } from 'node:timers/promises'

/** On a machine that is busy with others, what takes seconds has taken more than a minute. */
export const PATIENCE_MS = 120_000
const PAUSE_MS = 25

/** Asks again and again until there is an answer: nothing, 0 and an empty text are none. `describe` says what was missing. */
export async function waitFor<Value>(
  ask: () => Value | Promise<Value>,
  describe: string | (() => string),
  timeoutMs = PATIENCE_MS,
): Promise<NonNullable<Exclude<Value, false>>> {
  const deadline = Date.now() + timeoutMs
  for (;;) {
    const value = await ask()
    if (value) return value as NonNullable<Exclude<Value, false>>
    if (Date.now() > deadline) {
      throw new Error(`Waited ${timeoutMs / 1000} s for ${typeof describe === 'string' ? describe : describe()}`)
    }
    await wait(PAUSE_MS)
  }
}
