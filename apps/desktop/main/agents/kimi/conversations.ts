import { existsSync, readFileSync, statSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { sameFolder } from '@kelvaron/shared'
import { entriesOf } from '../../kit/folder-look.ts'
import { bySwitches, type Conversations, realFolder } from '../conversations.ts'
import { folder } from './providers.ts'

export const conversations: Conversations = {
  ...bySwitches,
  has: (cwd, places) => hasKimiHistory(cwd, folder(places)),
}

function hasKimiHistory(cwd: string, store: string): boolean {
  const list = join(store, 'workspaces.json')
  if (!existsSync(list)) return (statSync(join(store, 'session_index.jsonl'), { throwIfNoEntry: false })?.size ?? 0) > 0
  const { workspaces = {} }: { workspaces?: Record<string, { root?: string }> } = JSON.parse(readFileSync(list, 'utf8'))
  const found = Object.entries(workspaces).find(
    ([, { root }]) => root && sameFolder(resolve(root), realFolder(resolve(cwd))),
  )
  if (!found) return false
  return entriesOf(join(store, 'sessions', found[0])).some(
    (entry) => entry.isFolder && entry.name.startsWith('session_'),
  )
}
