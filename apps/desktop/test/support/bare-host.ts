import { setTimeout as wait } from 'node:timers/promises'
import { openHost } from '../../main/host/choose-host.ts'

/** A program that is nothing but a desktop host with one window, for tests of the host itself. */
const host = await openHost()
host.app.setDataFolder(process.env.KELVARON_USER_DATA_DIR ?? '')
const say = (...words: unknown[]) => console.log(...words.map((word) => JSON.stringify(word) ?? 'undefined'))

if (!(await host.app.takeInstanceLock())) {
  say('second')
  host.app.exit(0)
}
host.app.onLaterStart(() => say('later start'))
host.app.onBeforeQuit(() => say('before quit'))
host.app.onQuit((code) => say('quit', code))
host.app.onChildProcessGone(({ type }) => say('child gone', type))

const BIG = 'x'.repeat(100_000)
let asked = 0
let keepsWindow = true
const commands: Record<string, (value: unknown) => unknown> = {
  echo: (value) => value,
  fail: () => {
    throw new Error('not today')
  },
  /** Answers a text of so many letters. */
  text: (length) => 'x'.repeat(Number(length)),
  allowClose: () => {
    keepsWindow = false
  },
  protect: (value) => host.secrets.protect(String(value)),
  unprotect: (value) => host.secrets.unprotect(String(value)),
  /** Sends this many events of 10 KB and tells how often the page had to be waited for. */
  flood: async (value) => {
    const data = 'x'.repeat(10_000)
    let pauses = 0
    for (let index = 0; index < Number(value); index++) {
      window.send('onShellStdout', { sessionId: String(index), data })
      const behind = window.catchingUp()
      if (!behind) continue
      pauses += 1
      await behind
    }
    return pauses
  },
  /** Sends events of 100 KB for some milliseconds, waits for the page where it falls behind, and tells how many. */
  floodFor: async (milliseconds) => {
    let count = 0
    for (const end = Date.now() + Number(milliseconds); Date.now() < end; count++) {
      window.send('onShellStdout', { sessionId: String(count), data: BIG })
      await wait(1)
      await window.catchingUp()
    }
    return count
  },
  /** Goes on without waiting, until the page asks for something. */
  floodOn: async () => {
    for (const before = asked; asked === before; ) {
      window.send('onShellStdout', { sessionId: '', data: BIG })
      await wait(10)
    }
  },
  reloadLater: async () => {
    await wait(50)
    window.reload()
  },
}

host.setBridge((method, args) => {
  if (method === 'debugLog') return say('told', args)
  const [name, value] = args
  const command = commands[String(name)]
  asked += 1
  if (method !== 'setSetting' || !command) throw new Error(`No handler for ${method}`)
  return command(value)
})
host.serveAttachments(async (url) => ({
  status: 200,
  contentType: 'image/svg+xml',
  body: Buffer.from(`<svg xmlns="http://www.w3.org/2000/svg" width="${url.length}" height="7"/>`),
}))

await host.app.whenReady()
const window = host.createWindow({ title: 'Bare', width: 800, height: 600, show: true })
window.on('close', (veto) => {
  say('close')
  if (keepsWindow) veto()
})
window.on('pageGone', () => {
  say('page gone')
  window.reload()
})
window.on('willNavigate', (url, refuse) => {
  say('navigate', url)
  refuse()
})
window.on('openWindow', (url) => say('open', url))
window.on('console', ({ level, text }) => say('console', level, text))
window.on('loadFailed', ({ code }) => say('load failed', code))
await window.load('/main')
say('ready')
