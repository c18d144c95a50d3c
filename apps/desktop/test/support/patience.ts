import { vi } from 'vitest'
import { PATIENCE_MS } from './wait-for.ts'

const waitFor = vi.waitFor.bind(vi)
vi.waitFor = (callback, options) =>
  waitFor(callback, typeof options === 'number' ? options : { timeout: PATIENCE_MS, ...options })
