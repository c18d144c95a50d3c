import { execFile, execFileSync } from 'node:child_process'
import { readdirSync, readlinkSync, realpathSync } from 'node:fs'
import { promisify } from 'node:util'
import { agentOfProcess } from '../agents/agent-process.ts'
import { hasLaterProgram } from '../kit/process-tree.ts'
import { readProc, readStat } from '../kit/running-programs.ts'
import type { ProgramActivity } from './terminals.ts'

/**
 * The program in front of a terminal, given the terminal's first process. A script counts by its own name, not as the
 * shell that runs it: many agents are started by one. So does an agent that a part of the shell waits for: `(claude; true)`.
 */
export function foregroundProgram(firstPid: number): string | undefined {
  return ifSeen(() => {
    let first: string | undefined
    for (const command of programsInFront(firstPid)) {
      const [program = '', ...args] = command
      const script = args.find((arg) => arg && !arg.startsWith('-'))
      const name = isShell(program) && script ? script : program
      if (first === undefined || agentOfProcess(command)) first = name
      if (!isShell(first)) break
    }
    return first || undefined
  })
}

/** Nothing on Windows, which doesn't tell what runs in a terminal, and where the terminal has just ended. */
export function ifSeen<Answer>(look: () => Answer): Answer | undefined {
  if (process.platform === 'win32') return undefined
  try {
    return look()
  } catch {
    return undefined
  }
}

/** A shell as the system names it: with its path, and with a dash before it when it is a login shell. */
const SHELL = /^-?(?:.*[/\\])?(?:sh|bash|zsh|fish|dash|ksh|tcsh|csh|ash|nu|pwsh|powershell|cmd)(?:\.exe)?$/i

export function isShell(program: string): boolean {
  return SHELL.test(program)
}

/**
 * The command lines of the programs that have a terminal's keyboard, given its first process. The one that was started
 * comes first; the others, its children, are only looked for when asked for.
 */
export function programsInFront(firstPid: number): Iterable<readonly string[]> {
  return process.platform === 'linux' ? groupFromProc(firstPid) : groupFromPs(firstPid)
}

/**
 * Whether programs run behind the one in front, such as a server that an agent has left running, given the terminal's
 * first process. What a program starts along with itself is a part of it.
 */
export function worksBehind(firstPid: number, helpersMs = OWN_HELPERS_MS): boolean {
  if (process.platform === 'win32') return false
  try {
    return hasLaterProgram(firstPid, Number(groupInFront(firstPid)), helpersMs)
  } catch {
    // the terminal has just ended, or the system didn't answer in time
    return true
  }
}

/** Whether a shell's start files have led it out of the folder that its terminal was opened in. */
export function hasLeftFolder(firstPid: number, folder: string): boolean {
  const hasLeft = ifSeen(() => folderOf(groupInFront(firstPid)) !== realpathSync(folder))
  return hasLeft ?? false
}

function folderOf(pid: string): string | undefined {
  if (process.platform === 'linux') return readlinkSync(`/proc/${pid}/cwd`)
  const told = execFileSync('lsof', ['-a', '-p', pid, '-d', 'cwd', '-Fn'], PS_OPTIONS)
  return /^n(.*)$/m.exec(told)?.[1]
}

/** Fails where the terminal has ended. */
function groupInFront(firstPid: number): string {
  const isLinux = process.platform === 'linux'
  const group = isLinux ? readStat(firstPid)[5] : ps('-o', 'tpgid=', '-p', String(firstPid))[0]?.[0]
  if (!group) throw new Error('the terminal has ended')
  return group
}

/** The command lines of the programs that Ctrl+Z has stopped in a terminal, given its first process. */
export function* stoppedPrograms(firstPid: number): Generator<readonly string[]> {
  if (process.platform === 'linux') {
    for (const [pid, [state]] of treeFromProc(firstPid)) if (state === 'T') yield commandOf(pid)
    return
  }
  const [[terminal = ''] = []] = ps('-o', 'tty=', '-p', String(firstPid))
  for (const [state, ...command] of ps('-t', terminal, '-o', 'state=,args=')) if (state?.startsWith('T')) yield command
}

/** Who gets a terminal's keys now, and who gets them after that. */
interface LineForKeys {
  /** The programs in front, by the number that they share. */
  readonly group: string
  /** The number of the agent among them. Others, such as a server that its start script runs beside it, come and go. */
  readonly agent: string | undefined
  /** `asleep`: stopped, as by Ctrl+Z. */
  readonly inFront: 'awake' | 'asleep' | 'gone'
  /** What these were started from, outermost first. */
  readonly behind: readonly { readonly pid: number; readonly isStill: boolean }[]
}

/**
 * A shell may wait among the programs in front for one of them, as in `bash -c 'claude; exec bash'`, and counts as behind
 * it. `held`: those that are known to be behind, also when what they waited for has ended.
 */
export function lineForKeys(firstPid: number, held: ReadonlySet<number> = new Set()): LineForKeys | undefined {
  return ifSeen(() => {
    const group = groupInFront(firstPid)
    const isLinux = process.platform === 'linux'
    const all = new Map(isLinux ? treeFromProc(firstPid) : terminalFromPs(firstPid))
    const living = [...all].filter(
      ([pid, [state = 'Z', , itsGroup]]) => itsGroup === group && !/^[ZX]/.test(state) && !held.has(Number(pid)),
    )
    const commandIn = ([pid, [, , , ...command]]: (typeof living)[number]) => (isLinux ? commandOf(pid) : command)
    const programs = living.filter((program) => !isShell(commandIn(program)[0] ?? ''))
    const inFront = new Map(programs.length > 0 ? programs : living)
    const behind = new Set<string>()
    for (const pid of inFront.keys()) {
      const above = parentsOf(pid, all)
      for (const parent of above.slice(above.findLastIndex((parent) => inFront.has(parent)) + 1)) behind.add(parent)
    }
    const isStill = ([state = '']: readonly string[]) => /^[Tt]/.test(state)
    const isAsleep = [...inFront.values()].every(isStill)
    return {
      group,
      agent: programs.find((program) => agentOfProcess(commandIn(program)))?.[0],
      inFront: inFront.size === 0 ? 'gone' : isAsleep ? 'asleep' : 'awake',
      behind: [...behind].reverse().map((pid) => ({ pid: Number(pid), isStill: isStill(all.get(pid)!) })),
    }
  })
}

/** The nearest first. */
function parentsOf(pid: string, all: ReadonlyMap<string, readonly string[]>): string[] {
  const parents: string[] = []
  for (let next = all.get(pid)?.[1]; next && all.has(next); next = all.get(next)?.[1]) parents.push(next)
  return parents
}

/** As `treeFromProc`, with the program's name behind its group. What an agent that was killed has left running belongs to nobody in the terminal. */
function terminalFromPs(firstPid: number): [pid: string, stat: string[]][] {
  const [[terminal = ''] = []] = ps('-o', 'tty=', '-p', String(firstPid))
  const all = ps('-t', terminal, '-o', 'pid=,state=,ppid=,pgid=,args=')
  const tree = all.filter(([pid]) => pid === String(firstPid))
  for (const [parent] of tree) tree.push(...all.filter(([, , itsParent]) => itsParent === parent))
  return tree.map(([pid = '', ...stat]) => [pid, stat])
}

/** An agent's tool servers are there by then. */
const OWN_HELPERS_MS = 10_000

/** Sleeping; for long, as macOS says; ended. */
const AT_REST = /^[SIZ]/
/** In which Linux counts a process's work, on every machine. */
const TICK_MS = 10

interface ProgramAtWork extends ProgramActivity {
  readonly command: readonly string[]
}

/** The programs that have a terminal's keyboard, given its first process, and what each of them does. */
export async function groupAtWork(firstPid: number): Promise<ProgramAtWork[] | undefined> {
  if (process.platform === 'linux') return ifSeen(() => [...groupAtWorkFromProc(firstPid)])
  return ifSeen(() => groupAtWorkFromPs(firstPid).catch(() => undefined))
}

function* groupAtWorkFromProc(firstPid: number): Generator<ProgramAtWork> {
  const group = groupInFront(firstPid)
  for (const [pid, stat] of treeFromProc(firstPid)) {
    if (stat[2] !== group) continue
    const threads = readdirSync(`/proc/${pid}/task`).map((id) => readStat(pid, id))
    yield {
      command: commandOf(pid),
      isAtRest: threads.every(([state = 'Z']) => AT_REST.test(state)),
      workMs: (Number(stat[11]) + Number(stat[12])) * TICK_MS,
    }
  }
}

/** In a single question, and without holding up everything else: it is asked again and again. */
async function groupAtWorkFromPs(firstPid: number): Promise<ProgramAtWork[]> {
  const { stdout } = await run('ps', ['-axwwo', 'pid=,pgid=,tpgid=,state=,time=,args='], {
    ...PS_OPTIONS,
    timeout: 30_000,
  })
  const rows = rowsOf(stdout)
  const [, , inFront] = rows.find(([pid]) => pid === String(firstPid)) ?? []
  return rows.flatMap(([, group, , state = '', time = '', ...command]) => {
    if (group !== inFront) return []
    const seconds = time.split(':').reduce((sum, part) => sum * 60 + Number(part), 0)
    return [{ command, isAtRest: AT_REST.test(state), workMs: seconds * 1000 }]
  })
}

function* groupFromProc(firstPid: number): Generator<string[]> {
  const group = groupInFront(firstPid)
  yield commandOf(group)
  for (const [pid, [, , itsGroup]] of treeFromProc(firstPid)) {
    if (itsGroup === group && pid !== group) yield commandOf(pid)
  }
}

/** The process and all that it has started, with what the system says of each from its state on. */
function* treeFromProc(firstPid: number): Generator<[pid: string, stat: string[]]> {
  const tree = [String(firstPid)]
  for (const pid of tree) {
    tree.push(...readProc(pid, `task/${pid}/children`).split(' ').filter(Boolean))
    yield [pid, readStat(pid)]
  }
}

function commandOf(pid: string): string[] {
  return readProc(pid, 'cmdline').split('\0')
}

/** Asks for the first one alone: to list all processes takes many times as long, and everything else waits. */
function* groupFromPs(firstPid: number): Generator<string[]> {
  const group = groupInFront(firstPid)
  yield leaderOf(group)
  for (const [pid, id, ...command] of ps('-axo', 'pid=,pgid=,args=')) {
    if (id === group && pid !== group) yield command
  }
}

function leaderOf(group: string): string[] {
  try {
    return ps('-o', 'args=', '-p', group)[0] ?? []
  } catch {
    return [] // it has ended before the others
  }
}

const run = promisify(execFile)
/** Busy machines have some thousand programs, with long command lines. */
const PS_OPTIONS = { encoding: 'utf8', timeout: 1000, maxBuffer: 2 ** 26 } as const

function ps(...options: readonly string[]): string[][] {
  return rowsOf(execFileSync('ps', ['-ww', ...options], PS_OPTIONS))
}

function rowsOf(output: string): string[][] {
  return output
    .trim()
    .split('\n')
    .map((line) => line.trim().split(/\s+/))
}
