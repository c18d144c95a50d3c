import { execFileSync } from 'node:child_process'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { spawn } from '@lydell/node-pty'
import { expect, test, vi } from 'vitest'
import { activityInFront } from './agent-in-front.ts'
import {
  foregroundProgram,
  hasLeftFolder,
  lineForKeys,
  programsInFront,
  stoppedPrograms,
  worksBehind,
} from './foreground-program.ts'

/** A busy machine may take seconds to list its programs. */
const until = (check: () => unknown) => vi.waitFor(check)

test.skipIf(process.platform === 'win32')('tells the shell from a script that runs in it', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'foreground-'))
  const script = join(folder, 'my agent')
  writeFileSync(script, '#!/bin/bash\nsleep 900\ntrue\n', { mode: 0o755 })
  const inFront = (program: RegExp) => until(() => expect(foregroundProgram(terminal.pid)).toMatch(program))
  const { platform } = process
  // `ps` cuts its lines at the width of a terminal, on a Mac also without one
  vi.stubEnv('COLUMNS', '20')
  const terminal = spawn('/bin/bash', ['--norc', '-i'], { cwd: folder })
  try {
    await inFront(/bash$/)
    terminal.write(`'./my agent'\r`)
    await inFront(/^\.\/my agent$/)
    for (const system of platform === 'linux' ? ['linux', 'darwin'] : [platform]) {
      Object.defineProperty(process, 'platform', { value: system })
      const group = () => [...programsInFront(terminal.pid)].map((command) => command.join(' ').trim())
      await until(() => expect(group()).toEqual(['/bin/bash ./my agent', 'sleep 900']))
      await until(() => {
        const { group, behind = [] } = lineForKeys(terminal.pid) ?? {}
        expect(behind.map(({ pid }) => pid)).toEqual([terminal.pid, Number(group)])
      })
    }
    terminal.write('\x1a')
    await inFront(/bash$/)
    for (const system of platform === 'linux' ? ['linux', 'darwin'] : [platform]) {
      Object.defineProperty(process, 'platform', { value: system })
      const asleep = () => [...stoppedPrograms(terminal.pid)].map((command) => command.join(' ').trim())
      await until(() => expect(asleep()).toContain('/bin/bash ./my agent'))
      await until(async () => expect((await activityInFront(terminal.pid))?.isAtRest).toBe(true))
    }
    terminal.write('while :; do :; done\r')
    for (const system of platform === 'linux' ? ['linux', 'darwin'] : [platform]) {
      Object.defineProperty(process, 'platform', { value: system })
      const { workMs = 0 } = (await activityInFront(terminal.pid)) ?? {}
      await until(async () => expect((await activityInFront(terminal.pid))?.workMs).toBeGreaterThan(workMs))
      await until(async () => expect((await activityInFront(terminal.pid))?.isAtRest).toBe(false))
    }
    Object.defineProperty(process, 'platform', { value: platform })
    terminal.write('\x03')
    terminal.write('fg\r')
    await inFront(/^\.\/my agent$/)
    expect([...stoppedPrograms(terminal.pid)]).toEqual([])
    terminal.write('\x03')
    await inFront(/bash$/)
    terminal.write(`(sleep 900 & bash -c 'exec -a claude sleep 900'; true)\r`)
    await inFront(/^claude$/)
    for (const system of platform === 'linux' ? ['linux', 'darwin'] : [platform]) {
      Object.defineProperty(process, 'platform', { value: system })
      await until(() => {
        const { agent = '' } = lineForKeys(terminal.pid) ?? {}
        expect(execFileSync('ps', ['-o', 'args=', '-p', agent], { encoding: 'utf8' })).toMatch(/^claude /)
      })
    }
  } finally {
    vi.unstubAllEnvs()
    Object.defineProperty(process, 'platform', { value: platform })
    terminal.kill()
    rmSync(folder, { recursive: true })
  }
})

test.skipIf(process.platform === 'win32')('knows whether a shell stands in its folder', async () => {
  const { platform } = process
  const terminal = spawn('/bin/bash', ['--norc', '-i'], { cwd: '/usr' })
  try {
    for (const system of platform === 'linux' ? ['linux', 'darwin'] : [platform]) {
      Object.defineProperty(process, 'platform', { value: system })
      await until(() => expect(hasLeftFolder(terminal.pid, '/usr')).toBe(false))
      // a busy system may not say it in time
      await until(() => expect(hasLeftFolder(terminal.pid, '/')).toBe(true))
    }
  } finally {
    Object.defineProperty(process, 'platform', { value: platform })
    terminal.kill()
  }
})

test.skipIf(process.platform === 'win32')('knows what was started later and left running behind', async () => {
  const { platform } = process
  const terminal = spawn('/bin/bash', ['--norc', '-i'], {})
  const onEachSystem = (isWorking: boolean, helpersMs?: number) => {
    for (const system of platform === 'linux' ? ['linux', 'darwin'] : [platform]) {
      Object.defineProperty(process, 'platform', { value: system })
      expect(worksBehind(terminal.pid, helpersMs)).toBe(isWorking)
    }
  }
  try {
    // `ps` tells whole seconds
    terminal.write('sleep 2; sleep 30 &\r')
    await until(() => onEachSystem(true, 500))
    await until(() => onEachSystem(false, 60_000))
    terminal.write('fg\r')
    await until(() => onEachSystem(false, 500))
  } finally {
    Object.defineProperty(process, 'platform', { value: platform })
    terminal.kill()
  }
})
