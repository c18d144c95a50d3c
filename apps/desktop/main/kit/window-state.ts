import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { atomicWrite } from './atomic-write.ts'
import { isJsonObject } from './json.ts'

export type WindowState = Record<string, unknown>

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
      const content: unknown = JSON.parse(readFileSync(this.#file, 'utf8'))
      return isJsonObject(content) ? content : {}
    } catch {
      return {}
    }
  }

  /** Throws when the file can't be written. */
  writeWindowState(state: WindowState): void {
    atomicWrite(this.#file, JSON.stringify(state, null, 2))
  }
}
