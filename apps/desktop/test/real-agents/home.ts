import { execFileSync } from 'node:child_process'
import { mkdirSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { realPath } from '../../main/kit/folder-look.ts'
import { readProc, readStat } from '../../main/kit/running-programs.ts'
import { laterPrograms, signal, startOf } from '../support/later-programs.ts'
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
  const isInHome = (pid: number) => readProc(pid, 'environ').split('\0').includes(`HOME=${home}`)
  for (const name of ['SIGTERM', 'SIGTERM', 'SIGKILL'] as const) {
    const left = laterPrograms().filter(isInHome)
    if (left.length === 0) return
    for (const pid of left) signal(pid, name)
    await wait(1000)
  }
}

/** As on a machine that has no time for a terminal's programs, until the returned function is called. */
export function haltProgramsIn(folder: string): () => void {
  const pids = laterPrograms().filter((pid) => realPath(`/proc/${pid}/cwd`) === folder)
  // the shell first, and wholly: it would take its terminal back from a program that was stopped
  pids.sort((a, b) => startOf(a) - startOf(b) || a - b)
  for (const pid of pids) {
    signal(pid, 'SIGSTOP')
    while (!/[TXZ]/.test(readStat(pid)[0] ?? 'X'));
  }
  return () => {
    for (const pid of pids.toReversed()) signal(pid, 'SIGCONT')
  }
}
