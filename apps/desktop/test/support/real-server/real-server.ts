import { type ChildProcess, execFileSync, spawn } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import * as fs from 'node:fs'
import { userInfo } from 'node:os'
import { basename, delimiter, join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { statsOf } from '../../../main/kit/folder-look.ts'
import { readProc } from '../../../main/kit/running-programs.ts'
import { takesConnections } from '../../../main/kit/takes-connections.ts'
import { findProgram } from '../find-program.ts'
import { freePort } from '../free-port.ts'
import { allPrograms, laterPrograms, signal } from '../later-programs.ts'
import { ACCOUNTS, type AccountKind, furnishHome } from './accounts.ts'
import { Line } from './line.ts'

const isRoot = process.getuid?.() === 0
/** Not that of the tests, which only their own user may enter. */
const PLACE = '/tmp'
const PREFIX = 'real-server-'

const SFTP = ['/usr/lib/openssh', '/usr/libexec/openssh', '/usr/lib/ssh']
  .map((folder) => join(folder, 'sftp-server'))
  .find((path) => fs.existsSync(path))

function run(program: string, args: readonly string[], input = ''): void {
  execFileSync(findProgram(program) ?? program, args, { input, stdio: ['pipe', 'pipe', 'pipe'] })
}

/** Are the programs for these accounts installed? Where nobody may make users, one user plays them all. */
export function canServe(...kinds: readonly AccountKind[]): boolean {
  const shells = kinds.map((kind) => (ACCOUNTS[kind].shell === 'ash' ? 'busybox' : ACCOUNTS[kind].shell))
  return (
    SFTP !== undefined &&
    canLogIn() &&
    ['sshd', 'ssh', ...shells].every((program) => findProgram(program) !== undefined)
  )
}

/** Started by an ordinary user, the server can't give a login its terminal where the system doesn't do it by itself. */
function canLogIn(): boolean {
  if (process.platform !== 'linux') return false
  return isRoot || /^devpts .*\bgid=/m.test(fs.readFileSync('/proc/mounts', 'utf8'))
}

export const canSudo = isRoot && findProgram('sudo') !== undefined

/** Other users can be had: such as one for `su`, and the owner of files that the login can't move. */
export const canMakeUsers = isRoot

/** An account on the server, and a way to it that nobody else uses. */
export interface Account {
  readonly user: string
  /** Only where there are users of their own. */
  readonly password: string | undefined
  readonly keyPath: string
  readonly home: string
  readonly line: Line
  readonly port: number
  readonly logins: number
  /** Its `ssh` and `scp` know the server and leave this computer's `known_hosts` and settings alone. */
  clientPath(): string
  close(): Promise<void>
}

/** A real OpenSSH server on this computer, with accounts as people have them. */
export class RealServer {
  /** Of all accounts, for what a run keeps for a while. */
  readonly temporary: string
  readonly #folder: string
  readonly #port: number
  readonly #server: ChildProcess
  #count = 0

  private constructor(folder: string, port: number, server: ChildProcess) {
    this.#folder = folder
    this.#port = port
    this.#server = server
    this.temporary = join(folder, 'tmp')
  }

  static async start(): Promise<RealServer> {
    if (isRoot) removeLeftovers()
    const folder = fs.mkdtempSync(join(PLACE, PREFIX))
    fs.chmodSync(folder, 0o755)
    for (const name of ['bin', 'keys', 'home', 'tmp']) fs.mkdirSync(join(folder, name))
    fs.chmodSync(join(folder, 'tmp'), 0o1777)
    // it is the program that its name says
    fs.symlinkSync(findProgram('busybox') ?? '/none', join(folder, 'bin/ash'))
    const port = await freePort()
    writeSettings(folder, port)
    // it wants this folder when it starts as root
    if (isRoot) fs.mkdirSync('/run/sshd', { recursive: true })
    const options = ['-D', '-f', join(folder, 'sshd_config'), '-E', join(folder, 'log')]
    const server = spawn(findProgram('sshd') ?? 'sshd', options, { stdio: 'ignore' })
    try {
      await untilListening(server, port)
      return new RealServer(folder, port, server)
    } catch (error) {
      server.kill()
      removeAll(folder)
      throw error
    }
  }

  async account(kind: AccountKind): Promise<Account> {
    const line = await Line.open(this.#port)
    const folder = this.#folder
    const name = `${kind}-${this.#port}-${++this.#count}`
    const home = join(folder, 'home', name)
    const keyPath = join(folder, 'keys', name)
    const { shell } = ACCOUNTS[kind]
    const shellPath = shell === 'ash' ? join(folder, 'bin/ash') : (findProgram(shell) ?? shell)
    run('ssh-keygen', ['-q', '-t', 'ed25519', '-N', '', '-f', keyPath])
    furnishHome(home, kind)
    const user = isRoot ? name : userInfo().username
    // real ones contain such characters
    const password = isRoot ? `pw ${randomBytes(6).toString('hex')} $'中` : undefined
    if (isRoot) {
      addUser(folder, name, home, shellPath)
      // as it comes, each login with it would cost more than all the rest
      run('chpasswd', ['-c', 'SHA256', '-s', '1000'], `${name}:${password}\n`)
      run('chown', ['-hR', `${name}:`, home])
    }
    // without users of its own, the key tells which account is meant
    const command = isRoot ? '' : `command="${join(folder, 'login')} ${home} ${shellPath}" `
    fs.appendFileSync(join(folder, `authorized-${user}`), command + fs.readFileSync(`${keyPath}.pub`, 'utf8'))
    return {
      ...{ user, password, keyPath, home, line, port: line.port },
      get logins() {
        return line.clients
      },
      clientPath: () => join(folder, 'bin') + delimiter + process.env.PATH,
      close: async () => line.close(),
    }
  }

  /** From now on these belong to somebody else, as what a web server has written does. */
  giveAway(path: string): void {
    const user = `web-${this.#port}`
    if (!fs.readFileSync('/etc/passwd', 'utf8').includes(`\n${user}:`)) {
      addUser(this.#folder, user, '/nonexistent', '/usr/sbin/nologin')
    }
    run('chown', ['-R', `${user}:`, path])
  }

  /** With the account's password, as on most servers. */
  allowSudo({ user }: Account): void {
    fs.appendFileSync(sudoRules(this.#folder), `${user} ALL=(ALL) ALL\n`, { mode: 0o440 })
  }

  stop(): void {
    this.#server.kill()
    removeAll(this.#folder)
  }
}

const sudoRules = (folder: string) => join('/etc/sudoers.d', basename(folder))

/** The comment says whose it is, for the case that nobody is left to remove it. */
function addUser(folder: string, name: string, home: string, shell: string): void {
  run('useradd', ['-r', '-U', '-M', '-d', home, '-s', shell, '-c', `${folder} ${process.pid}`, name])
}

function writeSettings(folder: string, port: number): void {
  const hostKey = join(folder, 'host-key')
  run('ssh-keygen', ['-q', '-t', 'ed25519', '-N', '', '-f', hostKey])
  const environment = `REAL_SERVER=${folder} TMPDIR=${join(folder, 'tmp')}`
  const settings = [
    ...[`ListenAddress 127.0.0.1:${port}`, `HostKey ${hostKey}`, 'PidFile none', 'UsePAM no', 'PrintMotd no'],
    ...['StrictModes no', `AuthorizedKeysFile ${join(folder, 'authorized-%u')}`, `Subsystem sftp ${SFTP}`],
    ...['KexAlgorithms curve25519-sha256', 'MaxStartups 100', `Match User latin-*`, `SetEnv LANG=C ${environment}`],
    ...['Match all', `SetEnv LANG=C.UTF-8 ${environment}`],
  ]
  fs.writeFileSync(join(folder, 'sshd_config'), `${settings.join('\n')}\n`)
  fs.writeFileSync(join(folder, 'login'), LOGIN, { mode: 0o755 })

  const [type, key] = fs.readFileSync(`${hostKey}.pub`, 'utf8').split(' ')
  fs.writeFileSync(join(folder, 'known_hosts'), `* ${type} ${key}\n`)
  const options = `-F /dev/null -o UserKnownHostsFile=${join(folder, 'known_hosts')} -o IdentityAgent=none`
  for (const name of ['ssh', 'scp']) {
    fs.writeFileSync(join(folder, 'bin', name), `#!/bin/sh\nexec ${findProgram(name)} ${options} "$@"\n`, {
      mode: 0o755,
    })
  }
}

const LOGIN = `#!/bin/sh
export HOME="$1" SHELL="$2"
case $1 in */latin-*) export LANG=C;; esac
cd || exit
[ "$SSH_ORIGINAL_COMMAND" ] && exec "$SHELL" -c "$SSH_ORIGINAL_COMMAND"
exec "$SHELL" -l
`

async function untilListening(server: ChildProcess, port: number): Promise<void> {
  for (let time = 0; time < 200 && server.exitCode === null; time++) {
    if (await takesConnections('127.0.0.1', port, 1000)) return
    await pause(50)
  }
  throw new Error('sshd does not start')
}

interface User {
  readonly name: string
  readonly id: number
  readonly folder: string
  readonly maker: string
}

function users(): User[] {
  return fs
    .readFileSync('/etc/passwd', 'utf8')
    .split('\n')
    .map((line) => line.split(':'))
    .filter(([, , , , comment]) => comment?.startsWith(join(PLACE, PREFIX)))
    .map(([name = '', , id, , comment = '']) => {
      const [folder = '', maker = ''] = comment.split(' ')
      return { name, id: Number(id), folder, maker }
    })
}

/** Of tests that were killed. */
function removeLeftovers(): void {
  const dead = users().filter(({ maker }) => !fs.existsSync(`/proc/${maker}/exe`))
  for (const folder of new Set(dead.map((user) => user.folder))) removeAll(folder)
}

function removeAll(folder: string): void {
  const own = users().filter((user) => user.folder === folder)
  endProcesses(folder, new Set(own.map(({ id }) => id)))
  for (const { name } of own) {
    try {
      run('userdel', ['-f', name])
    } catch (error) {
      // two test files may remove the same leftovers
      if (users().some((user) => user.name === name)) throw error
    }
  }
  fs.rmSync(sudoRules(folder), { force: true })
  fs.rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
}

/**
 * Services outlive their connections. They belong to the server's users, also those that a killed test has left; where one
 * user plays them all, they carry its mark.
 */
function endProcesses(folder: string, ids: ReadonlySet<number>): void {
  const isOurs = (pid: number) => ids.has(statsOf(`/proc/${pid}`)?.uid ?? -1)
  const hasMark = (pid: number) => readProc(pid, 'environ').includes(`REAL_SERVER=${folder}`)
  const ours = isRoot ? allPrograms().filter(isOurs) : laterPrograms().filter(hasMark)
  for (const pid of ours) signal(pid, 'SIGKILL')
}
