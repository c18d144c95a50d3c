import { execFileSync } from 'node:child_process'
import { readFileSync } from 'node:fs'

/**
 * The program in front of a terminal, given the terminal's first process. A script counts by its own name, not as the
 * shell that runs it: many agents are started by one.
 */
export function foregroundProgram(firstPid: number): string | undefined {
  try {
    const [program = '', ...args] = process.platform === 'linux' ? fromProc(firstPid) : fromPs(firstPid)
    const script = args.find((arg) => arg && !arg.startsWith('-'))
    return /(^|\/|-)[a-z]*sh$/.test(program) && script ? script : program || undefined
  } catch {
    // the terminal has just ended
    return undefined
  }
}

function fromProc(firstPid: number): string[] {
  const stat = readFileSync(`/proc/${firstPid}/stat`, 'utf8')
  // the name in brackets may hold blanks; the group in front of the terminal is the sixth field behind it
  const group = stat.slice(stat.lastIndexOf(')') + 2).split(' ')[5]
  return readFileSync(`/proc/${group}/cmdline`, 'utf8').split('\0')
}

function fromPs(firstPid: number): string[] {
  const ask = (field: string, pid: string) =>
    execFileSync('ps', ['-o', `${field}=`, '-p', pid], { encoding: 'utf8', timeout: 1000 }).trim()
  return ask('args', ask('tpgid', String(firstPid))).split(/\s+/)
}
