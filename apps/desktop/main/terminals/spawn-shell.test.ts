import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { findProgram } from '../../test/support/find-program.ts'
import {
  noticingDeadLine,
  platformShell,
  resolveSpawnShell,
  type ShellRequest,
  type SshClients,
} from './spawn-shell.ts'

const both = { openSsh: () => 'ssh', plink: () => 'plink.exe' }
const onlyOpenSsh = { openSsh: () => 'ssh', plink: () => undefined }
const onlyPlink = { openSsh: () => undefined, plink: () => 'plink.exe' }
const meta = { host: ' web-01 ', user: 'deploy' }

test.each<[string, ShellRequest, SshClients, string[]]>([
  ['the usual port', { meta: { ...meta, port: 22 } }, both, ['ssh', 'deploy@web-01']],
  ['another port', { meta: { ...meta, port: 2222 } }, both, ['ssh', 'deploy@web-01', '-p', '2222']],
  ['a key file', { meta: { ...meta, keyPath: '~/.ssh/web' } }, both, ['ssh', '-i', '~/.ssh/web', 'deploy@web-01']],
  ['no user', { meta: { host: 'web-01' } }, both, ['ssh', 'web-01']],
  [
    'a stored password, never among the arguments',
    { meta: { ...meta, port: 2222, password: 'secret' } },
    both,
    ['plink.exe', '-ssh', '-P', '2222', 'deploy@web-01'],
  ],
  ['a stored password without plink', { meta: { ...meta, password: 'secret' } }, onlyOpenSsh, ['ssh', 'deploy@web-01']],
  ['no OpenSSH', { meta }, onlyPlink, ['plink.exe', '-ssh', 'deploy@web-01']],
  ['a program of their own', { meta, shellBin: 'scp', shellArgs: ['a', 'b:c'] }, both, ['scp', 'a', 'b:c']],
])('logins with %s', (_name, request, clients, expected) => {
  const { shellBin, shellArgs = [] } = resolveSpawnShell({ kind: 'ssh', ...request }, clients)
  expect([shellBin, ...shellArgs]).toEqual(expected)
})

test.each<[ShellRequest, string]>([
  [{ shellBin: 'cmd.exe' }, '不允许的程序: cmd.exe'],
  [{ kind: 'ssh', meta: {} }, '缺少主机地址'],
  [{ kind: 'ssh', meta: { host: '-oProxyCommand=touch /tmp/x' } }, '主机只填名称或地址'],
  [{ kind: 'ssh', meta: { host: 'web-01', user: '-l' } }, '账号只填用户名'],
  [{ kind: 'ssh', meta: { host: 'ssh -L 80:b:80 web' } }, '主机只填名称或地址'],
])('%j is refused', (request, message) => {
  expect(() => resolveSpawnShell(request, both)).toThrow(message)
})

const OURS = ['-o', 'ServerAliveInterval=30']

test.skipIf(!findProgram('ssh')).each([
  ['nothing', '', OURS],
  ['an interval for another host', 'Host other\n  ServerAliveInterval 5\n', OURS],
  ['an interval for all', 'ServerAliveInterval 300\n', []],
  ['one behind a command, which only the login runs', 'Match exec true\n  ServerAliveInterval 5\n', OURS],
])('a login notices a dead line, with %s in its user’s own settings', async (_name, settings, added) => {
  const folder = mkdtempSync(join(tmpdir(), 'spawn-shell-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  writeFileSync(join(folder, 'config'), settings)
  const shellArgs = ['-F', join(folder, 'config'), 'web']
  expect(await noticingDeadLine({ shellBin: 'ssh', shellArgs })).toEqual({
    shellBin: 'ssh',
    shellArgs: [...added, ...shellArgs],
  })
})

test('a chosen program on Windows gets no arguments of the shell', () => {
  expect(platformShell({}, 'win32', {}).args).toContain('-NoExit')
  expect(platformShell({ shellBin: 'ssh.exe' }, 'win32', {})).toEqual({ file: 'ssh.exe', args: [] })
})

test.skipIf(process.platform === 'win32')('a terminal runs its user’s own shell', () => {
  const folder = mkdtempSync(join(tmpdir(), 'spawn-shell-'))
  const shellFor = (name: string, platform: NodeJS.Platform = 'linux') =>
    platformShell({}, platform, { SHELL: name && join(folder, name) })
  for (const name of ['zsh', 'nu']) writeFileSync(join(folder, name), '')
  expect(shellFor('zsh')).toEqual({ file: join(folder, 'zsh'), args: [] })
  expect(shellFor('zsh', 'darwin').args).toEqual(['-l'])
  // the one of his account
  const usual = shellFor('')
  expect(usual.file).toMatch(/^(?:bash|\/.*\/(?:ba|z|fi)sh)$/)
  // one that nobody here can write to, and one that is gone
  expect([shellFor('nu'), shellFor('fish')]).toEqual([usual, usual])
  rmSync(folder, { recursive: true })
})
