import type { CliPermissionEvent, CliPermRequest, PermMode } from '@kelvaron/shared'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { agentReading } from '../sensing/agent-reading.test-support.ts'
import { NO_TERMINAL } from '../terminals/terminals.ts'
import { PromptRouting } from './prompt-routing.ts'

/** One terminal whose agent shows a prompt until it reads the key that it wants. */
function openTerminal(mode: PermMode, { endsWith = '' } = {}) {
  /** `prompt`: what the agent asks now. */
  const screen = { prompt: 'p1', mode, typedAt: 0, isCursorAway: false }
  const written: string[] = []
  const cards: CliPermRequest[] = []
  const frames: Readonly<Record<string, unknown>>[] = []
  const expired: string[] = []
  const answered: string[] = []
  const routing = new PromptRouting({
    terminals: {
      terminal: () => {
        return { ...NO_TERMINAL, kind: 'cli', label: 'api', permMode: screen.mode, lastUserStdinAt: screen.typedAt }
      },
      shellStreamStdin: (_id, data) => {
        written.push(data)
        if (endsWith && written.join('').endsWith(endsWith)) screen.prompt = ''
        return true
      },
    },
    sensing: {
      agent: () =>
        agentReading({
          isPromptOpen: (promptId) => screen.prompt === promptId,
          isPromptCursorAway: screen.isCursorAway,
        }),
      markCliSessionAnswered: (id) => answered.push(id),
      noteCliRefusal: () => undefined,
      dumpCliSessionScreen: () => undefined,
    },
    popup: { sendPermRequestToPopup: (card) => cards.push(card), dropPermRequests: () => undefined },
    phone: { sendBridgeEvent: (frame) => frames.push(frame), isBridgeConnected: () => true },
    notifyWhenAway: () => undefined,
    expireCard: (sessionId) => expired.push(sessionId),
  })
  const decide = (key: string, promptId?: string) => routing.resolveCliPerm({ sessionId: 't1', key, promptId })
  return { screen, written, cards, frames, expired, answered, routing, decide }
}

const ask = (promptId: string, changes: Partial<CliPermissionEvent> = {}): CliPermissionEvent => ({
  sessionId: 't1',
  promptId,
  cliKind: 'claude',
  promptText: 'Do you want to run this?',
  options: ['\r', '2', '\x1b'].map((key) => ({ label: key, key })),
  notice: false,
  ...changes,
})

beforeEach(() => {
  vi.useFakeTimers()
  vi.spyOn(console, 'log').mockImplementation(() => undefined)
  vi.spyOn(console, 'warn').mockImplementation(() => undefined)
})
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

describe('a menu whose cursor rests on its no', () => {
  const options = ['\x1b[B\r', '\x1b'].map((key) => ({ label: key, key }))

  test('is confirmed only once its yes is chosen', async () => {
    const { routing, screen, written, cards } = openTerminal('auto', { endsWith: '\r' })
    screen.isCursorAway = true
    routing.dispatch(ask('p1', { options }))
    await vi.advanceTimersByTimeAsync(2000)
    expect(written).toEqual(['\x1b[B'])
    screen.isCursorAway = false
    await vi.advanceTimersByTimeAsync(10_000)
    expect(written).toEqual(['\x1b[B', '\r'])
    expect(cards).toHaveLength(0)
  })

  test('becomes a card when the agent takes no key', async () => {
    const { routing, screen, written, cards } = openTerminal('auto')
    screen.isCursorAway = true
    routing.dispatch(ask('p1', { options }))
    await vi.advanceTimersByTimeAsync(20_000)
    expect(written).toEqual(['\x1b[B'])
    expect(cards).toHaveLength(1)
  })
})

describe('mode auto', () => {
  test('a prompt that comes back at once whatever it is answered becomes a card', async () => {
    const { routing, screen, cards } = openTerminal('auto')
    const answered: number[] = []
    for (let times = 1; times <= 7; times++) {
      screen.prompt = `p${times}`
      routing.dispatch(ask(screen.prompt))
      answered.push(cards.length)
      await vi.advanceTimersByTimeAsync(2000)
    }
    expect(answered).toEqual([0, 0, 0, 0, 0, 1, 2])
    // the same command hours later is no such prompt
    await vi.advanceTimersByTimeAsync(10_000)
    routing.dispatch(ask('p8'))
    expect(cards).toHaveLength(2)
  })

  test('nothing that an agent asks gets into the log', () => {
    openTerminal('auto').routing.dispatch(ask('p1'))
    // a command may hold a password, and logs are sent to others
    expect(vi.mocked(console.log).mock.calls.join('\n')).not.toContain('run this')
  })
})

test.each<[string, PermMode, string]>([
  ['a yes of mode auto', 'auto', '\r'],
  ['a yes', 'confirm', '\r'],
  ['a no', 'confirm', '\x1b'],
  ['the way past a notice', 'off', '\r'],
])('%s is a single key, which a busy agent may read late', async (_, mode, key) => {
  const { routing, written, cards, decide } = openTerminal(mode)
  routing.dispatch(ask('p1', { notice: mode === 'off' }))
  if (mode === 'confirm') decide(key, 'p1')
  await vi.advanceTimersByTimeAsync(10_000)
  expect(written).toEqual([key])
  expect(cards).toHaveLength(mode === 'confirm' ? 1 : 0)
})

describe('mode confirm', () => {
  test('an answer counts for the prompt of its card alone', async () => {
    const { routing, written, screen, decide, expired, frames } = openTerminal('confirm')
    routing.dispatch(ask('p1'))
    // answered in the terminal, and the next question is there
    screen.prompt = 'p2'
    expect(decide('\r', 'p1').ok).toBe(false)
    expect(written).toEqual([])
    routing.dispatch(ask('p2'))
    expect(decide('\r', 'p1').ok).toBe(false)
    expect(decide('rm', 'p2').ok).toBe(false)
    expect(decide('\r', 'p2').ok).toBe(true)
    expect(decide('\r', 'p2').ok).toBe(false)
    screen.prompt = 'p3'
    await vi.advanceTimersByTimeAsync(6000)
    expect(written).toEqual(['\r'])
    expect(expired).toEqual(['t1', 't1'])
    expect(frames.map(({ type, promptId }) => [type, promptId])).toEqual([
      ['perm:request', 'p1'],
      ['perm:cancel', undefined],
      ['perm:request', 'p2'],
      ['perm:cancel', undefined],
    ])
  })

  test('a press that finds no open prompt writes nothing, and counts as an answer: if it waits after that, it is asked anew', () => {
    const { routing, screen, written, answered, decide } = openTerminal('confirm')
    routing.dispatch(ask('p1'))
    screen.prompt = ''
    expect(decide('\r', 'p1').ok).toBe(false)
    expect([written, answered]).toEqual([[], ['t1']])
  })

  test('a phone that names no prompt means its newest card', () => {
    const { routing, written, decide } = openTerminal('confirm')
    expect(decide('\r').ok).toBe(false)
    routing.dispatch(ask('p1'))
    expect(decide('\r', '').ok).toBe(true)
    expect(written).toEqual(['\r'])
  })

  test('a phone that was cut off hears of the prompts that still wait for it', async () => {
    const { routing, frames, decide } = openTerminal('confirm')
    routing.dispatch(ask('p1'))
    frames.length = 0
    routing.dismiss('t1', 'p1')
    routing.tellPhoneAgain()
    expect(frames).toMatchObject([{ type: 'perm:request', promptId: 'p1', terminalLabel: 'api' }])
    decide('\r', 'p1')
    frames.length = 0
    routing.tellPhoneAgain()
    expect(frames).toEqual([])
  })

  test('a card that was sent away stays away, also when a larger pane shows more of its prompt', () => {
    const { routing, cards } = openTerminal('confirm')
    routing.dispatch(ask('p1'))
    routing.dispatch(ask('p1', { promptText: 'and the rest of it' }))
    expect(cards).toHaveLength(2)
    routing.dismiss('t1', 'p1')
    routing.dispatch(ask('p1'))
    expect(cards).toHaveLength(2)
    routing.dispatch(ask('p2'))
    expect(cards).toHaveLength(3)
  })

  test('a card goes once its prompt is answered in the terminal', () => {
    const { routing, expired, frames } = openTerminal('confirm')
    routing.dispatch(ask('p1'))
    routing.promptGone('t1', 'p0')
    expect(expired).toEqual([])
    routing.promptGone('t1', 'p1')
    expect([expired, frames.at(-1)?.type]).toEqual([['t1'], 'perm:cancel'])
  })

  test('yes means the first entry, wherever the user has left the cursor', async () => {
    const { routing, screen, written, decide } = openTerminal('confirm', { endsWith: '1' })
    routing.dispatch(ask('p1'))
    screen.isCursorAway = true
    decide('\r', 'p1')
    await vi.advanceTimersByTimeAsync(6000)
    expect(written).toEqual(['1'])
  })

  test('after two minutes the card goes and the prompt stays, and can still be answered', async () => {
    const { routing, written, expired, frames, decide } = openTerminal('confirm')
    routing.dispatch(ask('p1'))
    await vi.advanceTimersByTimeAsync(120_000)
    expect([written, expired]).toEqual([[], ['t1']])
    expect(frames.at(-1)).toEqual({ type: 'perm:cancel', sessionId: 't1' })
    // whoever opens the phone now can answer it there
    routing.tellPhoneAgain()
    expect(frames.at(-1)).toMatchObject({ type: 'perm:request', promptId: 'p1' })
    expect(decide('\r', 'p1').ok).toBe(true)
    expect(written).toEqual(['\r'])
  })
})

test('a notice that takes no key is left alone, also in mode off; a prompt there gets none', async () => {
  const { routing, screen, written, cards } = openTerminal('off')
  routing.dispatch(ask('p1'))
  expect(written).toEqual([])
  for (let times = 1; times <= 7; times++) {
    screen.prompt = `n${times}`
    routing.dispatch(ask(screen.prompt, { notice: true }))
    await vi.advanceTimersByTimeAsync(2000)
  }
  expect([written.length, cards.length]).toEqual([5, 0])
})
