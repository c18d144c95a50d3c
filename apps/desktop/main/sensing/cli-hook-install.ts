import { chmodSync } from 'node:fs'
import { join } from 'node:path'
import { type AgentHookState, CLI_KINDS, type CliKind } from '@kelvaron/shared'
import { AGENT_OF } from '../agents/agents.ts'
import { HOOK_SCRIPT_VERSION, hookPrograms, PROGRAM_NAMES } from '../agents/hook-programs.ts'
import type { HookPlace, Hooks } from '../agents/hooks.ts'
import type { Places } from '../agents/places.ts'
import { atomicWrite, removeLeftover } from '../kit/atomic-write.ts'
import { readTextIfExists } from '../kit/cli-config-io.ts'
import { logOf } from '../kit/log.ts'

const log = logOf('CliHook')

export interface HookInstallerOptions extends Places {
  readonly dataFolder: string
  /** The application's own program. */
  readonly executable: string
  /** Only then does the program run the application's code when it is started alone. */
  readonly isPackaged: boolean
  readonly platform?: NodeJS.Platform
}

/**
 * Makes agents report their rounds to us, through entries in their own settings. Only entries that carry
 * our marker are added or removed; a file that can't be rewritten safely is left alone.
 */
export class HookInstaller {
  /** Where the hooks leave what agents report. */
  readonly eventFolder: string
  /** With this in its environment an agent's hooks find us. The terminal's own id comes to it. */
  readonly agentEnvironment: Readonly<Record<string, string>>
  readonly #place: HookPlace

  constructor(options: HookInstallerOptions) {
    const folder = join(options.dataFolder, 'cli-hooks')
    this.#place = { platform: process.platform, ...options, folder }
    this.eventFolder = join(options.dataFolder, 'cli-events')
    this.agentEnvironment = {
      KELVARON_HOOK_EXE: options.executable,
      KELVARON_HOOK_DIR: folder,
      KELVARON_SPOOL_DIR: this.eventFolder,
    }
  }

  installCliHooks(): void {
    if (!this.#writePrograms()) return
    this.#forEach('install', (hooks) => hooks.install(this.#place))
    this.#writeState(true)
  }

  uninstallCliHooks(): void {
    this.#forEach('uninstall', (hooks) => hooks.remove(this.#place))
    // an agent may be running one just now
    for (const name of PROGRAM_NAMES) removeLeftover(join(this.#place.folder, name))
    this.#writeState(false)
  }

  /**
   * Brings back what is missing. Never removes anything: the switch may still be about to change with the account's
   * settings.
   */
  reconcileCliHooks(enabled: boolean): void {
    if (enabled) this.installCliHooks()
  }

  isInstalled(cli: CliKind): boolean {
    try {
      return AGENT_OF[cli].hooks?.isInstalled(this.#place) ?? false
    } catch {
      // unreadable: nothing to rely on
      return false
    }
  }

  /** Of the agents that can report to us. */
  getHookStates(): readonly AgentHookState[] {
    return CLI_KINDS.flatMap((cli) => {
      const name = AGENT_OF[cli].hooks?.name
      return name ? [{ cli, name, isInstalled: this.isInstalled(cli) }] : []
    })
  }

  #forEach(operation: string, run: (hooks: Hooks) => void): void {
    for (const cli of CLI_KINDS) {
      const { hooks } = AGENT_OF[cli]
      if (hooks) this.#attempt(`${operation} ${cli}`, () => run(hooks))
    }
  }

  #attempt(operation: string, run: () => void): void {
    try {
      run()
    } catch (error) {
      log.warn(`${operation} failed:`, error)
    }
  }

  #writePrograms(): boolean {
    try {
      for (const { name, content, isExecutable } of hookPrograms(this.#place.platform)) {
        const file = join(this.#place.folder, name)
        if (readTextIfExists(file) === content) continue
        atomicWrite(file, content)
        if (isExecutable) chmodSync(file, 0o755)
        log.info(`wrote ${file}`)
      }
      return true
    } catch (error) {
      log.warn('ensureScripts failed:', error)
      return false
    }
  }

  #writeState(installed: boolean): void {
    const state = { installed, at: Date.now(), v: HOOK_SCRIPT_VERSION }
    atomicWrite(join(this.#place.folder, 'state.json'), JSON.stringify(state))
  }
}
