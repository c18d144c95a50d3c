import { existsSync, readFileSync, statSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { type CliKind, sameFolder } from '@kelvaron/shared'
import { entriesOf } from '../kit/folder-look.ts'

const SEARCH_DEPTH = 3

/**
 * Has this agent a conversation to continue? A store that can't be judged counts as a yes: a command of the user's is
 * never turned into a fresh conversation because of a read error.
 */
export function hasCliHistory(cli: CliKind, cwd: string, home: string): boolean {
  try {
    switch (cli) {
      case 'claude':
        return holdsFile(join(home, '.claude', 'projects', cwd.replace(/[^A-Za-z0-9]/g, '-')), /\.jsonl$/)
      case 'codex':
        return holdsFile(join(home, '.codex', 'sessions'), /\.jsonl$/)
      case 'gemini':
        // `.gemini/history` gets its first file before anybody has said a word
        return holdsFile(join(home, '.gemini', 'tmp'), /\.jsonl?$/)
      case 'kimi':
        return hasKimiHistory(cwd, join(home, '.kimi-code'))
    }
  } catch {
    return true
  }
}

function hasKimiHistory(cwd: string, store: string): boolean {
  const list = join(store, 'workspaces.json')
  if (!existsSync(list)) return (statSync(join(store, 'session_index.jsonl'), { throwIfNoEntry: false })?.size ?? 0) > 0
  const { workspaces = {} }: { workspaces?: Record<string, { root?: string }> } = JSON.parse(readFileSync(list, 'utf8'))
  const found = Object.entries(workspaces).find(([, { root }]) => root && sameFolder(resolve(root), resolve(cwd)))
  if (!found) return false
  return entriesOf(join(store, 'sessions', found[0])).some(
    (entry) => entry.isFolder && entry.name.startsWith('session_'),
  )
}

function holdsFile(folder: string, name: RegExp, depth = SEARCH_DEPTH): boolean {
  const entries = entriesOf(folder)
  if (entries.some((entry) => entry.isFile && name.test(entry.name))) return true
  return depth > 0 && entries.some((entry) => entry.isFolder && holdsFile(join(folder, entry.name), name, depth - 1))
}
