import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { planInitialCliCommand, ResumeFallback } from './cli-first-run.ts'

const PROJECT = '/srv/my app'
let home: string

beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'first-run-'))
})

afterEach(() => {
  rmSync(home, { recursive: true })
  vi.useRealTimers()
})

function put(file: string, text = '{}'): void {
  const path = join(home, file)
  mkdirSync(dirname(path), { recursive: true })
  writeFileSync(path, text)
}

test.each([
  ['claude -c', {}, 'claude'],
  ['claude -c', { '.claude/projects/-srv-other/a.jsonl': '{}' }, 'claude'],
  ['claude -c', { '.claude/projects/-srv-my-app/a.jsonl': '{}' }, 'claude -c'],
  ['codex resume', {}, 'codex'],
  ['codex resume', { '.codex/sessions/2026/01/02/rollout.jsonl': '{}' }, 'codex resume'],
  ['gemini --resume', { '.gemini/history/app/.project_root': '' }, 'gemini'],
  ['gemini --resume', { '.gemini/tmp/app/chats/session.json': '{}' }, 'gemini --resume'],
  ['kimi -c', { '.kimi-code/session_index.jsonl': '' }, 'kimi'],
  ['kimi -c', { '.kimi-code/session_index.jsonl': 'not json' }, 'kimi -c'],
  ['kimi -c', { '.kimi-code/session_index.jsonl': '{"workDir":"/srv/other","sessionDir":"/"}\n' }, 'kimi'],
  ['kimi -c', { '.kimi-code/session_index.jsonl': '{"workDir":"/srv/My App/","sessionDir":"/"}\n' }, 'kimi -c'],
  ['kimi -c', { '.kimi-code/session_index.jsonl': '{"workDir":"/srv/My App","sessionDir":"/deleted"}\n' }, 'kimi'],
])('%s with %j starts as %s', (command, files, expected) => {
  for (const [file, text] of Object.entries(files)) put(file, text)
  expect(planInitialCliCommand(command, PROJECT, { home, environment: {} }).cmd).toBe(expected)
})

test('a conversation is found behind a link, and in a folder whose name is too long for its agent', () => {
  const places = { home, environment: {} }
  const start = (folder: string) => planInitialCliCommand('claude -c', folder, places).cmd
  const link = join(home, 'link')
  mkdirSync(join(home, 'project'))
  symlinkSync(join(home, 'project'), link)
  expect(start(link)).toBe('claude')
  put(`.claude/projects/${realpathSync(link).replace(/\W/g, '-')}/a.jsonl`)
  expect(start(link)).toBe('claude -c')

  const long = `/home/dev/${'m'.repeat(191)}`
  put(`.claude/projects/-home-dev-${'m'.repeat(190)}-4inhua/a.jsonl`)
  expect(start(long)).toBe('claude -c')
  expect(start(`${long}m`)).toBe('claude')
})

describe('an agent that does not come up', () => {
  interface Case {
    output: string
    /** When the bottom line is a shell prompt, by check. */
    bareAt?: number[]
    typed?: boolean
    expectedAt?: number
  }

  test.each<[string, Case]>([
    ['says there is nothing to continue', { output: 'No conversation found to continue', expectedAt: 1500 }],
    ['says so in colours', { output: 'No \x1b[1mconversation\x1b[0m found', expectedAt: 1500 }],
    ['is not back at the shell yet', { output: '没有找到会话', bareAt: [4000], expectedAt: 4000 }],
    ['only complains and dies', { output: 'error: 42', bareAt: [4000, 8000], expectedAt: 8000 }],
    ['complains and lives in between', { output: 'error: 42', bareAt: [4000, 12_000] }],
    [
      'says that its provider is gone',
      { output: 'Error: This chat uses model provider “a”, which is no longer configured. Restore it to continue.' },
    ],
    ['is not installed', { output: 'No session found\nclaude: command not found' }],
    ['belongs to a user who types', { output: 'No conversation found to continue', typed: true }],
    ['says nothing', { output: 'bye' }],
  ])('%s', (_name, { output, bareAt, typed = false, expectedAt }) => {
    vi.useFakeTimers()
    vi.spyOn(console, 'log').mockImplementation(() => undefined)
    const startedAt = Date.now()
    const written: { text: string; at: number }[] = []
    const elapsed = () => Date.now() - startedAt
    const fallback = new ResumeFallback({
      bareCmd: 'claude',
      write: (text) => written.push({ text, at: elapsed() }),
      userHasTyped: () => typed,
      exitedToBareShell: () => !bareAt || bareAt.includes(elapsed()),
    })
    fallback.feed(output)
    vi.advanceTimersByTime(30_000)
    expect(written).toEqual(expectedAt === undefined ? [] : [{ text: 'claude\r', at: expectedAt }])
  })
})
