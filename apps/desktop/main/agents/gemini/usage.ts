import { join } from 'node:path'
import { amountOrZero, filledText, maybe, only, readJson, record, text } from '@kelvaron/shared'
import { entriesOf, statsOf } from '../../kit/folder-look.ts'
import { readFirstLine, readTailLines } from '../../kit/tail-lines.ts'
import type { Places } from '../places.ts'
import { addRequest, type RoundTokens, type Used } from '../turns.ts'
import { projectFolders } from './project-folders.ts'

/** A conversation's file holds all of it, with what tools have answered. */
const TAIL_BYTES = 512 * 1024

/** A conversation's file begins with its name. */
const beginning = record({ sessionId: filledText })
const BEGINNING_BYTES = 64 * 1024

/** So many letters at the end of an answer tell it from others. */
const ANSWER_END = 40

/** One request to the model. It is written anew as its tools go on. */
const request = record({
  id: filledText,
  type: only('gemini'),
  timestamp: text,
  content: maybe(text),
  model: maybe(text),
  tokens: record({
    /** With what came from the cache. */
    input: amountOrZero,
    cached: amountOrZero,
    tool: amountOrZero,
    output: amountOrZero,
    thoughts: amountOrZero,
  }),
})

/**
 * Gemini reports no turns, but keeps their figures with each conversation. Several may go on in a folder; the screen shows
 * which one is meant.
 */
export async function usedSince(since: number, shown: string, cwd: string, places: Places): Promise<Used | undefined> {
  const written = conversationsOf(cwd, places).filter((file) => (statsOf(file)?.mtimeMs ?? 0) > since)
  const used = await Promise.all(written.map((file) => usedIn(file, since, shown)))
  return used.find((found) => found !== undefined)
}

async function usedIn(file: string, since: number, shown: string): Promise<Used | undefined> {
  const known = new Set<string>()
  let model: string | undefined
  let answer = ''
  let tokens: RoundTokens | undefined
  for (const line of await readTailLines(file, TAIL_BYTES)) {
    const found = readJson(request, line)
    if (!found || known.has(found.id)) continue
    if (Date.parse(found.timestamp) <= since) break
    known.add(found.id)
    model ??= found.model
    answer ||= found.content ?? ''
    const { input, cached, tool, output, thoughts } = found.tokens
    tokens = addRequest(tokens, { input: input - cached + tool, output: output + thoughts, cacheRead: cached })
  }
  const end = lettersOf(answer).slice(-ANSWER_END)
  if (!tokens || !end || !lettersOf(shown).includes(end)) return undefined
  const named = readJson(beginning, (await readFirstLine(file, BEGINNING_BYTES)) ?? '')
  return { ...(model && { model }), tokens, conversation: named?.sessionId }
}

/** A screen breaks lines, and shows no marks of Markdown. */
function lettersOf(text: string): string {
  return text.replace(/[^\p{L}\p{N}]/gu, '')
}

function conversationsOf(cwd: string, places: Places): readonly string[] {
  const chats = projectFolders(cwd, places).map((project) => join(project, 'chats'))
  return chats.flatMap((folder) =>
    entriesOf(folder).flatMap(({ name }) => (name.endsWith('.jsonl') ? [join(folder, name)] : [])),
  )
}
