import { appendFileSync, mkdirSync, mkdtempSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import type { SpoolEvent } from '../agents/turns.ts'
import { Listeners } from '../kit/listeners.ts'
import { NO_TERMINAL, type TerminalEndSnapshot } from '../terminals/terminals.ts'
import { agentReading } from './agent-reading.test-support.ts'
import type { ScreenRound } from './round-reader.ts'
import type { TerminalSenseRound } from './sensing.ts'
import { endsWithMarker, type RoundPatch, TermSense } from './term-sense.ts'

const ID = 'tsh_1'
let home: string
let sense: TermSense
let live: Set<string>
let armedTaskId: string
let command: string
let openedAt: number
/** What was handed out and told, in order. */
let out: unknown[]
let events: Listeners<[event: SpoolEvent]>
let complete: Listeners<[sessionId: string]>
let ended: Listeners<[sessionId: string, snapshot: TerminalEndSnapshot]>
let lastRound: ScreenRound
let lastMinute: SpoolEvent[]
/** As the terminal was told, newest last. */
let conversations: (string | undefined)[]

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] })
  vi.spyOn(console, 'log').mockReturnValue()
  home = mkdtempSync(join(tmpdir(), 'term-sense-'))
  live = new Set([ID])
  armedTaskId = ''
  command = ''
  out = []
  lastMinute = []
  conversations = []
  events = new Listeners('events')
  complete = new Listeners('complete')
  ended = new Listeners('ended')
  sense = new TermSense({
    places: { home, environment: {} },
    terminals: {
      sessionEndSubscribers: ended,
      terminal: (id) =>
        live.has(id)
          ? { ...NO_TERMINAL, kind: 'cli', cwd: '/code/app', createdAt: openedAt, meta: { cmd: command } }
          : NO_TERMINAL,
      shellStreamNoteConversation: (_id, conversation) => void conversations.push(conversation),
    },
    spool: {
      onCliHookEvent: (listener) => events.add(listener),
      flushSpoolFor: () => {
        for (const event of lastMinute) events.emit(event)
      },
    },
    sensing: {
      onCliExecutionComplete: (listener) => complete.add(listener),
      agent: () => agentReading({ lastRound, lastMessage: { text: lastRound.text, wasStopped: false }, armedTaskId }),
      noteExternalBusy: () => out.push('busy'),
      noteExternalIdle: () => out.push('idle'),
    },
  })
  sense.onTermSenseRound(({ roundId, at: _at, sessionId: _id, ...round }) => out.push({ [roundId]: round }))
  sense.onTermSenseRoundUpsert((roundId, patch) => out.push({ [`${roundId} again`]: patch }))
})
afterEach(() => {
  sense.dispose()
  vi.useRealTimers()
  vi.restoreAllMocks()
  rmSync(home, { recursive: true, force: true })
})

function screenRound(text: string): void {
  lastRound = { text, at: Date.now() }
  complete.emit(ID)
}

function hook(name: string, fields: Record<string, unknown> = {}): SpoolEvent {
  return { _kelvaronSessionId: ID, _at: Date.now(), hook_event_name: name, ...fields }
}

const prompt = (text: string) => events.emit(hook('UserPromptSubmit', { prompt: text }))

/** The end of a Claude Code turn, with the answer in the agent's own file. */
async function stop(answer: string): Promise<void> {
  const path = join(home, 'conversation.jsonl')
  const message = { model: 'opus', content: [{ type: 'text', text: answer }], usage: { output_tokens: 3 } }
  writeFileSync(path, JSON.stringify({ type: 'assistant', timestamp: new Date().toISOString(), message }))
  const before = out.length
  events.emit(hook('Stop', { transcript_path: path }))
  await vi.waitFor(() => expect(out.length).toBeGreaterThan(before))
  // the rest of the same turn of the event loop
  await Promise.resolve()
}

type Expected = Partial<TerminalSenseRound> | RoundPatch
const tokens = { input: 0, output: 3, cacheRead: 0, cacheCreate: 0, requests: 1 }
const answered = (detail: string): Expected => ({ detail, model: 'opus', tokens, source: 'l2-claude' })

describe('Claude Code', () => {
  test('without hooks every screen round goes out at once', () => {
    screenRound('one')
    screenRound(' \n')
    screenRound('two')
    expect(out).toEqual([
      { 'tsh_1:1': { detail: 'one', source: 'l1-watermark' } },
      { 'tsh_1:2': { detail: 'two', source: 'l1-watermark' } },
    ])
  })

  test('the agent’s report takes the place of the screen round that waits for it', async () => {
    prompt('<pasted_content id="1">\nwhy?\n</pasted_content id="1">')
    screenRound('screen')
    vi.advanceTimersByTime(1000)
    await stop('because')
    vi.advanceTimersByTime(20_000)
    expect(out).toEqual(['busy', 'idle', { 'tsh_1:1': { question: 'why?', ...answered('because') } }])
  })

  test('a screen that comes to rest after the report tells of nothing new; the next one does', async () => {
    armedTaskId = 't_1'
    prompt('do it')
    await stop('done\nTASK_DONE_t_1')
    vi.advanceTimersByTime(12_000)
    screenRound('done')
    vi.advanceTimersByTime(4000)
    prompt('list it')
    screenRound('a b c')
    vi.advanceTimersByTime(4000)
    const rounds = out
      .filter((entry) => typeof entry === 'object')
      .map((entry) => Object.values(entry as object)[0].detail)
    expect(rounds).toEqual(['done\nTASK_DONE_t_1', 'a b c'])
  })

  test('a later report improves the round, a much later one is a round of its own', async () => {
    prompt('a')
    screenRound('screen a')
    vi.advanceTimersByTime(5000)
    await stop('A')
    prompt('b')
    screenRound('screen b')
    vi.advanceTimersByTime(12_000)
    await stop('B')
    expect(out.filter((entry) => typeof entry === 'object')).toEqual([
      { 'tsh_1:1': { detail: 'screen a', source: 'l1-watermark' } },
      { 'tsh_1:1 again': { question: 'a', ...answered('A') } },
      { 'tsh_1:2': { detail: 'screen b', source: 'l1-watermark' } },
      { 'tsh_1:3': { question: 'b', ...answered('B') } },
    ])
  })

  test('an agent that goes on by itself continues its round', async () => {
    prompt('a')
    await stop('A')
    screenRound('more')
    await stop('A and more')
    vi.advanceTimersByTime(20_000)
    expect(out.slice(-2)).toEqual(['idle', { 'tsh_1:1 again': answered('A and more') }])
  })

  test('a queued task ends with its marker only, and its prompt is no question', async () => {
    armedTaskId = 't_1'
    prompt('Do it. Then write TASK_DONE_ and t_1')
    await stop('I shall write TASK_DONE_t_1 when\nthis\nis done')
    await stop('All done.\n\nTASK_DONE_t_1 built it\n')
    expect(out).toEqual([
      'busy',
      { 'tsh_1:1': answered('I shall write TASK_DONE_t_1 when\nthis\nis done') },
      'idle',
      { 'tsh_1:1 again': answered('All done.\n\nTASK_DONE_t_1 built it\n') },
    ])
  })

  test('a turn without an answer leaves the screen round, now with its question', async () => {
    prompt('list it')
    screenRound('a b c')
    events.emit(hook('Stop'))
    await vi.waitFor(() => expect(out).toContain('idle'))
    await Promise.resolve()
    vi.advanceTimersByTime(3000)
    expect(out.at(-1)).toEqual({ 'tsh_1:1': { detail: 'a b c', source: 'l1-watermark', question: 'list it' } })
  })
})

test('a terminal is told which conversation its agent holds, until the agent leaves it', () => {
  events.emit(hook('UserPromptSubmit', { prompt: 'a', session_id: 'c-1' }))
  events.emit(hook('SessionEnd', { session_id: 'c-1' }))
  expect(conversations).toEqual(['c-1', undefined])
})

test('a terminal’s end lets its last round out; terminals of earlier runs are nobody’s business', async () => {
  prompt('a')
  screenRound('first')
  screenRound('last')
  live.clear()
  lastMinute = [hook('UserPromptSubmit', { prompt: 'read at the end' })]
  ended.emit(ID, {} as TerminalEndSnapshot)
  prompt('from the spool of yesterday')
  expect(out).toEqual(['busy', 'busy', { 'tsh_1:2': { detail: 'last', source: 'l1-watermark' } }])
})

test('Codex: titles are no turns, and each round has used what its session has grown by', async () => {
  const day = join(home, '.codex', 'sessions', '2026', '03', '04')
  mkdirSync(day, { recursive: true })
  const file = join(day, 'rollout-2026-03-04T05-06-07-real.jsonl')
  const write = (...entries: unknown[]) => {
    for (const entry of entries) appendFileSync(file, `${JSON.stringify(entry)}\n`)
  }
  write({ type: 'session_meta', payload: {} })
  const turn = async (thread: string, question: string, answer: string, used: number, cached = 0) => {
    const info = { total_token_usage: { input_tokens: used, cached_input_tokens: cached, output_tokens: 1 } }
    write({ type: 'turn_context', payload: { model: 'gpt' } }, { payload: { type: 'token_count', info } })
    events.emit(
      hook('CodexNotify', {
        type: 'agent-turn-complete',
        'thread-id': thread,
        'input-messages': ['earlier', question],
        'last-assistant-message': answer,
      }),
    )
  }
  // an earlier terminal has begun the conversation
  await turn('title', 'Generate a title', '{"title":"x"}', 4)
  await turn('real', 'a', 'A', 10)
  await vi.waitFor(() => expect(out).toHaveLength(2))
  await turn('real', 'b', 'B', 25, 8)
  await vi.waitFor(() => expect(out).toHaveLength(4))
  expect(out).toEqual([
    'idle',
    { 'tsh_1:1': { question: 'a', detail: 'A', model: 'gpt', tokens: { input: 6, output: 0 }, source: 'l2-codex' } },
    'idle',
    {
      'tsh_1:2': {
        question: 'b',
        detail: 'B',
        model: 'gpt',
        tokens: { input: 7, output: 0, cacheRead: 8 },
        source: 'l2-codex',
      },
    },
  ])
  expect(conversations).toEqual(['real', 'real'])
})

test('Gemini reports nothing: what a round has used stands in the conversation that its screen shows', async () => {
  const project = join(home, '.gemini/tmp/app')
  mkdirSync(join(project, 'chats'), { recursive: true })
  writeFileSync(join(project, '.project_root'), '/code/app')
  writeFileSync(join(project, 'chats/session-1.jsonl'), '{"sessionId":"c-1"}\n')
  const answer = (id: string, input: number, more = {}, file = 'session-1') => {
    const tokens = { input, output: 2, cached: 4, thoughts: 1, tool: 0, total: 0 }
    const timestamp = new Date().toISOString()
    const entry = { id, type: 'gemini', timestamp, content: `**${id}**.`, model: 'flash', tokens, ...more }
    const lines = `${JSON.stringify(entry)}\n${JSON.stringify({ $set: {} })}\n`
    const path = join(project, 'chats', `${file}.jsonl`)
    appendFileSync(path, lines)
    utimesSync(path, new Date(), new Date())
  }
  const used = (input: number, requests: number) => {
    const [output, cacheRead] = [3 * requests, 4 * requests]
    return { model: 'flash', tokens: { input, output, cacheRead, cacheCreate: 0, requests } }
  }
  command = 'gemini'
  answer('before this terminal', 100)
  vi.advanceTimersByTime(1000)
  openedAt = Date.now()
  vi.advanceTimersByTime(1000)
  answer('a', 10)
  answer('a', 10, { toolCalls: [] })
  answer('b', 20, { content: '**o**ne.' })
  vi.advanceTimersByTime(1000)
  screenRound('one')
  await vi.waitFor(() => expect(out).toHaveLength(2))
  vi.advanceTimersByTime(1000)
  answer('c', 30, { content: 'two' })
  vi.advanceTimersByTime(1000)
  screenRound('two')
  await vi.waitFor(() => expect(out).toHaveLength(4))
  // this turn is broken off, while the terminal beside it goes on
  vi.advanceTimersByTime(1000)
  answer('of another terminal', 40, {}, 'session-2')
  vi.advanceTimersByTime(1000)
  screenRound('three')
  vi.advanceTimersByTime(1000)
  answer('of another terminal', 40, {}, 'session-2')
  answer('four', 50)
  vi.advanceTimersByTime(1000)
  screenRound('four')
  await vi.waitFor(() => expect(out).toHaveLength(7))
  expect(out).toEqual([
    { 'tsh_1:1': { detail: 'one', source: 'l1-watermark' } },
    { 'tsh_1:1 again': used(22, 2) },
    { 'tsh_1:2': { detail: 'two', source: 'l1-watermark' } },
    { 'tsh_1:2 again': used(26, 1) },
    { 'tsh_1:3': { detail: 'three', source: 'l1-watermark' } },
    { 'tsh_1:4': { detail: 'four', source: 'l1-watermark' } },
    { 'tsh_1:4 again': used(46, 1) },
  ])
  expect(conversations).toEqual(['c-1', 'c-1', 'c-1'])
})

test.each([
  ['x TASK_DONE_t1', true],
  ['TASK_DONE_t1 ok\n\nbye\n \n', true],
  ['TASK_DONE_t1\na\nb', false],
  ['TASK_DONE_t2', false],
  ['', false],
])('marker at the end of %j: %s', (answer, expected) => expect(endsWithMarker(answer, 't1')).toBe(expected))
