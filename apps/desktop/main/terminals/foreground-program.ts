import { execFileSync } from 'node:child_process'
import { readFileSync } from 'node:fs'
import { readStat } from '../kit/process-tree.ts'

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

/** A shell as the system names it: with its path, and with a dash before it when it is a login shell. */
const SHELL = /^-?(?:.*[/\\])?(?:sh|bash|zsh|fish|dash|ksh|tcsh|csh|ash|nu|pwsh|powershell|cmd)(?:\.exe)?$/i

export function isShell(program: string): boolean {
  return SHELL.test(program)
}

function fromProc(firstPid: number): string[] {
  const [_state, _parent, _group, _session, _terminal, groupInFront] = readStat(firstPid)
  return readFileSync(`/proc/${groupInFront}/cmdline`, 'utf8').split('\0')
}

function fromPs(firstPid: number): string[] {
  const ask = (field: string, pid: string) =>
    execFileSync('ps', ['-o', `${field}=`, '-p', pid], { encoding: 'utf8', timeout: 1000 }).trim()
  return ask('args', ask('tpgid', String(firstPid))).split(/\s+/)
}
