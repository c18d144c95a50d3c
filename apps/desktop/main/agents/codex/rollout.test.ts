import { mkdirSync, mkdtempSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { findCodexRollout, findCodexRolloutByFolder, lastCodexTurn } from './rollout.ts'

let sessions: string
beforeEach(() => {
  sessions = mkdtempSync(join(tmpdir(), 'rollouts-'))
})
afterEach(() => rmSync(sessions, { recursive: true, force: true }))

const midnight = new Date(2026, 2, 5, 0, 1).getTime()

function rollout(day: string, name: string, lines: readonly unknown[], modifiedAt = midnight): string {
  const folder = join(sessions, ...day.split('-'))
  mkdirSync(folder, { recursive: true })
  const file = join(folder, name)
  writeFileSync(file, lines.map((line) => JSON.stringify(line)).join('\n'))
  utimesSync(file, modifiedAt / 1000, modifiedAt / 1000)
  return file
}

const metadata = (cwd: string) => ({ type: 'session_meta', payload: { instructions: 'x'.repeat(50_000), cwd } })
const counts = (info: unknown) => ({ payload: { type: 'token_count', info } })

test('a thread is found on whatever day it began; one without a file is not', async () => {
  const file = rollout('2024-12-31', 'rollout-2024-12-31T08-00-00-01a2-b3.jsonl', [])
  rollout('2026-03-05', 'rollout-2026-03-05T08-00-00-ffff.jsonl', [])
  expect(await findCodexRollout(sessions, '01a2-b3')).toBe(file)
  expect(await findCodexRollout(sessions, 'title')).toBeUndefined()
  expect(await findCodexRollout(join(sessions, 'none'), '01a2-b3')).toBeUndefined()
})

test('without a thread the session is known by its folder, also past midnight', async () => {
  rollout('2026-03-05', 'a.jsonl', [metadata('/other')])
  rollout('2026-03-05', 'b.jsonl', ['broken'])
  rollout('2026-03-04', 'c.jsonl', [metadata('/Code/App')], midnight - 3_600_000)
  const file = rollout('2026-03-04', 'd.jsonl', [metadata('/Code/App')])
  expect(await findCodexRolloutByFolder(sessions, '/code/app/', midnight)).toBe(file)
  expect(await findCodexRolloutByFolder(sessions, '', midnight)).toBeUndefined()
})

test('the last turn’s model, and the counts at its end and before it', async () => {
  const used = (input_tokens: number) => counts({ total_token_usage: { input_tokens, output_tokens: 7 } })
  const turn = (model?: string) => ({ type: 'turn_context', payload: { model, quotes: 'token_count' } })
  const last = (...lines: unknown[]) => lastCodexTurn(rollout('2026-03-05', 'a.jsonl', lines))
  const meta = metadata('/app')
  const nothing = counts({ total_token_usage: { input_tokens: 0, output_tokens: 0 } })

  expect(await last(meta, turn('old'), used(10), turn('new'), used(90), nothing, counts(null))).toEqual({
    model: 'new',
    tokens: { input: 90, output: 7 },
    countedBefore: { input: 10, output: 7 },
  })
  // also where its tools have answered with much
  const long = { payload: { output: 'x'.repeat(300_000) } }
  expect(await last(meta, turn('new'), long, used(90))).toEqual({
    model: 'new',
    tokens: { input: 90, output: 7 },
    countedBefore: { input: 0, output: 0 },
  })
  expect(await last(used(90))).toEqual({ tokens: { input: 90, output: 7 } })
  expect(await last(meta, counts({ prompt_tokens: 90, cached_input_tokens: 40, completion_tokens: 7 }))).toMatchObject({
    tokens: { input: 50, output: 7, cacheRead: 40 },
  })
})
