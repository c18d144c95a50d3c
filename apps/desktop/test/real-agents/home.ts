import { execFileSync } from 'node:child_process'
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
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
  writeFileSync(join(home, '.bashrc'), lines.join(''))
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

function programsOf(home: string): number[] {
  return readdirSync('/proc')
    .filter((name) => {
      if (!/^\d+$/.test(name) || Number(name) === process.pid) return false
      try {
        return readFileSync(`/proc/${name}/environ`, 'utf8').split('\0').includes(`HOME=${home}`)
      } catch {
        return false
      }
    })
    .map(Number)
}
