import { normalizeRemotePath, readShellWords } from '@kelvaron/shared'

/** The folder that a line does nothing but enter. */
export function parseCdTarget(line: string): string | undefined {
  const [name, ...folder] = readShellWords(line) ?? []
  return name?.text === 'cd' && folder.length > 0 ? folder.map(({ text }) => text).join(' ') : undefined
}

/** Undefined: it can't be known. */
export function resolveCdFolder(current: string | undefined, target: string): string | undefined {
  if (!target || target === '-') return current
  if (target.startsWith('/') || target.startsWith('~')) return normalizeRemotePath(target)
  const path = `${current}/${target}`
  return current === undefined || leavesHome(path) ? undefined : normalizeRemotePath(path)
}

/** Nobody here knows what lies above a home folder. */
function leavesHome(path: string): boolean {
  if (!path.startsWith('~')) return false
  let depth = 0
  for (const segment of path.split('/').slice(1)) {
    if (segment === '..') depth--
    else if (segment && segment !== '.') depth++
    if (depth < 0) return true
  }
  return false
}

/** Where a shell is, and where it was before; undefined as long as that can't be known. */
export interface ShellPlace {
  readonly folder: string | undefined
  readonly before: string | undefined
}

/** A login begins in the home folder. */
export const AT_LOGIN: ShellPlace = { folder: '~', before: undefined }

/** The shell went to a folder whose full path can't be known. */
export function isLost(place: ShellPlace): boolean {
  return place.folder === undefined
}

/** The whole path, once the server has told where the home folder is. */
export function fromHome(folder: string | undefined, home: string): string | undefined {
  return home ? folder?.replace(/^~(?=\/|$)/, home) : folder
}

/** The same place for a line that leads nowhere else. */
export function placeAfter(place: ShellPlace, line: string): ShellPlace {
  // `cd app && ./run.sh` leaves the shell in that folder
  const [, first = '', rest = ''] = /^([^|;&<>()]+)(?:&&|;)(.*)$/s.exec(line) ?? []
  if (readShellWords(first)?.length) return placeAfter(placeAfter(place, first), rest)
  const target = line.trim() === 'cd' ? '~' : parseCdTarget(line)
  if (target === undefined) return place
  return { folder: target === '-' ? place.before : resolveCdFolder(place.folder, target), before: place.folder }
}

/** The name at the end of a path of either kind of system. */
export function lastPart(path: string): string {
  return (
    path
      .trim()
      .replace(/[/\\]+$/, '')
      .split(/[/\\]/)
      .at(-1) ?? ''
  )
}

export function joinRemotePath(base: string, name: string): string {
  return `${base.replace(/\/+$/, '')}/${name}`
}

/** The root where there is none. */
export function remoteParentDir(path: string): string {
  const folder = path.replace(/\/+$/, '')
  return folder.slice(0, Math.max(0, folder.lastIndexOf('/'))) || '/'
}
