import { type ChildProcess, spawn } from 'node:child_process'
import { messageOf } from '@kelvaron/shared'
import { withOwnHandles } from '../kit/own-handles.ts'
import { killNow } from '../kit/process-tree.ts'
import { AS_WRITTEN, windowsCommand } from '../kit/windows-command.ts'

const COMMAND_TIMEOUT_MS = 120_000
/** Of its output, and as much again of its errors. */
const MAX_OUTPUT_BYTES = 10 * 1024 * 1024

interface CommandAnswer {
  readonly ok: boolean
  readonly output: string
  readonly error?: string
}

/** Commands that run by themselves, each in a process of its own. */
export class OneCommands {
  readonly #environment: NodeJS.ProcessEnv
  readonly #running = new Set<ChildProcess>()

  constructor(environment: NodeJS.ProcessEnv) {
    this.#environment = environment
  }

  /** Ends what still runs, with all that it has started. */
  dispose(): void {
    for (const child of this.#running) killNow(child)
  }

  run(command: string): Promise<CommandAnswer> {
    if (!command.trim()) return Promise.resolve({ ok: false, output: '', error: '未提供命令' })
    const isWindows = process.platform === 'win32'
    const [program, args] = isWindows ? windowsCommand(command) : withOwnHandles('/bin/sh', ['-c', command])
    const child = spawn(program, args, { ...AS_WRITTEN, env: this.#environment, stdio: ['ignore', 'pipe', 'pipe'] })
    const { stdout, stderr } = child
    this.#running.add(child)

    let fault: string | undefined
    const stop = (reason: string) => {
      fault ??= reason
      killNow(child)
      // whoever has left the family of the command may hold these open for ever
      stdout.destroy()
      stderr.destroy()
    }
    const timer = setTimeout(() => stop(`命令超过 ${COMMAND_TIMEOUT_MS / 1000} 秒，已结束`), COMMAND_TIMEOUT_MS)
    const printed = [stdout, stderr].map((stream) => {
      const chunks: Buffer[] = []
      let size = 0
      stream.on('data', (chunk: Buffer) => {
        size += chunk.length
        if (size > MAX_OUTPUT_BYTES) stop('命令输出超过 10 MB，已结束')
        else chunks.push(chunk)
      })
      return chunks
    })
    return new Promise((resolve) => {
      child.on('error', (error) => {
        fault ??= messageOf(error)
      })
      child.on('close', (code, signal) => {
        clearTimeout(timer)
        this.#running.delete(child)
        if (code !== 0) fault ??= `命令失败（${signal ?? `退出码 ${code}`}）`
        const texts = printed.map((chunks) => Buffer.concat(chunks).toString('utf8'))
        const output = texts.filter(Boolean).join('\n').trim()
        resolve(
          fault === undefined ? { ok: true, output: output || '(no output)' } : { ok: false, output, error: fault },
        )
      })
    })
  }
}
