import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest'
import { TestVendor } from '../main/providers/vendor.test-support.ts'
import type { AppWindow } from './support/app-window.ts'
import { FAKE_AGENTS, launchApp, type RunningApp } from './support/launch-app.ts'
import { canServe, RealServer } from './support/real-server/real-server.ts'
import { waitFor } from './support/wait-for.ts'

/** Prints for a while, asks the terminal where its cursor is, then writes down whatever it is sent. */
const CURIOUS_AGENT = `#!/bin/bash
yes 'old output' | head -n 300000
stty raw -echo
printf 'agent is here\\033[6n'
exec cat > "$HOME/received"
`

let folder: string
let app: RunningApp
let page: AppWindow

beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), 'terminal-screens-'))
  writeFileSync(join(folder, '.bashrc'), "PS1='\\W> '\n")
  writeFileSync(join(folder, 'gemini'), CURIOUS_AGENT, { mode: 0o755 })
  app = await launchApp({ home: folder, path: [folder, FAKE_AGENTS] })
  page = await app.window('/main')
})
afterAll(async () => {
  await app?.dispose()
  rmSync(folder, { recursive: true, force: true, maxRetries: 10 })
})

/** What the visible terminal shows. */
const screen = () =>
  page.evaluate(() =>
    [...document.querySelectorAll('.pane:not([hidden]) .xterm-rows > div')].map((row) => row.textContent).join('\n'),
  )
async function shows(text: string): Promise<void> {
  let shown = ''
  const isThere = async () => {
    shown = await screen()
    return shown.includes(text)
  }
  await waitFor(isThere, () => `"${text}" in the terminal, where stands:\n${shown.trimEnd()}`)
}
const tabs = () =>
  page.evaluate(() =>
    [...document.querySelectorAll('[role="tab"]')].map(
      (tab) => `${tab.textContent}${tab.getAttribute('aria-selected') === 'true' ? '*' : ''}`,
    ),
  )
const haveTabs = (...wanted: string[]) =>
  waitFor(
    async () => (await tabs()).join() === wanted.join(),
    () => `the tabs ${wanted}`,
  )

async function openTerminal(kind: string, name: string): Promise<void> {
  mkdirSync(join(folder, name), { recursive: true })
  await page.click('新建')
  await page.press('Control+a')
  await page.type(join(folder, name))
  await page.click(kind)
  await page.click('开启')
}

async function enter(command: string): Promise<void> {
  // nobody types within the moment that the keyboard needs from one terminal to the next
  await page.until(() => document.activeElement?.closest('.pane:not([hidden])') !== null)
  await page.type(command)
  await page.press('Enter')
}

test('a new terminal has the keyboard; typing echoes, and a paste arrives once', async () => {
  await openTerminal('普通终端', 'one')
  await shows('one> ')
  await enter('echo "a$((40+2))b"')
  await shows('\na42b')
  await page.evaluate(() => navigator.clipboard.writeText('echo "p$((1+1))"'))
  // a slip, beside the key for Ctrl
  await page.press('ContextMenu')
  await page.press('Control+v')
  await shows('> echo "p$((1+1))"')
  await page.press('Enter')
  await shows('\np2')
  expect(await screen()).toMatch(/^p2$/m)
})

test('what is written with an input method on a page that hangs arrives in the order typed, and nothing half-written', async () => {
  await page.type('echo ')
  const input = (method: string, event: object) => page.devtools(`Input.${method}`, event)
  const press = (key: string, windowsVirtualKeyCode: number, text?: string) =>
    input('dispatchKeyEvent', { type: text ? 'keyDown' : 'rawKeyDown', key, windowsVirtualKeyCode, text })
  const compose = (text: string) => [
    press('Process', 229),
    input('imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length }),
  ]
  const write = (text: string) => [press('Process', 229), input('insertText', { text })]
  const enter = () => press('Enter', 13, '\r')
  await page.evaluate(() => {
    setTimeout(() => {
      const end = performance.now() + 300
      while (performance.now() < end);
    })
  })
  await Promise.all([
    ...[...compose('nihao'), ...write('你好'), press('A', 65, 'A'), press(',', 188, '，'), ...write('。'), enter()],
    ...[...compose('zaijian'), press('Meta', 91), ...write('再见'), enter()],
    ...compose('ni'),
  ])
  await shows('\n你好A，。')
  await shows('> 再见\n')
  await Promise.all(write('你'))
  await shows('> 你')
  expect(await screen()).not.toContain('ni')
  await page.press('Control+c')

  // on many European keyboards this sign takes two keys
  await page.type('echo a')
  await Promise.all([press('Dead', 222), press(' ', 32, '~'), enter()])
  await shows('\na~')
})

test('a reloaded page shows the same terminals and sends the agent nothing but what is typed', async () => {
  await openTerminal('Gemini', 'two')
  await shows('agent is here')
  await openTerminal('普通终端', 'three')
  await haveTabs('one', 'Gemini', 'three*')
  await page.click('Gemini')
  const received = () => readFileSync(join(folder, 'received'), 'latin1')
  await waitFor(() => received().includes('R'), 'the answer to the agent')
  const before = received()

  await page.reload()
  await page.until(() => document.activeElement?.matches('.xterm-helper-textarea'))
  await page.type('while it draws, ')
  await haveTabs('one', 'Gemini*', 'three')
  await shows('agent is here')
  await enter('go on')
  await waitFor(() => received().endsWith('go on\r'), 'what was typed')
  expect(received()).toBe(`${before}while it draws, go on\r`)
  await page.click('one')
  await shows('\np2')
})

test('a terminal that is closed elsewhere leaves the selected one alone', async () => {
  await page.click('three')
  await page.evaluate(async () => {
    const first = document.querySelector<HTMLElement>('[role="tab"]')?.dataset.session ?? ''
    await window.kelvaron.shellKill(first)
  })
  await haveTabs('Gemini', 'three*')
  await enter('echo "still $((2+1))"')
  await shows('\nstill 3')
})

test('a restarted terminal stays one, in its place', async () => {
  await openTerminal('普通终端', 'four')
  await page.click('three')
  await page.click('终端设置')
  await page.click('[title^="重启终端"]')
  await waitFor(async () => !(await screen()).includes('still 3'), 'a fresh terminal')
  await haveTabs('Gemini', 'three*', 'four')
  await shows('three> ')
  await enter('echo "new $((2+2))"')
  await shows('\nnew 4')
})

test('a terminal that cannot be opened says why, and its folder can be mended', async () => {
  await page.click('新建')
  await page.press('Control+a')
  await page.type(join(folder, 'gone'))
  await page.press('Enter')
  await page.until((name) => document.querySelector('.toast')?.textContent?.includes(name), join(folder, 'gone'))
  await page.click('普通终端')
  await page.click('工作路径')
  await page.press('Control+a')
  await page.type('~/four')
  await page.click('开启')
  await haveTabs('Gemini', 'three', 'four', 'four*')
  await shows('four> ')
  await enter('echo "mended $((2+2))"')
  await shows('\nmended 4')
  // a double click closes one
  await page.click('.pane:not([hidden]) [aria-label="关闭"]', { count: 2 })
  await haveTabs('Gemini', 'three', 'four*')
})

test('terminals that were all taken out of the grid come back with one press', async () => {
  for (const name of ['Gemini', 'three', 'four']) {
    await page.click(name)
    await page.click('终端设置')
    await page.click('点击后多窗布局跳过本终端')
    await page.press('Escape')
  }
  await page.click('4窗')
  await page.click('全部恢复显示')
  await page.until(() => document.querySelectorAll('.pane:not([hidden])').length === 3)
  await page.click('4窗')
  await haveTabs('Gemini', 'three', 'four*')
})

test('an agent gets the key for pasting when there is only a picture to paste', async () => {
  await page.click('Gemini')
  await page.evaluate(async () => {
    const canvas = document.createElement('canvas')
    const picture = await new Promise<Blob | null>((done) => canvas.toBlob(done))
    await navigator.clipboard.write([new ClipboardItem({ 'image/png': picture! })])
  })
  await page.press('Control+v')
  await waitFor(() => readFileSync(join(folder, 'received'), 'latin1').endsWith('\x16'), 'the key in the agent')
})

test('a program that reads the mouse copies what was selected in it; printed text copies nothing', async () => {
  const clipboard = () => page.evaluate(() => navigator.clipboard.readText())
  await page.evaluate(() => navigator.clipboard.writeText('mine'))
  await page.click('three')
  const copy = (text: string) => `printf '\\e]52;c;${Buffer.from(text).toString('base64')}\\a'`
  await page.click('.pane:not([hidden]) .xterm-screen')
  await enter(`${copy('printed')}; echo done $((1+1))`)
  await shows('done 2')
  expect(await clipboard()).toBe('mine')

  await enter(`stty -echo -icanon; printf '\\e[?1000h\\e[?1006h'; ${copy('unasked')}; echo ready $((1+1))`)
  await shows('ready 2')
  await enter(`head -c 12 > /dev/null; ${copy('已选中')}`)
  await page.click('.pane:not([hidden]) .xterm-screen')
  await waitFor(async () => (await clipboard()) === '已选中', 'the selected text')

  // it says its modes again in the middle of a selection
  const modes = `printf '\\e[?1000h\\e[?1002h\\e[?1003h\\e[?1006h'`
  await page.press('Control+c')
  const sayAgain = `head -c 9 > /dev/null; ${modes}; echo held $((1+1))`
  await enter(`${modes}; echo reads $((1+1)); ${sayAgain}; cat > "$HOME/moves"`)
  await shows('reads 2')
  const mouse = (type: string, x: number) =>
    page.devtools('Input.dispatchMouseEvent', { type, x, y: 300, button: 'left', buttons: 1, clickCount: 1 })
  await mouse('mousePressed', 400)
  await shows('held 2')
  await mouse('mouseMoved', 500)
  await mouse('mouseReleased', 500)
  await waitFor(() => readFileSync(join(folder, 'moves'), 'latin1').includes('\x1b[<32;'), 'the drag in the program')
  await page.press('Control+c')
  await enter(`printf '\\e[?1000l'; stty sane; clear`)
})

test('on a Mac, the Option key selects in a program that reads the mouse, and a right click selects nothing', async () => {
  const pretend = async (userAgent: string) => {
    await page.devtools('Emulation.setUserAgentOverride', { userAgent, platform: 'MacIntel' })
    await page.reload()
  }
  await pretend('on a Mac')
  onTestFinished(() => pretend(''))
  const clipboard = () => page.evaluate(() => navigator.clipboard.readText())
  const mouse = (type: string, x: number, button: string, modifiers = 0) => {
    const buttons = type === 'mouseReleased' ? 0 : 1
    return page.devtools('Input.dispatchMouseEvent', { type, x, y: 300, button, buttons, clickCount: 1, modifiers })
  }
  await page.click('three')
  await enter(`clear; printf 'word %.0s' {1..800}; printf '\\e[?1000h\\e[?1006h'; echo reads $((1+1))`)
  await shows('reads 2')
  await page.evaluate(() => navigator.clipboard.writeText('mine'))
  for (const type of ['mousePressed', 'mouseReleased']) await mouse(type, 400, 'right')
  await shows('> mine')
  await page.press('Control+c')
  await shows('> mine^C')
  expect(await clipboard()).toBe('mine')

  await mouse('mousePressed', 400, 'left', 1)
  await mouse('mouseMoved', 500, 'left', 1)
  await mouse('mouseReleased', 500, 'left', 1)
  await page.press('Control+c')
  await waitFor(async () => /word/.test(await clipboard()), 'the selected text')
  await enter(`printf '\\e[?1000l'; clear`)
})

test('a program that asks without listening leaves few answers to its shell; the next one hears its own', async () => {
  const answers = join(folder, 'answers')
  const ask = `stty -echo -icanon min 0 time 10; printf '\\e[6n%.0s' {1..20000}; wc -c > ~/answers`
  await enter(`clear; ${ask}; stty sane; echo asked $((1+1))`)
  await shows('asked 2')
  expect(Number(readFileSync(answers))).toBeLessThan(20_000)
  // this one waits for as long as the answer takes
  await enter(
    `clear; stty -echo -icanon min 1 time 0; printf '\\e[6n'; head -c 6 > ~/answers; stty sane; echo heard $((1+1))`,
  )
  await shows('heard 2')
  expect(readFileSync(answers, 'latin1')).toBe('\x1b[1;1R')
})

test('whoever reads old output stays there when the window changes its size', async () => {
  await page.click('three')
  await enter(`clear; seq 1000; echo end $((1+1))`)
  await shows('end 2')
  for (let turn = 0; turn < 3; turn++) await page.press('Shift+PageUp')
  const firstLine = async () => (await screen()).trimStart().split('\n', 1)[0]
  let read: string | undefined
  const isStill = async () => {
    const before = read
    read = await firstLine()
    return read === before
  }
  await waitFor(async () => (await isStill()) && Number(read) < 950, 'older lines')
  const { height } = await page.bounds()
  const rows = () => page.evaluate(() => document.querySelectorAll('.pane:not([hidden]) .xterm-rows > div').length)
  const before = await rows()
  await page.place({ height: height - 120 })
  await waitFor(async () => (await rows()) < before, 'fewer rows')
  await waitFor(
    async () => (await firstLine()) === read,
    () => `the line ${read} at the top`,
  )
  await page.place({ height })
  await waitFor(async () => (await rows()) === before && (await firstLine()) === read, 'the same place as before')
  await enter('clear')
})

test('a program that erases old output and draws it anew is seen to its end, also by who was reading', async () => {
  await page.click('three')
  await enter(`clear; seq 1000; echo read $((1+1)); sleep 3; printf '\\e[2J\\e[H\\e[3J'; seq 300; echo end $((1+1))`)
  await shows('read 2')
  await page.press('Shift+PageUp')
  await waitFor(async () => !(await screen()).includes('read 2'), 'older lines')
  await shows('end 2')
  await enter('clear')
})

test('an agent with a question is marked until it has its answer', async () => {
  await openTerminal('Claude Code', 'five')
  await shows('❯')
  await page.type('[ask]')
  await shows('[ask]')
  await wait(100) // agents take an Enter right behind the letters for the end of a paste
  await page.press('Enter')
  const marks = () =>
    page.evaluate(() =>
      [...document.querySelectorAll('[role="tab"] .dot')].map((dot) => dot.getAttribute('aria-label')).join(),
    )
  await waitFor(async () => (await marks()).endsWith('等待确认'), 'the mark')
  await page.press('Enter')
  await waitFor(async () => !(await marks()).includes('等待确认'), 'the answer')
})

test('a terminal saved as a session opens again with one click', async () => {
  await openTerminal('普通终端', 'six')
  await shows('six> ')
  await page.click('未保存')
  await page.type('第六个')
  // neither Escape nor a press beside the form drops what was written
  await page.press('Escape')
  await page.until(() => document.body.textContent?.includes('有未保存的修改'))
  await page.press('Escape')
  await page.evaluate(() => {
    const ground = [...document.querySelectorAll('.dim-layer')].at(-1)
    ground?.dispatchEvent(new MouseEvent('mousedown', { bubbles: true, cancelable: true }))
  })
  await page.until(() => document.body.textContent?.includes('有未保存的修改'))
  await page.press('Escape')
  await page.click('保存')
  await page.until(() => !document.querySelector('.pane:not([hidden]) .pane__save'))
  await page.click('.pane:not([hidden]) [aria-label="关闭"]')
  await page.click('快速打开会话')
  await page.click('第六个')
  await shows('six> ')
  expect((await tabs()).at(-1)).toBe('第六个*')
})

test('a form over another dialog keeps its keys, a stray Enter drops nothing of it, and the keyboard comes back', async () => {
  const focused = () =>
    page.evaluate(() => {
      const { activeElement: control } = document
      const label = control instanceof HTMLButtonElement ? control.labels[0] : undefined
      return label?.textContent ?? control?.textContent
    })
  await openTerminal('普通终端', 'seven')
  await shows('seven> ')
  for (const key of ['Control+F6', 'Tab', 'Enter']) await page.press(key)
  await page.until(() => document.activeElement?.tagName === 'INPUT')
  await page.press('Tab')
  expect(await focused()).toBe('所属分组')
  await page.press('Tab')
  await page.press('ArrowLeft')
  expect(await focused()).toBe('远程 SSH')
  await page.press('Escape')
  expect(await focused()).toBe('取消')
  await page.press('Escape')
  await page.press('ArrowRight')
  await page.press('Shift+Tab')
  await page.press('Shift+Tab')
  await page.type('第七个')
  await page.press('Enter')
  // the button that had opened the form has gone
  await page.until(() => document.activeElement?.closest('.pane__tools') !== null)
  await page.press('Control+F6')
  await enter('echo "saved $((1+1))"')
  await shows('\nsaved 2')

  await page.click('会话')
  await page.click('.sessions__row--group')
  for (const name of ['第六个', '第七个']) {
    await page.press('ArrowDown')
    expect(await focused()).toContain(name)
  }
  await page.press('Escape')
})

test('the keyboard goes from tab to tab, and into a terminal only where its user wants that', async () => {
  await page.evaluate(() => document.querySelector<HTMLElement>('[role="tab"][aria-selected="true"]')?.focus())
  const before = await tabs()
  for (const key of ['ArrowLeft', 'ArrowRight']) {
    await page.press(key)
    await wait(200) // a terminal takes the keyboard once it is drawn
  }
  expect(await page.evaluate(() => document.activeElement?.matches('[aria-selected="true"]'))).toBe(true)
  expect(await tabs()).toEqual(before)
  await page.press('Enter')
  await enter('echo "tabs $((1+1))"')
  await shows('\ntabs 2')
})

test.skipIf(!canServe('rhel'))('a login says that its line is dead, and begins anew in its tab', async () => {
  const server = await RealServer.start()
  onTestFinished(() => server.stop())
  const { user, port, keyPath, line, clientPath } = await server.account('rhel')
  // four seconds are two minutes
  const client = `PATH='${clientPath()}' exec ssh -i ${keyPath} "\${@/Interval=30/Interval=1}"`
  writeFileSync(join(folder, 'ssh'), `#!/bin/bash\n${client}\n`, { mode: 0o755 })
  onTestFinished(() => rmSync(join(folder, 'ssh')))
  const login = { kind: 'ssh', meta: { host: '127.0.0.1', port, user }, label: '服务器' } as const
  await page.evaluate((login) => window.kelvaron.shellSpawn('', login), login)
  await page.click('服务器')
  await shows(']# ')
  const open = await tabs()
  line.die()
  await shows('not responding')
  await page.press('Enter')
  await waitFor(async () => !(await screen()).includes('not responding'), 'a new terminal')
  await shows(']# ')
  expect(await tabs()).toEqual(open)
  await page.click('.pane:not([hidden]) [aria-label="关闭"]')
})

test('after its menu and a new name the terminal has the keyboard again', async () => {
  await page.click('终端设置')
  await page.press('Escape')
  await enter('echo "menu $((1+1))"')
  await shows('\nmenu 2')
  await page.click('.pane:not([hidden]) .pane__title button')
  await page.type('新名字')
  await page.press('Enter')
  await enter('echo "name $((1+1))"')
  await shows('\nname 2')
  expect((await tabs()).at(-1)).toBe('新名字*')
  await page.press('Control+F6')
  await page.press('Enter')
  await page.type('更新的')
  await page.press('Enter')
  await enter('echo "keys $((1+1))"')
  await shows('\nkeys 2')
  expect((await tabs()).at(-1)).toBe('更新的*')

  // a press on another tab ends the name as Enter does
  await page.click('.pane:not([hidden]) .pane__title button')
  await page.type('最新的')
  await page.click('three')
  await enter('echo "tab $((1+1))"')
  await shows('\ntab 2')
  expect((await tabs()).at(-1)).toBe('最新的')
  await page.click('最新的')
})

test('a new model provider is tested, put into its agent with a press, and taken out again', async () => {
  const vendor = await new TestVendor().open()
  onTestFinished(() => vendor.close())
  vendor.reply = ({ method, path, headers }) => {
    if (headers.authorization !== 'Bearer sk-mine') return { status: 401 }
    if (method === 'POST') return path === '/v1/messages' ? { body: '{"content":[]}' } : { status: 404 }
    return { body: '{"data":[{"id":"large"},{"id":"small"}]}' }
  }
  const settings = join(folder, '.claude/settings.json')
  const own = readFileSync(settings, 'utf8')
  const field = async (label: string, text: string) => {
    await page.click(label)
    await page.press('Control+a')
    await page.type(text)
  }
  const says = (text: string) =>
    waitFor(
      async () => (await page.text()).includes(text),
      () => `"${text}" on the page`,
    )

  await page.click('[data-view="model"]')
  await page.evaluate(() =>
    window.kelvaron.cliProviderSave({ cli: 'claude', name: '备用', baseUrl: 'https://relay.example', model: 'm' }),
  )
  await page.click('添加供应商')
  await page.type('网关')
  await page.press('Space')
  await page.type('主力')
  await field('Base URL *', vendor.url)
  await field('API Key', 'sk-wrong')
  await page.click('测试连接')
  await says('密钥被拒（HTTP 401）')
  await field('API Key', ' sk-mine ')
  await page.click('获取模型')
  await says('large')
  await page.click('测试连接')
  await says('连通成功')
  await page.click('保存', { count: 2 })

  await page.until(() => document.querySelectorAll('.provider').length === 2)
  expect(readFileSync(settings, 'utf8')).toBe(own)
  await page.click('.provider:last-child .provider__acts > button')
  await says('预检通过：模型「large」可调用')
  expect(JSON.parse(readFileSync(settings, 'utf8')).env).toMatchObject({
    ANTHROPIC_BASE_URL: vendor.url,
    ANTHROPIC_AUTH_TOKEN: 'sk-mine',
    ANTHROPIC_DEFAULT_OPUS_MODEL: 'large',
  })
  expect(await page.evaluate(() => document.querySelector('.provider.is-live h3')?.textContent)).toBe('网关 · 主力')

  // terminals of before and of now know it at once, and by its newest name
  await page.click('[data-view="terminal"]')
  await page.evaluate((folder) => {
    const options = { kind: 'cli', initialCommand: 'claude', meta: { cmd: 'claude' } } as const
    return window.kelvaron.shellSpawn(folder, options)
  }, folder)
  const chips = (name: string) =>
    page.until((name) => {
      const texts = [...document.querySelectorAll('.modelchip')].map((chip) => chip.textContent)
      return texts.length > 1 && texts.every((text) => text === name)
    }, name)
  await chips('网关 · 主力')
  await page.evaluate(async () => {
    const { providers } = await window.kelvaron.cliProviderList()
    const entry = providers.find(({ name }) => name === '网关 · 主力')
    await window.kelvaron.cliProviderSave({ ...entry!, name: '新名' })
  })
  await chips('新名')
  await page.click('[data-view="model"]')

  const used = readFileSync(settings)
  await page.click('模型设置：恢复官方配置 · 终端编码感知')
  await page.click('选择要恢复的 CLI…')
  await page.click('恢复选中的 1 项')
  await page.evaluate(() => {
    document.addEventListener('click', ({ detail }) => {
      document.body.dataset.clicks = (document.body.dataset.clicks ?? '') + detail
    })
  })
  // the second click would hit what lies under the dialog
  await page.click('完成', { count: 2 })
  expect(await page.evaluate(() => document.body.dataset.clicks)).toBe('1')
  await page.until(() => document.querySelector('.provider') !== null && document.querySelector('.is-live') === null)
  expect(readFileSync(settings, 'utf8')).toBe(own)

  // the user comes back from another tool
  writeFileSync(settings, used)
  await page.evaluate(() => window.dispatchEvent(new Event('focus')))
  await page.until(() => document.querySelector('.is-live') !== null)
  expect(app.output() + app.log()).not.toContain('sk-mine')
})
