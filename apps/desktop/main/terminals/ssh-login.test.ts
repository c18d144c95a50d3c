import { existsSync, mkdtempSync, rmSync } from 'node:fs'
import { type AddressInfo, connect } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type IPty, spawn } from '@lydell/node-pty'
import ssh2, { type Connection } from 'ssh2'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import type { KeyReading } from './key-reading.ts'
import { keyReading } from './key-reading.ts'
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
    /** The client reads no password: a text only looks like its question. */
    readonly isOnlyText?: true
    readonly userTypes?: true
    readonly waitMs?: number
  }

  const initialCommand = 'htop'
  const password = 'pw'
  test.each<[string, { password?: string; initialCommand?: string; user?: string }, Step[], string[]]>([
    ['the password, once', { password }, [{ print: 'me@h password: ' }, { print: '\r\nPassword: ' }], ['pw\r']],
    ['the password, its question in pieces', { password }, [{ print: 'Pass\x1b[0m' }, { print: 'word: ' }], ['pw\r']],
    [
      'the password, though a control sequence behind the question comes in pieces',
      { password },
      [{ print: 'me@h password: \x1b[?2' }, { print: '5h' }],
      ['pw\r'],
    ],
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
    [
      'nothing to a greeting that ends like a question, and the password to the question behind it',
      { password },
      [{ print: 'Use your company password:\r\n', isOnlyText: true }, { print: "me@h's password: " }],
      ['pw\r'],
    ],
    [
      'nothing to another account',
      { password },
      [
        { print: '(me@way) The account is locked due to 3 failed logins.\r\nPassword: ' },
        { print: "\r\nroot@h's password: " },
        { print: '\r\n(you@h) Password: ' },
      ],
      [],
    ],
    [
      'the password to an account with an @ in it',
      { password, user: 'me@corp' },
      [{ print: "me@corp@h's password: " }],
      ['pw\r'],
    ],
    [
      'the password after a code, and after the password of a server on the way',
      { password },
      [
        { print: '(me@h) Passcode or option (1-2): ' },
        { userTypes: true },
        { print: '1' },
        { userTypes: true },
        { print: "\r\nme@way's password: " },
        { userTypes: true },
        { print: '\r\n(me@h) Your password expires in 5 days.\r\nPassword: ' },
      ],
      ['pw\r'],
    ],
    [
      'nothing where the user has begun to answer',
      { password },
      [{ print: 'Password: ', waitMs: 50 }, { userTypes: true }],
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
  ])('%s', async (_name, options, steps, expected) => {
    vi.useFakeTimers()
    const written: string[] = []
    let reading: KeyReading = 'hidden'
    const login = new SshLogin({
      ...{ sessionId: 't', host: 'h', user: 'me', ...options },
      write: (data) => written.push(data),
      keyReading: async () => reading,
    })
    for (const { print, isOnlyText, userTypes, waitMs = 200 } of steps) {
      reading = isOnlyText ? 'line' : 'hidden'
      if (print) login.feed(print)
      if (userTypes) login.userTyped()
      await vi.advanceTimersByTimeAsync(waitMs)
    }
    expect(written).toEqual(expected)
  })
})

test.skipIf(!hasSshClient())(
  'a real login gets its password and its first command, and the server on the way neither',
  async () => {
    const folder = mkdtempSync(join(tmpdir(), 'ssh-'))
    const received: string[] = []
    const tried: string[] = []
    const hostKeys = [ssh2.utils.generateKeyPairSync('ed25519').private]
    const serve = async (password: string, welcome: (client: Connection) => void) => {
      const server = new ssh2.Server({ hostKeys, greeting: 'Use your company password:' }, (client) => {
        client.on('authentication', (attempt) => {
          if (attempt.method === 'password') tried.push(attempt.password)
          if (attempt.method === 'password' && attempt.password === password) attempt.accept()
          else attempt.reject(['password'])
        })
        client.on('error', () => undefined)
        welcome(client)
      })
      await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
      return { server, port: (server.address() as AddressInfo).port }
    }
    const target = await serve('correct horse', (client) => {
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
    const between = await serve('other', (client) => {
      client.on('tcpip', (accept) => {
        const channel = accept()
        channel.pipe(connect(target.port, '127.0.0.1')).pipe(channel)
        channel.on('error', () => undefined)
      })
    })
    const known = ['-F', '/dev/null', '-o', `UserKnownHostsFile=${join(folder, 'known')}`]
    const options = [...known, '-o', 'StrictHostKeyChecking=accept-new']
    const way = `ssh ${options.join(' ')} -W %h:%p root@localhost -p ${between.port}`
    const args = [...options, '-o', `ProxyCommand=${way}`, 'root@127.0.0.1', '-p', String(target.port)]
    let terminal: IPty | undefined
    let output = ''
    try {
      const pty = spawn('ssh', args, { cwd: folder })
      terminal = pty
      const login = new SshLogin({
        ...{ sessionId: 't', host: '127.0.0.1', user: 'root', password: 'correct horse', initialCommand: 'uptime' },
        write: (data) => pty.write(data),
        keyReading: () => keyReading(pty),
      })
      pty.onData((data) => {
        output += data
        login.feed(data)
      })
      await vi.waitFor(() => expect(output).toMatch(/root@localhost's password: $/))
      await new Promise((resolve) => setTimeout(resolve, 1000))
      pty.write('other\r')
      await vi.waitFor(() => expect(received.join('')).toBe('uptime\r'))
      expect(tried).toEqual(['other', 'correct horse'])
      expect(output).not.toContain('correct horse')
    } finally {
      terminal?.kill()
      for (const { server } of [between, target]) server.close()
      rmSync(folder, { recursive: true })
    }
  },
)

function hasSshClient(): boolean {
  return (process.env.PATH ?? '').split(':').some((folder) => existsSync(join(folder, findOpenSsh('ssh') ?? 'ssh')))
}
