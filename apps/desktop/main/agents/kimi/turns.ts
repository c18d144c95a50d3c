import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { amountOrZero, listOf, maybe, only, otherwise, read, readJson, record, text } from '@kelvaron/shared'
import { entriesOf } from '../../kit/folder-look.ts'
import { readTailLines } from '../../kit/tail-lines.ts'
import { addRequest, type EndedTurn, type RoundTokens, type Turns } from '../turns.ts'
import { folder } from './providers.ts'

/** A session's file holds the whole conversation; one turn is at its end. */
const TAIL_BYTES = 512 * 1024

const prompt = listOf(record({ type: only('text'), text }))

const entry = record({
  type: text,
  /** Of a request to the model. */
  model: maybe(text),
  /** Of a turn that has ended; earlier versions don't name it there. */
  replyModel: maybe(record({ model: text })),
  usageScope: maybe(text),
  usage: maybe(
    record({
      inputOther: amountOrZero,
      output: amountOrZero,
      inputCacheRead: amountOrZero,
      inputCacheCreation: amountOrZero,
    }),
  ),
  event: maybe(record({ stepUuid: text, part: record({ type: only('text'), text }) })),
})

export const turns: Turns = {
  asked: (event) =>
    event.hook_event_name === 'UserPromptSubmit'
      ? (read(otherwise(prompt, []), event.prompt) ?? []).map((part) => part.text).join('\n')
      : undefined,
  // its words stand in the session's file only
  last: (event) => (event.hook_event_name === 'Stop' ? { text: '' } : undefined),
  async read({ session_id = '' }, { places }) {
    const file = sessionFile(join(folder(places), 'sessions'), session_id)
    return file ? lastTurn(await readTailLines(file, TAIL_BYTES)) : { detail: '' }
  },
  hasLeft: (event) => event.hook_event_name === 'SessionEnd',
}

/** Sessions lie in folders that are named after their project's path. */
function sessionFile(sessions: string, id: string): string | undefined {
  return entriesOf(sessions)
    .map(({ name }) => join(sessions, name, id, 'agents', 'main', 'wire.jsonl'))
    .find((file) => id !== '' && existsSync(file))
}

/** `lines` run from the newest to the oldest. */
function lastTurn(lines: readonly string[]): EndedTurn {
  const said: string[] = []
  let lastStep: string | undefined
  let model: string | undefined
  let tokens: RoundTokens | undefined
  for (const line of lines) {
    const found = readJson(entry, line)
    if (found?.type === 'turn.prompt') break
    const { type, usage, usageScope, event } = found ?? {}
    model ??= type === 'llm.request' ? found?.model : found?.replyModel?.model
    // after a turn it thinks of the user's next message, and may be late with that
    if (type === 'usage.record' && usage && usageScope !== 'prediction') {
      const { inputOther: input, output, inputCacheRead: cacheRead, inputCacheCreation: cacheCreate } = usage
      tokens = addRequest(tokens, { input, output, cacheRead, cacheCreate })
    }
    lastStep ??= event?.stepUuid
    if (event && event.stepUuid === lastStep) said.unshift(event.part.text)
  }
  return { detail: said.join('\n'), ...(model && { model }), ...(tokens && { tokens }) }
}
