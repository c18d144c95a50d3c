import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type Fault, type LocalCloud, startLocalCloud } from '@kelvaron/local-cloud'
import type { NewPlanInput, ScheduledPlan } from '@kelvaron/shared'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { LOCAL_USER_ID } from '../cloud/cloud-auth.ts'
import { ConversationApi } from './conversation-api.ts'
import { PlanCloudSync } from './plan-cloud-sync.ts'
import { ScheduledPlans } from './scheduled-plans.ts'

const LIST = 'GET /api/v1/planner/tasks'
const nightly: NewPlanInput = {
  name: 'nightly',
  kind: 'cli_run',
  trigger: { kind: 'daily', time: '03:00' },
  cli: { cmd: 'claude' },
  presetId: 's1',
  tasks: [{ title: 'tidy up', detail: '', parts: [{ kind: 'text', text: 'tidy\n' }] }],
}

let folder: string
let cloud: LocalCloud
let user: string
let desktops: PlanCloudSync[]

beforeEach(async () => {
  for (const method of ['log', 'warn'] as const) vi.spyOn(console, method).mockImplementation(() => {})
  folder = mkdtempSync(join(tmpdir(), 'plan-sync-'))
  cloud = await startLocalCloud()
  user = 'anna'
  desktops = []
})
afterEach(async () => {
  for (const sync of desktops) sync.dispose()
  await cloud.close()
  rmSync(folder, { recursive: true })
  vi.restoreAllMocks()
})

/** `whileListing` happens between the cloud's answer and its arrival. */
function desktop(name: string, { isNamed = true } = {}) {
  const { url } = cloud
  const plans = new ScheduledPlans(join(folder, `${name}.json`))
  const api = new ConversationApi({
    getCloudApiBase: () => url,
    getEffectiveToken: () => cloud.loginToken(user),
  })
  const slow: { whileListing: () => unknown } = { whileListing: () => {} }
  const apiListPlans = async () => {
    const list = await api.apiListPlans()
    await slow.whileListing()
    return list
  }
  const deps = {
    apiListPlans,
    apiCreatePlan: api.apiCreatePlan.bind(api),
    apiUpdatePlan: api.apiUpdatePlan.bind(api),
    apiDeletePlan: api.apiDeletePlan.bind(api),
  }
  const sync = new PlanCloudSync({
    plans,
    api: deps,
    getUserId: () => user,
    getDeviceId: () => name,
    hasLogin: () => true,
  })
  sync.initPlanCloudSync()
  if (isNamed) sync.setPlanDeviceOwner(name)
  desktops.push(sync)
  return { plans, sync, slow, names: () => plans.scheduledPlanList().map((plan) => plan.name) }
}

const inCloud = async () =>
  (await new ConversationApi({
    getCloudApiBase: () => cloud.url,
    getEffectiveToken: () => cloud.loginToken(user),
  }).apiListPlans()) as readonly ScheduledPlan[]

const ask = (method: string, path: string, body?: object) =>
  fetch(`${cloud.url}/api/v1/planner/tasks${path}`, {
    method,
    headers: { authorization: `Bearer ${cloud.loginToken(user)}`, 'content-type': 'application/json' },
    ...(body && { body: JSON.stringify(body) }),
  })

/** The phone deletes the plan while this desktop hears nothing; then one thing more happens. */
const afterDeletion: readonly [string, string[], (at: ReturnType<typeof desktop>, id: string) => void][] = [
  ['and nothing else happens', [], () => {}],
  [
    'but the plan was changed here since',
    ['night'],
    ({ plans }, id) => plans.scheduledPlanUpdate(id, { name: 'night' }),
  ],
  [
    'but somebody else logs in',
    ['nightly'],
    () => {
      user = 'hong'
    },
  ],
  [
    'but somebody else logs in while the list is on its way',
    ['nightly'],
    ({ slow }) => {
      slow.whileListing = () => {
        user = 'hong'
      }
    },
  ],
  [
    'and another plan is made while the list is on its way',
    ['new'],
    ({ slow, plans }) => {
      slow.whileListing = async () => {
        plans.scheduledPlanCreate({ ...nightly, name: 'new' })
        const said = expect.stringContaining('已上行新建: new')
        await vi.waitFor(() => expect(console.log).toHaveBeenCalledWith(said))
      }
    },
  ],
  ...(
    [
      ['is away', 'refuse'],
      ['refuses', 401],
      ['answers something else', { status: 200, body: {} }],
      ['answers no list', { status: 200, body: { plans: 'none' } }],
      ['has an entry without an id', { status: 200, body: { plans: [null] } }],
    ] satisfies [string, Fault][]
  ).map(([name, fault]): (typeof afterDeletion)[number] => [
    `but the cloud ${name}`,
    ['nightly'],
    () => void cloud.disturb(LIST, fault),
  ]),
]

test.each(afterDeletion)('a plan is deleted in the cloud, %s', async (_, left, happen) => {
  const here = desktop('a')
  const { id } = here.plans.scheduledPlanCreate(nightly)
  await here.sync.planCloudPullAndMerge()
  expect((await ask('DELETE', `/${id}`)).ok).toBe(true)
  happen(here, id)
  await here.sync.planCloudPullAndMerge()
  expect(here.names()).toEqual(left)
})

test('a plan that the cloud lists in a form that nobody understands stays', async () => {
  const here = desktop('a')
  const { id, tasks } = here.plans.scheduledPlanCreate(nightly)
  await here.sync.planCloudPullAndMerge()
  const sent = { id, name: 'x', trigger: nightly.trigger, kind: 'cli_run', updatedAt: Date.now() + 1000, deviceId: 'a' }
  for (const entry of [{ id, name: 7 }, { id }, { ...sent, tasks: 'many' }]) {
    cloud.disturb(LIST, { status: 200, body: { plans: [entry] } })
    await here.sync.planCloudPullAndMerge()
    expect(here.plans.get(id)?.tasks).toEqual(tasks)
  }
})

test('a plan that the phone made goes to a computer that has its folder', async () => {
  for (const cwd of [folder, join(folder, 'on another computer')]) await ask('POST', '', { ...nightly, name: cwd, cwd })
  const here = desktop('a')
  await here.sync.planCloudPullAndMerge()
  const owners = async () => (await inCloud()).map(({ deviceId }) => deviceId)
  await vi.waitFor(async () => expect(await owners()).toEqual(['a', undefined]))
})

test('after a week without the cloud, both sides have what was done on either', async () => {
  let now = Date.now()
  vi.spyOn(Date, 'now').mockImplementation(() => now)
  const here = desktop('a')
  const [edited, run] = ['edited', 'run'].map((name) => here.plans.scheduledPlanCreate({ ...nightly, name }))
  await here.sync.planCloudPullAndMerge()

  const away = ['GET', 'POST'].map((method) => cloud.disturb(`${method} /api/v1/planner/tasks`, 'refuse'))
  away.push(...['PATCH', 'DELETE'].map((method) => cloud.disturb(`${method} /api/v1/planner/tasks/:id`, 'refuse')))
  // the clock was wrong when the last comparison was made
  now -= 86_400_000
  here.plans.scheduledPlanCreate({ ...nightly, name: 'made' })
  now += 2 * 86_400_000
  here.plans.scheduledPlanUpdate(edited!.id, { name: 'changed' })
  here.plans.putChanged({ ...run!, lastRun: { at: now, summary: '完成 1/1', done: 1, aborted: 0, total: 1 } })
  for (let day = 0; day < 2; day++) await here.sync.planCloudPullAndMerge()
  for (const end of away) end()

  await here.sync.planCloudPullAndMerge()
  await vi.waitFor(async () => {
    const plans = (await inCloud()).map(({ name, lastRun }) => [name, lastRun?.summary])
    expect(plans.toSorted()).toEqual([
      ['changed', undefined],
      ['made', undefined],
      ['run', '完成 1/1'],
    ])
  })
  expect(here.names()).toEqual(['changed', 'run', 'made'])
})

test('a plan deleted without the cloud stays deleted after a restart, and goes there too', async () => {
  const first = desktop('a')
  const plan = first.plans.scheduledPlanCreate(nightly)
  const { id } = plan
  await first.sync.planCloudPullAndMerge()
  const end = cloud.disturb('DELETE /api/v1/planner/tasks/:id', 'refuse')
  first.plans.scheduledPlanDelete(id)
  await first.sync.planCloudPullAndMerge()
  const deletions = () => cloud.requests.filter(({ method }) => method === 'DELETE')
  await vi.waitFor(() => expect(deletions()).toHaveLength(2))
  first.plans.dispose()

  const next = desktop('a')
  next.sync.scheduledPlanMergeRemote((await inCloud())[0])
  end()
  await next.sync.planCloudPullAndMerge()
  await vi.waitFor(async () => expect(await inCloud()).toEqual([]))
  expect(next.names()).toEqual([])
  await vi.waitFor(() => expect(next.plans.isDeleted(plan, user)).toBe(false))
})

test.each(['here', 'on the phone'])(
  'a plan that one user deletes %s comes back for no other user of this computer, unless it was changed since',
  async (where) => {
    const first = desktop('a')
    const made = ['old', 'changed'].map((name) => first.plans.scheduledPlanCreate({ ...nightly, name }))
    await first.sync.planCloudPullAndMerge()
    // earlier versions gave each user's cloud a copy
    const copies = await inCloud()
    for (user of ['kim', 'hong', 'anna']) for (const copy of copies) await ask('POST', '', copy)
    for (const { id } of made) {
      if (where === 'here') first.plans.scheduledPlanDelete(id)
      else await ask('DELETE', `/${id}`)
      if (where !== 'here') first.sync.scheduledPlanRemoveRemote(id)
    }
    await first.sync.planCloudPullAndMerge()
    await vi.waitFor(async () => expect(await inCloud()).toEqual([]))
    await vi.waitFor(() => expect(made.some((plan) => first.plans.isDeleted(plan, user))).toBe(false))
    expect(first.names()).toEqual([])
    first.plans.dispose()

    const next = desktop('a')
    user = 'kim'
    const changed = { ...made[1], deviceId: 'a', updatedAt: Date.now() + 1000 }
    await ask('PATCH', `/${changed.id}`, changed)
    for (user of ['kim', 'anna', 'hong']) {
      await next.sync.planCloudPullAndMerge()
      expect(next.names()).toEqual(['changed'])
      const left = user === 'anna' ? [] : [{ name: 'changed' }]
      await vi.waitFor(async () => expect(await inCloud()).toMatchObject(left))
    }
  },
)

test('all plans run here, and each stays with its own user', async () => {
  const first = desktop('a')
  const make = (name: string) => first.plans.scheduledPlanCreate({ ...nightly, name })
  user = LOCAL_USER_ID
  make('nobody’s')
  user = 'anna'
  const { id } = make('anna’s')
  await first.sync.planCloudPullAndMerge()
  user = 'hong'
  make('hong’s')
  await first.sync.planCloudPullAndMerge()
  first.plans.scheduledPlanUpdate(id, { name: 'changed' })
  // a copy from an earlier version, which hong gives to his other computer and then deletes
  await ask('POST', '', { ...first.plans.get(id), deviceId: 'b' })
  await first.sync.planCloudPullAndMerge()
  await ask('DELETE', `/${id}`)
  first.sync.scheduledPlanRemoveRemote(id)
  first.plans.dispose()

  const next = desktop('a')
  for (const [name, plans] of [
    ['hong', ['hong’s']],
    ['anna', ['changed', 'nobody’s']],
  ] as const) {
    user = name
    await next.sync.planCloudPullAndMerge()
    await vi.waitFor(async () => expect((await inCloud()).map((plan) => plan.name).toSorted()).toEqual(plans))
    expect(next.names()).toEqual(['nobody’s', 'changed', 'hong’s'])
  }
})

test('a plan from before the login is his who logs in first, also where the cloud is away just then', async () => {
  user = LOCAL_USER_ID
  const at = desktop('pc')
  at.plans.scheduledPlanCreate(nightly)
  await at.sync.planCloudPullAndMerge()
  for (const { id } of await inCloud()) await ask('DELETE', `/${id}`)
  user = 'anna'
  at.sync.userChanged()
  user = 'bert'
  at.sync.userChanged()
  await at.sync.planCloudPullAndMerge()
  expect(await inCloud()).toEqual([])
  user = 'anna'
  await at.sync.planCloudPullAndMerge()
  expect(await inCloud()).toMatchObject([{ name: 'nightly' }])
})

test('a plan belongs to one computer, and goes to the one that the cloud names', async () => {
  const [a, b] = [desktop('a'), desktop('b')]
  const unnamed = desktop('c', { isNamed: false })
  const { id } = a.plans.scheduledPlanCreate(nightly)
  await a.sync.planCloudPullAndMerge()
  await b.sync.planCloudPullAndMerge()
  await unnamed.sync.planCloudPullAndMerge()
  expect([a.names(), b.names(), unnamed.names()]).toEqual([['nightly'], [], []])

  await ask('PATCH', `/${id}`, { ...(await inCloud())[0], deviceId: 'b', updatedAt: Date.now() + 1 })
  await a.sync.planCloudPullAndMerge()
  await b.sync.planCloudPullAndMerge()
  expect([a.names(), b.names()]).toEqual([[], ['nightly']])
  expect(b.plans.get(id)).toMatchObject({ tasks: nightly.tasks, nextFireAt: expect.any(Number) })
})

test("a plan made before the cloud has heard of this computer is no other one's to take", async () => {
  const [a, b] = [desktop('a', { isNamed: false }), desktop('b')]
  await a.sync.schedulePlanUpsert(a.plans.scheduledPlanCreate(nightly), true)
  await b.sync.planCloudPullAndMerge()
  a.sync.setPlanDeviceOwner('a')
  await a.sync.planCloudPullAndMerge()
  expect([a.names(), b.names()]).toEqual([['nightly'], []])
})

test('the phone changes a plan: the newer content stays, a run goes on, and what is due stays due', () => {
  const now = new Date(2026, 4, 4, 12).getTime()
  vi.spyOn(Date, 'now').mockReturnValue(now)
  const { plans, sync } = desktop('a')
  const made = plans.scheduledPlanCreate(nightly)
  const lastRun = { at: now, summary: '完成 1/1', done: 1, aborted: 0, total: 1 }
  const due = now - 1000
  const running = {
    activeRunSessionId: 't1',
    activeRun: { state: 'asking', tasks: [0], done: [], aborted: 0 },
  } as const
  plans.put({ ...made, ...running, nextFireAt: due, lastRun })
  const { presetId: _, ...sent } = { ...made, deviceId: 'a', name: 'by phone' }

  sync.scheduledPlanMergeRemote(sent)
  sync.scheduledPlanMergeRemote({ nonsense: true })
  expect(plans.get(made.id)).toMatchObject({ name: 'nightly', presetId: 's1' })
  const newer = { ...sent, updatedAt: now + 1, lastRun: { ...lastRun, at: now - 5 } }
  sync.scheduledPlanMergeRemote(newer)
  expect(plans.get(made.id)).toMatchObject({ name: 'by phone', ...running, nextFireAt: due, lastRun })
  sync.scheduledPlanMergeRemote({ ...newer, updatedAt: now + 2, trigger: { kind: 'daily', time: '15:00' } })
  expect(plans.get(made.id)?.nextFireAt).toBe(new Date(2026, 4, 4, 15).getTime())
  sync.scheduledPlanRemoveRemote(made.id)
  expect(plans.scheduledPlanList()).toEqual([])
})

test("a key in a plan's command stays here, also the one that an earlier version has sent; the plan keeps it", async () => {
  const { plans, sync } = desktop('a')
  const cmd = 'API_KEY=sk-1 claude'
  const made = plans.scheduledPlanCreate({ ...nightly, cli: { cmd } })
  await sync.planCloudPullAndMerge()
  const told = { cmd: 'API_KEY=*** claude', label: 'API_KEY=*** claude' }
  expect(await inCloud()).toMatchObject([{ cli: told }])

  await ask('PATCH', `/${made.id}`, { ...(await inCloud())[0], cli: made.cli })
  await sync.planCloudPullAndMerge()
  await vi.waitFor(async () => expect(await inCloud()).toMatchObject([{ cli: told }]))

  const change = (name: string, command: string, updatedAt: number) =>
    sync.scheduledPlanMergeRemote({ ...made, deviceId: 'a', name, cli: { cmd: command }, updatedAt })
  change('by phone', told.cmd, made.updatedAt + 1)
  expect(plans.get(made.id)).toMatchObject({ name: 'by phone', cli: { cmd } })
  change('elsewhere', `BASE_URL=http://else.where ${told.cmd}`, made.updatedAt + 2)
  expect(JSON.stringify(plans.get(made.id))).not.toContain('sk-1')
})

test('a plan deleted right after it was made does not come back', async () => {
  const here = desktop('a')
  const plan = here.plans.scheduledPlanCreate(nightly)
  here.plans.scheduledPlanDelete(plan.id)
  await vi.waitFor(() => expect(here.plans.isDeleted(plan, user)).toBe(false))
  expect(cloud.requests.map(({ method }) => method)).toEqual(['POST', 'DELETE'])
  expect(await inCloud()).toEqual([])
})
