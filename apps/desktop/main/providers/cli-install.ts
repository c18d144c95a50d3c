import { constants } from 'node:fs'
import { access, readdir, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { CLI_KINDS, type CliKind, type CliRuntime, factsOf } from '@kelvaron/shared'
import { AGENT_OF } from '../agents/agents.ts'
import { steadyNow } from '../kit/clock.ts'
import type { EnvReader } from '../kit/env-utils.ts'
import { extendSearchPath, type SearchPathHolder, searchFolders } from '../kit/search-path.ts'

/** The screens ask at every turn, and programs come rarely. */
const FRESH_MS = 30_000

interface CliRuntimeReport {
  readonly runtimes: readonly CliRuntime[]
  readonly npmAvailable: boolean
}

interface AgentProgramsOptions {
  readonly home: string
  /** Its search path grows with what is found elsewhere, so that new terminals find it too. */
  readonly environment: SearchPathHolder
  readonly readEnv: EnvReader
  readonly platform?: NodeJS.Platform
  /** Where installers put programs, whatever the search path says. */
  readonly fallbackFolders?: readonly string[]
}

/** Which agents are installed, and whether npm is there to install them. */
export class AgentPrograms {
  readonly #options: AgentProgramsOptions
  readonly #platform: NodeJS.Platform
  #last: { readonly report: CliRuntimeReport; readonly at: number } | undefined
  #running: Promise<CliRuntimeReport> | undefined

  constructor(options: AgentProgramsOptions) {
    this.#options = options
    this.#platform = options.platform ?? process.platform
  }

  /** `refresh` looks again. Whoever asks while somebody is looking gets the same answer. */
  detectCliRuntimesAsync({ refresh = false } = {}): Promise<CliRuntimeReport> {
    const isFresh = this.#last !== undefined && steadyNow() - this.#last.at < FRESH_MS
    if (this.#last && isFresh && !refresh) return Promise.resolve(this.#last.report)
    this.#running ??= this.#detect().finally(() => {
      this.#running = undefined
    })
    return this.#running
  }

  async #detect(): Promise<CliRuntimeReport> {
    const runtimes = await Promise.all(CLI_KINDS.map((cli) => this.#runtimeOf(cli)))
    const report = { runtimes, npmAvailable: (await this.#find('npm')) !== undefined }
    this.#last = { report, at: steadyNow() }
    return report
  }

  async #runtimeOf(cli: CliKind): Promise<CliRuntime> {
    const { commands, providers } = factsOf(cli)
    const { pkg, needsInstallScript } = AGENT_OF[cli]
    const program = { command: commands[0].cmd, pkg, configTarget: providers.configTarget }
    const mirror = this.#options.readEnv(['MIRROR_REGISTRY'])
    const installCommand = `npm install -g ${pkg}${needsInstallScript ? ` --allow-scripts=${pkg}` : ''}`
    const via = await this.#find(program.command)
    return {
      cli,
      ...program,
      installCommand,
      mirrorInstallCommand: mirror ? `${installCommand} --registry=${mirror}` : '',
      mirrorConfigCommand: mirror ? `npm config set registry ${mirror}` : '',
      installed: via !== undefined,
      ...(via && { via }),
    }
  }

  /** On the search path, else where installers put programs: an application started from a menu may not know of it. */
  async #find(command: string): Promise<string | undefined> {
    const { home, environment, fallbackFolders = standardFolders(this.#platform, this.#options) } = this.#options
    for (const folder of [...searchFolders(environment, this.#platform), ...fallbackFolders]) {
      const file = await this.#findIn(folder, command)
      if (!file) continue
      extendSearchPath(environment, folder, this.#platform)
      return file
    }
    for (const folder of await shellFolders(home)) {
      const file = await this.#findIn(folder, command)
      if (file) return file
    }
    return undefined
  }

  async #findIn(folder: string, command: string): Promise<string | undefined> {
    for (const name of this.#fileNames(command)) {
      const file = join(folder, name)
      if (await isProgram(file)) return file
    }
    return undefined
  }

  /** npm's own commands are `.cmd` files on Windows. */
  #fileNames(command: string): string[] {
    return this.#platform === 'win32' ? [`${command}.cmd`, `${command}.exe`, `${command}.bat`, command] : [command]
  }
}

async function isProgram(file: string): Promise<boolean> {
  try {
    await access(file, constants.X_OK)
    return (await stat(file)).isFile()
  } catch {
    return false
  }
}

/**
 * Folders of version managers and the like, which the start file of the user's shell puts on the search path. Terminals
 * find them without us; from us they could get another version than the user has chosen.
 */
async function shellFolders(home: string): Promise<string[]> {
  const nvm = join(home, '.nvm', 'versions', 'node')
  const versions = await readdir(nvm).catch(() => [])
  const others = [
    '.volta/bin',
    '.asdf/shims',
    '.local/share/mise/shims',
    '.bun/bin',
    '.npm-global/bin',
    // on a Mac they have other places
    ...['.local/share', 'Library'].flatMap((data) => [`${data}/pnpm/bin`, `${data}/pnpm`]),
    ...['.local/share', 'Library/Application Support'].map((data) => `${data}/fnm/aliases/default/bin`),
    ...Object.values(AGENT_OF).flatMap(({ programFolder }) => programFolder ?? []),
  ]
  return [...versions.map((version) => join(nvm, version, 'bin')), ...others.map((folder) => join(home, folder))]
}

function standardFolders(platform: NodeJS.Platform, options: AgentProgramsOptions): string[] {
  const { home, environment } = options
  if (platform !== 'win32') return ['/usr/local/bin', '/usr/bin', '/opt/homebrew/bin', join(home, '.local', 'bin')]
  const { APPDATA, LOCALAPPDATA, ProgramFiles, PROGRAMFILES } = environment
  const programFiles32 = environment['ProgramFiles(x86)']
  return [
    join(APPDATA || join(home, 'AppData', 'Roaming'), 'npm'),
    join(ProgramFiles || PROGRAMFILES || 'C:\\Program Files', 'nodejs'),
    ...(programFiles32 ? [join(programFiles32, 'nodejs')] : []),
    ...(LOCALAPPDATA ? [join(LOCALAPPDATA, 'Programs', 'nodejs'), join(LOCALAPPDATA, 'pnpm')] : []),
  ]
}
