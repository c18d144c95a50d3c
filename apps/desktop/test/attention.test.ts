import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { AppWindow } from './support/app-window.ts'
import { FAKE_AGENTS, launchApp, type RunningApp } from './support/launch-app.ts'
import { hasWindowManager, openVirtualDisplay } from './support/virtual-display.ts'
import { waitFor } from './support/wait-for.ts'

/** An agent asks, and the user answers: on the card, on the phone or in the terminal. */

let app: RunningApp
let main: AppWindow

beforeAll(async () => {
  app = await launchApp({ path: [FAKE_AGENTS] })
  main = await app.window('/main')
})

afterAll(() => app?.dispose())

interface Agent {
  readonly sessionId: string
  /** What it asked for was done. */
  didRun(): boolean
  type(keys: string): Promise<unknown>
  log(): { in?: string; did?: string }[]
  /** Every key that reached it. */
  received(): string
}

/** An agent that wants to run a command, or several. */
async function askingAgent(name: string, ...commands: string[]): Promise<Agent> {
  const folder = join(app.home, name)
  mkdirSync(folder, { recursive: true })
  const runs = [`touch done-${name}`, ...commands].map((command) => `[run ${command}]`)
  writeFileSync(join(folder, 'fake-agent.txt'), `${runs.join(' ')}\n`)
  const sessionId = await main.evaluate(
    async (cwd, label) => {
      const options = { kind: 'cli', initialCommand: 'claude', label, meta: { cmd: 'claude' } } as const
      return (await window.kelvaron.shellSpawn(cwd, options)).sessionId
    },
    folder,
    name,
  )
  const type = (keys: string) => main.evaluate((id, data) => window.kelvaron.shellStdin(id, data), sessionId, keys)
  await waitFor(
    async () => (await main.evaluate((id) => window.kelvaron.cliIdleStateGet(id), sessionId)).state === 'idle',
    'the agent at its input box',
  )
  const log = (): ReturnType<Agent['log']> =>
    readFileSync(join(folder, 'fake-agent.txt.log'), 'utf8')
      .split('\n')
      .filter(Boolean)
      .map((line) => JSON.parse(line))
  const received = () =>
    log()
      .map((entry) => entry.in ?? '')
      .join('')
  await type('go on')
  await waitFor(() => received().endsWith('go on'), 'the words in the box')
  await wait(100) // agents take an Enter right behind the letters for the end of a paste
  await type('\r')
  return {
    sessionId,
    type,
    log,
    received,
    didRun: () => existsSync(join(folder, `done-${name}`)),
  }
}

/** The popup, once this agent's card is drawn. */
async function popupWithCard(name: string): Promise<AppWindow> {
  const popup = await app.window('/perm-popup')
  await popup.until((command) => document.body.textContent.includes(command), `touch done-${name}`)
  return popup
}

const isGone = async (popup: AppWindow) => {
  await popup.until(() => document.querySelector('.popup') === null)
  await waitFor(async () => !(await popup.state()).visible, 'the empty popup to hide')
}

const phoneHears = (type: string, { sessionId }: Agent) =>
  waitFor(
    () => app.cloud.relay.frames.find((frame) => frame.type === type && frame.sessionId === sessionId),
    () => `${type} on the phone`,
  )

test('the card allows what the agent wants, and the phone hears of it', async () => {
  await main.evaluate(() => window.kelvaron.hideMainWindow())
  const agent = await askingAgent('card')
  const popup = await popupWithCard('card')
  expect(await popup.text()).toMatch(/^card · Claude Code 请求权限确认\s/)
  await waitFor(async () => (await popup.state()).visible, 'the popup')
  expect(await popup.state()).toMatchObject({ focused: false, alwaysOnTop: true })
  expect(await app.notifications()).toEqual([
    { title: 'Claude Code 请求权限确认', body: expect.stringContaining('touch done-card') },
  ])
  await phoneHears('perm:request', agent)

  await popup.click('允许')
  await waitFor(agent.didRun, 'the command')
  await isGone(popup)
  await phoneHears('perm:cancel', agent)
})

test('the phone refuses, and the card goes', async () => {
  const agent = await askingAgent('phone')
  const popup = await popupWithCard('phone')
  const { options } = await phoneHears('perm:request', agent)
  const refusal = (options as { label: string; key: string }[]).find(({ label }) => label === '拒绝')
  const decision = { sessionId: agent.sessionId, key: refusal?.key }
  expect(await app.cloud.relay.request('cli:perm:decide', decision)).toMatchObject({ ok: true })
  await isGone(popup)
  await waitFor(() => agent.log().some(({ did }) => did === 'refused'), 'the refusal')
  expect(agent.didRun()).toBe(false)
})

test('a card goes once its question is answered in the terminal', async () => {
  const agent = await askingAgent('terminal')
  const popup = await popupWithCard('terminal')
  await agent.type('1')
  await waitFor(agent.didRun, 'the command')
  await isGone(popup)
  await phoneHears('perm:cancel', agent)
  expect(agent.received()).toMatch(/1$/)
})

test('whoever writes tasks beside the main window needs no notification as well', async () => {
  const agent = await askingAgent('beside', 'touch second', 'touch third')
  const popup = await popupWithCard('beside')
  await main.evaluate((id) => window.kelvaron.openTaskWindow({ sessionId: id }), agent.sessionId)
  const tasks = await app.window('/taskq-window')
  await waitFor(async () => (await tasks.state()).focused, 'the task window')
  const before = await app.notifications()
  await popup.click('允许')
  await popup.until(() => document.body.textContent.includes('touch second'))
  expect(await app.notifications()).toEqual(before)

  // drawn away from it they may lie over another program
  await tasks.evaluate(async () => {
    await window.kelvaron.taskWindowDragStart()
    await window.kelvaron.taskWindowDrag(200, 150)
    await window.kelvaron.taskWindowDragEnd()
  })
  await popup.click('允许')
  await popup.until(() => document.body.textContent.includes('touch third'))
  expect(await app.notifications()).toHaveLength(before.length + 1)
  await popup.click('拒绝')
  await isGone(popup)
  await tasks.evaluate(() => window.close())
})

test('no press answers a question that was not read yet', async () => {
  const agent = await askingAgent('hurry', 'touch second-hurry')
  const popup = await popupWithCard('hurry')
  const first = await phoneHears('perm:request', agent)
  await popup.click('允许', { count: 2 })
  await waitFor(agent.didRun, 'the first command')
  // whoever goes on clicking at that place
  const isShown = () => document.body.textContent.includes('touch second-hurry')
  const pressed = await popup.evaluate(async () => {
    const until = performance.now() + 20_000
    while (!document.body.textContent.includes('touch second-hurry') && performance.now() < until) {
      await new Promise(requestAnimationFrame)
    }
    for (const end = performance.now() + 1000; performance.now() < end; ) {
      dispatchEvent(new PointerEvent('pointerdown'))
      await new Promise(requestAnimationFrame)
    }
    const { x, y, width, height } = document.querySelector('.popup__foot .btn:nth-child(2)')!.getBoundingClientRect()
    return document.elementFromPoint(x + width / 2, y + height / 2)?.closest('button') !== null
  })
  expect(pressed).toBe(false)
  // a phone that still shows the first card
  const late = { sessionId: agent.sessionId, promptId: first.promptId, key: '\r' }
  expect(await app.cloud.relay.request('cli:perm:decide', late)).toMatchObject({ ok: false })
  expect(await popup.evaluate(isShown)).toBe(true)
  expect(agent.log().filter(({ did }) => did === 'ran')).toHaveLength(1)
  await popup.click('拒绝')
  await waitFor(() => agent.log().some(({ did }) => did === 'refused'), 'the refusal')
  await isGone(popup)
})

test('words on a screen are no questions, and no key is pressed for them', async () => {
  const text = [
    'auto mode to no longer charge for classifier requests. Enter to continue',
    ' Do you want to proceed?\n ❯ 1. Yes\n   2. No\n\n Esc to cancel · Tab to amend',
    "We've changed auto mode to no longer charge for classifier requests.\n\n Enter to continue",
  ]
  const terminals = await Promise.all(
    text.flatMap((words, index) =>
      (['local', 'cli'] as const).map(async (kind) => {
        const folder = join(app.home, `words-${index}-${kind}`)
        mkdirSync(folder)
        writeFileSync(join(folder, 'README'), words)
        writeFileSync(join(folder, 'ask'), 'cat README; touch asked; read -r answer; touch answered\n')
        await main.evaluate(
          (cwd, kind) => window.kelvaron.shellSpawn(cwd, { kind, permMode: 'auto', initialCommand: 'bash ask' }),
          folder,
          kind,
        )
        return folder
      }),
    ),
  )
  for (const folder of terminals) await waitFor(() => existsSync(join(folder, 'asked')), 'the text')
  await wait(3000)
  expect(terminals.filter((folder) => existsSync(join(folder, 'answered')))).toEqual([])
})

test('the next question takes the place of the card, and the window grows with it', async () => {
  const agent = await askingAgent('more', `touch ${'a-long-name '.repeat(20)}`)
  const popup = await popupWithCard('more')
  const { height } = await popup.bounds()
  await agent.type('1')
  await popup.until(() => document.body.textContent.includes('a-long-name'))
  await waitFor(async () => (await popup.bounds()).height > height, 'room for the longer question')
  expect(await popup.evaluate(() => document.querySelectorAll('.popup').length)).toBe(1)
  await popup.click('拒绝')
  await isGone(popup)
})

test('of many questions only those are shown that can be read whole', async () => {
  const names = ['many-1', 'many-2', 'many-3', 'many-4']
  const agents = await Promise.all(names.map((name) => askingAgent(name)))
  const popup = await app.window('/perm-popup')
  const tops = () =>
    popup.evaluate(() =>
      [...document.querySelectorAll('.popup')]
        .filter((card) => getComputedStyle(card).visibility === 'visible')
        .map((card) => card.getBoundingClientRect().top),
    )
  await popup.until(() => document.querySelectorAll('.popup').length === 4)
  await waitFor(async () => (await tops()).length === 2, 'the last cards that have no room')
  expect(Math.min(...(await tops()))).toBeGreaterThanOrEqual(0)
  for (const _ of agents) await popup.click('拒绝')
  await isGone(popup)
})

test('a task whose agent lets somebody choose waits, and the user hears of it once', async () => {
  const agent = await askingAgent('choice')
  const popup = await popupWithCard('choice')
  await popup.click('允许')
  await main.evaluate(() => window.kelvaron.hideMainWindow())
  await main.evaluate((id) => window.kelvaron.taskAdd(id, { title: '[question]' }), agent.sessionId)
  const status = async () => {
    const { items } = await main.evaluate((id) => window.kelvaron.taskGet(id), agent.sessionId)
    return items.find(({ title }) => title === '[question]')?.status
  }
  await waitFor(async () => (await status()) === 'needs_review', 'the waiting task')
  const heard = async () => (await app.notifications()).filter(({ title }) => title === 'choice 等你选择')
  expect(await heard()).toEqual([{ title: 'choice 等你选择', body: 'Which colour do you want?' }])
  expect(await popup.text()).not.toContain('Which colour do you want?')
  await agent.type('1')
  await waitFor(async () => (await status()) === 'done', 'the end of the task')
  expect(await heard()).toHaveLength(1)
  await popup.click('.popup--done [aria-label="关闭"]')
  await isGone(popup)
})

test('a click on the card of a finished task brings the main window', async () => {
  const agent = await askingAgent('done')
  const popup = await popupWithCard('done')
  await popup.click('允许')
  await main.evaluate((id) => window.kelvaron.taskAdd(id, { title: '收尾' }), agent.sessionId)
  await main.evaluate(() => window.kelvaron.hideMainWindow())
  await popup.until(() => document.querySelector('.popup--done') !== null)
  expect(await popup.text()).toMatch(/^done 任务完成\s+「收尾」已完成，队列全部执行完毕/)
  await popup.click('查看')
  await waitFor(async () => (await main.state()).focused, 'the main window')
  await isGone(popup)
})

test.runIf(hasWindowManager)('the first card leaves the keyboard to whoever is typing', async () => {
  using display = await openVirtualDisplay({ managed: true })
  await using shown = await launchApp({ path: [FAKE_AGENTS], env: { DISPLAY: display.name } })
  const page = await shown.window('/main')
  const sessionId = await page.evaluate(async (folder) => {
    const options = { kind: 'cli', initialCommand: 'claude', meta: { cmd: 'claude' } } as const
    return (await window.kelvaron.shellSpawn(folder, options)).sessionId
  }, shown.home)
  await page.until(async (id) => (await window.kelvaron.cliIdleStateGet(id)).state === 'idle', sessionId)
  await page.until(() => document.hasFocus())
  await page.evaluate(() => addEventListener('blur', () => document.body.classList.add('was-left')))

  const type = (keys: string) => page.evaluate((id, data) => window.kelvaron.shellStdin(id, data), sessionId, keys)
  await type('[run touch first]')
  await wait(500)
  await type('\r')
  const popup = await shown.window('/perm-popup')
  await popup.until(() => document.body.textContent.includes('touch first'))
  await waitFor(async () => (await popup.state()).visible, 'the card')
  expect(await page.evaluate(() => [document.hasFocus(), document.body.className])).toEqual([true, ''])
})
