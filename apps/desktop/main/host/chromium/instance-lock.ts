import { createHash } from 'node:crypto'
import { chmodSync, lstatSync, mkdirSync, realpathSync, rmSync } from 'node:fs'
import { connect, createServer, type Server } from 'node:net'
import { dirname, join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { setTimeout as wait } from 'node:timers/promises'
import { logOf } from '../../kit/log.ts'

const log = logOf('Host')

/** Systems refuse longer names of sockets. */
const SOCKET_PATH_BYTES = 100

/** An instance that has just taken the lock may not listen yet. */
const HAND_OVER_MS = 2000

/** Somebody holds the lock. */
const SQLITE_BUSY = 5

/**
 * One instance for each data folder. The lock is one of the operating system on a database file, so it ends with its
 * process, whatever ended that; later starts make themselves known through a socket.
 */
export class InstanceLock {
  readonly #folder: string
  readonly #onLaterStart: () => void
  #file: DatabaseSync | undefined
  #server: Server | undefined

  constructor(folder: string, onLaterStart: () => void) {
    mkdirSync(folder, { recursive: true })
    this.#folder = realpathSync(folder)
    this.#onLaterStart = onLaterStart
  }

  /** False: another instance has the folder, and has been told. */
  async take(): Promise<boolean> {
    const path = join(this.#folder, 'instance.lock')
    try {
      this.#file = lock(path)
    } catch (error) {
      if ((error as { errcode?: number }).errcode === SQLITE_BUSY) {
        await this.#handOver()
        return false
      }
      // damaged, and nobody's: there is nothing in it to lose
      rmSync(path, { force: true, recursive: true })
      this.#file = lock(path)
    }
    await this.#listen()
    return true
  }

  release(): void {
    this.#server?.close()
    this.#file?.close()
  }

  async #listen(): Promise<void> {
    const path = socketPath(this.#folder)
    if (!path) return log.warn('Later starts will not be noticed: the place for it belongs to somebody else')
    if (process.platform !== 'win32') rmSync(path, { force: true }) // left by an instance that was killed
    const server = createServer((later) => {
      later.on('error', () => {}) // it may be gone before it hears the answer
      later.end('shown')
      this.#onLaterStart()
    })
    this.#server = server
    server.unref()
    await new Promise<void>((resolve) => {
      server.once('error', (error) => {
        log.warn('Later starts will not be noticed:', error.message)
        resolve()
      })
      server.listen(path, resolve)
    })
  }

  async #handOver(): Promise<void> {
    const path = socketPath(this.#folder)
    if (!path) return
    for (const deadline = performance.now() + HAND_OVER_MS; performance.now() < deadline; await wait(50)) {
      if (await tell(path)) return
    }
  }
}

function lock(path: string): DatabaseSync {
  const file = new DatabaseSync(path)
  try {
    // without a journal on the disk a full one keeps nobody out
    file.exec('PRAGMA journal_mode = MEMORY; BEGIN EXCLUSIVE')
    return file
  } catch (error) {
    file.close()
    throw error
  }
}

function tell(path: string): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = connect(path)
    socket.setTimeout(HAND_OVER_MS, () => socket.destroy())
    socket.once('data', () => resolve(true))
    socket.once('error', () => resolve(false))
    socket.once('close', () => resolve(false))
  })
}

/** In a folder that only its owner may enter. Nothing where another user has made that first. */
function socketPath(folder: string): string | undefined {
  const name = createHash('sha256').update(folder).digest('hex').slice(0, 16)
  if (process.platform === 'win32') return `\\\\.\\pipe\\pelora-${name}`
  const inside = join(folder, 'instance', 'socket')
  const path = Buffer.byteLength(inside) <= SOCKET_PATH_BYTES ? inside : join(`/tmp/pelora-${process.getuid?.()}`, name)
  return isOwnFolder(dirname(path)) ? path : undefined
}

function isOwnFolder(path: string): boolean {
  // a link of somebody else may lead nowhere
  if (!lstatSync(path, { throwIfNoEntry: false })) mkdirSync(path, { recursive: true, mode: 0o700 })
  const stats = lstatSync(path)
  if (!stats.isDirectory() || stats.uid !== process.getuid?.()) return false
  chmodSync(path, 0o700)
  return true
}
