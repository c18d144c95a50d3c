import { vi } from 'vitest'

/** On a machine that is busy with others, one second is no time. */
const PATIENCE_MS = 20_000

const waitFor = vi.waitFor.bind(vi)
vi.waitFor = (callback, options) =>
  waitFor(callback, typeof options === 'number' ? options : { timeout: PATIENCE_MS, ...options })
