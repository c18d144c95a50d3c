import { DAY_MS, type NewPlanInput, type PlanPatch, type ScheduleDraft } from '@kelvaron/shared'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { PlanEditing } from './plan-editing.ts'
import { makePlan } from './plans.test-support.ts'

const NEW = 'kelvaron-plan-draft:new'

let stored: Map<string, string>
let sent: (NewPlanInput | PlanPatch)[]

beforeEach(() => {
  vi.useFakeTimers({ now: new Date('2026-03-05T10:00') })
  stored = new Map()
  sent = []
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => stored.set(key, value),
    removeItem: (key: string) => stored.delete(key),
  })
  const presets = [{ id: 's-1', name: '订单服务', type: 'cli', cliCmd: 'codex', cwd: '/code/orders' }]
  vi.stubGlobal('kelvaron', {
    presetList: async () => ({ groups: [{ id: 'g', name: '工作台', sessions: presets }] }),
    planCreate: async (input: NewPlanInput) => {
      sent.push(input)
      return { plan: makePlan({}) }
    },
    planUpdate: async (id: string, patch: PlanPatch) => {
      sent.push(patch)
      return id === 'gone' ? { plan: null } : { plan: null, error: '磁盘已满' }
    },
  })
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

function write(editing: PlanEditing, content: string): void {
  editing.change((form) => ({ ...form, tasks: form.tasks.map((block) => ({ ...block, content })) }))
}

const prefill: ScheduleDraft = {
  items: [{ title: '更新依赖', detail: '', images: [] }],
  cwd: '/code/site',
  source: { sessionId: 't', taskIds: ['1'] },
}

test('a new plan takes the first saved terminal, which is no change of the user’s', async () => {
  const editing = new PlanEditing(undefined, undefined)
  editing.change({ name: '早' })
  await editing.loadChoices()
  expect(editing.state().form).toMatchObject({ srcMode: 'presets', pickedPreset: 's-1', cwd: '/code/orders' })
  editing.change({ name: '' })
  expect(editing.isChanged()).toBe(false)
  editing.keepDraft()
  expect(stored.size).toBe(0)
})

test('what is written stays as a draft for a week, and goes once it is saved', async () => {
  const first = new PlanEditing(undefined, undefined)
  write(first, '查清楚构建失败')
  expect(first.hasUnsavedWork()).toBe(true)
  first.dispose()

  vi.advanceTimersByTime(7 * DAY_MS)
  const second = new PlanEditing(undefined, undefined)
  expect(second.state()).toMatchObject({ isRestored: true, form: { tasks: [{ content: '查清楚构建失败' }] } })
  await second.loadChoices()
  expect(second.state().form.srcMode).toBe('custom')

  vi.advanceTimersByTime(1)
  expect(new PlanEditing(undefined, undefined).state().isRestored).toBe(false)
  expect(stored.size).toBe(0)

  second.change({ cwd: '/code' })
  vi.runAllTimers()
  expect(stored.has(NEW)).toBe(true)
  expect(await second.save()).toBeDefined()
  second.dispose()
  expect(stored.size).toBe(0)
})

test('tasks on their way into a plan leave the draft of another one alone until they are changed', async () => {
  const draft = new PlanEditing(undefined, undefined)
  write(draft, '查清楚构建失败')
  draft.dispose()
  const kept = stored.get(NEW)

  const unchanged = new PlanEditing(undefined, prefill)
  expect(unchanged.state().form).toMatchObject({ cwd: '/code/site', tasks: [{ content: '更新依赖' }] })
  unchanged.keepDraft()
  expect(await unchanged.save()).toBeDefined()
  expect(stored.get(NEW)).toBe(kept)

  const changed = new PlanEditing(undefined, prefill)
  write(changed, '更新全部依赖')
  vi.runAllTimers()
  expect(stored.get(NEW)).toContain('更新全部依赖')
})

test('saving waits for pasted files; what can’t be saved stays, with the reason', async () => {
  const editing = new PlanEditing(makePlan({ trigger: { kind: 'once', time: '09:00', date: '2026-03-04' } }), undefined)
  editing.awaitFiles(Promise.resolve().then(() => write(editing, '照图改')))
  editing.change({ date: '2026-03-06' })
  expect(await editing.save()).toBeUndefined()
  expect(sent).toMatchObject([{ enabled: true, tasks: [{ detail: '照图改' }] }])
  expect(editing.state()).toMatchObject({ error: '磁盘已满', isSaving: false })
  expect(editing.hasUnsavedWork()).toBe(true)
})

test('a plan that was deleted while it was written in is stored as a new one', async () => {
  const editing = new PlanEditing(makePlan({ id: 'gone' }), undefined)
  write(editing, '更新全部依赖')
  expect(await editing.save()).toBeDefined()
  expect(sent.at(-1)).toMatchObject({ kind: 'cli_run', tasks: [{ detail: '更新全部依赖' }] })
  expect(sent).toHaveLength(2)
})
