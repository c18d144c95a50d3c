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
/** The agent reports the end of a turn before its last lines are written. */
const RETRY_DELAY_MS = 500
const MAX_ATTEMPTS = 3
/** Nobody is writing to a file that has rested for this long. */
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

export interface ClaudeTurn {
  readonly text: string
  readonly model?: string
  /** Of the last message alone. */
  readonly tokens?: RoundTokens
  /** Of the whole turn, tool calls included. */
  readonly turnTokens?: RoundTokens
  readonly at?: number
}

/** The last answer in a Claude Code conversation since the question was asked; 0 as the time: of the conversation. */
export async function readLastAssistantTurn(
  path: string,
  questionAt: number,
  agentSessionId?: string,
  pause: () => Promise<unknown> = () => wait(RETRY_DELAY_MS, undefined, { ref: false }),
): Promise<ClaudeTurn | undefined> {
  if (path === '') return undefined
  if (agentSessionId && basename(path, '.jsonl') !== agentSessionId) {
    log.warn(`transcript 文件名与 session_id 不符（/resume?）：${path} vs ${agentSessionId}`)
  }
  let reason = ''
  for (let attempt = 1; attempt <= MAX_ATTEMPTS; attempt++) {
    if (attempt > 1) await pause()
    const modifiedAt = await modificationTime(path)
    if (modifiedAt === undefined) {
      reason = 'transcript 不存在'
      continue
    }
    try {
      const { turn, hasMessages } = findTurn(await readTailLines(path, TAIL_BYTES), questionAt)
      if (turn) return turn
      reason = hasMessages ? '本轮没有文字收尾（只有工具调用）' : '等不到本轮 assistant 消息'
      if (hasMessages) break
      if (Date.now() - modifiedAt > RACE_WINDOW_MS) {
        reason = '本轮没有新消息（文件已停止写入）'
        break
      }
    } catch (error) {
      reason = `读取失败 ${String(error instanceof Error ? error.message : error).slice(0, 60)}`
    }
  }
  noteSkip(reason, path, await modificationTime(path))
  return undefined
}

async function modificationTime(path: string): Promise<number | undefined> {
  return stat(path).then(
    (stats) => stats.mtimeMs,
    () => undefined,
  )
}

/** `lines` run from the newest to the oldest. */
export function findTurn(lines: Iterable<string>, questionAt: number): { turn?: ClaudeTurn; hasMessages: boolean } {
  let last: { text: string; model?: string; tokens?: RoundTokens; at?: number } | undefined
  let newestModel: string | undefined
  let sums: RoundTokens | undefined
  let hasMessages = false
  const counted = new Set<unknown>()

  for (const line of lines) {
    if (!line.includes('"assistant"')) continue
    const entry = readJson(assistantEntry, line)
    if (!entry) continue
    const at = Date.parse(entry.timestamp)
    if (at < questionAt - QUESTION_SLACK_MS) break
    hasMessages = true
    const { id, model: named, usage, content } = entry.message
    const model = named && named !== NO_MODEL ? named : undefined
    newestModel ??= model
    const tokens = usage && tokensOf(usage)
    // a message stands on several lines, one for each of its blocks, and each repeats what the whole has used
    const isRepeated = id !== undefined && counted.has(id)
    if (tokens && !isRepeated) sums = addRequest(sums, tokens)
    counted.add(id)
    const text = last ? '' : content.flatMap((block) => (block.text.trim() === '' ? [] : [block.text])).join('\n')
    if (text !== '') {
      last = { text, ...(model && { model }), ...(tokens && { tokens }), ...(Number.isFinite(at) && { at }) }
    }
  }
  if (!last) return { hasMessages }
  const model = last.model ?? newestModel
  return { hasMessages, turn: { ...last, ...(model && { model }), ...(sums && { turnTokens: sums }) } }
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
