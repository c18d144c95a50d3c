import type { PageBridge, ProviderListAnswer } from '@kelvaron/shared'
import { beforeEach, expect, it, vi } from 'vitest'
import { listToasts } from '../widgets/toasts.ts'
import { answerOf, entryOf } from './answers.test-support.ts'
import { ModelsStore } from './models-state.ts'
import { ProviderActions } from './provider-actions.ts'
import { ProviderImports } from './provider-imports.ts'

let list: ProviderListAnswer
let bridge: Partial<Record<keyof PageBridge, ReturnType<typeof vi.fn>>>
let updates: unknown[]

function start() {
  const store = new ModelsStore()
  const actions = new ProviderActions(store)
  return { store, actions, imports: new ProviderImports(store) }
}
const activated = () => bridge.cliProviderActivate?.mock.calls.map(([request]) => request.id ?? request.cli)
const active = (id: string) => ({ ...answerOf([]).state, claude: { activeId: id, status: 'active' } as const })

beforeEach(() => {
  const storage = new Map<string, string>()
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => storage.get(key) ?? null,
    setItem: (key: string, value: string) => storage.set(key, value),
  })
  updates = []
  const page = new EventTarget()
  page.addEventListener('kelvaron:cli-provider-updated', (event) => updates.push((event as CustomEvent).detail))
  vi.stubGlobal('window', page)
  bridge = {
    cliProviderList: vi.fn(async () => list),
    cliProviderActivate: vi.fn(async () => ({ ok: true, detail: '已切换' })),
  }
  vi.stubGlobal('kelvaron', bridge)
})

it('switches an entry on by itself only when the user has just added it, and it is the agent’s only one', async () => {
  list = answerOf([entryOf('only'), entryOf('k1', 'kimi'), entryOf('k2', 'kimi')])
  const { store, actions } = start()
  await store.refresh()
  bridge.cliProviderDelete = vi.fn(async () => ({ ok: true }))
  await actions.remove(entryOf('k2', 'kimi'))
  expect(activated()).toEqual([])

  store.change({ cli: 'kimi' })
  await actions.added('k2')
  store.change({ cli: 'claude' })
  list = answerOf([entryOf('only', 'claude', { hasKey: false })])
  await actions.added('only')
  expect(activated()).toEqual([])
  list = answerOf([entryOf('only')])
  await actions.added('only')
  expect(activated()).toEqual(['only'])
  expect(listToasts().at(-1)?.text).toBe('已切换')
})

it('gives the agent the new values of the entry that it uses, and tells the terminals', async () => {
  list = answerOf([entryOf('on'), entryOf('off')], { state: active('on') })
  const { store, actions } = start()
  await store.refresh()

  await actions.saved('off', true)
  expect(activated()).toEqual([])
  await actions.saved('on', false)
  expect(activated()).toEqual(['on'])
  await actions.saved('on', true)
  expect(listToasts().at(-1)?.text).toBe('条目已更新并重写配置文件：已切换')
  bridge.cliProviderActivate?.mockResolvedValue({ ok: false, detail: '只读' })
  await actions.saved('on', true)
  expect(listToasts().at(-1)).toMatchObject({ tone: 'bad', text: '只读' })
  expect(updates).toEqual([
    { id: 'off', cli: 'claude', global: false },
    { id: 'on', cli: 'claude', global: true },
    { id: 'on', cli: 'claude', global: false },
  ])
})

it('rewrites the files that a user has written, and leaves those that another program has taken over', async () => {
  list = answerOf([entryOf('by-hand'), entryOf('overridden')])
  list = {
    ...list,
    liveProviderId: { ...list.liveProviderId, claude: 'by-hand' },
    state: { ...list.state, claude: { activeId: 'overridden', status: 'external' } },
  }
  const { store, actions } = start()
  await store.refresh()
  await actions.saved('overridden', true)
  expect(activated()).toEqual([])
  await actions.saved('by-hand', true)
  expect(activated()).toEqual(['by-hand'])
})

it('does nothing at a second press, and keeps the reason of a failed test on the card', async () => {
  list = answerOf([entryOf('a'), entryOf('b')])
  const { store, actions } = start()
  await store.refresh()
  await Promise.all([actions.activate(entryOf('a')), actions.activate(entryOf('b'))])
  expect(activated()).toEqual(['a'])
  expect(store.state()).toMatchObject({ busy: false, activatingId: undefined })

  bridge.cliProviderTest = vi.fn(async () => ({ ok: false, detail: '密钥被拒', attempts: [] }))
  await Promise.all([actions.test(entryOf('a')), actions.test(entryOf('b'))])
  expect([...store.state().faults]).toEqual([['a', '密钥被拒']])
  await actions.saved('a', true)
  expect([...store.state().faults]).toEqual([])
})

it('lets the user go on while a silent gateway is asked for its model', async () => {
  vi.useFakeTimers()
  try {
    list = answerOf([entryOf('silent'), entryOf('b')])
    const { store, actions } = start()
    await store.refresh()
    const answers = new Map<string, (answer: object) => void>()
    bridge.cliProviderActivate?.mockImplementation(({ id }) => new Promise((resolve) => answers.set(id, resolve)))

    void actions.activate(entryOf('silent'))
    list = { ...list, liveProviderId: { ...list.liveProviderId, claude: 'silent' } }
    await vi.advanceTimersByTimeAsync(2_000)
    expect(store.state()).toMatchObject({ busy: false, activatingId: 'silent', answer: list })

    void actions.activate(entryOf('b'))
    answers.get('silent')?.({ ok: true, detail: '旧的', isPast: true })
    await vi.advanceTimersByTimeAsync(0)
    expect(store.state()).toMatchObject({ busy: true, activatingId: 'b' })
    answers.get('b')?.({ ok: true, detail: '新的' })
    await vi.advanceTimersByTimeAsync(0)
    expect(store.state()).toMatchObject({ busy: false, activatingId: undefined })
    expect(listToasts().map(({ text }) => text)).toContain('新的')
    expect(listToasts().map(({ text }) => text)).not.toContain('旧的')
  } finally {
    vi.useRealTimers()
  }
})

it('takes over what was found, names what was refused, and offers nothing that was waved away', async () => {
  const found = (id: string) => ({
    source: { tool: 'cc-switch', appType: 'claude', id } as const,
    cli: 'claude' as const,
    name: id,
    baseUrl: '',
    model: '',
    hasKey: true,
    aliasCount: 0,
    ccSwitchCurrent: false,
    imported: false,
  })
  list = answerOf([
    entryOf('x', 'claude', { source: { tool: 'cc-switch', appType: 'claude', id: 'known' } }),
    entryOf('y', 'codex', { source: { tool: 'local-config', id: 'codex' } }),
  ])
  bridge.cliProviderScanCcSwitch = vi.fn(async () => ({
    available: true,
    skipped: [],
    dismissed: ['claude|old'],
    candidates: ['known', 'old', 'new'].map(found),
  }))
  bridge.cliProviderScanLocal = vi.fn(async () => ({
    candidates: [{ ...found('z'), cli: 'codex', key: 'local|codex' }],
  }))
  const nothing = { ok: true, created: 0, kept: 0, skipped: [], failed: [] }
  bridge.cliProviderImportCcSwitch = vi.fn(async () => nothing)
  bridge.cliProviderImportLocal = vi.fn(async () => {
    list = answerOf([...list.providers, entryOf('z', 'codex')])
    return { ...nothing, created: 1 }
  })
  const { store, imports } = start()
  await store.refresh()
  await imports.start()
  expect(store.state().synced).toBeUndefined()

  const skipped = [{ name: 'new', appType: 'claude', why: '没有地址' }]
  bridge.cliProviderImportCcSwitch.mockResolvedValue({ ...nothing, ok: false, error: '数据库忙', kept: 2, skipped })
  await imports.sync()
  expect(bridge.cliProviderImportCcSwitch).toHaveBeenLastCalledWith({ mode: 'sync', ids: ['new'] })
  expect(bridge.cliProviderImportLocal).toHaveBeenLastCalledWith(['codex'])
  expect(store.state().synced).toEqual({ created: 1, agents: ['Codex'], kept: 2, bad: ['数据库忙', 'new（没有地址）'] })

  bridge.cliProviderDismissCcSwitch = vi.fn(async () => ({ ok: true }))
  imports.dismiss()
  expect(bridge.cliProviderDismissCcSwitch).toHaveBeenCalledWith(['claude|new', 'local|codex'])
  imports.dismiss()
  expect(bridge.cliProviderDismissCcSwitch).toHaveBeenCalledTimes(1)
})
