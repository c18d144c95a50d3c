import { readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { createServer, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { afterAll, beforeAll, expect, test } from 'vitest'
import x11, { type X11Display } from 'x11'
import type { AppWindow } from '../../../test/support/app-window.ts'
import { type LaunchOptions, launchApp, type RunningApp } from '../../../test/support/launch-app.ts'
import { hasVirtualDisplay, openVirtualDisplay } from '../../../test/support/virtual-display.ts'
import { waitFor } from '../../../test/support/wait-for.ts'
import { X11Connection } from './x11-connection.ts'

declare global {
  interface Window {
    early: string
    seen: unknown[]
  }
}

const PAGE = `<!doctype html><title>page</title>
<script>window.early = typeof kelvaron; window.seen = []</script>
<iframe srcdoc="<script>parent.inner = typeof kelvaron</script>"></iframe>
<img src="kelvaron-file://attachments/a.svg"><button onclick="seen.push('clicked')">Press</button><input>`

let server: Server
let app: RunningApp
let page: AppWindow

function launchBare(options: LaunchOptions = {}): Promise<RunningApp> {
  const { port } = server.address() as AddressInfo
  return launchApp({
    mainFile: join(import.meta.dirname, '../../../test/support/bare-host.ts'),
    loggedIn: false,
    env: { KELVARON_RENDERER_URL: `http://127.0.0.1:${port}` },
    ...options,
  })
}

const command = (name: string, value?: unknown) =>
  page.evaluate((...args) => window.kelvaron.setSetting(...args) as Promise<unknown>, name, value)
const said = (words: string) => waitFor(() => app.output().includes(words), `the output ${words}`)

beforeAll(async () => {
  server = createServer((_request, response) => response.setHeader('content-type', 'text/html').end(PAGE))
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  app = await launchBare()
  page = await app.window('/main')
})

afterAll(async () => {
  await app?.dispose()
  server.close()
})

test('the bridge is there before the first script, and only in the page itself', async () => {
  expect(await page.evaluate(() => [window.early, (window as unknown as { inner: string }).inner])).toEqual([
    'object',
    'undefined',
  ])
})

test('requests carry plain data both ways; a missing value stays missing, and a failure says why', async () => {
  const text = '{"text":"é\u2028</script>","list":[1,null],"__proto__":{"a":"\\"__proto__\\":"}}'
  const echo = await page.evaluate(
    async (sent) => JSON.stringify(await window.kelvaron.setSetting('echo', JSON.parse(sent))),
    text,
  )
  expect(echo).toBe(text)
  expect(await page.evaluate(async () => (await window.kelvaron.setSetting('echo', undefined)) === undefined)).toBe(
    true,
  )
  await expect(command('fail')).rejects.toThrow('not today')
  await page.evaluate(() => window.kelvaron.debugLog('hello'))
  await said('"told" ["hello"]')
})

test('a page that falls behind gets every event in order, and its sender waits for it', async () => {
  await page.evaluate(() => {
    window.kelvaron.onShellStdout(({ sessionId }) => window.seen.push(sessionId))
  })
  expect(await command('flood', 1000)).toBeGreaterThan(0)
  await page.until(() => window.seen.length === 1000)
  expect(await page.evaluate(() => window.seen.every((id, index) => id === String(index)))).toBe(true)
})

test('a page that hangs during a flood misses nothing: no event, and no answer', async () => {
  const sent = await page.evaluate(async () => {
    window.seen = []
    const flood = window.kelvaron.setSetting('floodFor', 3500)
    const answers = Array.from({ length: 50 }, (_, index) => window.kelvaron.setSetting('echo', index))
    for (const end = Date.now() + 3000; Date.now() < end; );
    await Promise.all(answers)
    return flood as Promise<unknown>
  })
  await page.until((count) => window.seen.length === count, sent)
  expect(await page.evaluate(() => window.seen.every((id, index) => id === String(index)))).toBe(true)
})

test('a page that had nothing to do for a while takes an answer of any size', async () => {
  await wait(5100)
  expect(await page.evaluate(async () => String(await window.kelvaron.setSetting('text', 70_000_000)).length)).toBe(
    70_000_000,
  )
})

test('a page that hangs while others go on without it is loaded afresh', async () => {
  await page.evaluate(() => {
    void window.kelvaron.setSetting('floodOn', null)
    setTimeout(() => {
      for (;;);
    }, 50)
  })
  await page.until(() => window.seen?.length === 0)
  expect(await command('echo', 'here again')).toBe('here again')
})

test('a person can click, type and see attachments', async () => {
  await page.click('Press')
  await page.click('input')
  await page.type('你好')
  await page.press('ArrowLeft')
  await page.press('x')
  expect(
    await page.evaluate(() => [
      window.seen.at(-1),
      document.querySelector('input')?.value,
      document.querySelector('img')?.naturalHeight,
    ]),
  ).toEqual(['clicked', '你x好', 7])
})

test('the main process is asked before a page leaves, opens a window or is closed', async () => {
  await page.evaluate(() => void window.open('https://elsewhere.invalid/new'))
  await said('"open" "https://elsewhere.invalid/new"')
  await page.evaluate(() => {
    location.href = 'https://elsewhere.invalid/gone'
  })
  await said('"navigate" "https://elsewhere.invalid/gone"')
  await page.evaluate(() => window.close())
  await said('"close"')
  expect(await command('echo', 'still here')).toBe('still here')
  expect(await app.windows()).toHaveLength(1)
})

test('a crashed page can be loaded again, and so can all pages after the browser has died', async () => {
  page.devtools('Page.crash').catch(() => {}) // never answers
  await said('"page gone"')
  page = await app.window('/main')
  expect(await command('echo', 1)).toBe(1)

  // what the browser has just forked still looks like it
  const isChild = (pid: string) => readFileSync(`/proc/${pid}/status`, 'utf8').includes(`PPid:\t${app.pid}\n`)
  const browser = readdirSync('/proc').find((pid) => isBrowserOf(pid, app.dataFolder) && isChild(pid))
  process.kill(Number(browser), 'SIGKILL')
  await said('"child gone" "Browser"')
  page = await app.window('/main')
  expect(await command('echo', 2)).toBe(2)
})

test('protected texts need the key of this data folder', async () => {
  const secret = await command('protect', '密码')
  expect(String(secret)).not.toContain('密码')
  expect(await command('unprotect', secret)).toBe('密码')
  const key = join(app.dataFolder, 'protected-texts.key')
  expect(statSync(key).mode & 0o777).toBe(0o600)
  expect(readFileSync(key)).toHaveLength(32)
  await expect(command('unprotect', Buffer.alloc(40).toString('base64'))).rejects.toThrow()
})

test('a later start hands over; after a hard end the next one gets the folder, damaged or not', async () => {
  const again = { home: app.home, dataFolder: app.dataFolder, cloud: app.cloud }
  const later = await launchBare(again)
  expect(await later.ended).toEqual({ code: 0, signal: null })
  await later.dispose()
  await said('"later start"')

  await app.kill()
  await waitFor(() => !readdirSync('/proc').some((pid) => isBrowserOf(pid, app.dataFolder)), 'the browser to end')
  writeFileSync(join(app.dataFolder, 'instance.lock'), 'half of it is gone')
  writeFileSync(join(app.dataFolder, 'protected-texts.key'), 'and of this')
  const next = await launchBare(again)
  page = await next.window('/main')
  expect(await command('unprotect', await command('protect', '密码'))).toBe('密码')
  await page.evaluate(() => window.kelvaron.setSetting('allowClose', true))
  expect(await next.terminate()).toEqual({ code: 0, signal: null })
  expect(next.output()).toMatch(/"before quit"\n"close"\n"quit" 0/)
  await next.dispose()
})

function isBrowserOf(pid: string, dataFolder: string): boolean {
  try {
    const command = readFileSync(`/proc/${pid}/cmdline`, 'utf8')
    return command.includes(`--user-data-dir=${dataFolder}`) && command.includes('--remote-debugging-pipe')
  } catch {
    return false // no process, or it has just ended
  }
}

test.runIf(hasVirtualDisplay).each([1, 2])(
  'a display without a window manager shows the windows where they belong, and no others, at scale %s',
  async (scale) => {
    using display = await openVirtualDisplay()
    const { port } = server.address() as AddressInfo
    const env = {
      KELVARON_RENDERER_URL: `http://127.0.0.1:${port}`,
      DISPLAY: display.name,
      GDK_SCALE: String(scale),
    }
    const before = await connect(env.DISPLAY)
    await using shown = await launchBare({ env })
    const main = await shown.window('/main')
    await main.place({ x: 200, y: 100, width: 900, height: 600 })
    await main.until(() => [screenX, screenY, outerWidth, outerHeight].join() === '200,100,900,600')

    // the next browser gets the numbers that this one has had, and its windows others than those before them
    before.client.terminate()
    main.devtools('Browser.crash').catch(() => {}) // never answers
    await waitFor(() => shown.output().includes('"child gone" "Browser"'), 'the end of the browser')
    const again = await shown.window('/main')
    expect(await shownTitles(env.DISPLAY)).toEqual(['page'])
    await again.evaluate(() => window.kelvaron.setSetting('allowClose', true))
  },
)

function connect(display: string): Promise<X11Display> {
  return new Promise((resolve, reject) => {
    x11.createClient({ display }, (error, answer) => (error ? reject(error) : resolve(answer))).on('error', () => {})
  })
}

async function shownTitles(display: string): Promise<string[]> {
  const [{ client }, windows] = await Promise.all([connect(display), X11Connection.open(display)])
  const titles: string[] = []
  for (const id of await windows.windows()) {
    const isShown = await new Promise((resolve) => {
      client.GetWindowAttributes(id, (_error, attributes) => resolve(attributes?.mapState === 2))
    })
    if (isShown) titles.push(await windows.title(id))
  }
  return titles
}
