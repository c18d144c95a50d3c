import { stat } from 'node:fs/promises'
import { basename } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import {
  amountOrZero,
  listOf,
  maybe,
  only,
  otherwise,
  type ReadBy,
  readJson,
  record,
  text,
  textOrEmpty,
  trimmedText,
} from '@kelvaron/shared'
import { logOf } from '../../kit/log.ts'
import { readTailLines } from '../../kit/tail-lines.ts'
import { addRequest, type RoundTokens } from '../turns.ts'
import { NO_MODEL } from './transcript-span.ts'

const log = logOf('ClaudeTranscript')

/** A transcript holds a whole conversation; one turn is at its end. */
const TAIL_BYTES = 512 * 1024
/** The agent reports the end of a turn before its last lines are written, usually by a tenth of a second. */
const RETRY_DELAY_MS = 100
const MAX_ATTEMPTS = 11
/** What belongs to an older report has been written, or never will be. */
const RACE_WINDOW_MS = 5000
/** The agent's clock entries and the prompt's own time differ a little. */
const QUESTION_SLACK_MS = 2000
const MAX_SKIP_NOTES = 500

const claudeUsage = record({
  input_tokens: amountOrZero,
  output_tokens: amountOrZero,
  cache_read_input_tokens: amountOrZero,
  cache_creation_input_tokens: amountOrZero,
})

/** One line of a conversation: a block of what the agent said. */
const assistantEntry = record({
  type: only('assistant'),
  timestamp: textOrEmpty,
  message: record({
    id: maybe(text),
    model: maybe(trimmedText),
    usage: maybe(claudeUsage),
    content: otherwise(listOf(record({ type: only('text'), text })), []),
  }),
})

interface ClaudeTurn {
  readonly text: string
  readonly model?: string
  /** Tool calls included. */
  readonly tokens?: RoundTokens
}

/** The end of a turn, as the agent has reported it. */
export interface ReportedTurn {
  readonly path: string
  readonly agentSessionId?: string
  /** 0: the last answer of the conversation is meant. */
  readonly askedAt: number
  readonly reportedAt: number
  /** The words that the turn ended with. */
  readonly answer: string
}

/** The last answer in a Claude Code conversation since the question was asked. */
export async function readLastAssistantTurn(
  { path, agentSessionId, askedAt, reportedAt, answer }: ReportedTurn,
  pause: () => Promise<unknown> = () => wait(RETRY_DELAY_MS, undefined, { ref: false }),
): Promise<ClaudeTurn | undefined> {
  if (path === '') return undefined
  if (agentSessionId && basename(path, '.jsonl') !== agentSessionId) {
    log.warn(`transcript 文件名与 session_id 不符（/resume?）：${path} vs ${agentSessionId}`)
  }
  let reason = ''
  let found: ClaudeTurn | undefined
  for (let attempt = 1; attempt <= MAX_ATTEMPTS; attempt++) {
    if (attempt > 1) await pause()
    if ((await modificationTime(path)) === undefined) {
      reason = 'transcript 不存在'
      continue
    }
    try {
      const { turn, hasMessages } = findTurn(await readTailLines(path, TAIL_BYTES), askedAt)
      found = turn
      // a message of several texts stands on several lines
      if (turn && (answer === '' || answer.trimEnd().endsWith(turn.text.trimEnd()))) return turn
      reason = hasMessages ? '本轮没有文字收尾（只有工具调用）' : '等不到本轮 assistant 消息'
      if (hasMessages && answer === '') break
      if (Date.now() - reportedAt > RACE_WINDOW_MS) break
    } catch (error) {
      reason = `读取失败 ${String(error instanceof Error ? error.message : error).slice(0, 60)}`
    }
  }
  if (!found) noteSkip(reason, path, await modificationTime(path))
  return found
}

async function modificationTime(path: string): Promise<number | undefined> {
  return stat(path).then(
    (stats) => stats.mtimeMs,
    () => undefined,
  )
}

/** `lines` run from the newest to the oldest. */
export function findTurn(lines: Iterable<string>, questionAt: number): { turn?: ClaudeTurn; hasMessages: boolean } {
  let last: ClaudeTurn | undefined
  let newestModel: string | undefined
  let tokens: RoundTokens | undefined
  let hasMessages = false
  const counted = new Set<unknown>()

  for (const line of lines) {
    if (!line.includes('"assistant"')) continue
    const entry = readJson(assistantEntry, line)
    if (!entry) continue
    if (Date.parse(entry.timestamp) < questionAt - QUESTION_SLACK_MS) break
    hasMessages = true
    const { id, model: named, usage, content } = entry.message
    const model = named && named !== NO_MODEL ? named : undefined
    newestModel ??= model
    // a message stands on several lines, one for each of its blocks, and each repeats what the whole has used
    const isRepeated = id !== undefined && counted.has(id)
    if (usage && !isRepeated) tokens = addRequest(tokens, tokensOf(usage))
    counted.add(id)
    const text = last ? '' : content.flatMap((block) => (block.text.trim() === '' ? [] : [block.text])).join('\n')
    if (text !== '') last = { text, ...(model && { model }) }
  }
  if (!last) return { hasMessages }
  const model = last.model ?? newestModel
  return { hasMessages, turn: { ...last, ...(model && { model }), ...(tokens && { tokens }) } }
}

function tokensOf(usage: ReadBy<typeof claudeUsage>): RoundTokens {
  return {
    input: usage.input_tokens,
    output: usage.output_tokens,
    cacheRead: usage.cache_read_input_tokens,
    cacheCreate: usage.cache_creation_input_tokens,
  }
}

const skipNotes = new Set<string>()

/** One line for each reason, file and state of the file. */
function noteSkip(reason: string, path: string, modifiedAt: number | undefined): void {
  const key = [reason, path, modifiedAt].join('|')
  if (skipNotes.has(key)) return
  if (skipNotes.size > MAX_SKIP_NOTES) skipNotes.clear()
  skipNotes.add(key)
  log.info(`跳过本轮总结（${reason}）：${path}`)
}
