import type { ScheduledPlan } from '@kelvaron/shared'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import type { AppWindow } from './support/app-window.ts'
import { FAKE_AGENTS, launchApp, type RunningApp } from './support/launch-app.ts'

/** Plans as a person writes them, in a real browser. */

const PICTURE = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNkYPhfDwAChwGA60e6kgAAAABJRU5ErkJggg=='

let app: RunningApp
let page: AppWindow

beforeAll(async () => {
  app = await launchApp({ path: [FAKE_AGENTS], args: ['--show'] })
  page = await app.window('/main')
  await page.click('[data-view="schedule"]')
  await page.until(() => document.body.textContent.includes('还没有定时任务'))
})

afterAll(() => app?.dispose())

beforeEach(async () => {
  await page.evaluate(async () => {
    const { plans } = await window.kelvaron.planList()
    for (const { id } of plans) await window.kelvaron.planDelete(id)
    localStorage.clear()
  })
  await page.until(() => document.querySelector('.plan, .editor') === null)
})

async function startNew(): Promise<void> {
  await page.click('新建任务')
  await isWriting(0)
}

const isWriting = (block: number) =>
  page.until(
    (index) =>
      document.activeElement?.matches('.compose__text') &&
      document.activeElement.closest<HTMLElement>('.block')?.dataset.block === index,
    String(block),
  )

/** Gives the clipboard's content to whatever is written in. */
const paste = (texts: Record<string, string>, ...files: string[]) =>
  page.evaluate(
    (types, names, base64) => {
      const clipboardData = new DataTransfer()
      for (const [type, text] of Object.entries(types)) clipboardData.setData(type, text)
      const bytes = Uint8Array.from(atob(base64), (sign) => sign.charCodeAt(0))
      for (const name of names) clipboardData.items.add(new File([bytes], name, { type: 'image/png' }))
      const event = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true })
      document.activeElement?.dispatchEvent(event)
    },
    texts,
    files,
    PICTURE,
  )

async function save(): Promise<ScheduledPlan> {
  await page.click('.editor__head .btn--primary')
  await page.until(() => document.querySelector('.editor') === null)
  const { plans } = await page.evaluate(() => window.kelvaron.planList())
  return plans.at(-1)!
}

const partsOf = (plan: ScheduledPlan, task = 0) =>
  plan.tasks[task]?.parts
    ?.map((part) => (part.kind === 'img' ? part.filePath.replace(/^.*_/, '') : part.text))
    .join('|')

async function setFolder(): Promise<void> {
  await page.click('[aria-label="执行目录"]')
  await page.type(app.home)
}

const date = () => page.evaluate(() => document.querySelector<HTMLInputElement>('.when__date > input')?.value)

async function setDate(day: string): Promise<void> {
  await page.click('.when__date > input')
  await page.press('Escape')
  await page.evaluate((value) => {
    const field = document.querySelector<HTMLInputElement>('.when__date > input')
    Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value')?.set?.call(field, value)
    field?.dispatchEvent(new Event('input', { bubbles: true }))
  }, day)
}

test('words, lines and pictures of a task are stored in their order, and open again as they were', async () => {
  await startNew()
  await page.type('照着')
  await paste({}, 'a.png', 'b.png')
  // still on their way while the writing goes on
  await page.type('改')
  await page.press('Enter')
  await page.type('再跑测试')
  await paste({ 'text/html': '<b>全部</b>', 'text/plain': '全部' })
  await setFolder()
  const plan = await save()
  expect(plan.tasks[0]).toMatchObject({ title: '照着改', detail: '照着改\n再跑测试全部' })
  expect(partsOf(plan)).toBe('照着|a.png|b.png|改|\n|再跑测试|全部')

  // whoever only looks has changed nothing, and isn't asked
  await page.click('.plan__open')
  await page.click('.block__text')
  await isWriting(0)
  await page.press('Escape')
  await page.until(() => document.querySelector('.block__text[role="button"] .token--image') !== null)
  await page.press('Escape')
  await page.until(() => document.querySelector('.editor') === null)
})

test('chips are copied as words, and what is dropped changes nothing', async () => {
  await startNew()
  await paste({}, 'a.png')
  await page.until(() => document.querySelector('.block [data-img-name]') !== null)
  const chip = await page.evaluate(() => document.querySelector<HTMLElement>('.block [data-img-name]')?.outerHTML ?? '')
  expect(chip).not.toContain(app.dataFolder)
  await page.click('.blocks__add')
  await isWriting(1)
  await paste({ 'text/html': chip, 'text/plain': '图 a.png' })
  await page.evaluate(() => {
    const dataTransfer = new DataTransfer()
    dataTransfer.setData('text/plain', '0')
    document.activeElement?.dispatchEvent(new DragEvent('drop', { dataTransfer, bubbles: true, cancelable: true }))
  })
  await setFolder()
  const plan = await save()
  expect(plan.tasks.map(({ detail, images }) => [detail, images?.length ?? 0])).toEqual([
    ['', 1],
    ['图 a.png', 0],
  ])
})

test('what was not saved is there again after a reload, until it is saved', async () => {
  await startNew()
  await page.type('查清楚构建失败')
  await page.press('Escape')
  await page.press('Escape')
  await page.click('放弃保存')
  await page.reload()
  await page.click('[data-view="schedule"]')
  await page.click('新建任务')
  await page.until(() => document.querySelector('.editor .chip')?.textContent === '已恢复上次草稿')
  await setFolder()
  expect((await save()).name).toBe('查清楚构建失败')
  await startNew()
  expect(await page.text()).not.toContain('已恢复上次草稿')
  await page.press('Escape')
  await page.press('Escape')
})

test('a plan that is over runs again with a new date', async () => {
  await page.evaluate(() =>
    window.kelvaron.planCreate({
      name: '发布说明',
      kind: 'cli_run',
      trigger: { kind: 'once', time: '09:00', date: '2020-01-02' },
      cli: { cmd: 'claude' },
      cwd: '/tmp',
      tasks: [{ title: '写', detail: '写' }],
    }),
  )
  await page.evaluate(async () => {
    const [plan] = (await window.kelvaron.planList()).plans
    await window.kelvaron.planToggle(plan!.id, false)
  })
  await page.click('.fold--form')
  await page.click('.plan__open')
  expect(await save()).not.toHaveProperty('nextFireAt')
  await page.until(() => document.querySelector('.toast--warn')?.textContent?.includes('执行时间已过'))

  await page.click('.plan__open')
  await setDate('2099-01-02')
  expect(await save()).toMatchObject({ enabled: true, nextFireAt: new Date('2099-01-02T09:00').getTime() })
})

test('a new plan is for the next time that the clock shows its hour, until a date is chosen', async () => {
  await page.evaluate(() => {
    const now = Date.now
    const ahead = new Date('2099-03-05T23:40').getTime() - now()
    Date.now = () => now() + ahead
  })
  const set = async (part: string, value: string) => {
    await page.click(`[aria-label="${part}"]`)
    await page.click(`${value} ${part}`)
    await page.until(
      (label, chosen) => document.querySelector(`[aria-label="${label}"]`)?.textContent?.includes(chosen),
      part,
      value,
    )
  }
  await startNew()
  expect(await date()).toBe('2099-03-06')
  await set('时', '23')
  await set('分', '55')
  expect(await date()).toBe('2099-03-05')
  await set('时', '02')
  expect(await date()).toBe('2099-03-06')
  await setDate('2099-03-09')
  await set('时', '23')
  expect(await date()).toBe('2099-03-09')
  await page.reload()
  await page.click('[data-view="schedule"]')
})

test('tasks that become a plan leave their queue once it is saved, and not before', async () => {
  const sessionId = await page.evaluate(async (cwd) => {
    const options = { kind: 'cli', initialCommand: 'claude', label: '订单服务', meta: { cmd: 'claude' } } as const
    const { sessionId: id } = await window.kelvaron.shellSpawn(cwd, options)
    await window.kelvaron.taskAddBulk(id, [{ title: '先忙着 [slow 600]' }, { title: '更新依赖' }, { title: '写说明' }])
    return id
  }, app.home)
  const queued = () =>
    page.evaluate(
      async (id) =>
        (await window.kelvaron.taskGet(id)).items.filter(({ status }) => status === 'queued').map((task) => task.id),
      sessionId,
    )
  await page.until(async (id) => (await window.kelvaron.taskGet(id)).items[0]?.status === 'executing', sessionId)
  const [taken = '', left = ''] = await queued()
  const convert = (task = taken) =>
    page.evaluate(
      (id, taskId, cwd) =>
        window.kelvaron.taskWindowConvertSchedule({
          items: [{ title: '更新依赖', detail: '', images: [] }],
          cwd,
          cliCmd: 'claude',
          source: { sessionId: id, taskIds: [taskId] },
        }),
      sessionId,
      task,
      app.home,
    )
  await convert()
  await page.until(() => document.querySelector('.block__text')?.textContent === '更新依赖')
  await page.press('Escape')
  await page.until(() => document.querySelector('.editor') === null)
  expect(await queued()).toEqual([taken, left])

  await convert()
  await page.until(() => document.querySelector('.block__text')?.textContent === '更新依赖')
  expect((await save()).tasks).toMatchObject([{ title: '更新依赖' }])
  await page.until(
    async (id, gone) => (await window.kelvaron.taskGet(id)).items.every((task) => task.id !== gone),
    sessionId,
    taken,
  )
  expect(await queued()).toEqual([left])

  // done while the plan is written
  await convert(left)
  await page.until(() => document.querySelector('.block__text')?.textContent === '更新依赖')
  await page.evaluate((id, taskId) => window.kelvaron.taskMarkDone(id, [taskId]), sessionId, left)
  await save()
  await page.until(() => document.body.textContent?.includes('其中 1 项已在原来的清单里执行'))
  const { items } = await page.evaluate((id) => window.kelvaron.taskGet(id), sessionId)
  expect(items.find(({ id }) => id === left)?.status).toBe('done')
})

test('tasks wait while a plan is made of them, wherever their user looks, and the next ones can become a plan too', async () => {
  const sessionId = await page.evaluate(async (cwd) => {
    const options = { kind: 'cli', initialCommand: 'claude', label: '天气服务', meta: { cmd: 'claude' } } as const
    const { sessionId: id } = await window.kelvaron.shellSpawn(cwd, options)
    await window.kelvaron.openTaskWindow({ sessionId: id })
    return id
  }, app.home)
  const tasks = await app.window('/taskq-window')
  const add = (...titles: string[]) =>
    page.evaluate(
      (id, items) => window.kelvaron.taskAddBulk(id, items),
      sessionId,
      titles.map((title) => ({ title })),
    )
  const convert = async (title: string) => {
    await tasks.click(`[aria-label="勾选：${title}"]`)
    await tasks.click('[aria-label^="把勾选的 1 条"]')
    await page.until((text) => document.querySelector('.block__text')?.textContent === text, title)
  }
  await add('先做', '今晚做')
  await page.evaluate((id) => window.kelvaron.taskPauseQueue(id), sessionId)
  await convert('今晚做')
  await page.click('[data-view="terminal"]')
  await page.evaluate((id) => window.kelvaron.taskResumeQueue(id), sessionId)
  await page.until(async (id) => (await window.kelvaron.taskGet(id)).waitsFor === 'edit', sessionId)
  await page.evaluate((id) => window.kelvaron.openTaskWindow({ sessionId: id }), sessionId)
  await tasks.until(() => document.querySelector('.notice')?.textContent?.includes('「今晚做」正在编辑或转为定时任务'))
  await page.click('[data-view="schedule"]')
  await save()
  await tasks.until(() => document.querySelectorAll('.task').length === 1)

  await add('再做 [slow 600]', '明晚做')
  await convert('明晚做')
  await save()
})

test('a reminder with times of its own keeps them when only its text is changed', async () => {
  const headers = { 'content-type': 'application/json', authorization: `Bearer ${app.cloud.loginToken()}` }
  const address = `${app.cloud.url}/api/v1/scheduler/tasks`
  const body = JSON.stringify({ cron: '*/20 9-18 * * *', prompt: '喝水', recurring: true })
  await fetch(address, { method: 'POST', headers, body })
  await page.reload()
  await page.click('[data-view="schedule"]')
  await page.click('喝水')
  await page.until(() => document.activeElement?.matches('textarea'))
  await page.press('Control+a')
  await page.type('站起来走两步')
  await page.click('.drawer .btn--primary')
  await page.until(() => document.querySelector('.drawer') === null)
  await page.until(() => document.querySelector('.plan__open')?.textContent === '站起来走两步')
  const list = await (await fetch(address, { headers })).json()
  expect(list).toMatchObject([{ cron: '*/20 9-18 * * *', prompt: '站起来走两步', recurring: true }])

  // Enter answers a question about deleting with no
  await page.evaluate(() => document.querySelector<HTMLElement>('[aria-label="删除"]')?.click())
  await page.until(() => document.querySelector('.dialog')?.contains(document.activeElement))
  await page.press('Enter')
  await page.until(() => document.querySelector('.dialog') === null)
  expect(await (await fetch(address, { headers })).json()).toEqual(list)
})
