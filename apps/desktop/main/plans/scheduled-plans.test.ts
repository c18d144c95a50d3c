import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { DAY_MS, type NewPlanInput } from '@kelvaron/shared'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { ScheduledPlans } from './scheduled-plans.ts'

const nine = new Date(2026, 4, 4, 9).getTime()
const work: NewPlanInput = {
  name: ' nightly ',
  kind: 'cli_run',
  trigger: { kind: 'daily', time: '09:00' },
  cli: { cmd: 'claude' },
  tasks: [
    { title: ' ', detail: 'nothing' },
    { title: 'x'.repeat(200), detail: ' a ' },
  ],
}

let folder: string
let now: number

beforeEach(() => {
  for (const method of ['log', 'warn'] as const) vi.spyOn(console, method).mockImplementation(() => {})
  folder = mkdtempSync(join(tmpdir(), 'plans-'))
  now = nine - 1000
  vi.spyOn(Date, 'now').mockImplementation(() => now)
})
afterEach(() => {
  rmSync(folder, { recursive: true })
  vi.restoreAllMocks()
})

const file = () => join(folder, 'scheduled-plans.json')
const open = () => new ScheduledPlans(file())

test('a plan is scheduled as soon as it can run, and has the same next time after a restart', () => {
  const plans = open()
  const { id, ...made } = plans.scheduledPlanCreate({ ...work, tasks: [] })
  expect(made).toMatchObject({ name: 'nightly', labelPrefix: '定时·nightly', permMode: 'auto', source: 'manual' })
  expect(made.nextFireAt).toBeUndefined()
  const [, task] = work.tasks!
  const complete = plans.scheduledPlanUpdate(id, { tasks: [task!], name: ' ' })
  expect(complete).toMatchObject({ name: 'nightly', nextFireAt: nine })
  expect(complete?.tasks).toEqual([{ title: 'x'.repeat(120), detail: 'a' }])
  expect(plans.scheduledPlanUpdate('none', {})).toBeUndefined()
  plans.dispose()
  expect(open().scheduledPlanList()).toEqual([JSON.parse(JSON.stringify(complete))])
})

test('a plan that has come due is not skipped by an edit, but by another time', () => {
  const plans = open()
  const { id } = plans.scheduledPlanCreate(work)
  now = nine + 1000
  expect(plans.scheduledPlanUpdate(id, { cwd: '/tmp' })?.nextFireAt).toBe(nine)
  expect(plans.scheduledPlanToggle(id, false)?.nextFireAt).toBe(nine)
  expect(plans.scheduledPlanToggle(id, true)?.nextFireAt).toBe(nine + DAY_MS)
  const trigger = { kind: 'daily', time: '10:00' } as const
  const moved = plans.scheduledPlanUpdate(id, { trigger })!
  expect(moved.nextFireAt).toBe(nine + 3_600_000)
  now -= DAY_MS
  expect(plans.scheduledPlanUpdate(id, {})?.updatedAt).toBeGreaterThan(moved.updatedAt)
})

test('a broken file is kept beside the new one', () => {
  writeFileSync(file(), '{"plans": [')
  const plans = open()
  plans.scheduledPlanCreate({ ...work, name: ' ' })
  plans.dispose()
  const kept = readdirSync(folder).find((name) => name.includes('.broken-'))!
  expect(readFileSync(join(folder, kept), 'utf8')).toBe('{"plans": [')
  expect(open().scheduledPlanList()).toMatchObject([{ name: '未命名计划' }])
})

test('plans of earlier versions are read, also incomplete ones', () => {
  const trigger = { kind: 'daily', time: '09:00' }
  const say = 'drink some water, and then stretch for a while'
  const stored = [
    { id: 'a', name: 'bare', trigger, kind: 'cli_run' },
    { id: 'b', name: 'said', trigger, kind: 'notify', notifyText: say },
    { id: 'c', name: 'no time' },
  ]
  writeFileSync(file(), JSON.stringify({ version: 1, plans: stored, deleted: ['d'] }))
  const plans = open()
  expect(plans.isDeleted({ id: 'd', updatedAt: now }, 'anna')).toBe(true)
  expect(plans.scheduledPlanList()).toMatchObject([
    { id: 'a', kind: 'cli_run', tasks: [] },
    { id: 'b', kind: 'chat', tasks: [{ title: say.slice(0, 30), detail: say }] },
  ])
})
