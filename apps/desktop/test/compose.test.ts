import type { TaskItem } from '@kelvaron/shared'
import { afterAll, beforeAll, beforeEach, describe, expect, test } from 'vitest'
import type { AppWindow } from './support/app-window.ts'
import { FAKE_AGENTS, launchApp, type RunningApp } from './support/launch-app.ts'
import { waitFor } from './support/wait-for.ts'

/** Writing tasks the way a person does: with keys, an input method and the clipboard, in a real browser. */

const PICTURE = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNkYPhfDwAChwGA60e6kgAAAABJRU5ErkJggg=='

let app: RunningApp
let page: AppWindow
let orders: string
let admin: string

beforeAll(async () => {
  app = await launch()
  orders = await openTerminal(NAMES.orders)
  admin = await openTerminal(NAMES.admin)
  page = await openBox(orders)
  // With a busy agent, the tasks that follow wait and can be edited.
  await page.type('先忙着 [slow 600]')
  await page.press('Enter')
  await page.until(() => document.querySelector('.badge--busy') !== null)
})

afterAll(() => app?.dispose())

beforeEach(async () => {
  for (const terminal of ['admin', 'orders'] as const) {
    await show(terminal)
    await pressCommand('a', 'selectAll')
    await page.press('Backspace')
  }
})

function launch(folders: { home?: string; dataFolder?: string } = {}): Promise<RunningApp> {
  return launchApp({ ...folders, path: [FAKE_AGENTS] })
}

async function openTerminal(label: string): Promise<string> {
  const main = await app.window('/main')
  const { sessionId } = await main.evaluate(
    (name) =>
      window.kelvaron.shellSpawn('', { kind: 'cli', initialCommand: 'claude', label: name, meta: { cmd: 'claude' } }),
    label,
  )
  return sessionId
}

async function openBox(sessionId: string): Promise<AppWindow> {
  const main = await app.window('/main')
  await main.evaluate((id) => window.kelvaron.openTaskWindow({ sessionId: id }), sessionId)
  const opened = await app.window('/taskq-window')
  await opened.until(() => document.activeElement?.matches('.compose .compose__text'))
  return opened
}

const NAMES = { orders: '订单服务', admin: '管理后台' }

/** The box of this terminal takes the place of the one before; the main window follows. */
async function show(terminal: keyof typeof NAMES): Promise<void> {
  const sessionId = terminal === 'orders' ? orders : admin
  await page.evaluate((id) => window.kelvaron.taskWindowSelectSession(id), sessionId)
  await page.until(
    async (id, name) =>
      (await window.kelvaron.taskWindowSessions()).active === id &&
      document.querySelector('.picker')?.textContent?.includes(name) &&
      document.activeElement?.matches('.compose .compose__text'),
    sessionId,
    NAMES[terminal],
  )
}

async function reload(): Promise<void> {
  await page.reload()
  await page.until(() => document.activeElement?.matches('.compose .compose__text'))
}

/** An editing command of the browser, with the key that stands for it. */
async function pressCommand(key: string, command: string): Promise<void> {
  const event = { key, windowsVirtualKeyCode: key.toUpperCase().charCodeAt(0), modifiers: 2 }
  await page.devtools('Input.dispatchKeyEvent', { type: 'rawKeyDown', ...event, commands: [command] })
  await page.devtools('Input.dispatchKeyEvent', { type: 'keyUp', ...event })
}

function compose(text: string): Promise<void> {
  return page.devtools('Input.imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length })
}

async function paste(types: Record<string, string>): Promise<void> {
  await page.evaluate(async (texts) => {
    const items = Object.entries(texts).map(([type, text]) => [type, new Blob([text], { type })])
    await navigator.clipboard.write([new ClipboardItem(Object.fromEntries(items))])
  }, types)
  await pressCommand('v', 'paste')
}

async function pastePictures(...names: string[]): Promise<void> {
  const before = await page.evaluate(() => document.querySelectorAll('.compose [data-img-name]').length)
  await pasteFiles(...names)
  await page.until(
    (count) => document.querySelectorAll('.compose [data-img-name]').length === count,
    before + names.filter(Boolean).length,
  )
}

function pasteFiles(...names: string[]): Promise<void> {
  return page.evaluate(
    (base64, files) => {
      const clipboardData = new DataTransfer()
      const bytes = Uint8Array.from(atob(base64), (sign) => sign.charCodeAt(0))
      for (const name of files) clipboardData.items.add(new File([name ? bytes : ''], name, { type: 'image/png' }))
      document.activeElement?.dispatchEvent(
        new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }),
      )
    },
    PICTURE,
    names,
  )
}

/** What stands in the box: texts as they are, chips in brackets. */
function written(): Promise<string[]> {
  return page.evaluate(() => {
    const pieces: string[] = []
    const add = (node: Node) => {
      const { imgName, pasteText, quoteId } = node instanceof HTMLElement ? node.dataset : {}
      if (imgName) pieces.push(`[${imgName.replace(/^\d+_[0-9a-f]+_/, '')}]`)
      else if (pasteText) pieces.push(`[${pasteText.length}]`)
      else if (quoteId) pieces.push(`[↩${quoteId}]`)
      else if (node instanceof Text) {
        const text = node.data.replaceAll('\u200b', '')
        if (text) pieces.push(text)
      } else node.childNodes.forEach(add)
    }
    document.querySelector('.compose .compose__text')?.childNodes.forEach(add)
    return pieces
  })
}

/** Without the lines that were only noted because somebody typed them into the agent. */
async function tasks(sessionId = orders): Promise<readonly TaskItem[]> {
  const { items } = await page.evaluate((id) => window.kelvaron.taskGet(id), sessionId)
  return items.filter(({ origin }) => origin === 'manual')
}

function nextTask(count: number): Promise<TaskItem> {
  return waitFor(async () => (await tasks())[count], 'the next task')
}

const shape = (parts: TaskItem['parts'] = []) =>
  parts.map((part) => (part.kind === 'text' ? part.text : `[${part.name.replace(/^\d+_[0-9a-f]+_/, '')}]`)).join('')

/** Quotes the first task of the list. */
async function followUp(): Promise<string> {
  await page.click('.task__more')
  await page.click('追问')
  await page.until(() => document.querySelector('.compose [data-quote-id]') !== null)
  await page.press('End')
  return page.evaluate(() => document.querySelector<HTMLElement>('.compose [data-quote-id]')?.dataset.quoteId ?? '')
}

test('text, picture, text and line break survive a reload, sending and editing', async () => {
  const count = (await tasks()).length
  await page.type('按 ')
  await pastePictures('样例.png')
  await page.type(' 改')
  await page.press('Shift+Enter')
  await page.type('再检查')
  expect((await written()).join('')).toBe('按 [样例.png] 改\n再检查')

  await reload()
  expect((await written()).join('')).toBe('按 [样例.png] 改\n再检查')
  await page.type('一遍')

  await page.press('Enter')
  const task = await nextTask(count)
  expect(task).toMatchObject({ title: '按  改', detail: '按  改\n再检查一遍' })
  expect(shape(task.parts)).toBe('按 [样例.png] 改\n再检查一遍')
  expect(await written()).toEqual([])

  const menu = async (item: string) => {
    await page.click(`[data-task-id="${task.id}"] .task__more`)
    await page.click(item)
  }
  await menu('编辑')
  await page.click('保存')
  await page.until(() => document.querySelector('.task-edit') === null)
  expect((await tasks()).at(-1)?.parts).toEqual(task.parts)

  await menu('编辑')
  await page.click('.task-edit')
  await pressCommand('End', 'moveToEndOfDocument')
  await page.press('Enter')
  await page.type('b')
  await page.click('保存')
  await page.until(() => document.querySelector('.task-edit') === null)
  expect((await tasks()).at(-1)?.detail).toBe('按  改\n再检查一遍\nb')
})

test('a second press makes no second task, and what is typed meanwhile is the next one', async () => {
  const count = (await tasks()).length
  await page.type('修复登录')
  await Promise.all([page.press('Enter'), page.press('Enter'), page.type('再看日志'), page.press('Enter')])
  await page.type('下一条')
  expect((await nextTask(count)).title).toBe('修复登录')
  expect((await nextTask(count + 1)).title).toBe('再看日志')
  expect(await tasks()).toHaveLength(count + 2)
  expect(await written()).toEqual(['下一条'])
  await show('admin')
  expect(await written()).toEqual([])
  await show('orders')
  expect(await written()).toEqual(['下一条'])
})

test('tasks sent one right after the other stand in the list from then on', async () => {
  const titles = ['甲', '乙', '丙', '丁'].map((letter) => `连发${letter}`)
  const lost = await page.evaluate(
    async (id, titles) => {
      const box = document.querySelector<HTMLElement>('.compose .compose__text')
      const list = document.querySelector('.tasks__list')
      const shown = new Set<string>()
      const lost: string[] = []
      const look = () => {
        const rows = [...(list?.querySelectorAll('.task__open') ?? [])].map((row) => row.textContent)
        for (const title of titles) {
          const count = rows.filter((row) => row === title).length
          if (count === 1) shown.add(title)
          else if (count > 1 || shown.has(title)) lost.push(title)
        }
      }
      const observer = new MutationObserver(look)
      if (list) observer.observe(list, { childList: true, subtree: true, characterData: true })
      for (const title of titles) {
        document.execCommand('insertText', false, title)
        box?.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true, cancelable: true }))
      }
      const hasAll = async () => {
        const { items } = await window.kelvaron.taskGet(id)
        return titles.every((title) => items.some((task) => task.title === title))
      }
      while (!(await hasAll())) await new Promise((resolve) => setTimeout(resolve, 20))
      look()
      observer.disconnect()
      return shown.size === titles.length ? lost : titles
    },
    orders,
    titles,
  )
  expect(lost).toEqual([])
})

test('what could not be sent leaves the list and comes back into the box', async () => {
  const count = (await tasks()).length
  await page.evaluate(() => {
    const { stringify } = JSON
    JSON.stringify = (value: { method?: string }, ...rest: []) => {
      if (value?.method !== 'taskAdd') return stringify(value, ...rest)
      JSON.stringify = stringify
      throw new Error('the connection is gone')
    }
  })
  const quoted = await followUp()
  await page.type('重来')
  await page.press('Enter')
  await page.until(() => document.querySelector('.toast') !== null)
  expect((await written()).join('')).toBe(`[↩${quoted}] 重来`)
  expect(await page.evaluate(() => document.querySelector('.tasks__list')?.textContent)).not.toContain('重来')
  await page.press('Enter')
  expect((await nextTask(count)).quote?.taskId).toBe(quoted)
})

test('what is typed stands there once, although the disk is slow with the drafts', async () => {
  await page.evaluate(() => {
    const slow = Object.getOwnPropertyDescriptor(IDBTransaction.prototype, 'oncomplete')?.set
    Object.defineProperty(IDBTransaction.prototype, 'oncomplete', {
      configurable: true,
      set(this: IDBTransaction, tell: (event: Event) => void) {
        slow?.call(this, (event: Event) => setTimeout(tell, 300, event))
      },
    })
  })
  await page.type('还没写完')
  await show('admin')
  await page.type('只写一次')
  await new Promise((resolve) => setTimeout(resolve, 1500))
  expect(await written()).toEqual(['只写一次'])
  await reload()
})

test('Enter belongs to the input method while it composes', async () => {
  const count = (await tasks()).length
  await compose('xiu')
  await compose("xiu'fu")
  // The input method takes the key; the page only hears of it.
  await page.devtools('Input.dispatchKeyEvent', { type: 'rawKeyDown', key: 'Enter', windowsVirtualKeyCode: 229 })
  expect(await tasks()).toHaveLength(count)
  await compose('修复')
  await page.type('修复')
  expect(await written()).toEqual(['修复'])
  await page.press('Control+z')
  expect(await written()).toEqual([])
  await page.press('Control+y')
  await page.press('Enter')
  expect((await nextTask(count)).title).toBe('修复')
})

test('what is pasted while an input method composes comes behind the word', async () => {
  await compose("ni'hao")
  await pasteFiles('a.png')
  await page.type('你好')
  await page.until(() => document.querySelector('.compose [data-img-name]') !== null)
  await page.type('，')
  expect(await written()).toEqual(['你好', '[a.png]', '，'])
})

test('the queue waits for whoever composes in the box of the agent itself', async () => {
  const main = await app.window('/main')
  await main.evaluate((id) => document.querySelector<HTMLElement>(`[role="tab"][data-session="${id}"]`)?.click(), admin)
  await main.until(() => document.activeElement?.matches('.pane:not([hidden]) .xterm-helper-textarea'))
  await main.devtools('Input.dispatchKeyEvent', { type: 'rawKeyDown', key: 'Process', windowsVirtualKeyCode: 229 })
  const composedAt = Date.now()
  await page.evaluate((id) => window.kelvaron.taskAdd(id, { title: '下一件' }), admin)
  const startedAt = await waitFor(async () => (await tasks(admin)).at(-1)?.startedAt, 'the next task')
  expect(startedAt - composedAt).toBeGreaterThan(2500)
})

describe('the clipboard', () => {
  test('a long text becomes one chip, a shorter one stays text', async () => {
    const lines = (count: number, length: number) => `${'x\n'.repeat(count - 1)}${'x'.repeat(length - 2 * (count - 1))}`
    await paste({ 'text/plain': lines(11, 1199) })
    expect((await written()).join('')).toHaveLength(1199)
    await pressCommand('a', 'selectAll')
    await paste({ 'text/plain': 'x'.repeat(1200) })
    expect(await written()).toEqual(['[1200]', ' '])
    await paste({ 'text/plain': lines(12, 40) })
    expect((await written()).join('')).toBe('[1200][40]  ')

    await page.click('.token--paste')
    await page.until(() => document.querySelector('.pasted')?.textContent?.length === 1200)
    await page.press('Escape')
    await page.click('.token--paste button')
    expect((await written()).join('')).toBe('[40]  ')
    await page.press('Control+z')
    expect((await written()).join('')).toBe('[1200][40]  ')
  })

  test('a quote and its pictures go to another box, where the quote takes the place of the old one', async () => {
    const quoted = await followUp()
    await page.type('看 ')
    await pastePictures('a.png', '', 'b.png')
    await pressCommand('a', 'selectAll')
    await pressCommand('x', 'cut')
    expect(await written()).toEqual([])

    await show('admin')
    await page.type('旧的')
    await page.press('Enter')
    await page.until(() => document.querySelector('.task') !== null)
    expect(await followUp()).not.toBe(quoted)
    await pressCommand('v', 'paste')
    expect((await written()).join('').trim()).toBe(`[↩${quoted}] 看 [a.png][b.png]`)
    const count = (await tasks(admin)).length
    await page.press('Enter')
    const task = await waitFor(async () => (await tasks(admin))[count], 'the follow-up')
    expect(task.quote).toMatchObject({ taskId: quoted, title: '先忙着 [slow 600]' })
    expect(task.images).toHaveLength(2)
  })

  test('a chip of a foreign page that means another file is left out', async () => {
    const chip = (url: string) =>
      `<span data-img-name="cat.png" data-img-url="${url}" data-img-path="/etc/passwd">cat</span>`
    await paste({ 'text/html': `看这张图 ${chip('file:///etc/passwd')}${chip('')}`, 'text/plain': 'cat' })
    expect((await written()).join('')).toBe('看这张图 ')
  })

  test('pasted text looks like the text around it, and so does what is typed next', async () => {
    const style = 'color: #111; background: white; font: 40px serif; border: 2px solid red; padding: 9px'
    await paste({
      'text/html': `<div style="${style}">表头<span style="${style}">说明</span></div>`,
      'text/plain': 'x',
    })
    await page.type('再写')
    const looks = await page.evaluate(() => {
      const box = document.querySelector('.compose .compose__text')
      return [...(box?.querySelectorAll('*') ?? []), box].map((element) => {
        const { color, fontSize, fontFamily, borderTopWidth } = getComputedStyle(element as Element)
        const hasGround = element !== box && getComputedStyle(element as Element).backgroundColor !== 'rgba(0, 0, 0, 0)'
        return [color, fontSize, fontFamily, borderTopWidth, hasGround].join()
      })
    })
    expect(looks.length).toBeGreaterThan(2)
    expect(new Set(looks).size).toBe(1)
    expect((await written()).join('')).toBe('表头说明再写')
  })

  test('cells of a spreadsheet are text, although a picture of them comes along', async () => {
    await page.evaluate(async (base64) => {
      const bytes = Uint8Array.from(atob(base64), (sign) => sign.charCodeAt(0))
      const entries = {
        'text/plain': '姓名\t年龄',
        'text/html': '<table><tr><td>姓名</td><td>年龄</td></tr></table>',
        'image/png': new Blob([bytes], { type: 'image/png' }),
      }
      await navigator.clipboard.write([new ClipboardItem(entries)])
    }, PICTURE)
    await pressCommand('v', 'paste')
    await page.until(() => document.querySelector('.compose .compose__text')?.textContent?.includes('年龄'))
    expect((await written()).join('')).not.toContain('[')
  })

  test('formatted text reads line by line, and what follows it is plain', async () => {
    const count = (await tasks()).length
    await paste({ 'text/html': 'a<div>b</div><div><br></div><ul><li>c</li><li><b>d</b></li></ul>', 'text/plain': 'x' })
    await page.type('e')
    expect(await page.evaluate(() => document.querySelector('.compose b')?.textContent)).toBe('d')
    await page.press('Enter')
    expect((await nextTask(count)).detail).toBe('a\nb\n\nc\nde')
  })
})

/** The next file takes a while until it is read. */
const delayFile = () =>
  page.evaluate(() => {
    const read = FileReader.prototype.readAsDataURL
    FileReader.prototype.readAsDataURL = function (file) {
      FileReader.prototype.readAsDataURL = read
      setTimeout(() => this.readAsDataURL(file), 500)
    }
  })

test('a picture stands where it was pasted, whatever is typed while it is being kept', async () => {
  await delayFile()
  await page.type('看')
  const pasted = pastePictures('a.png')
  await page.until(() => document.querySelector('.compose [data-saving]') !== null)
  await page.type('这里')
  await pasted
  expect((await written()).join('')).toBe('看[a.png]这里')
  for (let step = 0; step < 2; step++) await page.press('Control+z')
  expect((await written()).join('')).toBe('看')
  await page.press('Control+y')
  expect((await written()).join('')).toBe('看[a.png]')
})

test('a task that is sent at once takes its picture along, and nothing that is typed behind it', async () => {
  const count = (await tasks()).length
  await delayFile()
  await page.type('看图')
  await pasteFiles('a.png')
  await page.press('Enter')
  await page.press('Enter')
  await page.type('下一个')
  expect(await nextTask(count)).toMatchObject({ title: '看图', images: [{ name: expect.stringContaining('a.png') }] })
  expect(await written()).toEqual(['下一个'])
})

test('what is on its way, and what is still being kept, takes no harm from a look at another terminal', async () => {
  const count = (await tasks()).length
  await delayFile()
  await page.type('看图')
  await pasteFiles('a.png')
  await page.press('Enter')
  await page.type('再看')
  await pasteFiles('b.png')
  await show('admin')
  await show('orders')
  expect(await nextTask(count)).toMatchObject({ title: '看图', images: [{ name: expect.stringContaining('a.png') }] })
  await page.until(() => document.querySelector('.compose [data-img-name]') !== null)
  expect(await written()).toEqual(['再看', '[b.png]'])
})

test('whoever attaches too large a file is told that it does not go along', async () => {
  await page.evaluate(() => {
    const clipboardData = new DataTransfer()
    clipboardData.items.add(new File([new ArrayBuffer(50 * 1024 * 1024 + 1)], '录像.mp4'))
    document.activeElement?.dispatchEvent(
      new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }),
    )
  })
  await page.until(() => document.querySelector('.toast')?.textContent?.includes('录像.mp4 超过 50 MB'))
  expect((await written()).join('')).toBe('')
})

test('a file without an ending isn’t kept as a picture', async () => {
  await page.evaluate(() => {
    const clipboardData = new DataTransfer()
    clipboardData.items.add(new File(['all:'], 'Makefile'))
    document.activeElement?.dispatchEvent(
      new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }),
    )
  })
  await page.until(() => document.querySelector('.compose [data-img-name]') !== null)
  expect(await written()).toEqual(['[Makefile.plain]'])
})

test('Home goes before a chip that begins the line', async () => {
  await pastePictures('a.png')
  await page.type('改好')
  await page.press('Home')
  await page.type('按')
  expect((await written()).join('')).toBe('按[a.png]改好')
})

test('a file keeps the percent sign in its name', async () => {
  await pastePictures('100%.png')
  const [shown, path] = await page.evaluate(() => {
    const chip = document.querySelector<HTMLElement>('.compose [data-img-name]')
    return [chip?.textContent, chip?.dataset.imgPath]
  })
  expect(shown).toContain('100%.png')
  expect(path).toMatch(/_100%\.png$/)
})

test('a command goes to the agent and is no task; with a picture it is one', async () => {
  const count = (await tasks()).length
  await page.type('/compact')
  await page.press('Enter')
  await page.until(() => document.querySelector('.compose .compose__text')?.textContent === '')
  expect(await tasks()).toHaveLength(count)
  await page.press('Control+z')
  expect(await written()).toEqual(['/compact'])
  await page.type(' ')
  await pastePictures('a.png')
  await page.press('Enter')
  expect((await nextTask(count)).title).toBe('/compact')
})

test('an Enter behind a click on the quick commands sends none of them; opened by a key, the first one has the focus', async () => {
  const focus = () => page.evaluate(() => document.activeElement?.getAttribute('role'))
  await page.click('快捷')
  await page.until(() => document.querySelector('[role="menu"]') !== null)
  await page.press('Enter')
  expect(await focus()).toBe('menu')
  await page.press('Escape')
  await page.evaluate(() => document.querySelector<HTMLElement>('.compose [aria-haspopup="menu"]')?.focus())
  await page.press('Enter')
  await page.until(() => document.activeElement?.textContent?.startsWith('/clear'))
  await page.press('Escape')
})

test('a crash in the middle of writing loses nothing, although the terminal is a new one afterwards', async () => {
  await reload()
  await page.type('写到一半')
  const { home, dataFolder } = app
  const crashed = app
  await crashed.kill()
  app = await launch({ home, dataFolder })
  page = await openBox(await openTerminal(NAMES.orders))
  await page.until(() => document.querySelector('.compose .compose__text')?.textContent === '写到一半')
  await app.dispose()
  await crashed.dispose()
})
