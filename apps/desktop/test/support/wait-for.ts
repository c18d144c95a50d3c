import { setTimeout as wait } from 'node:timers/promises'

const PAUSE_MS = 25

/** Asks again and again until the answer is neither false, null nor undefined. `describe` says what was missing. */
export async function waitFor<Value>(
  ask: () => Value | Promise<Value>,
  describe: string | (() => string),
  timeoutMs = 30_000,
): Promise<NonNullable<Exclude<Value, false>>> {
  const deadline = Date.now() + timeoutMs
  for (;;) {
    const value = await ask()
    if (value !== false && value !== null && value !== undefined) return value as NonNullable<Exclude<Value, false>>
    if (Date.now() > deadline) {
      throw new Error(`Waited ${timeoutMs / 1000} s for ${typeof describe === 'string' ? describe : describe()}`)
    }
    await wait(PAUSE_MS)
  }
}
