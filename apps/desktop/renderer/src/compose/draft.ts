import {
  amount,
  anything,
  listOf,
  maybe,
  otherwise,
  type ReadBy,
  read,
  record,
  taskImageRef,
  taskQuote,
  text,
  textOrEmpty,
} from '@kelvaron/shared'
import { callBridge } from '../base/bridge.ts'
import { listPageKeys, readPageJson, writePageValue } from '../base/page-storage.ts'
import { journalDraft, readJournal } from './draft-journal.ts'
import { draftsOwner } from './own-drafts.ts'
import { type ComposeContent, canSend, composeSegment, NO_CONTENT, textOf } from './segments.ts'

/** What is being written for a terminal, as the page remembers it. */
const taskComposeDraft = record({
  text: textOrEmpty,
  images: otherwise(listOf(taskImageRef), []),
  /** Missing in drafts of early versions: then the pictures follow the text. */
  segs: maybe(listOf(composeSegment)),
  quote: maybe(taskQuote),
  /** Names the terminal across its restarts, each of which gives it another id. */
  place: maybe(text),
  savedAt: maybe(amount),
  /** Who has written it. */
  userId: maybe(text),
})
type TaskComposeDraft = ReadBy<typeof taskComposeDraft>

const KEY = 'kelvaron-taskq-draft-'
const NO_DRAFT: TaskComposeDraft = { text: '', images: [] }

export function loadComposeDraft(sessionId: string): TaskComposeDraft {
  return cleanDraft(readPageJson(KEY + sessionId, anything))
}

export function cleanDraft(value: unknown): TaskComposeDraft {
  return read(taskComposeDraft, value) ?? NO_DRAFT
}

/** Content with nothing to send leaves no draft. */
export function saveComposeDraft(sessionId: string, content: ComposeContent, place: string): void {
  const { segs, images, quotes } = content
  const draft: TaskComposeDraft | null = canSend(content)
    ? { text: textOf(segs), images, segs, quote: quotes[0], place, savedAt: Date.now(), userId: draftsOwner() }
    : null
  // Where a long paste finds no room, an older draft must not pass for this one; the journal has more room.
  if (!writePageValue(KEY + sessionId, draft && JSON.stringify(draft))) writePageValue(KEY + sessionId, null)
  journalDraft(sessionId, draft)
}

export function contentOfDraft({ text, images, segs, quote }: TaskComposeDraft): ComposeContent {
  return {
    segs: segs ?? [{ t: 'text', s: text }, ...images.map(({ name }) => ({ t: 'img' as const, name }))],
    images,
    quotes: quote ? [quote] : [],
  }
}

/**
 * The draft that the page's own storage could not keep, or that the same terminal left behind before it was started
 * anew, under the id that it had then.
 */
export async function takeLeftDraft(ownId: string, place: string): Promise<TaskComposeDraft | undefined> {
  const drafts = await readAllDrafts()
  const own = drafts.get(ownId)
  if (own) return own
  for (const [sessionId, draft] of drafts) {
    if (draft.place !== place) continue
    const answer = await callBridge('taskSessionAlive', sessionId)
    if (answer?.ok !== false) continue
    saveComposeDraft(sessionId, NO_CONTENT, place)
    return draft
  }
  return undefined
}

/** After a crash either store may be behind the other. */
async function readAllDrafts(): Promise<ReadonlyMap<string, TaskComposeDraft>> {
  const newest = new Map<string, TaskComposeDraft>()
  const now = Date.now()
  const stored = readStoredDrafts()
  for (const [sessionId, value] of [...(await readJournal()), ...stored]) {
    const draft = cleanDraft(value)
    if (draft.userId && draft.userId !== draftsOwner()) continue
    // Typed while the journal was being read: it still stands in its box.
    if ((draft.savedAt ?? 0) > now) continue
    const known = newest.get(sessionId)
    if (!known || (draft.savedAt ?? 0) > (known.savedAt ?? 0)) newest.set(sessionId, draft)
  }
  return newest
}

function readStoredDrafts(): [sessionId: string, draft: unknown][] {
  return listPageKeys(KEY).map((key) => [key.slice(KEY.length), readPageJson(key, anything)])
}
