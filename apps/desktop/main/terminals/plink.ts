import { createHash } from 'node:crypto'
import { existsSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { onceFree } from '../kit/atomic-write.ts'
import { logOf } from '../kit/log.ts'
import { findOnWindowsPath } from './spawn-shell.ts'

const log = logOf('SSH')

const DOWNLOAD_TIMEOUT_MS = 30_000

interface PlinkOptions {
  readonly home: string
  /** Where a certain `plink.exe` can be fetched, and its checksum; nothing where none was named. */
  readonly release: { readonly url: string; readonly sha256: string } | undefined
  readonly platform?: NodeJS.Platform
}

/** PuTTY's SSH client, which Windows users may have: found, or fetched where there is none. */
export class Plink {
  readonly #options: PlinkOptions
  readonly #ownCopy: string

  constructor(options: PlinkOptions) {
    this.#options = options
    this.#ownCopy = join(options.home, '.kelvaron', 'plink.exe')
  }

  findPlink(): string | undefined {
    if (!this.#isWindows()) return undefined
    const { home } = this.#options
    const installed = ['C:\\Program Files\\PuTTY\\plink.exe', 'C:\\PuTTY\\plink.exe', this.#ownCopy]
    // passwords are typed into it, so a file that merely lies around has to prove that it is the real one
    const lyingAround = [resolve('plink.exe'), join(home, 'plink.exe'), join(home, 'Downloads', 'plink.exe')]
    return (
      installed.find((file) => existsSync(file)) ??
      lyingAround.find((file) => this.#isKnownRelease(file)) ??
      findOnWindowsPath('plink')
    )
  }

  async prewarmPlink(): Promise<void> {
    if (!this.#isWindows()) return
    const path = this.findPlink() ?? (await this.#fetchPlink())
    if (path) log.info('plink.exe ready for future use')
  }

  async #fetchPlink(): Promise<string | undefined> {
    const { release, home } = this.#options
    if (!release) return undefined
    const temporary = `${this.#ownCopy}.download`
    try {
      mkdirSync(join(home, '.kelvaron'), { recursive: true })
      log.info('Downloading plink.exe...')
      const response = await fetch(release.url, { signal: AbortSignal.timeout(DOWNLOAD_TIMEOUT_MS) })
      if (!response.ok) {
        await response.body?.cancel()
        return undefined
      }
      writeFileSync(temporary, await response.bytes())
      if (!this.#isKnownRelease(temporary)) return undefined
      onceFree(() => renameSync(temporary, this.#ownCopy))
      log.info(`plink.exe downloaded to ${this.#ownCopy}`)
      return this.#ownCopy
    } catch (error) {
      log.warn('Failed to download plink.exe:', error)
      return undefined
    } finally {
      rmSync(temporary, { force: true })
    }
  }

  #isKnownRelease(file: string): boolean {
    const expected = this.#options.release?.sha256.toLowerCase()
    if (!expected || !existsSync(file)) return false
    try {
      return createHash('sha256').update(readFileSync(file)).digest('hex') === expected
    } catch {
      return false
    }
  }

  #isWindows(): boolean {
    return (this.#options.platform ?? process.platform) === 'win32'
  }
}
