import { execFile } from 'node:child_process'
import { readdirSync } from 'node:fs'
import { promisify } from 'node:util'
import { readText } from './folder-look.ts'
import { withOwnHandles } from './own-handles.ts'

export interface RunningProgram {
  readonly pid: number
  readonly command: readonly string[]
}

/** Every program of this machine with its arguments. Rejects where they can't be listed. */
export async function runningPrograms(): Promise<RunningProgram[]> {
  const programs = process.platform === 'linux' ? listFromProc() : await listFromSystem()
  if (programs.length === 0) throw new Error('no running program was found, not even this one')
  return programs
}

function listFromProc(): RunningProgram[] {
  return readdirSync('/proc').flatMap((name) => {
    const command = /^\d+$/.test(name) && readProc(name, 'cmdline')
    return command ? [{ pid: Number(name), command: command.split('\0') }] : []
  })
}

/** `Write-Host` alone breaks no line where the console would end. */
const WINDOWS_LIST = 'Get-CimInstance Win32_Process | ForEach-Object { Write-Host "$($_.ProcessId) $($_.CommandLine)" }'

async function listFromSystem(): Promise<RunningProgram[]> {
  const isWindows = process.platform === 'win32'
  const rows = isWindows
    ? (await run('powershell', '-NoProfile', '-NonInteractive', '-Command', WINDOWS_LIST)).replaceAll('\\', '/')
    : await run('ps', '-axww', '-o', 'pid=,args=')
  // Windows names no command of an administrator's program
  return [...rows.matchAll(/^ *(\d+)(?: +(.*))?$/gm)].map(([, pid, line = '']) => {
    const words = isWindows ? (line.match(/"[^"]*"|\S+/g) ?? []) : line.split(/\s+/)
    return { pid: Number(pid), command: words.map((word) => word.replace(/^"|"$/g, '')) }
  })
}

/** What a program was started with; nothing where the system keeps that to itself. */
export async function environmentOf(pid: number): Promise<Readonly<Record<string, string>> | undefined> {
  const pairs =
    process.platform === 'linux'
      ? readProc(pid, 'environ').matchAll(/([^=\0]+)=([^\0]*)/g)
      : (await environmentFromPs(pid)).matchAll(/(?<=\s)([A-Za-z_]\w*)=(.*?)(?=\s+[A-Za-z_]\w*=|\s*$)/gs)
  const environment = Object.fromEntries([...pairs].map(([, name, value]) => [name, value]))
  return Object.keys(environment).length > 0 ? environment : undefined
}

/** Behind the program's arguments. */
async function environmentFromPs(pid: number): Promise<string> {
  try {
    return process.platform === 'win32' ? '' : await run('ps', 'eww', '-o', 'args=', '-p', String(pid))
  } catch {
    return '' // it has just ended
  }
}

/** What a program of the system's prints. */
export async function run(program: string, ...args: readonly string[]): Promise<string> {
  // PowerShell alone may need ten seconds to start on a busy machine
  const options = { encoding: 'utf8', timeout: 60_000, windowsHide: true, maxBuffer: 2 ** 26 } as const
  return (await promisify(execFile)(...withOwnHandles(program, args), options)).stdout
}

/** What Linux says of a program. Empty where it has just ended, or is somebody else's and says nothing. */
export function readProc(pid: number | string, file: string): string {
  return readText(`/proc/${pid}/${file}`)
}

/** Its figures from its state on; none once it has ended. The name before them may hold anything, blanks too. */
export function readStat(pid: number | string, thread?: string): string[] {
  const stat = readProc(pid, thread ? `task/${thread}/stat` : 'stat')
  return stat ? stat.slice(stat.lastIndexOf(')') + 2).split(' ') : []
}
