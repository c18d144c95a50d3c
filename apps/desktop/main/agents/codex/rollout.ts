import { readdir, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { amount, DAY_MS, dayKeyOf, maybe, only, readJson, record, sameFolder, text } from '@kelvaron/shared'
import { readFirstLine, readTailLines } from '../../kit/tail-lines.ts'
import type { EndedTurn, RoundTokens } from '../turns.ts'

/** A session that has just reported a turn has just been written to. */
const MTIME_WINDOW_MS = 10 * 60 * 1000
/** One turn at a file's end; what tools have answered in it can be long. */
const TAILS_BYTES = [256 * 1024, 8 * 1024 * 1024] as const
/** The first line holds the session's instructions too. */
const FIRST_LINE_BYTES = 256 * 1024

const firstEntry = record({ payload: record({ cwd: text, model_provider: maybe(text) }) })

/** Stands at the beginning of each turn. */
const turnEntry = record({ type: only('turn_context'), payload: record({ model: maybe(text) }) })

/** Versions of Codex differ in the names. */
const counts = record({
  input_tokens: maybe(amount),
  prompt_tokens: maybe(amount),
  output_tokens: maybe(amount),
  completion_tokens: maybe(amount),
  cached_input_tokens: maybe(amount),
  cache_read_input_tokens: maybe(amount),
})
const countEntry = record({
  payload: record({ info: record({ ...counts.entries, total_token_usage: maybe(counts) }) }),
})

/**
 * The file in which Codex keeps a session, by the session's thread. A resumed session stays in the folder of the day on
 * which it began. Codex also runs short threads of its own, such as for a title, and keeps no file of those.
 */
export async function findCodexRollout(sessionsFolder: string, threadId: string): Promise<string | undefined> {
  const ending = `-${threadId}.jsonl`
  for (const day of await dayFolders(sessionsFolder)) {
    const name = (await list(day)).find((candidate) => candidate.endsWith(ending))
    if (name) return join(day, name)
  }
  return undefined
}

/** Newest first: year, month and day are folders within each other. */
async function dayFolders(sessionsFolder: string): Promise<string[]> {
  let folders = [sessionsFolder]
  for (let level = 0; level < 3; level++) {
    const inner = await Promise.all(
      folders.map(async (folder) => {
        const names = (await list(folder)).filter((name) => /^\d+$/.test(name))
        return names.sort((a, b) => Number(b) - Number(a)).map((name) => join(folder, name))
      }),
    )
    folders = inner.flat()
  }
  return folders
}

async function list(folder: string): Promise<string[]> {
  return readdir(folder).catch(() => [])
}

/** For a Codex that doesn't name its thread: the session of that folder which was written to around that time. */
export async function findCodexRolloutByFolder(
  sessionsFolder: string,
  cwd: string,
  at: number,
): Promise<string | undefined> {
  if (cwd === '') return undefined
  for (const day of [at, at - DAY_MS]) {
    const folder = join(sessionsFolder, ...dayKeyOf(day).split('-'))
    for (const name of await list(folder)) {
      const file = join(folder, name)
      if (name.endsWith('.jsonl') && (await isSessionOf(file, cwd, at).catch(() => false))) return file
    }
  }
  return undefined
}

async function isSessionOf(file: string, cwd: string, at: number): Promise<boolean> {
  const { mtimeMs } = await stat(file)
  if (Math.abs(mtimeMs - at) > MTIME_WINDOW_MS) return false
  const first = await firstOf(file)
  return first !== undefined && sameFolder(first.payload.cwd, cwd)
}

/** The provider with which this session began. */
export async function codexProviderOf(sessionsFolder: string, threadId: string): Promise<string | undefined> {
  const file = await findCodexRollout(sessionsFolder, threadId)
  return file && (await firstOf(file).catch(() => undefined))?.payload.model_provider
}

/** The provider of the session in that folder which was written to last: `codex resume --last` goes on with it. */
export async function lastCodexProvider(sessionsFolder: string, cwd: string): Promise<string | undefined> {
  const days = await dayFolders(sessionsFolder)
  const files = await Promise.all(days.map(async (day) => (await list(day)).map((name) => join(day, name))))
  const dated = await Promise.all(
    files.flat().map(async (file) => ({ file, at: (await stat(file).catch(() => undefined))?.mtimeMs ?? 0 })),
  )
  for (const { file } of dated.sort((a, b) => b.at - a.at)) {
    const first = await firstOf(file).catch(() => undefined)
    if (first && sameFolder(first.payload.cwd, cwd)) return first.payload.model_provider
  }
  return undefined
}

async function firstOf(file: string) {
  return readJson(firstEntry, (await readFirstLine(file, FIRST_LINE_BYTES)) ?? '')
}

type CodexTurn = Pick<EndedTurn, 'model' | 'tokens' | 'countedBefore'>

/** The session's last turn. Codex counts what it uses from the beginning of the session. */
export async function lastCodexTurn(file: string): Promise<CodexTurn> {
  const [short, long] = TAILS_BYTES
  const turn = lastTurnOf(await readTailLines(file, short))
  return turn.countedBefore ? turn : lastTurnOf(await readTailLines(file, long))
}

/** `lines` run from the newest to the oldest. */
function lastTurnOf(lines: readonly string[]): CodexTurn {
  const begin = lines.findIndex((line) => line.includes('turn_context') && readJson(turnEntry, line))
  const model = readJson(turnEntry, lines[begin] ?? '')?.payload.model
  const tokens = newestCounts(lines)
  const isWholeSession = lines.at(-1)?.includes('session_meta')
  const countedBefore = (begin >= 0 && newestCounts(lines.slice(begin))) || (isWholeSession && { input: 0, output: 0 })
  return { ...(model && { model }), ...(tokens && { tokens }), ...(countedBefore && { countedBefore }) }
}

function newestCounts(lines: readonly string[]): RoundTokens | undefined {
  for (const line of lines) {
    if (!line.includes('token_count')) continue
    const tokens = readCounts(line)
    if (tokens && (tokens.input > 0 || tokens.output > 0)) return tokens
  }
  return undefined
}

function readCounts(line: string): RoundTokens | undefined {
  const info = readJson(countEntry, line)?.payload.info
  if (!info) return undefined
  const used = info.total_token_usage ?? info
  const cacheRead = used.cached_input_tokens ?? used.cache_read_input_tokens ?? 0
  return {
    // it counts there with what came from the cache
    input: (used.input_tokens ?? used.prompt_tokens ?? 0) - cacheRead,
    output: used.output_tokens ?? used.completion_tokens ?? 0,
    ...(cacheRead > 0 && { cacheRead }),
  }
}
