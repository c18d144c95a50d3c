import { homedir } from 'node:os'
import { resolve } from 'node:path'
import { copiedPath } from '@kelvaron/shared'

/**
 * A folder as a person writes it: `~` is the home folder, where a path without a root begins too. Each folder has one
 * form, since reports are kept by it.
 */
export function typedFolder(folder: string, home = homedir()): string {
  const path = copiedPath(folder)
  return path && resolve(home, path.replace(/^~(?=$|[/\\])/, '.'))
}
