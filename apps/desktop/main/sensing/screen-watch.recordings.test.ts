import fs from 'node:fs'
import path from 'node:path'
import { gunzipSync } from 'node:zlib'
import { CLI_KINDS } from '@kelvaron/shared'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { AGENT_OF } from '../agents/agents.ts'
import { UNSEEN } from './program-in-front.ts'
import { ScreenWatcher } from './screen-watch.ts'

/** Real agents in a terminal: time, `o` output, `i` input, `r` resize, `m` a mark at a known moment. */
type RecordedEvent = readonly [time: number, type: 'o' | 'i' | 'r' | 'm', data: string]

/** `npm run record` renews them. */
const RECORDINGS = path.join(import.meta.dirname, '../../test/fixtures/agents')

interface Recording {
  readonly version: string
  readonly cols: number
  readonly rows: number
  readonly events: readonly RecordedEvent[]
}

function recording(name: string): Recording {
  const lines = gunzipSync(fs.readFileSync(path.join(RECORDINGS, `${name}.cast.gz`)))
    .toString()
    .split('\n')
  const [{ width, height, agentVersion }, ...events] = lines.map((line) => JSON.parse(line))
  return { version: agentVersion, cols: width, rows: height, events }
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
  const failures: string[] = []
  const watcher = new ScreenWatcher({ hasHooks: () => false, theme: () => 'dark' })
  let isAtPrompt = false
  const agentInFront = () => (isAtPrompt ? 'no' : agentOf(name))
  if (withReports) watcher.setTerminals({ terminal: () => ({ ...UNSEEN, agentInFront }) })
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
      isAtPrompt = /dev@host:\S+# $/.test(data)
      const text = withReports ? data : data.replace(OWN_REPORTS, '')
      watcher.feed('a', text, { kind: 'cli', cols, rows, noticesOnly: false })
    } else if (type === 'r') {
      const [cols = 0, rows = 0] = data.split('x').map(Number)
      watcher.resize('a', cols, rows)
    } else if (type === 'i') {
      if (data.includes(TASK)) watcher.armCliTask('a', TASK)
      else watcher.noteUserInput('a', data)
    } else if (!data.startsWith('model')) {
      if (watcher.agent('a').wasStopped) stopped.push(data)
      const failure = watcher.agent('a').failure
      if (failure !== undefined) failures.push(failure)
      const seen = [watcher.agent('a').state]
      const flags = {
        prompt: watcher.agent('a').hasPrompt,
        asks: watcher.agent('a').asksItself,
        panel: watcher.agent('a').hasPanel,
        text: watcher.agent('a').hasUnsentInput,
        shell: watcher.agent('a').isAtShell,
        beside: watcher.agent('a').hasAsked,
      }
      marks[data] = [...seen, ...Object.entries(flags).flatMap(([flag, isSet]) => (isSet ? [flag] : []))].join(' ')
    }
  }
  watcher.dispose()
  return { marks, stopped, failures, prompts, questions, done, replies }
}

beforeEach(() => {
  vi.useFakeTimers()
  vi.spyOn(console, 'log').mockImplementation(() => {})
})
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

const agentOf = (name: string) => CLI_KINDS.find((kind) => name.startsWith(kind))!
const sceneOf = (name: string) => name.slice(name.lastIndexOf('-') + 1)
const asks = 'busy prompt asks'

/** What Pelora thinks at the marks of each scene, in their order. */
const expected: Readonly<Record<string, readonly string[]>> = {
  first: ['unknown asks', 'idle', 'idle'],
  turn: ['idle', 'idle text', 'busy', 'busy', 'idle', 'busy', 'idle'],
  task: ['busy text', 'busy', 'busy', 'idle'],
  permission: [asks, 'idle', asks, 'idle', asks, 'idle'],
  narrow: [asks, 'idle', asks, 'idle', asks, 'idle'],
  question: ['busy asks', 'idle'],
  quote: ['idle text', 'busy', 'idle'],
  draft: ['idle text'],
  interrupt: ['busy', 'idle', 'idle', 'idle panel'],
  fail: ['idle'],
  quota: ['busy asks', 'idle'],
  limit: ['busy', 'idle'],
  silent: ['busy', 'busy', 'idle', 'busy asks', 'busy', 'idle'],
  beside: [`${asks} beside`, 'busy beside', 'busy panel beside', 'busy', 'idle', 'idle beside'],
  suggestion: ['idle', 'idle', 'idle text'],
  exit: ['idle', 'idle', 'idle', 'idle shell'],

  // it wants to know the account as well
  'gemini-first': ['unknown asks', 'unknown asks', 'unknown asks'],
  'codex-exit': ['idle', 'busy panel', 'idle', 'idle shell'],
  // what prints its answer leaves the box free
  'claude-menus': [...Array<string>(7).fill('idle panel'), 'idle'],
  'codex-menus': ['idle panel', 'idle panel', 'idle panel', 'idle', 'idle panel', 'idle'],
  'gemini-menus': ['idle panel', 'idle panel', 'idle', 'idle', 'idle', 'idle panel', 'idle'],
  'kimi-menus': [...Array<string>(6).fill('idle panel'), 'idle'],
}

/** Whether a command of its own waits for an answer, only the agent's word tells. */
const expectedAlone: typeof expected = { silent: ['busy', 'busy', 'idle', 'busy', 'busy', 'idle'] }

/** The marks at which a turn has ended unfinished. */
const unfinished: Readonly<Record<string, readonly string[]>> = {
  permission: ['refused with Esc'],
  narrow: ['refused with Esc'],
  interrupt: ['interrupted'],
}

const failed: Readonly<Record<string, string>> = { fail: 'scripted failure', quota: 'scripted failure', limit: 'limit' }

/** What has stood long enough to call somebody. */
const asked: Readonly<Record<string, readonly string[]>> = {
  question: ['Which colour do you want?'],
  silent: ['Go on?'],
  beside: ['Which size do you want?', 'Which colour do you want?'],
  'gemini-first': ['Do you trust the files in this folder?'],
}

describe.each(fs.readdirSync(RECORDINGS).map((file) => file.replace('.cast.gz', '')))('%s', (name) => {
  const scene = sceneOf(name)
  // whatever language it speaks
  const inEnglish = name.replace('-chinese', '')

  test('was drawn by the version that its rules are for', () => {
    const { seenVersion } = AGENT_OF[agentOf(name)]
    // an earlier one that draws the same otherwise, and is still in use
    if (name.includes('-old-')) expect(recording(name).version).not.toBe(seenVersion)
    else expect(recording(name).version).toBe(seenVersion)
  })

  test.each([
    ['with its own reports', true],
    ['by its screen alone', false],
  ])('is read right %s', async (_, withReports) => {
    const seen = await replay(name, withReports)
    const { marks, stopped, failures, prompts, questions, done, replies } = seen
    const alone = withReports ? undefined : expectedAlone[scene]
    expect(Object.values(marks)).toEqual(alone ?? expected[inEnglish] ?? expected[scene])
    expect(done).toEqual(scene === 'task' ? [TASK] : [])
    // while its user logs in, Kimi calls itself logged out
    const failure = inEnglish === 'kimi-menus' && withReports ? 'Kimi Code' : failed[scene]
    expect(failures).toEqual(failure ? [expect.stringContaining(failure)] : [])
    // one that asks before its first turn has stopped nothing, and tells it like a refusal
    if (scene !== 'exit' && inEnglish !== 'kimi-first')
      expect(stopped).toEqual(unfinished[inEnglish] ?? unfinished[scene] ?? [])
    if (scene === 'permission' || scene === 'narrow') {
      expect(prompts).toEqual([
        expect.stringMatching(scene === 'narrow' ? /touch\s+quarterly-[a-z-\s]+-2026\.txt/ : /touch hello\.txt/),
        expect.stringMatching(/rm hello\.txt/),
        expect.stringMatching(/notes/),
      ])
    } else expect(prompts).toEqual(scene === 'beside' ? [expect.stringMatching(/touch hello\.txt/)] : [])
    if (withReports) {
      const texts = asked[inEnglish] ?? asked[scene] ?? []
      expect(questions).toEqual(texts.map((text) => expect.stringContaining(text)))
    }
    // without an answer Claude Code doesn't report its state
    if (withReports && name.startsWith('claude')) expect(replies[0]).toMatch(/^\x1b\]7501;\?:states=idle,working,/)
  })
})
