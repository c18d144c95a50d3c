import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { turns } from './turns.ts'

const step = (stepUuid: string, text: string) => ({
  type: 'context.append_loop_event',
  event: { type: 'content.part', stepUuid, part: { type: 'text', text } },
})
const usage = (input: number) => ({
  type: 'usage.record',
  usage: { inputOther: input, output: 2, inputCacheRead: 3, inputCacheCreation: 0 },
})

test('a turn’s answer, model and tokens come from its session’s file', async () => {
  const home = mkdtempSync(join(tmpdir(), 'kimi-'))
  const session = join(home, '.kimi-code/sessions/wd_app_1/session_a/agents/main')
  mkdirSync(session, { recursive: true })
  const entries = [
    { type: 'turn.prompt' },
    step('1', 'an earlier answer'),
    { type: 'turn.prompt' },
    { type: 'llm.request', model: 'k3' },
    usage(10),
    step('2', 'I will do that.'),
    usage(20),
    step('3', 'Done.'),
    step('3', 'Both files.'),
    { type: 'turn.ended' },
    { ...usage(40), usageScope: 'prediction' },
  ]
  writeFileSync(join(session, 'wire.jsonl'), entries.map((entry) => `${JSON.stringify(entry)}\n`).join(''))
  const around = { places: { home, environment: {} }, askedAt: 0, at: 0 }
  const read = (session_id: string) => turns.read({ _kelvaronSessionId: 'tsh_1', session_id }, around)
  expect(await read('session_a')).toEqual({
    detail: 'Done.\nBoth files.',
    model: 'k3',
    tokens: { input: 30, output: 4, cacheRead: 6, cacheCreate: 0, requests: 2 },
  })
  expect(await read('session_b')).toEqual({ detail: '' })
  const ended = { type: 'turn.ended', replyModel: { provider: 'anthropic', model: 'k4' } }
  writeFileSync(join(session, 'wire.jsonl'), `${JSON.stringify(ended)}\n`)
  expect(await read('session_a')).toMatchObject({ model: 'k4' })
  rmSync(home, { recursive: true })
})

test('what was asked stands in parts', () => {
  const event = { _kelvaronSessionId: 'tsh_1', hook_event_name: 'UserPromptSubmit' }
  expect(turns.asked?.({ ...event, prompt: [{ type: 'text', text: 'fix it' }, { type: 'image' }] })).toBe('fix it')
})
