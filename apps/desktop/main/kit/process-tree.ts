import { type ChildProcess, execFileSync, spawn, spawnSync } from 'node:child_process'
import { readdirSync } from 'node:fs'
import { readStat } from './running-programs.ts'

/** Programs get this long to end by themselves after the hang-up. */
const KILL_AFTER_MS = 1000
const CHECK_MS = 50

interface ProcessEntry {
  readonly pid: number
  readonly parent: number
  /** Tells a process from a later one that was given the same id. */
  readonly startedAt: string
}

/** Ends a process with everything that it started, politely first. `hangUp` ends the process itself. */
export async function killTree(pid: number, hangUp: () => void): Promise<void> {
  if (process.platform === 'win32') {
    hangUp()
    killWindowsTree(pid)
    return
  }
  const tree = descendantsOf(pid, listProcesses())
  hangUp()
  for (const { pid } of tree) sendSignal(pid, 'SIGHUP')
  for (let waited = 0; waited < KILL_AFTER_MS && tree.some(({ pid }) => isAlive(pid)); waited += CHECK_MS) {
    await new Promise((resolve) => setTimeout(resolve, CHECK_MS))
  }
  for (const { pid } of survivors(tree)) sendSignal(pid, 'SIGKILL')
}

/**
 * The same for several processes at once, and done when it returns: at the end of the application nothing can be waited
 * for in any other way.
 */
export function endTreesNow(pids: readonly number[]): void {
  if (pids.length === 0) return
  if (process.platform === 'win32') {
    const chosen = pids.flatMap((pid) => ['/pid', String(pid)])
    spawnSync('taskkill', [...chosen, '/T', '/F'], { stdio: 'ignore', windowsHide: true, timeout: 5 * KILL_AFTER_MS })
    return
  }
  const processes = listProcesses()
  let tree = pids.flatMap((pid) => descendantsOf(pid, processes))
  for (const { pid } of tree) sendSignal(pid, 'SIGHUP')
  const pause = new Int32Array(new SharedArrayBuffer(4))
  const deadline = performance.now() + KILL_AFTER_MS
  while (tree.length > 0 && performance.now() < deadline) {
    Atomics.wait(pause, 0, 0, CHECK_MS)
    tree = survivors(tree)
  }
  for (const { pid } of tree) sendSignal(pid, 'SIGKILL')
}

/**
 * The id of a process that we have started, while it is its own. The system may give that of an ended one to somebody
 * else's program, though what it has started may still hold its output open.
 */
export function runningId(
  child: Pick<ChildProcess, 'pid' | 'exitCode' | 'signalCode'> | undefined,
): number | undefined {
  return child?.exitCode === null && child.signalCode === null ? child.pid : undefined
}

/** Ends everything that a process has started, but not the process itself. False: it is gone. */
export function killChildren(child: ChildProcess | undefined): boolean {
  const pid = runningId(child)
  if (pid === undefined) return false
  const [shell, ...children] = descendantsOf(pid, listProcesses())
  for (const child of children) sendSignal(child.pid, 'SIGKILL')
  return shell !== undefined
}

/** Ends a process with everything that it started, at once. */
export function killNow(child: ChildProcess | undefined): void {
  const pid = runningId(child)
  if (pid === undefined) return
  if (process.platform === 'win32') killWindowsTree(pid)
  else for (const entry of descendantsOf(pid, listProcesses())) sendSignal(entry.pid, 'SIGKILL')
}

/**
 * Whether anything below a process, but for one of them, was started that long after the program that started it. Yes,
 * too, while a busy machine doesn't tell what runs.
 */
export function hasLaterProgram(pid: number, exceptPid: number, afterMs: number): boolean {
  const tree = descendantsOf(pid, listProcesses())
  if (tree.length === 0) return true
  return tree.some((program) => {
    const parent = tree.find((other) => other.pid === program.parent)
    return parent !== undefined && program.pid !== exceptPid && startOf(program) - startOf(parent) > afterMs
  })
}

/** In milliseconds from any beginning. Linux counts hundredths of a second. */
function startOf({ startedAt }: ProcessEntry): number {
  return process.platform === 'linux' ? Number(startedAt) * 10 : Date.parse(startedAt)
}

function killWindowsTree(pid: number): void {
  const killer = spawn('taskkill', ['/pid', String(pid), '/T', '/F'], { stdio: 'ignore', windowsHide: true })
  killer.on('error', () => undefined)
  killer.unref()
}

export function isAlive(pid: number): boolean {
  try {
    process.kill(pid, 0)
    return true
  } catch (error) {
    // another user's can't be reached, and runs all the same
    return error instanceof Error && 'code' in error && error.code === 'EPERM'
  }
}

function sendSignal(pid: number, signal: NodeJS.Signals): void {
  try {
    process.kill(pid, signal)
  } catch {
    // it has ended meanwhile
  }
}

/** The process itself and all below it. */
function descendantsOf(pid: number, processes: readonly ProcessEntry[]): ProcessEntry[] {
  const tree = processes.filter((entry) => entry.pid === pid)
  for (const parent of tree) tree.push(...processes.filter((entry) => entry.parent === parent.pid))
  return tree
}

function survivors(tree: readonly ProcessEntry[]): ProcessEntry[] {
  const now = process.platform === 'linux' ? tree.flatMap(({ pid }) => readEntry(pid)) : listFromPs()
  return tree.filter((old) => now.some(({ pid, startedAt }) => pid === old.pid && startedAt === old.startedAt))
}

/** Every process of this machine that can be seen; none where they can't be listed. */
function listProcesses(): ProcessEntry[] {
  return process.platform === 'linux' ? listFromProc() : listFromPs()
}

function listFromProc(): ProcessEntry[] {
  return readdirSync('/proc').flatMap((name) => (/^\d+$/.test(name) ? readEntry(Number(name)) : []))
}

/** Nothing for a process that has ended, also when nobody has taken note of it yet. */
function readEntry(pid: number): ProcessEntry[] {
  const { 0: state = 'Z', 1: parent, 19: startedAt = '' } = readStat(pid)
  return state === 'Z' ? [] : [{ pid, parent: Number(parent), startedAt }]
}

function listFromPs(): ProcessEntry[] {
  try {
    const env = { ...process.env, LC_ALL: 'C' }
    const output = execFileSync('ps', ['-axo', 'pid=,ppid=,lstart='], { encoding: 'utf8', timeout: 5000, env })
    return output.split('\n').flatMap((line) => {
      const match = /^\s*(\d+)\s+(\d+)\s+(.+?)\s*$/.exec(line)
      return match ? [{ pid: Number(match[1]), parent: Number(match[2]), startedAt: match[3]! }] : []
    })
  } catch {
    return []
  }
}
