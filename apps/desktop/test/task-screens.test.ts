import { execFile } from 'node:child_process'
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { pathToFileURL } from 'node:url'
import { promisify } from 'node:util'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { findBrowser } from '../main/host/chromium/find-browser.ts'
import type { AppWindow } from './support/app-window.ts'
import { FAKE_AGENTS, launchApp, type RunningApp } from './support/launch-app.ts'
import { waitFor } from './support/wait-for.ts'

/** The task windows as a person uses them, beside a working agent. */

let app: RunningApp
let main: AppWindow
let tasks: AppWindow
let sessionId: string

beforeAll(async () => {
  app = await launchApp({ path: [FAKE_AGENTS] })
  main = await app.window('/main')
})

afterAll(() => app?.dispose())

beforeEach(async () => {
  const folder = join(app.home, 'weather')
  mkdirSync(folder, { recursive: true })
  sessionId = await main.evaluate(async (cwd) => {
    const meta = { cmd: 'claude' }
    const options = { kind: 'cli', initialCommand: 'claude', label: '天气服务', meta } as const
    const terminal = await window.kelvaron.shellSpawn(cwd, options)
    await window.kelvaron.openTaskWindow({ sessionId: terminal.sessionId })
    return terminal.sessionId
  }, folder)
  tasks = await app.window('/taskq-window')
  await tasks.until(
    () => document.activeElement?.matches('.compose__text') && document.querySelector('.tasks__list .empty') !== null,
  )
})

const titles = () => tasks.evaluate(() => [...document.querySelectorAll('.task__open')].map((row) => row.textContent))

async function edit(): Promise<void> {
  await tasks.click('li:last-child .task__more')
  await tasks.click('编辑')
  await tasks.until(() => document.activeElement?.matches('.task__form .task-edit'))
}

async function storedTitles(): Promise<string[]> {
  const { items } = await main.evaluate((id) => window.kelvaron.taskGet(id), sessionId)
  return items.map(({ title }) => title)
}

test('a task is written across a reload, done by the agent, and its result read', async () => {
  await tasks.type('修复时区')
  await tasks.reload()
  await tasks.until(() => document.querySelector('.compose__text')?.textContent === '修复时区')
  await tasks.type('错误 [slow 1]')
  await tasks.press('Enter')
  await tasks.until(() => document.querySelector('.badge--busy') !== null)
  await tasks.type('看一下 <b>索引</b>')
  await tasks.press('Enter')
  await tasks.until(() => document.querySelectorAll('.task--done').length === 2)
  expect(await titles()).toEqual(['修复时区错误 [slow 1]', '看一下 <b>索引</b>'])

  await tasks.click('.task__open')
  const detail = await app.window('/task-detail-window')
  const shows = (text: string) =>
    detail.until((wanted) => document.querySelector('.detail__text')?.textContent === wanted, text)
  await shows('修复时区错误 [slow 1]')
  expect(await detail.text()).toMatch(/执行总结\s+everything asked for is done\s+执行结果/)
  await detail.click('复制')
  await detail.until(() => document.body.textContent.includes('已复制'))
  expect(await detail.evaluate(() => navigator.clipboard.readText())).toMatch(/\n\neverything asked for is done$/)
  await detail.click('下一个任务')
  await shows('看一下 <b>索引</b>')
  // it follows its task
  await tasks.click('.compose__text')
  await tasks.type('再来 [slow 2]')
  await tasks.press('Enter')
  await tasks.until(() => document.querySelectorAll('.task').length === 3)
  await detail.click('下一个任务')
  await shows('再来 [slow 2]')
  await detail.until(() => document.body.textContent.includes('everything asked for is done'))
  // the page is dark, and other programs write on white
  const { copied, shown, shownThen } = await detail.evaluate(async () => {
    const colours = () => [...document.querySelectorAll('button')].map((button) => getComputedStyle(button).color)
    const nextFrame = () => new Promise(requestAnimationFrame)
    const shown = colours()
    getSelection()?.selectAllChildren(document.body)
    document.execCommand('copy')
    await nextFrame()
    await nextFrame()
    const shownThen = colours()
    const [item] = await navigator.clipboard.read()
    return { copied: await (await item?.getType('text/html'))?.text(), shown, shownThen }
  })
  expect(shownThen).toEqual(shown)
  expect(new Set(copied?.match(/(?<![\w-])(?:background-)?color: \w+\([^)]+\)/g))).toEqual(
    new Set(['color: rgb(0, 0, 0)']),
  )
  await detail.pressButton('close')
})

test('waiting tasks change places by mouse and by keyboard', async () => {
  await main.evaluate(async (id) => {
    const items = ['忙 [slow 60]', '一', '二', '三'].map((title) => ({ title }))
    await window.kelvaron.taskAddBulk(id, items)
  }, sessionId)
  await tasks.until(
    () => document.querySelector('.badge--busy') !== null && document.querySelectorAll('.task').length === 4,
  )
  // a notice may just have moved them
  await tasks.until(() => getComputedStyle(document.querySelector('.task')!).pointerEvents !== 'none')

  const middleOf = (row: number) =>
    tasks.evaluate((at) => {
      const box = document.querySelectorAll('.task')[at]?.getBoundingClientRect()
      return box ? { x: box.left + 120, y: box.top + box.height / 2 } : { x: 0, y: 0 }
    }, row)
  const mouse = (type: string, point: { x: number; y: number }) =>
    tasks.devtools('Input.dispatchMouseEvent', { type, ...point, button: 'left', buttons: 1, clickCount: 1 })
  let from = await middleOf(3)
  const pickUp = async () => {
    from = await middleOf(3)
    await mouse('mousePressed', from)
    await wait(1000) // a short press is a click
    return tasks.evaluate(() => document.querySelector('.tasks__list.is-drag') !== null)
  }
  // a notice may have moved the rows at that very moment
  while (!(await pickUp())) await mouse('mouseReleased', from)
  const to = await middleOf(1)
  await mouse('mouseMoved', { x: from.x, y: (from.y + to.y) / 2 })
  await mouse('mouseMoved', { x: to.x, y: to.y - 4 })
  await mouse('mouseReleased', { x: to.x, y: to.y - 4 })
  await waitFor(async () => (await storedTitles()).join() === '忙 [slow 60],三,一,二', 'the dragged order')
  // The click that ends a drag opens nothing.
  expect((await app.windows()).map(({ route }) => route)).not.toContain('/task-detail-window')

  await tasks.until(() => {
    const row = [...document.querySelectorAll<HTMLElement>('.task__open')].at(-1)
    row?.focus()
    return row !== undefined
  })
  await tasks.press('Alt+ArrowUp')
  await tasks.press('Alt+ArrowUp')
  await waitFor(async () => (await storedTitles()).join() === '忙 [slow 60],二,三,一', 'the order from the keyboard')
  await tasks.until(() => document.activeElement?.textContent === '二')
  await waitFor(async () => (await titles()).join() === (await storedTitles()).join(), 'the same order on the page')
})

test('an unsaved edit survives Escape and the list of another terminal, and its window shows it once saved', async () => {
  const other = await main.evaluate(async () => {
    const options = { kind: 'cli', initialCommand: 'claude', label: '管理后台', meta: { cmd: 'claude' } } as const
    return (await window.kelvaron.shellSpawn('', options)).sessionId
  })
  const show = async (terminal: string, label: string) => {
    await tasks.evaluate((id) => window.kelvaron.taskWindowSelectSession(id), terminal)
    await tasks.until((name) => document.querySelector('.picker')?.textContent?.includes(name), label)
    // the main window follows, and says so to the task window
    await main.until(
      (name) => document.querySelector('[role="tab"][aria-selected="true"]')?.textContent?.includes(name),
      label,
    )
  }
  await show(sessionId, '天气服务')
  await main.evaluate(async (id) => {
    await window.kelvaron.taskAddBulk(id, [{ title: '忙 [slow 60]' }, { title: '时区', detail: '改时区' }])
  }, sessionId)
  await tasks.click('li:last-child .task__open')
  const detail = await app.window('/task-detail-window')
  await edit()
  await tasks.press('Escape')
  await tasks.until(() => document.querySelector('.task__form') === null)

  await edit()
  await tasks.click('.task__form input')
  await tasks.press('End')
  await tasks.type('和夏令时')
  await tasks.click('.task-edit')
  await tasks.press('End')
  await tasks.type('，再测试')
  await tasks.press('Escape')
  await show(other, '管理后台')
  await tasks.until(() => document.querySelector('.task__form') === null)
  // its window goes on without the list
  const { items } = await main.evaluate((id) => window.kelvaron.taskGet(id), sessionId)
  await main.evaluate((...args) => window.kelvaron.taskSetPaused(...args, true), sessionId, items[1]?.id ?? '')
  await detail.until(() => document.querySelector('.detail__facts .badge')?.textContent === '已暂停')
  await show(sessionId, '天气服务')
  await tasks.until(() => document.querySelector('.task-edit')?.textContent === '改时区，再测试')
  expect((await tasks.state()).visible).toBe(true)
  await tasks.click('保存')
  await tasks.until(() => document.querySelector('.task__form') === null)
  expect(await storedTitles()).toContain('时区和夏令时')
  await detail.until(() => document.querySelector('.detail__text')?.textContent === '改时区，再测试')
  expect(await detail.text()).toContain('时区和夏令时')
  await main.evaluate((...args) => window.kelvaron.taskRemove(...args), sessionId, items[1]?.id ?? '')
  await detail.until(() => document.querySelector('.detail__facts .badge')?.textContent === '已不在清单里')
  await detail.pressButton('close')
})

test('what the phone has written is replaced only by somebody who knows of it', async () => {
  const { items } = await main.evaluate(async (id) => {
    await window.kelvaron.taskAddBulk(id, [{ title: '忙 [slow 60]' }, { title: '改时区', detail: '改时区' }])
    return window.kelvaron.taskGet(id)
  }, sessionId)
  const task = { sessionId, taskId: items[1]?.id }
  const phone = app.cloud.relay
  const formSays = (text: string) =>
    tasks.until((wanted) => document.querySelector('.task-edit')?.textContent === wanted, text)
  await edit()
  await phone.request('task:update', { ...task, detail: '改夏令时' })
  await formSays('改夏令时')
  await tasks.until(() => document.activeElement?.matches('.task-edit'))
  await tasks.type('，再测试')
  await phone.request('task:update', { ...task, detail: '先别改' })
  await tasks.click('保存')
  await tasks.until(() => document.body.textContent.includes('刚在别处改成了「先别改」'))
  expect(await storedTitles()).toEqual(['忙 [slow 60]', '先别改'])
  expect(await phone.request('task:remove', task)).toMatchObject({ ok: false })
  await formSays('改夏令时，再测试')
  await tasks.click('保存')
  await tasks.until(() => document.querySelector('.task__form') === null)
  expect(await storedTitles()).toEqual(['忙 [slow 60]', '改夏令时，再测试'])
})

test('a press at the moment when a notice moves the rows hits none of them', async () => {
  await main.evaluate(async (id) => {
    await window.kelvaron.taskAddBulk(id, [{ title: '忙 [slow 60]' }, { title: '留着' }, { title: '删掉' }])
  }, sessionId)
  await tasks.until(() => document.querySelectorAll('.task').length === 3)
  await tasks.click('li:last-child input')
  const hits = await tasks.evaluate(async () => {
    const { x, y } = document.querySelector('li:last-child .task__more')!.getBoundingClientRect()
    const hit = () => document.elementFromPoint(x + 5, y + 5)?.closest<HTMLElement>('[data-task-id]')?.textContent ?? ''
    const before = hit()
    document.querySelector<HTMLElement>('[aria-label="删除勾选的 1 项任务"]')!.click()
    for (let frame = 0; frame < 3; frame++) await new Promise(requestAnimationFrame)
    const atOnce = hit()
    await new Promise((resolve) => setTimeout(resolve, 400))
    return [before, atOnce, hit()]
  })
  expect(hits).toEqual([expect.stringContaining('删掉'), '', expect.stringContaining('留着')])
})

test('in the narrowest window, menus and questions stay whole', async () => {
  await main.evaluate(async (id) => {
    await window.kelvaron.shellRename(id, '一个名字很长的终端：订单服务重构与回归测试')
    // the agent may begin with the first at any moment, and it can't be edited then
    await window.kelvaron.taskAddBulk(id, [{ title: '忙 [slow 60]' }, { title: '改时区' }])
  }, sessionId)
  const { width } = await tasks.bounds()
  await tasks.place({ width: 320 })
  await tasks.until(() => innerWidth === 320)
  /** All of them lie within the other one. */
  const lie = (inner: string, outer: string) =>
    tasks.until(
      (...selectors) => {
        const [boxes, [around]] = selectors.map((selector) =>
          [...document.querySelectorAll(selector)].map((element) => element.getBoundingClientRect()),
        )
        return boxes?.length && around && boxes.every(({ left, right }) => left >= around.left && right <= around.right)
      },
      inner,
      outer,
    )
  await tasks.click('.picker')
  await lie('.picker-menu [aria-checked]', '.win')
  await tasks.press('Escape')
  await edit()
  await tasks.type('，再测试')
  await tasks.press('Escape')
  await lie('.dialog__foot button', '.dialog')
  await tasks.click('放弃保存')
  await tasks.place({ width })
})

test('a corrected task says only the new words, and what was stopped waits for 继续', async () => {
  await tasks.type('忙 [slow 60]')
  await tasks.press('Enter')
  await tasks.type('清空数据库')
  await tasks.press('Enter')
  await tasks.until(
    () => document.querySelectorAll('.task').length === 2 && document.querySelector('.badge--busy') !== null,
  )
  await tasks.click('li:last-child .task__more')
  await tasks.click('编辑')
  await tasks.until(() => document.activeElement?.matches('.task-edit'))
  await tasks.press('Control+a')
  await tasks.type('只列出表')
  await tasks.click('保存')
  await waitFor(async () => (await storedTitles()).join() === '忙 [slow 60],只列出表', 'the new title')

  await tasks.click('停止')
  await tasks.until(() => document.querySelectorAll('.badge--busy').length === 0)
  await tasks.click('.compose__text')
  await tasks.type('新的')
  await tasks.press('Enter')
  await tasks.until(() => document.querySelectorAll('.task--done').length === 1)
  const states = () =>
    tasks.evaluate(() => [...document.querySelectorAll('.task .badge')].map((one) => one.textContent))
  expect(await states()).toEqual(['已中止', '已暂停', '已完成'])
  await tasks.click('继续')
  await tasks.until(() => document.querySelectorAll('.task--done').length === 2)

  await tasks.click('[aria-label^="清空已完成"]')
  await tasks.until(() =>
    /以来的 3 项已完成任务（含 1 项已中止）/.test(document.querySelector('.notice')?.textContent ?? ''),
  )
  await tasks.click('删除')
  await waitFor(async () => (await storedTitles()).length === 0, 'the cleared list')

  // its turn comes while it is being corrected
  for (const title of ['先做 [run true]', '后做']) {
    await tasks.click('.compose__text')
    await tasks.type(title)
    await tasks.press('Enter')
  }
  await tasks.until(() => document.querySelector('.notice')?.textContent?.includes('请到终端处理'))
  await tasks.click('li:last-child .task__more')
  await tasks.click('编辑')
  await tasks.until(() => document.activeElement?.matches('.task-edit'))
  await tasks.type('，慢一点')
  await main.evaluate((id) => window.kelvaron.shellStdin(id, '1'), sessionId)
  await tasks.until(() => document.querySelector('.notice')?.textContent?.includes('队列在等你改完「后做」'))
  expect(await states()).toEqual(['已完成', '排队中'])
  await tasks.click('保存')
  await tasks.until(() => document.querySelectorAll('.task--done').length === 2)
  expect(await storedTitles()).toEqual(['先做 [run true]', '后做，慢一点'])
})

test('a double click that closes a form doesn’t press what moves under the pointer', async () => {
  await main.evaluate(async (id) => {
    const items = Array.from({ length: 9 }, (_, at) => ({ title: `任务 ${at}`, detail: `任务 ${at}` }))
    await window.kelvaron.taskAddBulk(id, [{ title: '忙 [slow 600]' }, ...items])
  }, sessionId)
  await tasks.click('li:nth-child(3) .task__more')
  await tasks.click('编辑')
  await tasks.until(() => document.activeElement?.matches('.task-edit'))
  await tasks.evaluate(() => {
    const list = document.querySelector<HTMLElement>('.tasks__list')
    list?.addEventListener('click', ({ detail }) => {
      list.dataset.clicks = `${list.dataset.clicks ?? ''}${detail}`
    })
  })
  await tasks.click('取消', { count: 2 })
  await tasks.until(() => document.querySelector('.task__form') === null)
  expect(await tasks.evaluate(() => document.querySelector<HTMLElement>('.tasks__list')?.dataset.clicks)).toBe('1')
})

test('a task goes to another terminal by the keyboard, wherever the pointer rests', async () => {
  const other = await main.evaluate(
    async (id, folder) => {
      await window.kelvaron.taskAddBulk(id, [{ title: '忙 [slow 600]' }, { title: '别处 [slow 600]' }])
      const options = { kind: 'cli', initialCommand: 'claude', label: '管理后台', meta: { cmd: 'claude' } } as const
      return (await window.kelvaron.shellSpawn(folder, options)).sessionId
    },
    sessionId,
    join(app.home, 'weather'),
  )
  await tasks.click('li:last-child .task__more')
  await tasks.click('迁移')
  await tasks.until(() => document.querySelector('[aria-label="迁移"] button') !== null)
  await tasks.press('ArrowRight')
  await tasks.press('End')
  await tasks.devtools('Input.dispatchMouseEvent', { type: 'mouseMoved', x: 5, y: 5 })
  await wait(300) // without the keyboard in it, the list would be gone
  await tasks.press('Enter')
  await main.until(async (id) => (await window.kelvaron.taskGet(id)).items[0]?.title === '别处 [slow 600]', other)
})

test('a menu stands while the page still wants to show the end of the list, and goes when its user scrolls', async () => {
  await main.evaluate(async (id) => {
    const rest = Array.from({ length: 40 }, (_, at) => ({ title: `任务 ${at}` }))
    await window.kelvaron.taskAddBulk(id, [{ title: '忙 [slow 600]' }, ...rest])
  }, sessionId)
  await tasks.until(() => document.querySelectorAll('.task').length === 41)
  // as on a busy machine, whose next frames come late
  await tasks.evaluate(() => {
    const late: FrameRequestCallback[] = []
    const frame = window.requestAnimationFrame
    window.requestAnimationFrame = (draw) => late.push(draw)
    const showFrames = async (count: number) => {
      for (let shown = 0; shown < count; shown++) {
        const time = await new Promise<number>((resolve) => frame.call(window, resolve))
        for (const draw of late.splice(0)) draw(time)
      }
      window.requestAnimationFrame = frame
    }
    Object.assign(window, { showFrames })
  })
  await tasks.type('最后一件')
  await tasks.press('Enter')
  await tasks.until(() => document.querySelectorAll('.task').length === 42)
  await tasks.click('li:nth-child(3) .task__more')
  const isOpen = await tasks.evaluate(async () => {
    await (window as unknown as { showFrames(count: number): Promise<void> }).showFrames(10)
    return document.querySelector('.task-menu') !== null
  })
  expect(isOpen).toBe(true)
  const { x, y } = await tasks.evaluate(() => {
    const box = document.querySelector('.tasks__list')?.getBoundingClientRect()
    return box ? { x: box.left + 40, y: box.top + 40 } : { x: 0, y: 0 }
  })
  await tasks.devtools('Input.dispatchMouseEvent', { type: 'mouseWheel', x, y, deltaX: 0, deltaY: 100 })
  await tasks.until(() => document.querySelector('.task-menu') === null)
})

test('a list that was scrolled stays where it is when a task ends', async () => {
  await main.evaluate(async (id) => {
    // the second never ends beside the next tests, which count what was done
    const items = ['先做 [slow 3]', '再做 [slow 600]', ...Array.from({ length: 40 }, (_, at) => `任务 ${at}`)]
    await window.kelvaron.taskAddBulk(
      id,
      items.map((title) => ({ title })),
    )
  }, sessionId)
  const list = () => {
    const element = document.querySelector('.tasks__list')
    return element ? { top: element.scrollTop, end: element.scrollHeight - element.clientHeight } : { top: 0, end: 0 }
  }
  await tasks.until(() => document.querySelectorAll('.task').length === 42)
  await waitFor(async () => {
    const { top, end } = await tasks.evaluate(list)
    return end > 0 && top > end - 8
  }, 'the end of the list')
  await tasks.evaluate(() => document.querySelector('.tasks__list')?.scrollTo(0, 40))
  await tasks.until(() => document.querySelector('.task--done') !== null)
  await tasks.until(() => document.querySelectorAll('.task')[1]?.querySelector('.badge--busy') != null)
  await tasks.evaluate(() => new Promise((drawn) => setTimeout(drawn, 200)))
  expect((await tasks.evaluate(list)).top).toBe(40)
})

test('what is wrong with a requirements file is told until the window is closed', async () => {
  const tells = (isTold: boolean) =>
    tasks.until((wanted) => (document.querySelector('.tasks__error') !== null) === wanted, isTold)
  await tasks.evaluate(() => {
    const input = document.querySelector<HTMLInputElement>('.compose [type="file"]')
    const chosen = new DataTransfer()
    chosen.items.add(new File([], '空.md'))
    if (input) input.files = chosen.files
    input?.dispatchEvent(new Event('change', { bubbles: true }))
  })
  await tells(true)
  await tasks.click('[aria-label^="关闭任务清单窗口"]')
  await tells(false)
})

test('a task keeps the keyboard on its way through a long list', async () => {
  await main.evaluate(async (id) => {
    const titles = ['忙 [slow 60]', ...Array.from({ length: 50 }, (_, at) => `任务 ${at}`)]
    await window.kelvaron.taskAddBulk(
      id,
      titles.map((title) => ({ title })),
    )
  }, sessionId)
  await tasks.until(() => {
    const row = document.querySelectorAll<HTMLElement>('.task__open')[50]
    row?.focus()
    return row !== undefined
  })
  for (const place of [49, 48]) {
    await tasks.press('Alt+ArrowUp')
    await tasks.until(
      (at) =>
        document.activeElement?.textContent === '任务 49' &&
        document.querySelectorAll('.task__open')[at] === document.activeElement,
      place,
    )
  }
  expect((await storedTitles()).slice(48)).toEqual(['任务 49', '任务 47', '任务 48'])

  // nor does it jump to and fro under a key that is held down
  await tasks.evaluate(() => {
    const places: number[] = []
    const look = () => {
      const place = [...document.querySelectorAll('.task__open')].findIndex((row) => row.textContent === '任务 49')
      if (place !== places.at(-1)) places.push(place)
      document.body.dataset.places = places.join()
    }
    new MutationObserver(look).observe(document.querySelector('.tasks__list') ?? document.body, {
      childList: true,
      subtree: true,
    })
  })
  await Promise.all(Array.from({ length: 10 }, () => tasks.press('Alt+ArrowUp')))
  await waitFor(async () => (await storedTitles())[38] === '任务 49', 'the task ten places further up')
  await tasks.until(() => document.body.dataset.places?.endsWith('38'))
  const places = await tasks.evaluate(() => document.body.dataset.places?.split(',').map(Number) ?? [])
  expect(places).toEqual(places.toSorted((a, b) => b - a))
})

test('a closed terminal takes no tasks, and what was being written stays', async () => {
  await tasks.type('写到一半')
  await main.evaluate((id) => window.kelvaron.shellKill(id), sessionId)
  await tasks.until(() => document.querySelector('.notice')?.textContent?.includes('已经关闭'))
  await tasks.press('Enter')
  const box = await tasks.evaluate(() => ({
    text: document.querySelector('.compose__text')?.textContent,
    canSend: document.querySelector<HTMLButtonElement>('.compose .btn--primary')?.disabled === false,
  }))
  expect(box).toEqual({ text: '写到一半', canSend: false })
  expect(await tasks.text()).not.toContain('按 Enter 交给终端')
  expect(await storedTitles()).toEqual([])
})

test('a terminal that starts anew behind another one keeps its place in the task window', async () => {
  const [shell, next] = await main.evaluate(
    async (replaces, cwd) => {
      const shell = await window.kelvaron.shellSpawn(cwd, { kind: 'local', label: '前面的' })
      const options = { kind: 'cli', initialCommand: 'claude', label: '天气服务', meta: { cmd: 'claude' } } as const
      const next = await window.kelvaron.shellSpawn(cwd, { ...options, replaces, continues: true })
      return [shell.sessionId, next.sessionId]
    },
    sessionId,
    join(app.home, 'weather'),
  )
  await main.until(async (id) => (await window.kelvaron.taskWindowSessions()).current === id, next)
  await tasks.until(() => document.querySelector('.compose') && !document.body.textContent.includes('已经关闭'))
  await main.evaluate((id) => window.kelvaron.shellKill(id), shell)
})

test('what an agent did becomes a day report with its picture in it', async () => {
  const picture = readFileSync(join(import.meta.dirname, '../assets/icon.png'), 'base64')
  await main.evaluate(
    async (id, base64) => {
      const { url: fileUrl, filePath } = await window.kelvaron.saveAttachment({ base64, mimeType: 'image/png' })
      const image = { name: 'logo.png', fileUrl, filePath }
      const parts = [{ kind: 'text', text: '换成这个图标：' } as const, { kind: 'img', ...image } as const]
      await window.kelvaron.taskAddBulk(id, [
        { title: '换图标', detail: '换成这个图标：', images: [image], parts },
        { title: '修复时区' },
      ])
    },
    sessionId,
    picture,
  )
  await tasks.until(() => document.querySelectorAll('.task--done').length === 2)

  const records = await main.until(async () => {
    const found = await window.kelvaron.reportRecords(1)
    return found?.[0]?.rounds.length === 2 && found
  })
  const rounds = [{ tokens: { input: 100, output: 20 } }, { model: 'claude-scripted' }]
  expect(records[0]).toMatchObject({ sessionId, project: 'weather', model: 'claude-scripted', rounds })

  const { filePath = '' } = await main.evaluate((id) => window.kelvaron.reportSessionDoc(id), sessionId)
  expect(app.opened()).toContain(filePath)
  const page = await openInBrowser(filePath)
  expect(page).toMatchObject({ text: expect.stringContaining('换图标'), pictureWidths: [512] })
  expect(page.text).not.toContain('TASK_DONE')
})

test('a day report is made, read and cleared, and the statistics add up', async () => {
  const opened = app.opened().length

  await main.click('[aria-label="编程报告"]')
  await main.click('刷新生成今日日报')
  await main.until(() => document.querySelector('.legend__message')?.textContent?.includes('已生成'))
  await main.until(async () => {
    const records = (await window.kelvaron.reportRecords(1)) ?? []
    const rounds = records.flatMap((record) => record.rounds)
    const figures = `${new Date().toLocaleDateString('sv')}今天${records.length} 场会话 · ${rounds.length} 轮`
    if (document.querySelector('.report-row')?.textContent?.includes(figures)) return true
    // an agent of the tests before has ended a round since the report was made
    document.querySelector<HTMLButtonElement>('[aria-label="刷新生成今日日报"]:enabled')?.click()
    return false
  })
  expect(await main.evaluate(() => document.querySelectorAll('.month__days button[tabindex="0"]').length)).toBe(1)
  await main.click('.report-row__text')
  await waitFor(() => app.opened().length > opened, 'the report in the browser')

  await main.click('[aria-label^="打开统计页"]')
  await main.until(async () => {
    const records = (await window.kelvaron.reportRecords(1)) ?? []
    const used = records.flatMap(({ rounds }) =>
      rounds.map(({ tokens }) => (tokens?.input ?? 0) + (tokens?.output ?? 0)),
    )
    const tokens = used.reduce((sum, count) => sum + count, 0)
    const figures = [...document.querySelectorAll('.figures dd')].map((figure) => figure.textContent)
    const isRight =
      figures[0] === '1' && figures[1] === `${records.length}` && figures[3] === tokens.toLocaleString('en')
    // agents tell what a round took a moment after its end
    if (!isRight) document.querySelector<HTMLButtonElement>('[aria-label="刷新统计数据"]:enabled')?.click()
    return isRight && tokens > 0
  })

  await main.click('编程统计')
  const clear = async () => {
    await main.click('.project [title="更多操作"]')
    await main.click('[role="menuitem"]')
    await main.click('.dialog .btn--danger')
  }
  const mend = app.cloud.disturb('GET /api/v1/report/days', 502)
  await clear()
  await main.until(() => document.querySelector('.dialog [role="alert"]')?.textContent === '清空失败')
  mend()
  await main.click('.dialog .btn--danger')
  await main.until(() => document.querySelector('.notice')?.textContent === '已清空 1 篇日报')
  await clear()
  await main.until(() => document.querySelector('.notice')?.textContent?.endsWith('无需清空'))
})

/** What the user's browser makes of a saved page. */
async function openInBrowser(file: string): Promise<{ text: string; pictureWidths: number[] }> {
  const frame = join(app.home, 'frame.html')
  writeFileSync(
    frame,
    `<iframe src="${pathToFileURL(file)}" onload="const page = this.contentDocument; document.title = JSON.stringify({
      text: page.body.innerText, pictureWidths: [...page.images].map((image) => image.naturalWidth) })"></iframe>`,
  )
  const options = ['--headless', '--no-sandbox', '--allow-file-access-from-files', '--dump-dom']
  const profile = `--user-data-dir=${join(app.home, 'browser')}`
  const { stdout } = await promisify(execFile)(findBrowser()!, [...options, profile, pathToFileURL(frame).href])
  return JSON.parse(/<title>(.*?)<\/title>/s.exec(stdout)![1]!)
}
