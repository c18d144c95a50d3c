import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { TaskItem } from '@kelvaron/shared'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { buildTaskPrompt } from './task-prompt.ts'
import { scanSpool, unmarkedAnswerOf } from './task-queue-evidence.ts'

let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'evidence-'))
})
afterEach(() => rmSync(folder, { recursive: true }))

const task: TaskItem = {
  ...{ id: 't_abc_1', title: 'fix it', detail: '', origin: 'manual' },
  ...{ status: 'executing', order: 0, createdAt: 0, startedAt: 100 },
}
const prompt = buildTaskPrompt(task)
const claude = (_at: number, text: string) => ({ hook_event_name: 'Stop', last_assistant_message: text, _at })
const codex = (_at: number, message: string, text: string) => ({
  ...{ hook_event_name: 'CodexNotify', type: 'agent-turn-complete', _at },
  ...{ 'input-messages': [message], 'last-assistant-message': text },
})

test.each([
  ['Claude Code', [claude(90, 'earlier'), claude(110, 'which file?'), claude(120, 'fixed')], 'fixed'],
  ['Claude Code after another task', [claude(110, 'TASK_DONE_t_other_1 ok')], undefined],
  ['Codex', [codex(110, prompt, 'fixed'), codex(111, `Generate a title.\n\n${prompt}`, '{"title":"Fix"}')], 'fixed'],
])('%s: the answer to a task is known without its marker', (_, events, expected) => {
  writeFileSync(
    join(folder, 'spool-tsh_a.jsonl'),
    events.map((event) => `${JSON.stringify({ _kelvaronSessionId: 'tsh_a', ...event })}\n`).join(''),
  )
  expect(unmarkedAnswerOf(task, scanSpool(folder, 'tsh_a'))?.text).toBe(expected)
})
