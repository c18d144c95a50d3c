import { posix } from 'node:path'
import { shellWord } from '@kelvaron/shared'

/** What stands before a command so that it runs there from anywhere. */
export function enter(folder: string): string {
  return folder && `cd ${shellWord(folder)} && `
}

/** Does one of these paths lie at `root` or below it? `~` counts as the home that `user` normally has. */
export function holdsAny(root: string, paths: readonly (string | undefined)[], user: string): boolean {
  const home = user === 'root' ? '/root' : `/home/${user}`
  const whole = (path: string) => posix.normalize(`${path.trim().replace(/^~(?=\/|$)/, home)}/`)
  return paths.some((path) => path?.trim() && whole(path).startsWith(whole(root)))
}
