import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { AppWindow } from './support/app-window.ts'
import { FAKE_AGENTS, launchApp, type RunningApp } from './support/launch-app.ts'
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
}, 60_000)
afterAll(async () => {
  await app?.dispose()
  rmSync(folder, { recursive: true, force: true, maxRetries: 10 })
})

/** What the visible terminal shows. */
const screen = () =>
  page.evaluate(() =>
    [...document.querySelectorAll('.pane:not([hidden]) .xterm-rows > div')].map((row) => row.textContent).join('\n'),
  )
const shows = (text: string) =>
  waitFor(
    async () => (await screen()).includes(text),
    () => `"${text}" in the terminal`,
  )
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
  await page.type(command)
  await page.press('Enter')
}

test('a new terminal has the keyboard; typing echoes, and a paste arrives once', async () => {
  await openTerminal('普通终端', 'one')
  await shows('one> ')
  await enter('echo "a$((40+2))b"')
  await shows('\na42b')
  await page.evaluate(() => navigator.clipboard.writeText('echo "p$((1+1))"'))
  await page.press('Control+v')
  await shows('> echo "p$((1+1))"')
  await page.press('Enter')
  await shows('\np2')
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

test('a terminal that cannot be opened says why', async () => {
  await page.click('新建')
  await page.press('Control+a')
  await page.type(join(folder, 'gone'))
  await page.press('Enter')
  await page.until((name) => document.querySelector('.toast')?.textContent?.includes(name), join(folder, 'gone'))
})

test('an agent with a question is marked until it has its answer', async () => {
  await openTerminal('Claude Code', 'five')
  await shows('❯')
  await page.type('[ask]')
  await shows('[ask]')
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
  await page.click('保存')
  await page.until(() => !document.querySelector('.pane:not([hidden]) .pane__save'))
  await page.click('.pane:not([hidden]) [aria-label="关闭"]')
  await page.click('快速打开会话')
  await page.click('第六个')
  await shows('six> ')
  expect((await tabs()).at(-1)).toBe('第六个*')
})

test('after its menu and a new name the terminal has the keyboard again', async () => {
  await page.click('终端设置')
  await page.press('Escape')
  await enter('echo "menu $((1+1))"')
  await shows('\nmenu 2')
  await page.click('重命名')
  await page.type('新名字')
  await page.press('Enter')
  await enter('echo "name $((1+1))"')
  await shows('\nname 2')
  expect((await tabs()).at(-1)).toBe('新名字*')
})
