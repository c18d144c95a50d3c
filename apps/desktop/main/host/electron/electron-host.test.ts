import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { RECEIPT_CHANNEL } from '../../../bridge/receipt.ts'
import { app } from '../../../test/support/electron/app.ts'
import { desk } from '../../../test/support/electron/desk.ts'
import { BrowserWindow } from '../../../test/support/electron/window.ts'
import { pictureForPhone } from '../../attachments/mobile-picture.ts'
import { PageAddresses } from '../page-address.ts'
import { ElectronHost } from './electron-host.ts'

let folder: string
let host: ElectronHost

beforeAll(() => {
  folder = mkdtempSync(join(tmpdir(), 'electron-host-'))
  host = new ElectronHost()
  host.app.setDataFolder(folder)
  app.becomeReady()
})
afterAll(() => rmSync(folder, { recursive: true, force: true }))

const PLAIN = { title: 'Pelora', width: 800, height: 600, show: true }

test('texts stay protected without a keyring, and readable when one appears', async () => {
  desk.keyring = 'basic_text'
  const own = await host.secrets.protect('密码')
  expect(Buffer.from(own, 'base64').toString()).not.toContain('密码')
  desk.keyring = 'gnome_libsecret'
  const kept = await host.secrets.protect('口令')
  for (const [data, text] of [
    [own, '密码'],
    [kept, '口令'],
  ] as const) {
    expect(await host.secrets.unprotect(data)).toBe(text)
  }
  desk.isKeyringLocked = true
  await expect(host.secrets.unprotect(kept)).rejects.toThrow('temporarily unavailable')
  await expect(host.secrets.unprotect(Buffer.from('in the clear').toString('base64'))).rejects.toThrow()
})

test('a dialog starts in the folder last used', async () => {
  desk.picks = ['/code/orders', '/code/notes/today.md']
  await host.dialogs.openFolder(undefined, { title: '' })
  await host.dialogs.openFile(undefined, { title: '' })
  await host.dialogs.saveFile(undefined, { title: '', defaultPath: 'report.png' })
  const starts = desk.seen.filter(({ kind }) => kind.endsWith('Dialog')).map(({ value }) => value.startsIn)
  expect(starts).toEqual(['Downloads', '/code/orders', '/code/notes/report.png'])
})

test('whoever sends much waits for the page, or for the one that comes after it', async () => {
  const window = host.createWindow(PLAIN)
  const page = BrowserWindow.fromId(window.id)!.webContents
  await window.load('/main')
  for (const end of [() => page.tell(RECEIPT_CHANNEL), () => window.destroy()]) {
    while (!window.catchingUp()) window.send('onShellStdout', { sessionId: '1', data: 'x' })
    const caughtUp = vi.fn()
    const waiting = window.catchingUp()?.then(caughtUp)
    await new Promise((resolve) => setTimeout(resolve, 1200))
    expect(caughtUp).not.toHaveBeenCalled()
    end()
    await waiting
    expect(window.catchingUp()).toBeUndefined()
  }
})

test('a window stands where it was wished, between two pixels too', () => {
  const window = host.createWindow({ ...PLAIN, x: -0.2, y: 99.6 })
  expect(window.bounds()).toMatchObject({ x: 0, y: 100 })
})

test('pages are known on Windows, however the letter of the drive was typed', () => {
  const addresses = new PageAddresses('file:///d:/Pelora/index.html')
  expect(addresses.isOwnPage('file:///D:/Pelora/index.html#/main')).toBe(true)
  expect(addresses.isOwnPage('file:///D:/Pelora/other.html')).toBe(false)
})

test.runIf(process.platform === 'linux')('pictures are made without libraries of the system', async () => {
  const { default: sharp } = await import('sharp')
  expect(sharp.versions).toHaveProperty('emscripten')
  const png = await sharp({ create: { width: 400, height: 200, channels: 4, background: '#36c8' } })
    .png()
    .toBuffer()
  expect(await pictureForPhone(png, 'image/png', 'a.png', 320)).toMatchObject({ ok: true, width: 320, height: 160 })
})
