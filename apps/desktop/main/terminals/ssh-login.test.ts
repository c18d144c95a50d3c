import { existsSync, mkdtempSync, rmSync } from 'node:fs'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type IPty, spawn } from '@lydell/node-pty'
import ssh2 from 'ssh2'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { findOpenSsh } from './spawn-shell.ts'
import { SshLogin } from './ssh-login.ts'

beforeEach(() => {
  vi.spyOn(console, 'log').mockImplementation(() => undefined)
})

describe('what is typed into a login', () => {
  afterEach(() => vi.useRealTimers())

  interface Step {
    /** Printed by the login, or what happens otherwise. */
    readonly print?: string
    readonly userTypes?: true
    readonly waitMs?: number
  }

  const initialCommand = 'htop'
  const password = 'pw'
  test.each<[string, { password?: string; initialCommand?: string }, Step[], string[]]>([
    ['the password, once', { password }, [{ print: 'me@h password: ' }, { print: '\r\nPassword: ' }], ['pw\r']],
    ['the password, its question in pieces', { password }, [{ print: 'Pass\x1b[0m' }, { print: 'word: ' }], ['pw\r']],
    [
      'nothing where a greeting speaks of passwords, in whatever pieces it comes',
      { password },
      [
        { print: 'Never share your password: we do not ask for it.\r\n' },
        { print: 'Your first password: ', waitMs: 50 },
        { print: 'see the wiki\r\n➜  ~ ' },
      ],
      [],
    ],
    ['nothing without a password', {}, [{ print: 'Password: ' }], []],
    [
      'the password after the user has trusted the host',
      { password },
      [
        { print: 'Are you sure you want to continue connecting (yes/no/[fingerprint])? ' },
        { userTypes: true },
        { print: 'yes' },
        { userTypes: true },
        { print: '\r\nWarning: added to the known hosts.\r\nme@h password: ' },
      ],
      ['pw\r'],
    ],
    [
      'the password after a mistyped answer to that question',
      { password },
      [
        { print: 'Are you sure you want to continue connecting (yes/no/[fingerprint])? ' },
        { userTypes: true },
        { print: "y\r\nPlease type 'yes', 'no' or the fingerprint: " },
        { userTypes: true },
        { print: 'yes\r\nme@h password: ' },
      ],
      ['pw\r'],
    ],
    ['nothing once the user types', { password }, [{ userTypes: true }, { print: 'Password: ' }], []],
    [
      'nothing after a login by key',
      { password },
      [{ print: 'Welcome\r\n[root@web ~]# ' }, { print: 'cat db.conf\r\npassword: x' }],
      [],
    ],
    ['nothing when both come at once', { password }, [{ print: 'root@web:~# cat db.conf\r\npassword: x' }], []],
    ['yes to an unknown host', { password }, [{ print: 'Store key in cache? (y/n) ' }], ['y\r']],
    [
      'the first command at the prompt, after the password',
      { password, initialCommand },
      [{ print: 'Password: ' }, { waitMs: 10_000 }, { print: '\r\nroot@web:~# ' }],
      ['pw\r', 'htop\r'],
    ],
    [
      'the first command after a silence behind an unknown prompt',
      { initialCommand },
      [{ print: 'code: ' }, { waitMs: 10_000 }, { print: '\r\n➜  ~ ' }, { waitMs: 2500 }, { waitMs: 200 }],
      ['htop\r'],
    ],
    ['nothing while a question stands', { initialCommand }, [{ print: 'continue (yes/no)? ' }, { waitMs: 9000 }], []],
  ])('%s', (_name, options, steps, expected) => {
    vi.useFakeTimers()
    const written: string[] = []
    const login = new SshLogin({ sessionId: 't', ...options, write: (data) => written.push(data) })
    for (const { print, userTypes, waitMs = 200 } of steps) {
      if (print) login.feed(print)
      if (userTypes) login.userTyped()
      vi.advanceTimersByTime(waitMs)
    }
    expect(written).toEqual(expected)
  })
})

test.skipIf(!hasSshClient())('a real login gets its password and its first command', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'ssh-'))
  const received: string[] = []
  const server = new ssh2.Server({ hostKeys: [ssh2.utils.generateKeyPairSync('ed25519').private] }, (client) => {
    client.on('authentication', (attempt) => {
      if (attempt.method === 'password' && attempt.password === 'correct horse') attempt.accept()
      else attempt.reject(['password'])
    })
    client.on('error', () => undefined)
    client.on('session', (accept) => {
      const session = accept()
      session.on('pty', (acceptPty) => acceptPty?.())
      session.on('shell', (acceptShell) => {
        const shell = acceptShell()
        shell.write('Welcome\r\nroot@web:~# ')
        shell.on('data', (data: Buffer) => received.push(data.toString()))
      })
    })
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  const { port } = server.address() as AddressInfo
  const known = ['-F', '/dev/null', '-o', `UserKnownHostsFile=${join(folder, 'known')}`]
  const args = [...known, '-o', 'StrictHostKeyChecking=accept-new', 'root@127.0.0.1', '-p', String(port)]
  let terminal: IPty | undefined
  try {
    terminal = spawn('ssh', args, { cwd: folder })
    const write = (data: string) => terminal?.write(data)
    const login = new SshLogin({ sessionId: 't', password: 'correct horse', initialCommand: 'uptime', write })
    terminal.onData((data) => login.feed(data))
    await vi.waitFor(() => expect(received.join('')).toBe('uptime\r'))
  } finally {
    terminal?.kill()
    server.close()
    rmSync(folder, { recursive: true })
  }
})

function hasSshClient(): boolean {
  return (process.env.PATH ?? '').split(':').some((folder) => existsSync(join(folder, findOpenSsh('ssh') ?? 'ssh')))
}
