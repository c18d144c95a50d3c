import { posix } from 'node:path'
import { shellWord } from '@kelvaron/shared'
import { cdTargetOf } from './deploy-command-utils.ts'

/**
 * Where a server's shell stands after the commands so far. Empty: in the home folder, which it hasn't left yet.
 * Undefined where the way can't be followed from here, such as behind `cd $APP`.
 */
export type WorkFolder = string | undefined

export function folderAfter(folder: WorkFolder, command: string): WorkFolder {
  if (/^\s*cd\s*(?:$|&&|;)/.test(command)) return '~'
  const target = cdTargetOf(command.trim())
  if (target === undefined) return folder
  const isWhole = /^[/~]/.test(target)
  if (/[$*?]/.test(target) || target === '-' || (!isWhole && folder === undefined)) return undefined
  const path = posix.normalize(isWhole ? target : `${folder || '~'}/${target}`)
  // above the home folder nothing is known by name
  return /^[/~]/.test(path) ? path.replace(/(?<=.)\/+$/, '') : undefined
}

/** What stands before a command so that it runs there from anywhere. */
export function enter(folder: WorkFolder): string {
  return folder ? `cd ${shellWord(folder)} && ` : ''
}

/** Does one of these paths lie at `root` or below it? `~` counts as the home that `user` normally has. */
export function holdsAny(root: string, paths: readonly (string | undefined)[], user: string): boolean {
  const home = user === 'root' ? '/root' : `/home/${user}`
  const whole = (path: string) => posix.normalize(`${path.trim().replace(/^~(?=\/|$)/, home)}/`)
  return paths.some((path) => path?.trim() && whole(path).startsWith(whole(root)))
}
