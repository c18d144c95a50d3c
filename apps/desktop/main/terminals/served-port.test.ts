import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { afterEach, expect, test } from 'vitest'
import { findProgram } from '../../test/support/find-program.ts'
import { freePort } from '../../test/support/free-port.ts'
import { servesPort } from './served-port.ts'

const { platform } = process
afterEach(() => Object.defineProperty(process, 'platform', { value: platform }))

// what macOS answers, Linux does too
for (const [system, asked] of [
  ['linux', 'ss'],
  ['darwin', 'lsof'],
] as const) {
  const canAsk = platform === 'linux' && findProgram(asked)
  test.runIf(canAsk)(
    `a terminal’s servers are known from ${asked}, also once whoever has started them is gone`,
    async () => {
      const port = await freePort()
      const server = `require('net').createServer().listen(${port}, 'localhost', () => console.log(process.pid))`
      const shell = spawn('/bin/sh', ['-c', '"$0" -e "$1" &', process.execPath, server], {
        env: { ...process.env, KELVARON_SESSION_ID: 'tsh_1' },
      })
      const [pid] = await once(shell.stdout, 'data')
      Object.defineProperty(process, 'platform', { value: system })
      try {
        expect(await servesPort(port, 'tsh_1', 0)).toBe(true)
        expect(await servesPort(port, 'tsh_', 0)).toBe(false)
        expect(await servesPort(port + 1, 'tsh_1', 0)).toBe(false)
      } finally {
        process.kill(Number(pid))
      }
    },
  )
}
