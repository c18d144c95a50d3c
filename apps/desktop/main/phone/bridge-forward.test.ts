import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { Listeners } from '../kit/listeners.ts'
import type { BridgeMessage, Registered } from '../relay/bridge-client.ts'
import { NO_TERMINAL, type TerminalEndSnapshot, type Terminals } from '../terminals/terminals.ts'
import { BridgeForward } from './bridge-forward.ts'
import { splitByBytes } from './byte-pieces.ts'

const terminal = { sessionId: 't1', cwd: '/code', label: 'api' }

/** A line that can be full or gone, and terminals that print what the test says. */
class Stage {
  readonly frames: BridgeMessage[] = []
  isConnected = true
  screen: string | Promise<string> = ''
  live = [terminal]
  #full: PromiseWithResolvers<void> | undefined
  readonly registered = new Listeners<[Registered]>('registered')
  readonly states = new Listeners<[sessionId: string, state: 'busy' | 'idle']>('states')
  readonly terminals = {
    sseSubscribers: new Listeners<[string, string, boolean?]>('output'),
    sessionEndSubscribers: new Listeners<[string, TerminalEndSnapshot]>('end'),
    sessionCreatedSubscribers: new Listeners<[typeof terminal]>('created'),
    resizeSubscribers: new Listeners<[string, number, number]>('resize'),
    termOrderSubscribers: new Listeners<[]>('order'),
    termChangedSubscribers: new Listeners<[]>('change'),
    termEndedSubscribers: new Listeners<[]>('ended'),
    terminal: () => NO_TERMINAL,
    shellStreamList: () => this.live as unknown as ReturnType<Terminals['shellStreamList']>,
    shellStreamEndedList: () => [],
  }
  readonly forward = new BridgeForward({
    terminals: this.terminals,
    relay: {
      isBridgeConnected: () => this.isConnected,
      sendBridgeEvent: (frame) => void (this.isConnected && this.frames.push(frame)),
      catchingUp: () => this.#full?.promise,
      onRegistered: (listener) => this.registered.add(listener),
    },
    sensing: {
      drawScreen: async () => this.screen,
      onCliIdleStateChange: (listener) => this.states.add(listener),
    },
    tapes: { readTapeTail: () => undefined },
  })

  print(data: string, isExitNotice?: boolean): void {
    this.terminals.sseSubscribers.emit('t1', data, isExitNotice)
  }

  fill(): void {
    this.#full = Promise.withResolvers()
  }

  async drain(): Promise<void> {
    this.#full?.resolve()
    this.#full = undefined
    await vi.advanceTimersByTimeAsync(5000)
  }

  /** Everything but output by its type. */
  get shown(): string[] {
    return this.frames.map(({ type, data, code }) => String(data ?? `${type} ${code ?? ''}`.trim()))
  }
}

let stage: Stage
beforeEach(() => {
  vi.useFakeTimers()
  stage = new Stage()
})
afterEach(() => {
  stage.forward.dispose()
  vi.useRealTimers()
})

test.each([
  ['a full piece goes as it is', 'a'.repeat(6000), [6000]],
  ['one byte more makes another', 'a'.repeat(6001), [6000, 1]],
  ['a character on the border begins the next one whole', `${'a'.repeat(5998)}😀b`, [5998, 5]],
  ['nothing is no piece', '', []],
])('output in pieces: %s', (_name, text, sizes) => {
  const pieces = splitByBytes(text)
  expect(pieces.map((piece) => Buffer.byteLength(piece))).toEqual(sizes)
  expect(pieces.join('')).toBe(text)
})

test('a terminal ends for the phone after its last words, and not when a program prints that it has ended', async () => {
  const same = '\r\n[进程已退出, code=0]'
  stage.print(same)
  stage.fill()
  stage.print('last words')
  stage.print('\r\n[进程已退出, code=1073741510]', true)
  stage.terminals.sessionEndSubscribers.emit('t1', { exitCode: 1073741510 } as TerminalEndSnapshot)
  await stage.drain()
  expect(stage.shown).toEqual([same, 'last words', 'term:exit 1073741510'])
})

test('on a slow line output is left out, and the present screen takes its place', async () => {
  stage.print('before')
  stage.fill()
  const megabyte = Buffer.alloc(1024 * 1024, 'x').toString()
  for (let printed = 0; printed < 100; printed++) stage.print(megabyte)
  stage.screen = 'the screen'
  await stage.drain()
  stage.print('after')
  expect(stage.shown).toEqual(['before', '\x1bcthe screen', 'after'])
})

test('what is printed while the screen is being drawn follows it', async () => {
  const drawing = Promise.withResolvers<string>()
  stage.screen = drawing.promise
  stage.registered.emit({ deviceId: 'd', isFirstOnConnection: true })
  await vi.advanceTimersByTimeAsync(1000)
  stage.print('new line')
  drawing.resolve('old lines')
  await vi.advanceTimersByTimeAsync(1000)
  expect(stage.shown).toEqual(['term:created', '\x1bcold lines', 'new line'])
})

test('after a lost connection every terminal is there again, as it looks now', async () => {
  stage.print('seen')
  stage.isConnected = false
  stage.print('missed')
  stage.isConnected = true
  stage.screen = 'seen, missed'
  stage.registered.emit({ deviceId: 'd', isFirstOnConnection: true })
  stage.registered.emit({ deviceId: 'd', isFirstOnConnection: false })
  await vi.advanceTimersByTimeAsync(1000)
  expect(stage.shown).toEqual(['seen', 'term:created', '\x1bcseen, missed'])
})

test('a burst of changes is one signal to read the list again, and none without a terminal', async () => {
  for (let flip = 0; flip < 10; flip++) stage.states.emit('t1', flip % 2 ? 'busy' : 'idle')
  await vi.advanceTimersByTimeAsync(5000)
  expect(stage.frames).toEqual([{ type: 'term:created', ...terminal }])
  stage.live = []
  stage.terminals.termEndedSubscribers.emit()
  expect(stage.frames).toHaveLength(1)
})
