import { homedir } from 'node:os'
import { join } from 'node:path'

/** A folder as a person writes it: `~` is the home folder. */
export function typedFolder(folder: string, home = homedir()): string {
  const trimmed = folder.trim()
  return /^~(?=$|[/\\])/.test(trimmed) ? join(home, trimmed.slice(1)) : trimmed
}
