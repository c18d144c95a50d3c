import { mkdtempSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { findTurn, type ReportedTurn, readLastAssistantTurn } from './transcript.ts'

const T0 = Date.parse('2026-03-04T05:06:07.000Z')

interface Message {
  seconds?: number
  id?: string
  text?: string
  model?: string
  output?: number
}

function entry({ seconds = 0, id, text, model, output }: Message): string {
  return JSON.stringify({
    type: 'assistant',
    timestamp: new Date(T0 + seconds * 1000).toISOString(),
    message: {
      ...(id && { id }),
      ...(model && { model }),
      content: [text === undefined ? { type: 'tool_use' } : { type: 'text', text }],
      ...(output && { usage: { input_tokens: 1, output_tokens: output, cache_read_input_tokens: 10 } }),
    },
  })
}

describe('the turn since the question', () => {
  const turnOf = (messages: Message[], questionAt = T0) => findTurn(messages.map(entry).reverse(), questionAt)

  test('has the last text, the newest known model, and what all its messages used, each counted once', () => {
    const { turn } = turnOf([
      { seconds: -60, text: 'earlier turn', output: 1000 },
      { seconds: 1, id: 'm1', text: 'I will look', model: 'opus', output: 5 },
      { seconds: 1, id: 'm1', output: 5 },
      { seconds: 3, id: 'm2', text: ' Done \nTASK_DONE_x', model: '<synthetic>', output: 7 },
      { seconds: 4, id: 'm3', output: 2 },
    ])
    expect(turn).toEqual({
      text: ' Done \nTASK_DONE_x',
      model: 'opus',
      tokens: { input: 3, output: 14, cacheRead: 30, cacheCreate: 0, requests: 3 },
    })
  })

  test('may have had nothing but tool calls, or not have begun', () => {
    expect(
      turnOf([
        { text: 'earlier', seconds: -60 },
        { seconds: 1, output: 3 },
      ]),
    ).toEqual({ hasMessages: true })
    expect(turnOf([{ text: 'earlier', seconds: -60 }])).toEqual({ hasMessages: false })
    expect(turnOf([{ text: 'earlier', seconds: -60 }], 0).turn?.text).toBe('earlier')
  })
})

describe('the file', () => {
  let folder: string
  let file: string
  const log = vi.spyOn(console, 'log')
  beforeEach(() => {
    log.mockReset()
    folder = mkdtempSync(join(tmpdir(), 'transcript-'))
    file = join(folder, 'abc.jsonl')
  })
  afterEach(() => rmSync(folder, { recursive: true, force: true }))

  const read = (turn: Partial<ReportedTurn> = {}, pause?: () => Promise<unknown>) =>
    readLastAssistantTurn({ path: file, askedAt: T0, reportedAt: Date.now(), answer: '', ...turn }, pause)

  test('may come a moment after the report', async () => {
    const pause = async () => writeFileSync(file, `${entry({ text: 'late' })}\n{"type":"assis`)
    expect((await read({ agentSessionId: 'abc' }, pause))?.text).toBe('late')
  })

  test('is read until it holds the words of the report, also after a long silence', async () => {
    const lines = [entry({ text: 'I will look', id: 'm1', output: 5 })]
    writeFileSync(file, lines.join('\n'))
    utimesSync(file, T0 / 1000, T0 / 1000)
    const pause = vi.fn(async () => {
      lines.push(entry({ text: 'Done\n', id: 'm2', output: 7 }))
      writeFileSync(file, lines.join('\n'))
    })
    expect(await read({ answer: 'Done' }, pause)).toMatchObject({ text: 'Done\n', tokens: { output: 12 } })
    expect(pause).toHaveBeenCalledOnce()
  })

  test('is not waited for after an old report, and that is said once', async () => {
    writeFileSync(file, entry({ text: 'old', seconds: -100 }))
    const pause = vi.fn()
    expect(await read({ reportedAt: T0, answer: 'new' }, pause)).toBeUndefined()
    expect(await read({ reportedAt: T0, answer: 'new' }, pause)).toBeUndefined()
    expect(pause).not.toHaveBeenCalled()
    expect(log.mock.calls).toEqual([[`[ClaudeTranscript] 跳过本轮总结（等不到本轮 assistant 消息）：${file}`]])
  })

  test('is read from its end, however long the conversation', async () => {
    const long = entry({ text: '长'.repeat(300_000) })
    writeFileSync(file, [long, entry({ text: 'short', output: 4 })].join('\n'))
    expect((await read({ askedAt: 0 }))?.tokens?.requests).toBe(1)
  })
})
