import { readFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { amountOrZero, filledText, maybe, only, readJson, record, sameFolder, text } from '@kelvaron/shared'
import { entriesOf, statsOf } from '../../kit/folder-look.ts'
import { readTailLines } from '../../kit/tail-lines.ts'
import type { Places } from '../places.ts'
import { addRequest, type EndedTurn, type RoundTokens } from '../turns.ts'
import { filesOf } from './provider-switch.ts'

/** A conversation's file holds all of it, with what tools have answered. */
const TAIL_BYTES = 512 * 1024

/** Written to one as shortly after the other, two conversations of a folder can't be told apart. */
const APART_MS = 10_000

/** One request to the model. It is written anew as its tools go on. */
const request = record({
  id: filledText,
  type: only('gemini'),
  timestamp: text,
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

/** What the conversation in a folder has used since then. Gemini reports no turns, but keeps their figures. */
export async function usedSince(
  since: number,
  cwd: string,
  places: Places,
): Promise<Pick<EndedTurn, 'model' | 'tokens'> | undefined> {
  const file = newestConversation(cwd, places)
  const known = new Set<string>()
  let model: string | undefined
  let sum: RoundTokens | undefined
  for (const line of file ? await readTailLines(file, TAIL_BYTES) : []) {
    const found = readJson(request, line)
    if (!found || known.has(found.id)) continue
    if (Date.parse(found.timestamp) <= since) break
    known.add(found.id)
    model ??= found.model
    const { input, cached, tool, output, thoughts } = found.tokens
    sum = addRequest(sum, { input: input - cached + tool, output: output + thoughts, cacheRead: cached })
  }
  return sum && { ...(model && { model }), tokens: sum }
}

function newestConversation(cwd: string, places: Places): string | undefined {
  const projects = join(dirname(filesOf(places).geminiSettings), 'tmp')
  const project = entriesOf(projects).find(({ name }) => sameFolder(rootOf(join(projects, name)), cwd))
  if (!project) return undefined
  const chats = join(projects, project.name, 'chats')
  const [newest, other] = entriesOf(chats)
    .filter(({ name }) => name.endsWith('.jsonl'))
    .map(({ name }) => ({ file: join(chats, name), at: statsOf(join(chats, name))?.mtimeMs ?? 0 }))
    .sort((a, b) => b.at - a.at)
  return newest && newest.at - (other?.at ?? 0) > APART_MS ? newest.file : undefined
}

function rootOf(project: string): string {
  try {
    return readFileSync(join(project, '.project_root'), 'utf8').trim()
  } catch {
    return ''
  }
}
