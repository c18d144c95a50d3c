import { useSyncExternalStore } from 'react'
import { listPageKeys, readPageValue, writePageValue } from '../base/page-storage.ts'

const USER_KEY = 'kelvaron-drafts-of'
const DRAFTS = ['kelvaron-plan-draft:', 'kelvaron-taskq-draft-']

/**
 * What somebody has begun to write, and neither sent nor saved, is his alone: it lies aside while another user is logged
 * in. Comes before the first view, which opens the drafts.
 */
export function bringOwnDrafts(userId: string): void {
  const before = draftsOwner()
  if (before === userId) return
  const aside = (id: string) => `kelvaron-left-draft:${id}:`
  if (before) for (const key of DRAFTS.flatMap(listPageKeys)) move(key, aside(before) + key)
  for (const key of listPageKeys(aside(userId))) move(key, key.slice(aside(userId).length))
  writePageValue(USER_KEY, userId)
}

/** Nothing before the first login. */
export function draftsOwner(): string | undefined {
  return readPageValue(USER_KEY) ?? undefined
}

/** For windows that stay when another user logs in. */
export function useDraftsOwner(): string | undefined {
  return useSyncExternalStore(followStorage, draftsOwner)
}

function followStorage(onChange: () => void): () => void {
  addEventListener('storage', onChange)
  return () => removeEventListener('storage', onChange)
}

/** A full storage has no room for both. */
function move(from: string, to: string): void {
  const value = readPageValue(from)
  writePageValue(from, null)
  writePageValue(to, value)
}
