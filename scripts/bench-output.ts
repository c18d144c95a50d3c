import { execFile, execFileSync } from 'node:child_process'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { promisify } from 'node:util'
import { spawn } from '@lydell/node-pty'
import { findProgram } from '../apps/desktop/main/host/chromium/find-browser.ts'
import { processorTimeOf } from './bench-app.ts'
import { type Result, Stage } from './bench-stage.ts'

const MEGABYTES = 30
/** The best of several rounds is the one that other programs disturbed least. */
const ROUNDS = 3

/** What a line of a build costs that nobody watches, beside the best-known program that keeps terminals. */
export async function measurePlainOutput(folder: string): Promise<Result[]> {
  if (process.platform !== 'linux' || !findProgram('tmux')) return []
  const text = join(folder, 'build-output')
  const line = `\x1b[32mbuilt\x1b[0m apps/desktop/renderer/src/terminal/TerminalPanel.tsx in 12 ms\r\n`
  writeFileSync(text, line.repeat((MEGABYTES * 1024 * 1024) / line.length))
  const pelora: number[] = []
  const tmux: number[] = []
  for (let round = 0; round < ROUNDS; round++) {
    pelora.push(await processorTimeOfPelora(folder, text))
    tmux.push(await processorTimeOfTmux(folder, text))
  }
  const [ours, theirs] = [pelora, tmux].map((times) => Math.min(...times) / MEGABYTES) as [number, number]
  const beside = `${ours.toFixed(0)} ms for a megabyte beside ${theirs.toFixed(0)} ms of tmux`
  return [
    { name: 'Processor time of plain output', value: (ours / theirs) * 100, unit: '%', limit: { below: 100 }, beside },
  ]
}

async function processorTimeOfPelora(folder: string, text: string): Promise<number> {
  using stage = new Stage(folder)
  const { bridge, window } = stage
  const { sessionId } = bridge.shellStreamSpawn(window, folder, {})
  await wait(1000)
  const before = process.cpuUsage()
  const ended = new Promise<void>((resolve) => {
    bridge.sessionEndSubscribers.add(() => resolve())
  })
  bridge.shellStreamStdin(sessionId, `exec cat ${text}\r`, 'bench')
  await ended
  const { user, system } = process.cpuUsage(before)
  return (user + system) / 1000
}

/** With its one window shown, as ours is. */
async function processorTimeOfTmux(folder: string, text: string): Promise<number> {
  const socket = join(folder, 'tmux')
  const command = ['-f', '/dev/null', '-S', socket]
  const client = spawn(
    'tmux',
    [...command, 'new-session', `sleep 1; cat ${text}; tmux -S ${socket} wait-for -S done; sleep 60`],
    {
      cols: 120,
      rows: 30,
    },
  )
  client.onData(() => undefined)
  await wait(500)
  const ask = (...args: string[]) => execFileSync('tmux', [...command, ...args], { encoding: 'utf8' }).trim()
  const pid = Number(ask('display-message', '-p', '#{pid}'))
  const before = processorTimeOf(pid)
  await promisify(execFile)('tmux', [...command, 'wait-for', 'done'])
  await wait(500)
  const time = processorTimeOf(pid) - before
  ask('kill-server')
  return time
}
