import { existsSync, readdirSync, statSync } from 'node:fs'
import { basename, dirname, join, resolve } from 'node:path'
import { compareNames } from '@kelvaron/shared'
import { faultText } from '../kit/fault-text.ts'
import { isFolder } from '../kit/folder-look.ts'

interface DirEntry {
  readonly name: string
  readonly path: string
  readonly isDir: boolean
  readonly isDrive?: true
  readonly isRoot?: true
}

type DirListing = { readonly path: string; readonly entries: readonly DirEntry[] } | { readonly error: string }

const NOT_FOUND = { error: 'path not found' }
const INVALID = { error: 'invalid path' }

/** The folders below a path, for choosing one on the phone. The empty path stands for the top of the machine. */
export function listDirsForPicker(path: string): DirListing {
  const wanted = path.trim()
  const isWindows = process.platform === 'win32'
  try {
    if (!wanted) return isWindows ? { path: '', entries: listWindowsDrives() } : listFolder('/')
    if (!isPlainPath(wanted)) return INVALID
    return listFolder(isWindows ? (driveRootOf(wanted) ?? resolve(wanted)) : resolve(wanted))
  } catch (error) {
    return { error: faultText(error) || 'fs error' }
  }
}

export function isPlainPath(path: string): boolean {
  return !/[*\0]/.test(path) && !path.split(/[/\\]+/).includes('..')
}

/** `e:`, `e:\` and `E:/` all mean the top of that drive; without its slash it would be the drive's current folder. */
export function driveRootOf(path: string): string | undefined {
  const letter = /^([A-Za-z]):[/\\]?$/.exec(path)?.[1]
  return letter && `${letter.toUpperCase()}:\\`
}

function listWindowsDrives(): DirEntry[] {
  return [...'ABCDEFGHIJKLMNOPQRSTUVWXYZ']
    .map((letter) => `${letter}:\\`)
    .filter((root) => existsSync(root))
    .map((root) => ({ name: root, path: root, isDir: true, isDrive: true }))
}

function listFolder(folder: string): DirListing {
  const stats = statSync(folder, { throwIfNoEntry: false })
  if (!stats) return NOT_FOUND
  if (!stats.isDirectory()) {
    return { path: folder, entries: [{ name: basename(folder), path: folder, isDir: false }] }
  }
  const folders = readdirSync(folder, { withFileTypes: true })
    .filter((entry) => entry.isDirectory() || (entry.isSymbolicLink() && isFolder(join(folder, entry.name))))
    .filter(({ name }) => !name.startsWith('.'))
    .map(({ name }) => ({ name, path: join(folder, name), isDir: true }))
    .sort((a, b) => compareNames(a.name, b.name))
  return { path: folder, entries: [...rowsAbove(folder), ...folders] }
}

function rowsAbove(folder: string): DirEntry[] {
  const parent = dirname(folder)
  if (parent !== folder) return [{ name: '..', path: parent, isDir: true }]
  return driveRootOf(folder) ? [{ name: '此电脑', path: '', isDir: true, isRoot: true }] : []
}
