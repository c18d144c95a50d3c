import { execFileSync } from 'node:child_process'
import { existsSync, mkdirSync, readFileSync, symlinkSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { CLI_KINDS, type CliKind } from '@kelvaron/shared'
import { AGENT_OF } from '../../main/agents/agents.ts'
import { REAL_AGENTS, type RealAgent } from './agents.ts'

/** A folder with a `node_modules` of the agents, used as it is. Without it they are kept in the user's cache. */
const GIVEN_FOLDER = process.env.PELORA_AGENTS

export interface AgentProgram {
  readonly kind: CliKind
  readonly agent: RealAgent
  readonly version: string
  readonly file: string
}

/** The newest versions of the agents that the words name. */
export function providePrograms(words: readonly string[]): AgentProgram[] {
  const kinds = chosenBy(
    words,
    CLI_KINDS.filter((kind) => REAL_AGENTS[kind]),
  )
  return kinds.map((kind) => provideProgram(kind, REAL_AGENTS[kind]!))
}

/** It is installed for Pelora's trials alone, and runs no script of its package. */
function provideProgram(kind: CliKind, agent: RealAgent): AgentProgram {
  const { pkg } = AGENT_OF[kind]
  const folder = GIVEN_FOLDER ?? join(cacheFolder(), kind)
  if (!GIVEN_FOLDER) {
    mkdirSync(folder, { recursive: true })
    const args = ['install', '--prefix', folder, '--ignore-scripts', '--no-audit', '--no-fund', `${pkg}@latest`]
    execFileSync('npm', args, { stdio: ['ignore', 'ignore', 'inherit'], shell: process.platform === 'win32' })
  }
  const modules = join(folder, 'node_modules')
  const { version, bin } = JSON.parse(readFileSync(join(modules, pkg, 'package.json'), 'utf8'))
  // some packages bring the program itself in a second package, and link it with a script
  const native = join(modules, `${pkg}-${process.platform}-${process.arch}`, kind)
  return { kind, agent, version, file: existsSync(native) ? native : join(modules, pkg, bin[kind]) }
}

/** Those that the words name, or all when they name none. */
export function chosenBy<Name extends string>(words: readonly string[], names: readonly Name[]): readonly Name[] {
  const named = names.filter((name) => words.includes(name))
  return named.length > 0 ? named : names
}

/** A mistyped word names nothing, and so would choose everything. */
export function refuseUnknown(words: readonly string[], scenes: readonly string[]): void {
  const names = new Set([...CLI_KINDS, ...scenes])
  const unknown = words.filter((word) => !names.has(word))
  if (unknown.length === 0) return
  console.error(`No agent or scene is called ${unknown.join(' or ')}. There are: ${[...names].join(', ')}`)
  process.exit(1)
}

/** A folder for the search path, in which the agent has its plain name and finds this Node. */
export function linkProgram(program: AgentProgram, folder: string): string {
  mkdirSync(folder, { recursive: true })
  symlinkSync(program.file, join(folder, program.kind))
  symlinkSync(process.execPath, join(folder, 'node'))
  return folder
}

function cacheFolder(): string {
  if (process.platform === 'darwin') return join(homedir(), 'Library/Caches/pelora/agents')
  return join(process.env.XDG_CACHE_HOME || join(homedir(), '.cache'), 'pelora/agents')
}
