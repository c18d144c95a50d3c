import { execFile } from 'node:child_process'
import { messageOf } from '@kelvaron/shared'
import { withOwnHandles } from '../kit/own-handles.ts'
import { killNow } from '../terminals/process-tree.ts'

const COMMAND_TIMEOUT_MS = 120_000
const MAX_OUTPUT_BYTES = 10 * 1024 * 1024

export interface CommandAnswer {
  readonly ok: boolean
  readonly output: string
  readonly error?: string
}

/** Commands that run by themselves, each in a process of its own. */
export class OneCommands {
  readonly #environment: NodeJS.ProcessEnv
  readonly #running = new Set<number>()

  constructor(environment: NodeJS.ProcessEnv) {
    this.#environment = environment
  }

  /** Ends what still runs, with all that it has started. */
  dispose(): void {
    for (const pid of this.#running) killNow(pid)
  }

  run(command: string): Promise<CommandAnswer> {
    if (!command.trim()) return Promise.resolve({ ok: false, output: '', error: '未提供命令' })
    const isWindows = process.platform === 'win32'
    const [program, args] = isWindows
      ? ['cmd.exe', ['/d', '/s', '/c', `"${command}"`]]
      : withOwnHandles('/bin/sh', ['-c', command])
    return new Promise((resolve) => {
      const options = { env: this.#environment, maxBuffer: MAX_OUTPUT_BYTES, windowsHide: true }
      const child = execFile(
        program,
        args,
        { ...options, windowsVerbatimArguments: isWindows },
        (fault, stdout, stderr) => {
          clearTimeout(timer)
          const pid = child.pid ?? 0
          this.#running.delete(pid)
          // it ends at too much output; what it has started would go on
          if (fault?.code === 'ERR_CHILD_PROCESS_STDIO_MAXBUFFER') killNow(pid)
          const output = [stdout, stderr].filter(Boolean).join('\n').trim()
          if (fault) resolve({ ok: false, output, error: messageOf(timedOut ?? fault) || 'exec failed' })
          else resolve({ ok: true, output: output || '(no output)' })
        },
      )
      let timedOut: Error | undefined
      const timer = setTimeout(() => {
        timedOut = new Error(`命令超过 ${COMMAND_TIMEOUT_MS / 1000} 秒，已结束`)
        killNow(child.pid)
      }, COMMAND_TIMEOUT_MS)
      if (child.pid) this.#running.add(child.pid)
      child.stdin?.end()
    })
  }
}
