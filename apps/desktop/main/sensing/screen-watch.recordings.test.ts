import fs from 'node:fs'
import path from 'node:path'
import { gunzipSync } from 'node:zlib'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { ScreenWatcher } from './screen-watch.ts'

/** Real agents in a terminal: time, `o` output, `i` input, `r` resize, `m` a mark at a known moment. */
type RecordedEvent = readonly [time: number, type: 'o' | 'i' | 'r' | 'm', data: string]

function recording(name: string): { cols: number; rows: number; events: RecordedEvent[] } {
  const file = path.join(import.meta.dirname, '../../test/fixtures/agents', `${name}.cast.gz`)
  const lines = gunzipSync(fs.readFileSync(file)).toString().trim().split('\n')
  const [{ width, height }, ...events] = lines.map((line) => JSON.parse(line))
  return { cols: width, rows: height, events }
}

const OWN_REPORTS = /\x1b\](?:7501|0);[^\x07\x1b]*(?:\x07|\x1b\\)/g
const TASK = 't_mujxkbut_vgnvcc'

/** What Pelora thinks of the terminal at each mark. */
async function replay(name: string, withReports: boolean) {
  const replies: string[] = []
  const prompts: string[] = []
  const questions: string[] = []
  const done: string[] = []
  const marks: Record<string, string> = {}
  const stopped: string[] = []
  const watcher = new ScreenWatcher({ hasHooks: () => false })
  watcher.setAgentInFront(() => (withReports ? 'yes' : 'unknown'))
  watcher.replies.add((_, data) => replies.push(data))
  watcher.onCliPermissionDetected((event) => prompts.push(`${event.cliKind}: ${event.promptText}`))
  watcher.onCliQuestion((_, question) => questions.push(question))
  watcher.setCliIdleEvents({ onTaskDone: (_, id) => done.push(id) })
  let now = 0
  const { cols, rows, events } = recording(name)
  for (const [time, type, data] of events) {
    if (time > now) await vi.advanceTimersByTimeAsync((time - now) * 1000)
    now = Math.max(now, time)
    if (type === 'o') {
      const text = withReports ? data : data.replace(OWN_REPORTS, '')
      watcher.feed('a', text, { kind: 'cli', cols, rows, noticesOnly: false })
    } else if (type === 'r') {
      const [cols = 0, rows = 0] = data.split('x').map(Number)
      watcher.resize('a', cols, rows)
    } else if (type === 'i') {
      if (data.startsWith('\x1b[200~')) watcher.armCliTask('a', TASK)
      else watcher.noteUserInput('a', data)
    } else if (!data.startsWith('model')) {
      if (watcher.wasStopped('a')) stopped.push(data)
      const seen = [watcher.getCliIdleState('a')]
      const flags = {
        prompt: watcher.isCliPromptPending('a'),
        menu: watcher.isMenuOpen('a'),
        text: watcher.hasUnsentInput('a'),
        shell: watcher.looksLikeBareShell('a'),
      }
      marks[data] = [...seen, ...Object.entries(flags).flatMap(([flag, isSet]) => (isSet ? [flag] : []))].join(' ')
    }
  }
  watcher.dispose()
  return { marks, stopped, prompts, questions, done, replies }
}

beforeEach(() => {
  vi.useFakeTimers()
  vi.spyOn(console, 'log').mockImplementation(() => {})
})
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

const asks = 'busy prompt menu'

/** Marks in their order. */
const expected: Record<string, readonly string[]> = {
  'claude-first': ['unknown menu', 'unknown menu', 'idle'],
  'claude-turn': ['idle', 'idle text', 'busy', 'busy', 'idle', 'busy', 'idle'],
  'claude-task': ['idle', 'busy text', 'busy', 'busy', 'idle'],
  'claude-permission': [asks, 'idle', asks, 'idle', asks, 'idle'],
  'claude-narrow': [asks, 'idle', asks, 'idle', asks, 'idle'],
  'claude-question': ['busy menu', 'idle'],
  'claude-menus': ['idle menu', 'idle menu', 'idle menu'],
  'claude-exit': ['idle', 'idle', 'idle', 'idle shell'],
  'codex-first': ['unknown', 'unknown', 'unknown', 'unknown menu'],
  'codex-turn': ['idle', 'idle text', 'busy', 'busy', 'idle', 'busy', 'idle'],
  'codex-task': ['idle', 'busy text', 'busy', 'busy', 'idle'],
  'codex-permission': [asks, 'idle', asks, 'idle', asks, 'idle'],
  'codex-narrow': [asks, 'busy', asks, 'idle', asks, 'idle'],
  'codex-question': ['busy menu', 'idle'],
  'codex-menus': ['idle menu', 'idle menu'],
  'codex-exit': ['idle', 'busy menu', 'idle', 'idle shell'],
  'gemini-first': ['unknown', 'unknown menu', 'unknown menu', 'unknown menu'],
  'gemini-turn': ['idle', 'idle text', 'busy', 'busy', 'idle', 'busy', 'idle'],
  'gemini-task': ['idle', 'busy text', 'busy', 'busy', 'idle'],
  'gemini-permission': [asks, 'idle', asks, 'idle', asks, 'idle'],
  'gemini-narrow': [asks, 'idle', asks, 'idle', asks, 'idle'],
  'gemini-question': ['busy menu', 'idle'],
  'gemini-menus': ['idle menu', 'idle menu'],
  'gemini-exit': ['idle', 'idle', 'idle', 'idle shell'],
  // a terminal without true colours, and a message that quotes a question
  'gemini-shaded-quote': ['idle', 'idle text', 'busy', 'idle'],
  'gemini-shaded-permission': [asks, 'idle', asks, 'idle', asks, 'idle'],
}

/** Where the screen alone tells less, or later, than the agent's own reports. */
const screenOnly: Record<string, readonly string[]> = {
  'claude-exit': ['idle', 'idle', 'idle', 'busy shell'],
  'codex-turn': ['unknown', 'unknown text', 'busy', 'busy', 'idle', 'busy', 'idle'],
  'codex-task': ['unknown', 'busy text', 'busy', 'busy', 'idle'],
  'gemini-turn': ['idle', 'idle text', 'busy', 'busy', 'idle', 'idle', 'idle'],
  'gemini-narrow': [asks, 'busy', asks, 'idle', asks, 'idle'],
  'gemini-shaded-quote': ['idle', 'idle text', 'idle', 'idle'],
}

describe.each(Object.keys(expected))('%s', (name) => {
  test.each([
    ['with its own reports', true],
    ['by its screen alone', false],
  ])('is read right %s', async (_, withReports) => {
    const { marks, stopped, prompts, questions, done, replies } = await replay(name, withReports)
    expect(Object.values(marks)).toEqual((!withReports && screenOnly[name]) || expected[name])
    expect(done).toEqual(name.endsWith('task') ? [TASK] : [])
    if (/permission|narrow/.test(name)) {
      expect(prompts).toHaveLength(3)
      expect(prompts[0]).toMatch(name.endsWith('narrow') ? /touch\s+quarterly-[a-z-\s]+-2026\.txt/ : /touch hello\.txt/)
      expect(prompts[1]).toMatch(/rm hello\.txt/)
      expect(prompts[2]).toMatch(/notes/)
    } else expect(prompts).toEqual([])
    if (withReports) {
      if (!name.endsWith('exit')) {
        expect(stopped).toEqual(/permission|narrow/.test(name) ? [expect.stringMatching(/refused/)] : [])
      }
      expect(questions).toEqual(name.endsWith('question') ? [expect.stringContaining('Which colour do you want?')] : [])
    }
    // without an answer Claude Code doesn't report its state
    if (withReports && name.startsWith('claude')) expect(replies[0]).toMatch(/^\x1b\]7501;\?:states=idle,working,/)
  })
})
