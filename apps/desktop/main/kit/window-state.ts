import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { amount, anything, maybe, openRecord, type ReadBy, readJson, record, text } from '@kelvaron/shared'
import { atomicWrite } from './atomic-write.ts'

const windowState = openRecord({
  floating: maybe(record({ x: amount, y: amount })),
  taskqW: maybe(amount),
  /** Where somebody picked a file or folder last. */
  dialogFolder: maybe(text),
  /** Of earlier versions. */
  taskq: maybe(anything),
})
type WindowState = ReadBy<typeof windowState>

/**
 * Where the windows stood: `window-state.json`. Several windows write into it, so nothing is cached: read, change your
 * own key, write back.
 */
export class WindowStateFile {
  readonly #file: string

  constructor(dataFolder: string) {
    this.#file = join(dataFolder, 'window-state.json')
  }

  /** A missing or damaged file is an empty state. */
  readWindowState(): WindowState {
    try {
      return readJson(windowState, readFileSync(this.#file, 'utf8')) ?? {}
    } catch {
      return {}
    }
  }

  /** Throws when the file can't be written. */
  writeWindowState(state: WindowState): void {
    atomicWrite(this.#file, JSON.stringify(state, null, 2))
  }
}
