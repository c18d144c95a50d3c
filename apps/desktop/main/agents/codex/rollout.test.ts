import { mkdirSync, mkdtempSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { codexRolloutTokens, findCodexRollout, findCodexRolloutByFolder } from './rollout.ts'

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

test('the newest counts that count anything', async () => {
  const file = rollout('2026-03-05', 'a.jsonl', [
    counts({ total_token_usage: { input_tokens: 1, output_tokens: 1 } }),
    counts({ total_token_usage: { input_tokens: 90, cached_input_tokens: 40, output_tokens: 7 } }),
    counts({ total_token_usage: { input_tokens: 0, output_tokens: 0 } }),
    counts(null),
  ])
  expect(await codexRolloutTokens(file)).toEqual({ input: 90, output: 7, cacheRead: 40 })
})
