import { execFile, execFileSync } from 'node:child_process'
import { existsSync } from 'node:fs'
import { userInfo } from 'node:os'
import { join } from 'node:path'
import { SSH_PORT, type TerminalMeta } from '@kelvaron/shared'
import { withOwnHandles } from '../kit/own-handles.ts'

const ALLOWED_PROGRAMS = new Set(['ssh', 'ssh.exe', 'plink', 'plink.exe', 'scp', 'scp.exe'])
const LOOKUP_TIMEOUT_MS = 5000
const SETTINGS_TIMEOUT_MS = 3000
/** As the shell for the commands in the user's settings: such as a login in the browser, they are for the login alone. */
const NO_COMMANDS = '/usr/bin/false'
/** ssh gives a line up when four of these have passed without a word: most changes of the network take less. */
const ALIVE_SECONDS = 30

export interface SpawnProgram {
  readonly shellBin?: string
  readonly shellArgs?: readonly string[]
}

export interface SshClients {
  openSsh(): string | undefined
  plink(): string | undefined
}

export interface ShellRequest extends SpawnProgram {
  readonly kind?: string
  readonly meta?: TerminalMeta
}

/** Chooses the program of a terminal; without one, the platform's shell is meant. Fails with a text for the user. */
export function resolveSpawnShell(request: ShellRequest, clients: SshClients): SpawnProgram {
  const { kind, shellBin, shellArgs, meta = {} } = request
  if (shellBin && !ALLOWED_PROGRAMS.has(shellBin)) throw new Error(`不允许的程序: ${shellBin}`)
  if (kind !== 'ssh') return { ...(shellBin && { shellBin }), ...(shellArgs && { shellArgs }) }
  const target = sshTarget(meta)
  if (shellBin) return { shellBin, ...(shellArgs && { shellArgs }) }
  const port = Number(meta.port)
  const portGiven = Number.isInteger(port) && port > 0 && port !== SSH_PORT
  // the password is typed at the login's own question, never passed as an argument that other users could read
  const preferPlink = Boolean(meta.password) && !meta.keyPath?.trim()
  const key = meta.keyPath?.trim() ? ['-i', meta.keyPath.trim()] : []
  const openSsh = () => clientWith(clients.openSsh(), [...key, target, ...(portGiven ? ['-p', String(port)] : [])])
  const plink = () => clientWith(clients.plink(), ['-ssh', ...(portGiven ? ['-P', String(port)] : []), target])
  const program = preferPlink ? (plink() ?? openSsh()) : (openSsh() ?? plink())
  if (!program) throw new Error('未找到 SSH 客户端（需要 Windows OpenSSH 或 PuTTY plink）')
  return program
}

function clientWith(shellBin: string | undefined, shellArgs: string[]): SpawnProgram | undefined {
  return shellBin ? { shellBin, shellArgs } : undefined
}

/**
 * A terminal whose line is dead would stand still for ever. Whoever has an interval in his own settings keeps that: ssh
 * would prefer what it is told here. plink has neither the question nor the option.
 */
export async function noticingDeadLine(program: SpawnProgram): Promise<SpawnProgram> {
  const { shellBin, shellArgs = [] } = program
  const isUnset = shellBin && /^serveraliveinterval 0$/m.test(await sshSettings(shellBin, shellArgs, NO_COMMANDS))
  return isUnset ? { shellBin, shellArgs: ['-o', `ServerAliveInterval=${ALIVE_SECONDS}`, ...shellArgs] } : program
}

/** What holds for a login by the user's own settings, a line for each. */
export function sshSettings(client: string, args: readonly string[], shell = process.env.SHELL): Promise<string> {
  const env = { ...process.env, SHELL: shell }
  const options = { encoding: 'utf8', timeout: SETTINGS_TIMEOUT_MS, windowsHide: true, env } as const
  return new Promise((resolve) => {
    execFile(...withOwnHandles(client, ['-G', ...args]), options, (_error, output) => resolve(output))
  })
}

/** Who logs in where, as SSH clients are told. Fails with a text for the user. */
export function sshTarget(meta: TerminalMeta): string {
  const host = (meta.host ?? '').trim()
  const user = (meta.user ?? '').trim()
  if (!host) throw new Error('缺少主机地址')
  if (!isPlainWord(host) || !isPlainWord(user)) {
    throw new Error('主机只填名称或地址，账号只填用户名；ssh 命令里的其它参数请写进 ~/.ssh/config')
  }
  return user ? `${user}@${host}` : host
}

/** Presets also come from outside; a leading dash would be read as a switch of the client. */
function isPlainWord(text: string): boolean {
  return !text.startsWith('-') && !/[\s\x00-\x1f\x7f-\x9f]/.test(text)
}

/** On Windows the system's own client, or another one, such as that of Git. */
export function findOpenSsh(name: 'ssh' | 'scp'): string | undefined {
  if (process.platform !== 'win32') return name
  const program = inWindows(`System32/OpenSSH/${name}.exe`)
  return existsSync(program) ? program : findOnWindowsPath(name)
}

const inWindows = (path: string) => join(process.env.SystemRoot ?? 'C:\\Windows', path)

/** Only on the search path: by itself `where` looks into the current folder first, which may hold anything. */
export function findOnWindowsPath(program: string): string | undefined {
  try {
    const output = execFileSync('where', [`$PATH:${program}`], {
      encoding: 'utf8',
      timeout: LOOKUP_TIMEOUT_MS,
      stdio: ['ignore', 'pipe', 'ignore'],
      windowsHide: true,
    })
    const first = output.split(/\r?\n/, 1)[0]?.trim()
    return first && existsSync(first) ? first : undefined
  } catch {
    // `where` fails when it finds nothing
    return undefined
  }
}

/** The shell that a terminal gets when nobody asked for another program: its user's own, with his keys and search path. */
export function platformShell(
  program: SpawnProgram,
  platform: NodeJS.Platform,
  environment: Readonly<Record<string, string | undefined>>,
): { file: string; args: string[] } {
  const args = program.shellArgs && [...program.shellArgs]
  if (program.shellBin) return { file: program.shellBin, args: args ?? [] }
  // the policy holds for this one process, so that agents installed as scripts can start
  const onWindows = ['-NoLogo', '-NoExit', '-ExecutionPolicy', 'Bypass']
  if (platform === 'win32') return { file: windowsPowerShell(), args: args ?? onWindows }
  // every terminal is a login on macOS: people keep their search path in files that nothing else reads
  const login = platform === 'darwin' ? ['-l'] : []
  return { file: ownShell(environment.SHELL), args: args ?? login }
}

/** Those that understand the line that starts an agent, and say whether one knows a switch. */
const KNOWN_SHELL = /\/(?:ba|z|fi)sh$/

function isUsable(shell: string): boolean {
  return KNOWN_SHELL.test(shell) && existsSync(shell)
}

/** A desktop may not name it, and its user may have removed the one that is named. */
function ownShell(named = ''): string {
  if (isUsable(named)) return named
  const shell = accountShell()
  return isUsable(shell) ? shell : 'bash'
}

function accountShell(): string {
  try {
    return userInfo().shell ?? ''
  } catch {
    // containers run under accounts that the system doesn't know
    return ''
  }
}

/** The pseudo-terminal overlooks the last folder of the search path, which may be just this one. */
function windowsPowerShell(): string {
  const program = inWindows('System32/WindowsPowerShell/v1.0/powershell.exe')
  return existsSync(program) ? program : 'powershell.exe'
}
