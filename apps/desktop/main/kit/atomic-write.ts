import {
  closeSync,
  existsSync,
  fchmodSync,
  fsync,
  fsyncSync,
  lstatSync,
  mkdirSync,
  openSync,
  readFileSync,
  readlinkSync,
  realpathSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { dirname, resolve } from 'node:path'
import { promisify } from 'node:util'

/** For files that hold keys or tokens. */
export const OWNER_ONLY = 0o600

export interface FileChange {
  readonly file: string
  readonly content: string | Uint8Array
  readonly mode?: number | undefined
}

/**
 * Replaces a file whole, or leaves it as it was: a crash never leaves half a file. An existing file keeps its rights,
 * and a link keeps pointing where it did; missing folders are made. `mode` is for a new file and for one that was open
 * to everybody.
 */
export function atomicWrite(file: string, content: string | Uint8Array, mode?: number): void {
  atomicWriteAll([{ file, content, mode }])
}

/** The same, but nobody waits for the disk. What isn't `wanted` any more by then changes nothing. */
export async function atomicWriteSoon(change: FileChange, wanted: () => boolean): Promise<void> {
  const { temporary, target, descriptor } = openBeside(change, '.kelvaron-new')
  try {
    await promisify(fsync)(descriptor).finally(() => closeSync(descriptor))
    if (wanted()) onceFree(() => renameSync(temporary, target))
  } finally {
    removeLeftover(temporary)
  }
}

/** Replaces all of these files or none: what needs room on the disk is written before the first one changes. */
export function atomicWriteAll(changes: readonly FileChange[]): void {
  const written: WrittenFile[] = []
  const replaced: { readonly target: string; readonly old: Buffer | undefined }[] = []
  try {
    for (const change of changes) written.push(writeBeside(change))
    for (const { temporary, target } of written) {
      const old = changes.length > 1 && existsSync(target) ? onceFree(() => readFileSync(target)) : undefined
      onceFree(() => renameSync(temporary, target))
      replaced.push({ target, old })
    }
  } catch (error) {
    for (const { target, old } of replaced) {
      if (old) atomicWrite(target, old)
      else onceFree(() => rmSync(target, { force: true }))
    }
    for (const { temporary } of written) removeLeftover(temporary)
    throw error
  }
}

interface WrittenFile {
  readonly temporary: string
  readonly target: string
}

function writeBeside(change: FileChange): WrittenFile {
  const { descriptor, ...written } = openBeside(change, '.kelvaron-tmp')
  try {
    fsyncSync(descriptor)
    return written
  } catch (error) {
    removeLeftover(written.temporary)
    throw error
  } finally {
    closeSync(descriptor)
  }
}

/** Whole, but perhaps not on the disk yet. */
function openBeside({ file, content, mode }: FileChange, ending: string): WrittenFile & { descriptor: number } {
  const target = followLinks(file)
  const oldMode = modeOf(target)
  const isOpenToAll = oldMode !== undefined && (oldMode & 0o007) !== 0
  const keptMode = mode !== undefined && isOpenToAll ? undefined : oldMode
  const temporary = target + ending
  mkdirSync(dirname(target), { recursive: true })
  // a leftover could have wider rights than the new content may get
  onceFree(() => rmSync(temporary, { force: true }))
  const descriptor = openSync(temporary, 'wx', keptMode ?? mode)
  try {
    if (keptMode !== undefined) fchmodSync(descriptor, keptMode)
    writeFileSync(descriptor, content)
    return { temporary, target, descriptor }
  } catch (error) {
    closeSync(descriptor)
    removeLeftover(temporary)
    throw error
  }
}

/** One that somebody holds stays: it is no reason to fail, or to leave other things undone. */
export function removeLeftover(file: string): void {
  try {
    onceFree(() => rmSync(file, { force: true }))
  } catch {
    // the next write takes it away
  }
}

/** Also where the last link points to nothing yet: the file then comes into being at its end. */
function followLinks(file: string): string {
  try {
    return realpathSync(file)
  } catch (error) {
    const isNew = (error as NodeJS.ErrnoException).code === 'ENOENT'
    // a link's way begins where its folder really lies
    return isNew && isLink(file) ? followLinks(resolve(realpathSync(dirname(file)), readlinkSync(file))) : file
  }
}

function isLink(file: string): boolean {
  return lstatSync(file, { throwIfNoEntry: false })?.isSymbolicLink() ?? false
}

function modeOf(file: string): number | undefined {
  const stats = statSync(file, { throwIfNoEntry: false })
  // whoever may do so would put a file into the place of `/dev/null`
  if (stats && !stats.isFile()) throw new Error(`${file} 不是普通文件，未改动`)
  return stats && stats.mode & 0o777
}

const BUSY = /^(?:EPERM|EACCES|EBUSY)$/
const PATIENCE_MS = 500
const PAUSE_MS = 10
const LONG_PATIENCE_MS = 60_000
const LONG_PAUSE_MS = 200

/** Windows refuses a file that somebody else has open, such as a virus scanner or an agent for some milliseconds. */
export function onceFree<Value>(use: () => Value, patienceMs = PATIENCE_MS): Value {
  const pause = new Int32Array(new SharedArrayBuffer(4))
  for (let leftMs = patienceMs; ; leftMs -= PAUSE_MS) {
    try {
      return use()
    } catch (error) {
      if (!isHeld(error) || leftMs <= 0) throw error
      Atomics.wait(pause, 0, 0, PAUSE_MS)
    }
  }
}

/** The same for a large file, which a virus scanner may hold for many seconds: nobody else waits. */
export async function whenFree<Value>(use: () => Promise<Value>): Promise<Value> {
  for (let leftMs = LONG_PATIENCE_MS; ; leftMs -= LONG_PAUSE_MS) {
    try {
      return await use()
    } catch (error) {
      if (!isHeld(error) || leftMs <= 0) throw error
      await new Promise((resolve) => setTimeout(resolve, LONG_PAUSE_MS))
    }
  }
}

function isHeld(error: unknown): boolean {
  return process.platform === 'win32' && BUSY.test((error as NodeJS.ErrnoException).code ?? '')
}
