import { type LocalCloud, startLocalCloud } from '@kelvaron/local-cloud'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { ConversationApi } from './conversation-api.ts'

const LIST = 'GET /api/v1/scheduler/tasks'
const CREATE = 'POST /api/v1/scheduler/tasks'
const DELETE = 'DELETE /api/v1/scheduler/tasks/:id'

let cloud: LocalCloud
let api: ConversationApi

beforeEach(async () => {
  cloud = await startLocalCloud()
  const token = cloud.loginToken()
  api = new ConversationApi({ getCloudApiBase: () => cloud.url, getEffectiveToken: () => token })
  const headers = { authorization: `Bearer ${token}`, 'content-type': 'application/json' }
  const body = JSON.stringify({ cron: '0 9 * * *', prompt: 'old', recurring: true })
  await fetch(`${cloud.url}/api/v1/scheduler/tasks`, { method: 'POST', headers, body })
})
afterEach(() => cloud.close())

const morning = '0 10 * * *'

test.each([
  ['works', morning, [], { ok: true, left: ['new'] }],
  ['loses its answers', morning, [DELETE, CREATE], { ok: true, left: ['new'] }],
  ['refuses the new one', 'every morning', [], { ok: false, error: '更新失败，原提醒已保留', left: ['old'] }],
] as const)('an edited reminder, when the cloud %s', async (_, cron, lost, result) => {
  const [old] = (await api.apiListTasks())!
  for (const route of lost) cloud.disturb(route, 'drop')
  const outcome = await api.changeReminder(old!.id, { cron, prompt: 'new' })
  expect({ ...outcome, left: (await api.apiListTasks())!.map(({ prompt }) => prompt) }).toEqual(result)
})

test.each([
  [LIST, '更新失败，原提醒已保留', 1],
  [DELETE, '新提醒已保存，但旧的没能删除，请再删除一次', 2],
])('while %s fails, an edit loses no reminder', async (route, error, count) => {
  const before = (await api.apiListTasks())!
  const end = cloud.disturb(route, 500)
  expect(await api.changeReminder(before[0]!.id, { cron: morning, prompt: 'new' })).toEqual({ ok: false, error })
  end()
  const after = (await api.apiListTasks())!
  expect(after).toHaveLength(count)
  expect(after).toEqual(expect.arrayContaining([...before]))
})

test('an edit goes on in the account that began it, whoever logs in meanwhile', async () => {
  const [old] = (await api.apiListTasks())!
  const tokens = [cloud.loginToken()]
  const changing = {
    getCloudApiBase: () => cloud.url,
    getEffectiveToken: () => tokens.pop() ?? cloud.loginToken('bert'),
  }
  expect(await new ConversationApi(changing).changeReminder(old!.id, { cron: morning, prompt: 'new' })).toEqual({
    ok: true,
  })
  expect(await new ConversationApi(changing).apiListTasks()).toEqual([])
  expect(await api.apiListTasks()).toMatchObject([{ prompt: 'new' }])
})

test('a plan counts as stored only when the cloud says so, and an unreadable list is not an empty one', async () => {
  const plan = { id: 'sp/1', name: 'x' } as never
  expect(await api.apiUpdatePlan(plan)).toBe(false)
  expect(await api.apiCreatePlan(plan)).toBe(true)
  expect(await api.apiUpdatePlan(plan)).toBe(true)
  const end = cloud.disturb('PATCH /api/v1/planner/tasks/:id', { status: 200, body: { ok: true } })
  expect(await api.apiUpdatePlan(plan)).toBe(false)
  end()
  expect(await api.apiDeletePlan('sp/1')).toBe(true)
  expect(await api.apiListPlans()).toEqual([])
  cloud.disturb('GET /api/v1/planner/tasks', 401)
  expect(await api.apiListPlans()).toBeUndefined()
})
