import { type ChildProcess, execFileSync, spawn } from 'node:child_process'
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { type AddressInfo, createServer } from 'node:net'
import { tmpdir, userInfo } from 'node:os'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { DeployStage } from '../../../test/support/deploy-stage.ts'
import { waitFor } from '../../../test/support/wait-for.ts'

const SERVER = '/usr/sbin/sshd'

test.skipIf(!existsSync(SERVER))('the server that most computers run takes commands and files', async () => {
  vi.spyOn(console, 'log').mockImplementation(() => undefined)
  const folder = mkdtempSync(join(tmpdir(), 'sshd-'))
  const stage = await DeployStage.open()
  let daemon: ChildProcess | undefined
  try {
    const port = await freePort()
    daemon = startServer(folder, port, stage.host.keyPath)
    await waitFor(() => existsSync(join(folder, 'pid')), 'the server')
    const server = { ...stage.server, port, user: userInfo().username, authType: 'key' as const, sshPasswordEnc: '' }
    const session = stage.transport.openMainSession(stage.run, { ...server, keyPath: stage.host.keyPath })
    expect(await session.sshExec(`cd ${folder} && pwd`)).toEqual({ ok: true, output: folder, isRunning: false })
    expect(await session.sshExec('(exit 4); echo "$(printf "root@web:~# "; sleep 1)"')).toMatchObject({ ok: true })
    session.dispose()

    mkdirSync(join(folder, 'site/css'), { recursive: true })
    writeFileSync(join(folder, 'site/css/a b.css'), 'new')
    const copy = { localPath: join(folder, 'site'), remotePath: join(folder, 'live'), isFolder: true }
    mkdirSync(copy.remotePath)
    expect(await stage.transport.runScp(stage.run, server, copy, () => {})).toEqual({ ok: true })
    expect(readFileSync(join(folder, 'live/css/a b.css'), 'utf8')).toBe('new')
    await stage.allClosed()
  } finally {
    daemon?.kill()
    await stage.close()
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
  }
})

/** For one user and one key, with nothing of this computer's own settings. */
function startServer(folder: string, port: number, keyPath: string): ChildProcess {
  const hostKey = join(folder, 'host-key')
  execFileSync('ssh-keygen', ['-q', '-t', 'ed25519', '-N', '', '-f', hostKey])
  const publicKey = execFileSync('ssh-keygen', ['-y', '-f', keyPath])
  writeFileSync(join(folder, 'authorized'), publicKey, { mode: 0o600 })
  const settings = [
    ...['UsePAM no', 'StrictModes no', 'PermitRootLogin prohibit-password', 'PasswordAuthentication no'],
    ...['Subsystem sftp internal-sftp', `AuthorizedKeysFile ${join(folder, 'authorized')}`],
    ...[`PidFile ${join(folder, 'pid')}`, `HostKey ${hostKey}`, `ListenAddress 127.0.0.1:${port}`],
  ]
  writeFileSync(join(folder, 'config'), `${settings.join('\n')}\n`)
  // it wants this folder when it starts as root
  if (process.getuid?.() === 0) mkdirSync('/run/sshd', { recursive: true })
  return spawn(SERVER, ['-D', '-e', '-f', join(folder, 'config')], { stdio: 'ignore' })
}

function freePort(): Promise<number> {
  return new Promise((resolve) => {
    const server = createServer().listen(0, '127.0.0.1', () => {
      const { port } = server.address() as AddressInfo
      server.close(() => resolve(port))
    })
  })
}
