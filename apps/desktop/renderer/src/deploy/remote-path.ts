import { normalizeRemotePath } from '@kelvaron/shared'
import { commandsIn } from '@kelvaron/shared/command-line'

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
  return commandsIn(line)
    .filter(({ program, joint, runs }) => program === 'cd' && joint !== '||' && runs === 'in turn')
    .reduce(({ folder, before }, { args }): ShellPlace => {
      const target = args.map(({ text }) => text).join(' ') || '~'
      if (target === '-') return { folder: before, before: folder }
      const isKnown = args.every(({ isLiteral }) => isLiteral)
      return { folder: isKnown ? resolveCdFolder(folder, target) : undefined, before: folder }
    }, place)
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
