import { execFileSync } from 'node:child_process'
import { mkdirSync, readdirSync, readFileSync, readlinkSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { readStat } from '../../main/kit/running-programs.ts'
import type { HomeOptions } from './agents.ts'
import { type AgentProgram, linkProgram } from './programs.ts'

/** A port where nobody listens: nothing leaves this machine. */
const NOWHERE = 'http://127.0.0.1:9'

/** Gives a throw-away home to an agent, ready for work. Shells that start there find the agent and the model server. */
export function furnishHome(home: string, program: AgentProgram, options: HomeOptions): void {
  const { agent } = program
  for (const [name, content] of Object.entries(agent.settings(options))) {
    const file = join(home, name)
    mkdirSync(dirname(file), { recursive: true })
    writeFileSync(file, content)
  }
  const environment = {
    PATH: `${linkProgram(program, join(home, '.programs'))}:/usr/local/bin:/usr/bin:/bin`,
    PS1: 'dev@host:\\w\\$ ',
    HTTPS_PROXY: NOWHERE,
    HTTP_PROXY: NOWHERE,
    NO_PROXY: '127.0.0.1,localhost',
    ...agent.environment(options.modelUrl),
  }
  const lines = Object.entries(environment).map(([name, value]) => `export ${name}='${value}'\n`)
  mkdirSync(join(home, '.config/fish'), { recursive: true })
  for (const file of ['.bashrc', '.zshrc', '.config/fish/config.fish']) writeFileSync(join(home, file), lines.join(''))
}

/** A project, as most are: some agents ask more in a folder without git. */
export function makeProject(folder: string): void {
  mkdirSync(folder, { recursive: true })
  writeFileSync(join(folder, 'README.md'), '# demo\n')
  execFileSync('git', ['init', '--quiet'], { cwd: folder })
}

/** Some agents leave a server of their own running. Whoever has this home was started in it. */
export async function endProgramsOf(home: string): Promise<void> {
  for (const signal of ['SIGTERM', 'SIGTERM', 'SIGKILL'] as const) {
    const left = programsOf(home)
    if (left.length === 0) return
    for (const pid of left) {
      try {
        process.kill(pid, signal)
      } catch {
        // it has just ended
      }
    }
    await wait(1000)
  }
}

/** As on a machine that has no time for a terminal's programs, until the returned function is called. */
export function haltProgramsIn(folder: string): () => void {
  const pids = programsWhere((pid) => readlinkSync(`/proc/${pid}/cwd`) === folder)
  const startOf = (pid: number) => Number(readStat(pid)[19] ?? 0)
  // the shell first, and wholly: it would take its terminal back from a program that was stopped
  pids.sort((a, b) => startOf(a) - startOf(b) || a - b)
  const signal = (pid: number, name: NodeJS.Signals) => {
    try {
      process.kill(pid, name)
    } catch {
      // agents start programs that end at once
    }
  }
  for (const pid of pids) {
    signal(pid, 'SIGSTOP')
    while (!/[TXZ]/.test(readStat(pid)[0] ?? 'X'));
  }
  return () => {
    for (const pid of pids.toReversed()) signal(pid, 'SIGCONT')
  }
}

function programsOf(home: string): number[] {
  return programsWhere((pid) => readFileSync(`/proc/${pid}/environ`, 'utf8').split('\0').includes(`HOME=${home}`))
}

function programsWhere(isWanted: (pid: string) => boolean): number[] {
  return readdirSync('/proc')
    .filter((name) => {
      if (!/^\d+$/.test(name) || Number(name) === process.pid) return false
      try {
        return isWanted(name)
      } catch {
        // it has ended, or is another user's
        return false
      }
    })
    .map(Number)
}
