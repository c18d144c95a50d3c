import type { PageBridge, TerminalSessionInfo } from '@kelvaron/shared'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { tellPage } from '../base/page-events.ts'
import { listToasts } from '../widgets/toasts.ts'
import { PanelStore } from './panel-store.ts'
import { type PaneRecord, statusOf } from './panes.ts'

/** The main process, as far as the panel talks to it. */
class FakeMain {
  readonly calls: string[] = []
  readonly answers: Partial<Record<keyof PageBridge, (...args: never[]) => unknown>> = {}
  readonly #listeners = new Map<string, Set<(value: unknown) => void>>()

  readonly bridge = new Proxy({} as PageBridge, {
    get: (_target, name: string) => {
      if (/^on[A-Z]/.test(name)) {
        return (listener: (value: unknown) => void) => {
          const group = this.#listeners.get(name) ?? new Set()
          this.#listeners.set(name, group.add(listener))
          return () => group.delete(listener)
        }
      }
      return async (...args: never[]) => {
        this.calls.push([name, ...args.map((arg) => (typeof arg === 'string' ? arg : JSON.stringify(arg)))].join(' '))
        return this.answers[name as keyof PageBridge]?.(...args)
      }
    },
  })

  push(event: keyof PageBridge, value: unknown): void {
    for (const listener of this.#listeners.get(event) ?? []) listener(value)
  }
}

const session = (sessionId: string, rest: Partial<TerminalSessionInfo> = {}) => ({
  sessionId,
  cwd: '/w',
  label: sessionId,
  kind: 'cli',
  meta: { cmd: 'claude' },
  providerId: null,
  effectiveProviderId: null,
  ...rest,
})

let main: FakeMain
let store: PanelStore
let stop = () => {}

async function start(sessions: readonly object[] = []): Promise<void> {
  main.answers.shellList ??= () => ({ sessions })
  store = new PanelStore()
  stop = store.start()
  await vi.advanceTimersByTimeAsync(0)
}
const tabs = () => store.state().panes.map(({ sessionId }) => sessionId)
const tabsWith = (mark: keyof PaneRecord) => tabs().filter((id) => store.pane(id)?.[mark])

beforeEach(() => {
  vi.useFakeTimers()
  main = new FakeMain()
  main.answers.presetList = () => ({ groups: [], serverTime: '' })
  const storage = new Map<string, string>()
  vi.stubGlobal('kelvaron', main.bridge)
  vi.stubGlobal('window', new EventTarget())
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => storage.get(key) ?? null,
    setItem: (key: string, value: string) => storage.set(key, value),
    removeItem: (key: string) => storage.delete(key),
  })
})
afterEach(() => {
  stop()
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

test('a tab closed elsewhere leaves the selected terminal selected', async () => {
  await start([session('a'), session('b'), session('c')])
  store.select('b')
  main.push('onShellKilled', { sessionId: 'a' })
  expect(store.state().selectedId).toBe('b')
  main.push('onShellKilled', { sessionId: 'b' })
  expect(store.state().selectedId).toBe('c')
})

test.each([
  ['before', true],
  ['after', false],
])('a restart whose notice comes %s the answer keeps its place and opens once', async (_case, isFirst) => {
  await start([session('a'), session('b'), session('c')])
  main.answers.shellSpawn = () => {
    main.push('onShellKilled', { sessionId: 'b' })
    const notice = () => main.push('onShellCreated', session('n'))
    if (isFirst) notice()
    else setTimeout(notice)
    return { sessionId: 'n', cwd: '/w' }
  }
  void store.restartTerminal('b')
  void store.restartTerminal('b')
  await vi.advanceTimersByTimeAsync(500)
  expect(tabs()).toEqual(['a', 'n', 'c'])
  expect(main.calls).toContain('shellReorder ["a","n","c"]')
  expect(store.state().selectedId).toBe('n')
  expect(main.calls.filter((call) => call.startsWith('shellSpawn'))).toHaveLength(1)
})

test('a changed provider restarts an agent only once it is idle, and nothing begun there is lost', async () => {
  await start([
    session('a', { effectiveProviderId: 'p' }),
    session('b', { providerId: 'other', effectiveProviderId: 'p' }),
    session('c', { effectiveProviderId: 'opened with another' }),
    session('d'),
    session('e', { effectiveProviderId: 'p', meta: { cmd: 'codex' } }),
  ])
  main.answers.shellSpawn = () => ({ sessionId: 'n', cwd: '/w' })
  main.push('onCliIdleState', { sessionId: 'a', state: 'busy' })
  tellPage('kelvaron:cli-provider-updated', { id: 'p', cli: 'claude', global: true })
  await vi.advanceTimersByTimeAsync(5000)
  expect(tabsWith('configPending')).toEqual(['a'])
  expect(main.calls.some((call) => call.startsWith('shellKill'))).toBe(false)
  main.answers.cliIdleStateGet = () => ({ state: 'idle', isGone: false, mayEnd: false })
  main.push('onCliIdleState', { sessionId: 'a', state: 'idle' })
  await vi.advanceTimersByTimeAsync(10_000)
  expect(tabs()).toEqual(['a', 'b', 'c', 'd', 'e'])
  main.answers.cliIdleStateGet = () => ({ state: 'idle', isGone: false, mayEnd: true })
  await vi.advanceTimersByTimeAsync(3000)
  expect(tabs()).toEqual(['n', 'b', 'c', 'd', 'e'])
  expect(main.calls.find((call) => call.startsWith('shellSpawn'))).toContain('"continues":true')
})

test('an agent that its user has started anew without the provider of its terminal is told of', async () => {
  await start([session('a', { providerId: 'p', effectiveProviderId: 'p' })])
  for (const id of [null, 'p']) {
    main.push('onShellProviderChanged', { sessionId: 'a', providerId: id, effectiveProviderId: id })
    expect(store.state().panes).toMatchObject([{ providerId: id, effectiveProviderId: id }])
  }
  expect(listToasts().map(({ text }) => text)).toEqual([expect.stringContaining('「a」里手动启动的 CLI')])
})

test('a changed provider ends no shell in which its user works since he has left the agent', async () => {
  await start([session('a', { effectiveProviderId: 'p' })])
  main.answers.cliIdleStateGet = () => ({ state: 'idle', isGone: true })
  tellPage('kelvaron:cli-provider-updated', { id: 'p', cli: 'claude', global: true })
  await vi.advanceTimersByTimeAsync(10_000)
  expect(main.calls.some((call) => call.startsWith('shellSpawn'))).toBe(false)
  expect(tabsWith('configPending')).toEqual([])
})

test('a terminal that asked before the page was loaded is shown as asking until it is answered', async () => {
  main.answers.cliIdleStateGet = (id) => ({ state: 'idle', isAsking: id === 'a' })
  await start([session('a'), session('b')])
  expect(tabsWith('isAsking')).toEqual(['a'])
  main.push('onCliAsking', { sessionId: 'a', asking: false })
  expect(tabsWith('isAsking')).toEqual([])
})

test('a terminal that the grid does not show is brought back in tabs', async () => {
  await start([session('a'), session('b'), session('c')])
  store.setGridSize(2)
  main.push('onTermFocusSession', { sessionId: 'b' })
  expect(store.state().gridSize).toBe(2)
  main.push('onTermFocusSession', { sessionId: 'c' })
  expect(store.state()).toMatchObject({ gridSize: 0, selectedId: 'c' })
})

test('only terminals whose agents are at work are asked about before they close', async () => {
  await start([session('a'), session('b'), session('c')])
  main.answers.agentsAtWork = () => ['b']
  store.closePane('a')
  await vi.advanceTimersByTimeAsync(0)
  store.closeAllPanes()
  await vi.advanceTimersByTimeAsync(0)
  expect(tabs()).toEqual(['b', 'c'])
  expect(store.state().closing).toEqual({ sessionIds: ['b', 'c'], atWork: ['b'] })
  store.answerClosing(false)
  expect(tabs()).toEqual(['b', 'c'])
  store.closePane('b')
  await vi.advanceTimersByTimeAsync(0)
  store.answerClosing(true)
  expect(tabs()).toEqual(['c'])
  expect(main.calls.filter((call) => call.startsWith('shellKill'))).toEqual(['shellKill a', 'shellKill b'])
})

test.each([
  ['ended by its user begins anew', {}, 'ended', false],
  ['closed for idleness goes on', { timeout: true }, 'timeout', true],
])('a terminal that has ended says so, and Enter opens it again: one %s', async (_case, how, status, continues) => {
  await start([session('a')])
  main.answers.shellSpawn = () => ({ sessionId: 'n', cwd: '/w' })
  main.push('onShellExit', { sessionId: 'a', code: 0, ...how })
  expect(statusOf(store.state().panes[0]!)).toBe(status)
  store.typedInto('a', 'x')
  store.typedInto('a', '\r')
  await vi.advanceTimersByTimeAsync(10)
  expect(tabs()).toEqual(['n'])
  expect(main.calls.find((call) => call.startsWith('shellSpawn'))).toContain(`"continues":${continues}`)
  expect(main.calls.some((call) => call.startsWith('shellStdin'))).toBe(false)
})

test.each([
  ['agent that was closed for idleness goes on', 'cli', { timeout: true }, true],
  ['login whose line was lost begins anew', 'ssh', {}, false],
] as const)('opened again by its preset, a saved %s in its place', async (_case, type, how, continues) => {
  await start([session('a', { presetId: 's1', kind: type })])
  main.answers.shellList = () => ({ sessions: [] })
  main.answers.shellSpawn = () => ({ sessionId: 'n', cwd: '/w' })
  main.push('onShellExit', { sessionId: 'a', code: 255, ...how })
  const preset = { id: 's1', name: 'api', cwd: '/w', type, cli: { cmd: 'claude' }, ssh: { host: 'h' } } as const
  await store.openPreset({ ...preset, command: '', color: '', permMode: 'confirm' })
  expect(tabs()).toEqual(['n'])
  expect(main.calls.find((call) => call.startsWith('shellSpawn'))).toContain(`"continues":${continues}`)
})

test('another provider gets nothing of what was said before, also in a terminal that was closed for idleness', async () => {
  await start([session('a')])
  main.answers.shellSpawn = () => ({ sessionId: 'n', cwd: '/w' })
  main.push('onShellExit', { sessionId: 'a', code: 0, timeout: true })
  store.applyPaneProvider('a', 'other', true)
  await vi.advanceTimersByTimeAsync(10)
  expect(main.calls.find((call) => call.startsWith('shellSpawn'))).toContain('"continues":false')
})

test('an agent that still starts is no idle one, nor is one that has left its terminal to the shell', async () => {
  main.answers.cliIdleStateGet = () => ({ state: 'unknown', isAsking: false, isGone: false })
  await start()
  main.push('onShellCreated', session('a'))
  await vi.advanceTimersByTimeAsync(0)
  const afterOutput = async (isGone: boolean) => {
    main.answers.cliIdleStateGet = () => ({ state: 'idle', isAsking: false, isGone })
    main.push('onShellStdout', { sessionId: 'a', data: '$ ' })
    await vi.advanceTimersByTimeAsync(1000)
    return statusOf(store.state().panes[0]!)
  }
  expect(statusOf(store.state().panes[0]!)).toBe('starting')
  expect(await afterOutput(true)).toBe('ended')
  main.push('onCliIdleState', { sessionId: 'a', state: 'idle' })
  expect(await afterOutput(false)).toBe('idle')
})

test('a terminal that another view has opened is shown once it is there', async () => {
  await start([session('a')])
  store.select('a')
  tellPage('kelvaron:show-terminal', 'n')
  main.push('onShellCreated', session('other'))
  main.push('onShellCreated', session('n'))
  expect(store.state().selectedId).toBe('n')
})

test('in a grid without room for the selected terminal, one that can be seen is selected', async () => {
  await start([session('a'), session('b'), session('c')])
  store.select('c')
  store.setGridSize(2)
  expect(store.state()).toMatchObject({ gridSize: 2, selectedId: 'a', focusId: 'a' })
  store.toggleGridExcluded('a')
  expect(store.state()).toMatchObject({ selectedId: 'b', focusId: 'b' })
  expect(main.calls.at(-1)).toBe('taskqActiveSession b')
})

test('the task window hears of each agent that is selected, also of a closed one, and of no shell', async () => {
  await start([session('a'), session('shell', { kind: 'local' }), session('b')])
  main.push('onShellExit', { sessionId: 'b', code: 0, timeout: true })
  main.calls.length = 0
  for (const sessionId of ['shell', 'b', 'a']) store.select(sessionId)
  expect(main.calls.filter((call) => call.startsWith('taskqActiveSession'))).toEqual([
    'taskqActiveSession b',
    'taskqActiveSession a',
  ])
})

test('one order is sent after the last move', async () => {
  await start([session('a'), session('b'), session('c')])
  store.movePane(0, 1)
  await vi.advanceTimersByTimeAsync(300)
  store.movePane(1, 2)
  await vi.advanceTimersByTimeAsync(500)
  expect(main.calls.filter((call) => call.startsWith('shellReorder'))).toEqual(['shellReorder ["b","c","a"]'])
})

test('presets that cannot be loaded yet are never overwritten; what was changed meanwhile is added', async () => {
  main.answers.presetList = () => undefined
  await start()
  store.editPresets((groups) => [...groups, { id: 'new', name: '新', sessions: [] }])
  await vi.advanceTimersByTimeAsync(10_000)
  expect(main.calls.some((call) => call.startsWith('presetReplace'))).toBe(false)
  main.answers.presetList = () => ({ groups: [{ id: 'old', name: '旧', sessions: [] }], serverTime: '' })
  await vi.advanceTimersByTimeAsync(3000)
  expect(store.state().presets.map(({ id }) => id)).toEqual(['old', 'new'])
  expect(main.calls.filter((call) => call.startsWith('presetReplace'))).toHaveLength(1)
})

test('presets that only this page has are handed over once', async () => {
  localStorage.setItem('kelvaron-term-presets', JSON.stringify([{ id: 'g', name: 'G', sessions: [] }]))
  await start()
  expect(store.state().presets).toHaveLength(1)
  expect(main.calls.filter((call) => call.startsWith('presetReplace'))).toHaveLength(1)
})
