import { execFileSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { DeployServer } from '@kelvaron/shared'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { DeployStage } from '../../../test/support/deploy-stage.ts'
import type { TestServerOptions } from '../../../test/support/ssh-server.ts'
import type { OpenClient } from './client-terminals.ts'
import { DeploySsh } from './ssh.ts'
import { runScp, TransferWatch } from './transfer.ts'

describe('to a real server', () => {
  let stage: DeployStage
  beforeEach(() => void vi.spyOn(console, 'log').mockImplementation(() => undefined))
  afterEach(() => stage.close())

  const copy = async (localPath: string, remotePath: string, isFolder: boolean) => {
    const lines: string[] = []
    const result = await stage.transport.runScp({ localPath, remotePath, isFolder }, (line) => lines.push(line))
    return { ...result, lines }
  }
  /** A folder whose home is the server's, so that both sides can be looked at. */
  const build = (files: Record<string, string>) => {
    const folder = join(stage.host.home, '..', 'my build')
    for (const [name, text] of Object.entries(files)) {
      mkdirSync(join(folder, name, '..'), { recursive: true })
      writeFileSync(join(folder, name), text)
    }
    return folder
  }

  test('the passphrase of a key opens logins and uploads, and is asked for where it is missing', async () => {
    stage = await DeployStage.open()
    const { keyPath } = stage.host
    execFileSync('ssh-keygen', ['-q', '-p', '-P', '', '-N', 'open sesame', '-f', keyPath])
    const locked = { ...stage.server, sshPasswordEnc: undefined, authType: 'key' as const, keyPath }
    const run = (content: string, passphraseEnc: string) => {
      const localPath = build({ 'a.txt': content })
      const transport = stage.openTransport(stage.newRun(), { ...locked, passphraseEnc })
      const session = transport.openMainSession()
      return {
        echo: async () => (await session.sshExec('echo in')).output,
        upload: () => transport.runScp({ localPath, remotePath: '~', isFolder: true }, () => undefined),
      }
    }
    const stored = run('stored', 'open sesame')
    expect([await stored.echo(), (await stored.upload()).ok]).toEqual(['in', true])
    expect(stage.questions()).toEqual([])
    stage.answer = ({ reply }) => ({ action: 'retry', ...(reply === 'secret' && { input: 'open sesame' }) })
    const typed = run('typed', 'wrong')
    expect([await typed.echo(), (await typed.upload()).ok]).toEqual(['in', true])
    expect(stage.asked()).toMatchObject([{ type: 'question', detail: expect.stringMatching(/^密钥口令不对/) }])
    expect(readFileSync(join(stage.host.home, 'a.txt'), 'utf8')).toBe('typed')
  })

  test('a folder arrives also under the name of a link to it', async () => {
    stage = await DeployStage.open()
    const folder = build({ 'v2/a.txt': 'new' })
    symlinkSync(join(folder, 'v2'), join(folder, 'latest'), 'junction')
    expect(await copy(folder, '~/site', true)).toMatchObject({ ok: true })
    for (const name of ['v2', 'latest']) {
      expect(readFileSync(join(stage.host.home, 'site', name, 'a.txt'), 'utf8')).toBe('new')
    }
  })

  test('a file and what is in a folder arrive whole, over longer old ones, but neither keys nor the history of the code', async () => {
    stage = await DeployStage.open()
    const folder = build({ 'index.html': 'new', 'css/a.css': 'new', '.htaccess': 'x' })
    build({ '.env': 'key', '.env.local': 'key', '.git/config': 'all that ever was' })
    const { home } = stage.host
    mkdirSync(join(home, 'www'))
    writeFileSync(join(home, 'www/index.html'), 'much longer and old')
    expect(await copy(`${folder}/`, '~/www', true)).toMatchObject({ ok: true })
    expect(readdirSync(join(home, 'www')).sort()).toEqual(['.htaccess', 'css', 'index.html'])
    expect(readFileSync(join(home, 'www/index.html'), 'utf8')).toBe('new')
    const check = () => stage.transport.verifyDirUpload(folder, '~/www')
    expect(await check()).toEqual({ ok: true, how: '目录已上传并核对：3 个文件 / 0.0MB' })

    build({ 'js/b.js': 'x', 'js/c.js': 'x' })
    expect(await check()).toMatchObject({ ok: false, how: expect.stringContaining('少了 2 个') })

    expect(await copy(join(folder, 'index.html'), 'site.html', false)).toMatchObject({ ok: true })
    expect(readFileSync(join(home, 'site.html'), 'utf8')).toBe('new')
    // not into the home folder of root
    expect(await copy(join(folder, 'index.html'), '~/~root', false)).toMatchObject({ ok: true })
    expect(readdirSync(home)).toContain('~root')
    expect(await copy(join(folder, 'index.html'), '/none/x', false)).toMatchObject({
      ok: false,
      error: expect.stringContaining('/none/x'),
    })
    // what a build has made for a service may need them
    rmSync(join(folder, 'index.html'))
    rmSync(join(folder, '.git'), { recursive: true })
    expect(await copy(folder, '~/www', true)).toMatchObject({ ok: true })
    expect(readdirSync(join(home, 'www'))).toContain('.env')
    await stage.allClosed()
  })

  test.each<[string, TestServerOptions, Partial<DeployServer>, string]>([
    ['a wrong password', { refusesPassword: true }, {}, '密码可能不对'],
    ['no password', { refusesKey: true }, { sshPasswordEnc: '' }, '没有可用的已存密码'],
  ])('%s ends the transfer and the login at once', async (_name, options, login, text) => {
    stage = await DeployStage.open(options, login)
    const folder = build({ x: 'x' })
    expect(await copy(join(folder, 'x'), 'x', false)).toMatchObject({ ok: false, error: expect.stringContaining(text) })
    expect(await stage.transport.sshOnce('true')).toMatchObject({
      ok: false,
      error: expect.stringMatching(/密码/),
    })
    await stage.allClosed()
  })

  test('the chosen key logs in without the password that is still stored', async () => {
    stage = await DeployStage.open({ refusesPassword: true }, { authType: 'key' })
    const server = { ...stage.server, keyPath: stage.host.keyPath }
    expect(await stage.openTransport(stage.run, server).sshOnce('echo in')).toEqual({ ok: true, output: 'in' })
  })

  test('a stop ends a transfer that hangs', async () => {
    stage = await DeployStage.open({ freezesAfterBytes: 100_000 })
    const folder = build({ big: 'x'.repeat(5_000_000) })
    const copying = copy(join(folder, 'big'), 'big', false)
    await vi.waitFor(() => expect(stage.host.uploaded).toBeGreaterThan(100_000))
    stage.run.stop()
    expect(await copying).toMatchObject({ ok: false, error: '已手动停止' })
    // a frozen server doesn't notice that its client is gone
    stage.host.drop()
    await stage.allClosed()
  })
})

describe('silences', () => {
  beforeEach(() => void vi.useFakeTimers())
  afterEach(() => void vi.useRealTimers())

  test.each([
    ['a password', "me@h's password: \r\n"],
    ['a key', ''],
  ])('a slow line is no reason to give up, but a login with %s that leads to nothing is', (_name, question) => {
    /** The client draws anew every second, also when nothing moves. */
    const endAfter = (draw: string) => {
      const transfer = new TransferWatch(question !== '', () => {})
      transfer.feed(question)
      for (let second = 1; second <= 600; second++) {
        if (draw) transfer.feed(draw)
        vi.advanceTimersByTime(1000)
        const end = transfer.look()
        if (end) return { ...end, second }
      }
      return undefined
    }
    expect(endAfter('\rapp.jar      52%   52MB   1.0MB/s   - stalled -')).toBeUndefined()
    expect(endAfter('\rapp.jar     100%  100MB   1.0MB/s   00:00')).toBeUndefined()
    expect(endAfter('')).toMatchObject({ ok: false, second: 45 })
  })
})

test('a site of a thousand files, with its history beside them, needs no longer command than Windows takes', async () => {
  const site = mkdtempSync(join(tmpdir(), 'site-'))
  mkdirSync(join(site, '.git'))
  const names = Array.from({ length: 1000 }, (_, index) => `picture of the summer ${index}.jpg`)
  for (const name of names) writeFileSync(join(site, name), '')
  const commands: (readonly string[])[] = []
  const open: OpenClient = ({ args, onExit }) => {
    commands.push(args)
    queueMicrotask(() => onExit(0))
    return { write: () => false, close() {} }
  }
  const server = { host: 'example.com', port: 22, user: 'lin' } as DeployServer
  const copy = { localPath: site, remotePath: '/srv/site', isFolder: true }
  const run = { signal: new AbortController().signal }
  const result = await runScp(new DeploySsh(open, async () => '').loginsOf(run, server), copy, () => undefined)
  rmSync(site, { recursive: true })
  expect(result).toEqual({ ok: true })
  expect(Math.max(...commands.map((args) => args.join('" "').length))).toBeLessThan(32_000)
  const sent = commands.flat().flatMap((word) => (word.startsWith('./') ? word.slice(2) : []))
  expect(sent.sort()).toEqual(names.sort())
})
