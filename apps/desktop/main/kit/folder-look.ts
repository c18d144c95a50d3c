import { readdirSync, readFileSync, realpathSync, type Stats, statSync } from 'node:fs'
import { stat } from 'node:fs/promises'
import { isAbsolute, join, relative, sep } from 'node:path'

interface FolderEntry {
  readonly name: string
  readonly isFolder: boolean
  readonly isFile: boolean
  readonly isLink: boolean
}

/** One level of a folder; nothing where it can't be read. A link counts as what it points to. */
export function entriesOf(folder: string): readonly FolderEntry[] {
  try {
    return readdirSync(folder, { withFileTypes: true }).map((entry) => {
      const isLink = entry.isSymbolicLink()
      const kind = isLink ? statsOf(join(folder, entry.name)) : entry
      return { name: entry.name, isFolder: kind?.isDirectory() ?? false, isFile: kind?.isFile() ?? false, isLink }
    })
  } catch {
    return []
  }
}

/** Behind all links. Empty for what isn't there. */
export function realPath(path: string): string {
  try {
    return realpathSync(path)
  } catch {
    return ''
  }
}

/** Empty for what a link in a foreign project fetches from elsewhere: that may be its user's key. */
export function pathWithin(folder: string, name: string): string {
  const path = realPath(join(folder, name))
  return isWithin(realPath(folder), path) ? path : ''
}

/** The folder may be a whole drive, and Windows writes its letter either way. */
export function isWithin(folder: string, path: string): boolean {
  const way = relative(folder, path)
  return way !== '' && !isAbsolute(way) && way.split(sep)[0] !== '..'
}

export function statsOf(path: string): Stats | undefined {
  try {
    return statSync(path)
  } catch {
    return undefined
  }
}

/** The same while everything else goes on: a sleeping disk, or one in the network, takes many seconds to answer. */
export async function statsSoon(path: string): Promise<Stats | undefined> {
  return stat(path).catch(() => undefined)
}

export function exists(path: string): boolean {
  return statsOf(path) !== undefined
}

export function isFolder(path: string): boolean {
  return statsOf(path)?.isDirectory() ?? false
}

export function isFile(path: string): boolean {
  return statsOf(path)?.isFile() ?? false
}

/** Throws for a device or a pipe, to which a link in a foreign project may lead: it has no end, or waits for ever. */
export function readPlainFile(file: string): Buffer {
  if (!statSync(file).isFile()) throw new Error(`${file} 不是普通文件`)
  return readFileSync(file)
}

/** Empty for what can't be read. */
export function readText(file: string): string {
  try {
    return String(readPlainFile(file))
  } catch {
    return ''
  }
}

/** Undefined for what can't be read or is no JSON. */
export function readJsonFile(file: string): unknown {
  try {
    return JSON.parse(String(readPlainFile(file)).replace(/^\uFEFF/, ''))
  } catch {
    return undefined
  }
}
