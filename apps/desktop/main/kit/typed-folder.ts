import { homedir } from 'node:os'
import { isAbsolute, join, resolve } from 'node:path'

/** A folder as a person writes it: `~` is the home folder, where a path without a root begins too. */
export function typedFolder(folder: string, home = homedir()): string {
  const trimmed = folder.trim()
  if (/^~(?=$|[/\\])/.test(trimmed)) return join(home, trimmed.slice(1))
  return !trimmed || isAbsolute(trimmed) ? trimmed : resolve(home, trimmed)
}
