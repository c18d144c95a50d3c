import type { CliPermissionEvent, CliPermRequest, PermMode } from '@kelvaron/shared'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { PromptRouting } from './prompt-routing.ts'

/** One terminal whose agent shows a prompt until it reads the key that it wants. */
function openTerminal(mode: PermMode, { prompt = 'Bash(rm)', endsWith = '' } = {}) {
  const screen = { prompt, notice: false, mode }
  const written: string[] = []
  const cards: CliPermRequest[] = []
  const frames: Readonly<Record<string, unknown>>[] = []
  const expired: string[] = []
  const resized: number[] = []
  const away = vi.fn()
  const routing = new PromptRouting({
    terminals: {
      shellStreamList: () => [{ sessionId: 't1', label: 'api', kind: 'cli', cols: 120, rows: 30 }] as never,
      shellStreamGetPermMode: () => screen.mode,
      shellStreamGetKind: () => 'cli',
      shellStreamResize: (_id, cols) => resized.push(cols) > 0,
      shellStreamStdin: (_id, data) => {
        written.push(data)
        if (endsWith && written.join('').endsWith(endsWith)) screen.prompt = ''
        return true
      },
    },
    sensing: {
      isCliPromptPending: () => screen.prompt !== '',
      isCliNoticePending: () => screen.notice,
      promptSignature: () => screen.prompt,
      markCliSessionAnswered: () => undefined,
      dumpCliSessionScreen: () => undefined,
    },
    popup: { sendPermRequestToPopup: (card) => cards.push(card), dropPermRequests: () => undefined },
    phone: { sendBridgeEvent: (frame) => frames.push(frame), isBridgeConnected: () => true },
    notifyWhenAway: away,
    expireCard: (sessionId) => expired.push(sessionId),
  })
  return { screen, written, cards, frames, expired, resized, away, routing }
}

const event = (key = '\r', notice = false): CliPermissionEvent => ({
  sessionId: 't1',
  cliKind: 'claude',
  promptText: 'Do you want to run this?',
  options: [
    { label: '允许', key },
    { label: '拒绝', key: '\x1b' },
  ],
  notice,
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

describe('mode auto', () => {
  test('a prompt that stays gets other keys, redraws and at last a card', async () => {
    const { routing, written, resized, cards, frames } = openTerminal('auto')
    routing.dispatch(event())
    await vi.advanceTimersByTimeAsync(4000)
    expect(written).toEqual(['\r', '\r', '1', '\r', '1', '\n'])
    expect(resized).toEqual([121, 120, 121, 120])
    expect(cards).toHaveLength(0)
    await vi.advanceTimersByTimeAsync(1000)
    expect(cards).toHaveLength(1)
    expect(frames.map((frame) => frame.type)).toEqual(['perm:request'])
  })

  test('nothing more is written once the prompt has gone, or when the user takes over', async () => {
    const answered = openTerminal('auto', { endsWith: '\r' })
    answered.routing.dispatch(event())
    const taken = openTerminal('auto')
    taken.routing.dispatch(event())
    taken.screen.mode = 'confirm'
    await vi.advanceTimersByTimeAsync(6000)
    expect([answered.written, taken.written, taken.cards.length]).toEqual([['\r'], ['\r'], 0])
  })
})

describe('mode confirm', () => {
  test('the decision is for the prompt that the user saw, never for the next one', async () => {
    const { routing, written, screen, expired, frames } = openTerminal('confirm')
    routing.dispatch(event())
    expect(written).toEqual([])
    routing.resolveCliPerm('t1', '\r')
    screen.prompt = 'Bash(rm -rf build)'
    await vi.advanceTimersByTimeAsync(6000)
    expect(written).toEqual(['\r'])
    expect(expired).toEqual(['t1'])
    expect(frames.map((frame) => frame.type)).toEqual(['perm:request', 'perm:cancel'])
  })

  test('the same words asked again are a new prompt', async () => {
    const { routing, written } = openTerminal('confirm')
    routing.dispatch(event())
    routing.resolveCliPerm('t1', '\r')
    routing.dispatch(event())
    await vi.advanceTimersByTimeAsync(6000)
    expect(written).toEqual(['\r'])
  })

  test('Enter follows a digit only while the prompt still stands', async () => {
    const atOnce = openTerminal('confirm', { endsWith: '2' })
    atOnce.routing.resolveCliPerm('t1', '2\r')
    const onEnter = openTerminal('confirm', { endsWith: '2\r' })
    onEnter.routing.resolveCliPerm('t1', '2\r')
    await vi.advanceTimersByTimeAsync(6000)
    expect([atOnce.written, onEnter.written]).toEqual([['2'], ['2', '\r']])
  })

  test('a refusal is never followed by an approving key', async () => {
    const { routing, written } = openTerminal('confirm')
    routing.resolveCliPerm('t1', '\x1b')
    await vi.advanceTimersByTimeAsync(6000)
    expect(written).toEqual(['\x1b', '\x1b'])
  })

  test('a late decision is not typed into the agent', () => {
    const { routing, written, screen } = openTerminal('confirm')
    routing.dispatch(event())
    screen.prompt = ''
    routing.resolveCliPerm('t1', 'y')
    expect(written).toEqual([])
  })

  test('after two minutes the card goes and the prompt stays', async () => {
    const { routing, written, expired, frames } = openTerminal('confirm')
    routing.dispatch(event())
    await vi.advanceTimersByTimeAsync(120_000)
    expect([written, expired, routing.isPending('t1')]).toEqual([[], ['t1'], false])
    expect(frames.at(-1)).toEqual({ type: 'perm:cancel', sessionId: 't1' })
  })
})

test('a notice gets at most three Enters, also in mode off; a prompt there gets none', async () => {
  const { routing, written, screen, cards } = openTerminal('off')
  routing.dispatch(event())
  expect(written).toEqual([])
  screen.notice = true
  routing.dispatch(event('\r', true))
  await vi.advanceTimersByTimeAsync(10_000)
  expect([written, cards.length]).toEqual([['\r', '\r', '\r'], 0])
})
