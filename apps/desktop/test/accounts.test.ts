import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import type { NewPlanInput } from '@kelvaron/shared'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { AppWindow } from './support/app-window.ts'
import { FAKE_AGENTS, launchApp, type RunningApp } from './support/launch-app.ts'
import { waitFor } from './support/wait-for.ts'

/** One computer, and several accounts that come and go in the middle of its work. */

let app: RunningApp
let main: AppWindow

beforeAll(async () => {
  app = await launchApp({ path: [FAKE_AGENTS] })
  main = await app.window('/main')
})
afterAll(() => app?.dispose())

/** Somebody else logs in. */
async function change(id: string): Promise<void> {
  await main.evaluate(() => window.kelvaron.authLogout())
  await logIn(id)
}

async function logIn(id: string): Promise<void> {
  const { cloud } = app
  const body = { status: 'completed', token: cloud.loginToken(id), user: cloud.user(id) }
  const end = cloud.disturb('GET /api/v1/auth/poll', { status: 200, body })
  expect(await main.evaluate(() => window.kelvaron.authLogin())).toMatchObject({ ok: true })
  end()
}

/** What the cloud has of this user's work. */
async function keptFor(id: string): Promise<string> {
  const headers = { Authorization: `Bearer ${app.cloud.loginToken(id)}` }
  const answers = ['report/records?days=3', 'planner/tasks'].map(async (path) => {
    return (await fetch(`${app.cloud.url}/api/v1/${path}`, { headers })).text()
  })
  return (await Promise.all(answers)).join()
}

async function openAgent(name: string): Promise<string> {
  const cwd = join(app.home, name)
  mkdirSync(cwd)
  const options = { kind: 'cli', meta: { cmd: 'claude' }, initialCommand: 'claude' } as const
  const opened = await main.evaluate((folder, wanted) => window.kelvaron.shellSpawn(folder, wanted), cwd, options)
  return opened.sessionId
}

const addTasks = (sessionId: string, ...titles: string[]) =>
  main.evaluate(
    (id, tasks) => window.kelvaron.taskAddBulk(id, tasks),
    sessionId,
    titles.map((title) => ({ title })),
  )

const statuses = async (sessionId: string) =>
  (await main.evaluate((id) => window.kelvaron.taskGet(id), sessionId)).items.map(({ status }) => status).join()

test('what runs on after its user has left is recorded for him alone', async () => {
  const [first, second] = [await openAgent('shop'), await openAgent('blog')]
  await addTasks(first, 'the first one’s work [think 9]', 'the first one’s next work')
  await addTasks(second, 'the first one’s unmarked work [think 9] [no-marker]')
  const wanted: NewPlanInput = {
    name: 'the first one’s plan',
    kind: 'cli_run',
    trigger: { kind: 'daily', time: '23:59' },
    cli: { cmd: 'claude', label: '' },
    cwd: join(app.home, 'shop'),
    tasks: [{ title: 'the first one’s planned work', detail: '' }],
  }
  const { plan } = await main.evaluate((input) => window.kelvaron.planCreate(input), wanted)
  await waitFor(async () => (await statuses(first)).startsWith('executing'), 'the first task at work')
  await waitFor(async () => (await statuses(second)) === 'executing', 'the other terminal at work')

  await change('bert')
  await main.evaluate((id) => window.kelvaron.planRunNow(id), plan!.id)
  await waitFor(async () => (await statuses(first)) === 'done,done', 'the end of the tasks')
  await waitFor(async () => /done|aborted/.test(await statuses(second)), 'the end of the unmarked task')
  const runOf = async () => (await main.evaluate(() => window.kelvaron.planList())).plans[0]?.lastRun
  await waitFor(async () => (await runOf())?.done === 1, 'the end of the plan')
  await addTasks(first, 'bert’s work')
  await waitFor(
    async () => (await keptFor('bert')).includes('"title":"bert’s work","detail":"","status":"done"'),
    'his record',
  )
  expect(await keptFor('bert')).not.toContain('the first one’s')

  await change('local')
  const missing = async () => {
    const kept = await keptFor('local')
    return ['work', 'next work', 'unmarked work', 'planned work'].filter(
      (name) => !kept.includes(`the first one’s ${name}`),
    )
  }
  await expect.poll(missing).toEqual([])
  expect(await keptFor('local')).not.toContain('bert’s work')
})

test('what somebody has begun to write waits for him, and for nobody else', async () => {
  const sessionId = await openAgent('notes')
  const openForm = async () => {
    await main.click('[data-view="schedule"]')
    await main.click('新建任务')
    await main.until(() => document.querySelector('.editor .block__text') !== null)
    return main.evaluate(() => document.querySelector('.editor .block__text')?.textContent)
  }
  /** The words in the box of the terminal's own tasks. */
  const openBox = async () => {
    await main.evaluate((id) => window.kelvaron.openTaskWindow({ sessionId: id }), sessionId)
    const tasks = await app.window('/taskq-window')
    await tasks.until(() => document.querySelector('.compose .compose__text:not(.task-edit)') !== null)
    const text = () =>
      tasks.evaluate(() => document.querySelector('.compose .compose__text:not(.task-edit)')?.textContent)
    return { tasks, text }
  }
  await openForm()
  await main.type('the first one’s plan')
  await main.until(() => localStorage.getItem('kelvaron-plan-draft:new') !== null)
  const box = await openBox()
  await box.tasks.click('.compose__text')
  await box.tasks.type('the first one’s words')
  await addTasks(sessionId, 'first [run true]', 'second')
  await box.tasks.until(() => document.querySelector('.badge')?.textContent === '需确认')
  await box.tasks.click('li:last-child .task__more')
  await box.tasks.click('编辑')
  await box.tasks.until(() => document.activeElement?.matches('.task-edit'))
  await box.tasks.type('its better words')

  await change('bert')
  expect(await openForm()).toBe('')
  const other = await openBox()
  expect(await other.text()).toBe('')
  // the agent's question; then the task's turn comes
  await main.evaluate((id) => window.kelvaron.shellStdin(id, '1'), sessionId)
  await other.tasks.until(() =>
    document.querySelector('.notice')?.textContent?.includes('在等另一位用户改完「second」'),
  )
  expect(await other.tasks.evaluate(() => document.querySelector('.task__form'))).toBeNull()
  await main.type('bert’s plan')
  await change('local')
  expect(await openForm()).toBe('the first one’s plan')
  const again = await openBox()
  await expect.poll(again.text).toBe('the first one’s words')
  await again.tasks.until(() => document.querySelector('.task-edit')?.textContent === 'its better words')
})

test('a form is as it was left when its user is back whom the cloud has logged out, and gone for others', async () => {
  await main.click('[data-view="model"]')
  await main.click('添加供应商')
  await main.click('Base URL *')
  await main.type('https://relay.example')
  const written = () =>
    main.evaluate(() => [...document.querySelectorAll<HTMLInputElement>('.dialog input')].map(({ value }) => value))
  const before = await written()
  expect(before).toContain('https://relay.example')

  const end = app.cloud.disturb('GET /api/v1/auth/me', 401)
  await main.evaluate(() => window.kelvaron.authGetState())
  await main.until(() => document.querySelector('.login') !== null)
  end()
  expect(await main.text()).not.toContain('Base URL')
  await main.press('Escape')
  await logIn('local')
  await main.until(() => document.querySelector('.login') === null)
  expect(await main.text()).toContain('Base URL')
  expect(await written()).toEqual(before)

  await change('bert')
  await main.until(() => document.querySelector('.login') === null)
  expect(await written()).toEqual([])
})
