import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { DeployStage } from '../../../test/support/deploy-stage.ts'
import { RemoteFolderBrowser } from './remote-fs.ts'

let stage: DeployStage
let browser: RemoteFolderBrowser
let trace: string[]
beforeEach(async () => {
  vi.spyOn(console, 'log').mockImplementation(() => undefined)
  trace = []
  // as many servers have it: options that change what `ls` prints
  stage = await DeployStage.open({ rc: "alias ls='sleep 1.2; ls -F --color=always'" })
  browser = new RemoteFolderBrowser(stage.ssh, (message) => trace.push(message))
})
afterEach(() => stage.close())

const logins = () => trace.filter((line) => line.startsWith('[RDP] open')).length

test('folders are listed, entered and made by their real names, through one login', async () => {
  const { server, host } = stage
  mkdirSync(join(host.home, "it's my app"))
  writeFileSync(join(host.home, 'run.sh'), '', { mode: 0o755 })
  const [home, made] = await Promise.all([
    browser.sshListRemoteDir(server),
    browser.sshMkdirRemote(server, "~/it's my app", 'new $HOME "x"'),
  ])
  expect(home).toMatchObject({ ok: true, path: host.home, home: host.home })
  expect(home.entries?.[0]).toEqual({ name: "it's my app", dir: true })
  expect(home.entries).toContainEqual({ name: 'run.sh', dir: false })
  expect(made).toEqual({ ok: true })
  expect(await browser.sshListRemoteDir(server, "~/it's my app")).toEqual({
    ok: true,
    path: join(host.home, "it's my app"),
    entries: [{ name: 'new $HOME "x"', dir: true }],
  })
  expect(await browser.sshListRemoteDir(server, '/none')).toEqual({
    ok: false,
    error: '目录不存在或无权限访问：/none',
  })
  expect(await browser.sshMkdirRemote(server, '/none', 'x')).toMatchObject({ ok: false })
  expect(await browser.sshMkdirRemote(server, '/', '../x')).toMatchObject({ ok: false })
  expect(logins()).toBe(1)
  browser.dispose()
  await stage.allClosed()
})

test('a lost login is replaced, and an open one lets nobody in with another password', async () => {
  const { server, host } = stage
  await browser.sshListRemoteDir(server)
  host.drop()
  expect(await browser.sshListRemoteDir(server, '/')).toMatchObject({ ok: true, path: '/' })
  expect(logins()).toBe(2)
  expect(await browser.sshListRemoteDir({ ...server, sshPasswordEnc: 'wrong' })).toMatchObject({
    ok: false,
    error: expect.stringContaining('密码可能不对'),
  })
  await stage.allClosed()
})

test('whoever has pasted a whole command as the host hears that', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => undefined)
  const server = { ...stage.server, host: 'ssh -L 80:db:80 root@web' }
  expect((await browser.sshListRemoteDir(server)).error).toContain('主机只填名称或地址')
})
