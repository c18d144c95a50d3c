import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process'
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { messageOf, stripControlSequences } from '@kelvaron/shared'
import { commandsIn } from '@kelvaron/shared/command-line'
import { steadyNow } from '../../kit/clock.ts'
import { environmentForBuild } from '../../kit/env-safety.ts'
import { withOwnHandles } from '../../kit/own-handles.ts'
import type { Stoppable } from '../../kit/pause.ts'
import { killTree, runningId } from '../../kit/process-tree.ts'
import { clamp } from '../remote/text.ts'
import type { LineListener } from '../remote/transport.ts'

const LIMIT_MS = 15 * 60_000
/** What the build has left running may hold its output open for ever. */
const LAST_OUTPUT_MS = 2000

/** Scripts made for a double click wait at their end, so that their window can be read. */
const PAUSE = /press any key|按任意键继续/i
/** One pause may show its text in several ways at once. */
const PAUSE_SPACING_MS = 800

interface BuildResult {
  readonly ok: boolean
  readonly code: number | null
}

interface LocalBuild {
  /** Empty: the current one. */
  readonly folder: string
  readonly command: string
  readonly environment: NodeJS.ProcessEnv
  readonly onLine: LineListener
}

/** Runs the build command on this computer. When the run is stopped, everything that it has started ends too. */
export async function runLocal(run: Stoppable, build: LocalBuild): Promise<BuildResult> {
  const folder = build.folder || process.cwd()
  const { command, environment, onLine } = build
  if (!existsSync(folder)) {
    onLine(`目录不存在：${folder}`)
    return { ok: false, code: null }
  }
  if (run.signal.aborted) return { ok: false, code: null }
  const isWindows = process.platform === 'win32'
  const { file, args } = buildShell(command, folder, process.platform)
  const [program, programArgs] = isWindows ? [file, args] : withOwnHandles(file, args)
  let child: ChildProcessWithoutNullStreams
  try {
    // in a group of its own, so that nothing of it is left out when it has to end
    child = spawn(program, programArgs, {
      cwd: folder,
      env: environmentForBuild(environment),
      detached: !isWindows,
      windowsHide: true,
      windowsVerbatimArguments: true,
    })
  } catch (error) {
    onLine(`启动失败：${messageOf(error)}`)
    return { ok: false, code: null }
  }
  return new Promise((resolve) => {
    const end = (result: BuildResult) => {
      clearTimeout(limit)
      clearTimeout(lastOutput)
      run.signal.removeEventListener('abort', stop)
      child.stdout.destroy()
      child.stderr.destroy()
      resolve(result)
    }
    const stop = () => {
      endBuild(child)
      end({ ok: false, code: null })
    }
    const limit = setTimeout(() => endBuild(child), LIMIT_MS)
    let lastOutput: NodeJS.Timeout | undefined
    run.signal.addEventListener('abort', stop)
    child.on('error', (error) => {
      onLine(`启动失败：${error.message}`)
      end({ ok: false, code: null })
    })
    const resultOf = (code: number | null) => ({ ok: code === 0, code })
    child.on('exit', (code) => {
      lastOutput = setTimeout(() => end(resultOf(code)), LAST_OUTPUT_MS)
    })
    child.on('close', (code) => end(resultOf(code)))
    followOutput(child, onLine)
  })
}

function followOutput(child: ChildProcessWithoutNullStreams, onLine: LineListener): void {
  let pressedAt = Number.NEGATIVE_INFINITY
  const answerPause = (line: string) => {
    if (!PAUSE.test(line) || steadyNow() - pressedAt <= PAUSE_SPACING_MS) return
    pressedAt = steadyNow()
    child.stdin.write('\r\n')
    onLine('（检测到脚本在等按键，已自动回车继续）')
  }
  // a script that reads nothing more has closed it
  child.stdin.on('error', () => undefined)
  for (const stream of [child.stdout, child.stderr]) {
    const lines = new ConsoleLines()
    const show = (line: string) => {
      if (line.trim()) onLine(clamp(line))
      answerPause(line)
    }
    stream.on('data', (data: Buffer) => {
      for (const line of lines.add(data)) show(line)
    })
    stream.on('end', () => show(lines.rest()))
  }
}

function endBuild(child: ChildProcessWithoutNullStreams): void {
  const pid = runningId(child)
  if (pid === undefined) return
  void killTree(pid, () => {
    try {
      if (process.platform !== 'win32') process.kill(-pid, 'SIGTERM')
    } catch {
      // it has ended by itself
    }
  })
}

/** Windows passes the command on as it is written: its own shell takes quotes in another way than Node writes them. */
export function buildShell(
  command: string,
  folder: string,
  platform: NodeJS.Platform,
): { file: string; args: string[] } {
  if (platform === 'win32') return { file: 'cmd.exe', args: ['/s', '/c', `"${command}"`] }
  // Windows finds a script by its bare name
  const { program = '', text = '' } = commandsIn(command)[0] ?? {}
  const isHere = /^[^/]+\.sh$/.test(program) && existsSync(join(folder, program)) && command.trim().startsWith(text)
  return { file: 'bash', args: ['-c', isHere ? `bash ${command.trim()}` : command] }
}

/** Turns what a console program prints into lines, in UTF-8 or as a Chinese Windows console writes them. */
export class ConsoleLines {
  #rest: Buffer = Buffer.alloc(0)

  /** Whole lines, so that no character is ever cut; and a question that waits for a key. */
  add(data: Buffer): string[] {
    const all = Buffer.concat([this.#rest, data])
    const end = all.lastIndexOf('\n') + 1
    this.#rest = all.subarray(end)
    const lines = end > 0 ? decode(all.subarray(0, end - 1)) : []
    return PAUSE.test(decode(this.#rest).join('')) ? [...lines, this.rest()] : lines
  }

  rest(): string {
    const rest = decode(this.#rest).join('')
    this.#rest = Buffer.alloc(0)
    return rest
  }
}

const utf8 = new TextDecoder()
const gbk = new TextDecoder('gbk')

/** In UTF-8, or as a Chinese Windows writes it. */
export function consoleText(data: Uint8Array): string {
  const text = utf8.decode(data)
  return text.includes('\ufffd') ? gbk.decode(data) : text
}

/** Line by line: programs of both kinds may write into the same log. No character of either has a line end in it. */
function decode(data: Buffer): string[] {
  const text = utf8.decode(data)
  if (!text.includes('\ufffd')) return linesOf(text)
  const lines: string[] = []
  for (let start = 0; start <= data.length; ) {
    const end = data.indexOf('\n', start)
    lines.push(...linesOf(consoleText(data.subarray(start, end < 0 ? undefined : end))))
    start = end < 0 ? data.length + 1 : end + 1
  }
  return lines
}

const linesOf = (text: string) =>
  stripControlSequences(text)
    .split(/\r*\n/)
    .map((line) => line.replace(/\r+$/, ''))
