import { chmodSync, existsSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import type { HookInstallState } from '@kelvaron/shared'
import { atomicWrite } from '../kit/atomic-write.ts'
import {
  readJsonObject,
  readLinesIfExists,
  readTextIfExists,
  rewriteJson,
  rewriteLines,
  tomlAddTopLine,
} from '../kit/cli-config-io.ts'
import { type Clock, systemClock } from '../kit/clock.ts'
import { isJsonObject, type JsonObject } from '../kit/json.ts'
import { logOf } from '../kit/log.ts'
import { findCodexNotify, notifyLine, ourNotifyElements } from './cli-hook-install-notify.ts'
import {
  CLAUDE_BRIDGE,
  CLAUDE_SHIM,
  CODEX_BRIDGE,
  CODEX_SHIM,
  HOOK_SCRIPT_VERSION,
  hookPrograms,
  OLD_CODEX_SHIM,
} from './cli-hook-install-programs.ts'

const log = logOf('CliHook')

/** A prompt was submitted, a round has ended, the agent has quit. */
const CLAUDE_HOOK_EVENTS = ['UserPromptSubmit', 'Stop', 'SessionEnd'] as const

export interface HookInstallerOptions {
  /** The user's home folder, where the agents keep their settings. */
  readonly home: string
  readonly dataFolder: string
  /** The application's own program. */
  readonly executable: string
  /** Only then does the program run the application's code when it is started alone. */
  readonly isPackaged: boolean
  readonly platform?: NodeJS.Platform
  readonly clock?: Clock
}

/**
 * Makes Claude Code and Codex report their rounds to us, through entries in their own settings. Only entries that carry
 * our marker are added or removed; a file that can't be rewritten safely is left alone.
 */
export class HookInstaller {
  /** Where the hooks leave what agents report. */
  readonly eventFolder: string
  /** With this in its environment an agent's hooks find us. The terminal's own id comes to it. */
  readonly agentEnvironment: Readonly<Record<string, string>>
  readonly #folder: string
  readonly #claudeSettings: string
  readonly #codexConfig: string
  readonly #executable: string
  readonly #isPackaged: boolean
  readonly #platform: NodeJS.Platform
  readonly #clock: Clock

  constructor(options: HookInstallerOptions) {
    this.#folder = join(options.dataFolder, 'cli-hooks')
    this.eventFolder = join(options.dataFolder, 'cli-events')
    this.agentEnvironment = {
      KELVARON_HOOK_EXE: options.executable,
      KELVARON_HOOK_DIR: this.#folder,
      KELVARON_SPOOL_DIR: this.eventFolder,
    }
    this.#claudeSettings = join(options.home, '.claude', 'settings.json')
    this.#codexConfig = join(options.home, '.codex', 'config.toml')
    this.#executable = options.executable
    this.#isPackaged = options.isPackaged
    this.#platform = options.platform ?? process.platform
    this.#clock = options.clock ?? systemClock
  }

  installCliHooks(): HookInstallState {
    if (this.#writePrograms()) {
      this.#attempt('installClaudeHooks', () => this.#installClaudeHooks())
      this.#attempt('installCodexNotify', () => this.#installCodexNotify())
    }
    return this.getHookInstallState()
  }

  uninstallCliHooks(): void {
    this.#attempt('uninstallCodexNotify', () => this.#uninstallCodexNotify())
    this.#attempt('uninstallClaudeHooks', () => this.#uninstallClaudeHooks())
  }

  /**
   * Brings back what is missing. Never removes anything: the switch may still be about to change with the account's
   * settings.
   */
  reconcileCliHooks(enabled: boolean): HookInstallState {
    if (enabled && this.#writePrograms()) {
      const state = this.getHookInstallState()
      if (!state.claudeHooksInstalled) this.#attempt('installClaudeHooks', () => this.#installClaudeHooks())
      // also where it is there: in an older form it may be unsafe
      this.#attempt('installCodexNotify', () => this.#installCodexNotify())
    }
    return this.getHookInstallState()
  }

  getHookInstallState(): HookInstallState {
    const claudeHooksInstalled = this.#hasClaudeHooks()
    return {
      scriptsInstalled: [CLAUDE_SHIM, CLAUDE_BRIDGE].every((name) => existsSync(join(this.#folder, name))),
      claudeHooksInstalled,
      codexNotifyInstalled: this.#hasCodexNotify(),
      detail: claudeHooksInstalled ? '已安装' : '未安装',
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
      for (const { name, content, isExecutable } of hookPrograms(this.#platform)) {
        const file = join(this.#folder, name)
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

  #installClaudeHooks(): void {
    const settings = readJsonObject(this.#claudeSettings)
    if (!settings) return
    const hooks = isJsonObject(settings.hooks) ? settings.hooks : {}
    const missing = CLAUDE_HOOK_EVENTS.filter((event) => !hasOurEntry(hooks[event]))
    if (missing.length > 0) {
      for (const event of missing) hooks[event] = [...asList(hooks[event]), this.#claudeEntry()]
      settings.hooks = hooks
      rewriteJson(this.#claudeSettings, settings)
      log.info(`claude hooks 已安装（事件：${missing.join(', ')}）`)
    }
    this.#writeState(true)
  }

  #claudeEntry(): JsonObject {
    const file = join(this.#folder, CLAUDE_SHIM)
    // outside Windows a shell reads the command, quotes or not
    const quoted = this.#platform === 'win32' ? file : file.replace(/[\\"$`]/g, '\\$&')
    return { hooks: [{ type: 'command', command: `"${quoted}"` }] }
  }

  #uninstallClaudeHooks(): void {
    if (!existsSync(this.#claudeSettings)) {
      this.#writeState(false)
      return
    }
    const settings = readJsonObject(this.#claudeSettings)
    if (!settings) return
    const { hooks } = settings
    // without an entry of ours there is no reason to cost the user the comments in this file
    if (isJsonObject(hooks) && Object.values(hooks).some(hasOurEntry)) {
      const kept = Object.entries(hooks)
        .map(([event, entries]) => [
          event,
          Array.isArray(entries) ? entries.filter((entry) => !isOurs(entry)) : entries,
        ])
        .filter(([, entries]) => !Array.isArray(entries) || entries.length > 0)
      if (kept.length > 0) settings.hooks = Object.fromEntries(kept)
      else delete settings.hooks
      rewriteJson(this.#claudeSettings, settings)
    }
    for (const name of [CLAUDE_SHIM, CLAUDE_BRIDGE, CODEX_SHIM, OLD_CODEX_SHIM, CODEX_BRIDGE]) {
      rmSync(join(this.#folder, name), { force: true })
    }
    log.info('claude hooks 已卸载')
    this.#writeState(false)
  }

  #hasClaudeHooks(): boolean {
    try {
      const hooks = readJsonObject(this.#claudeSettings)?.hooks
      return isJsonObject(hooks) && CLAUDE_HOOK_EVENTS.every((event) => hasOurEntry(hooks[event]))
    } catch {
      // unreadable: nothing to rely on
      return false
    }
  }

  #installCodexNotify(): void {
    const lines = readLinesIfExists(this.#codexConfig)
    const ours = ourNotifyElements(this.#platform, {
      executable: this.#executable,
      isPackaged: this.#isPackaged,
      folder: this.#folder,
    })
    const found = findCodexNotify(lines)
    if (!found) {
      const added = lines.length > 0 ? tomlAddTopLine(lines, notifyLine(ours)) : [notifyLine(ours), '']
      this.#writeCodexConfig(added)
    } else if (!found.elements || found.foreign.length > 0) {
      // Codex knows only one notifier, and the user has chosen it; ours behind it would be no more than its arguments
      log.info('codex notify 已被占用，未安装')
      return
    } else {
      const line = notifyLine(ours)
      if (lines[found.index] === line) return
      this.#writeCodexConfig(lines.with(found.index, line))
    }
    log.info('codex notify 已安装')
  }

  #uninstallCodexNotify(): void {
    const lines = readLinesIfExists(this.#codexConfig)
    const found = findCodexNotify(lines)
    if (!found?.elements || found.foreign.length === found.elements.length) return
    const { index, foreign } = found
    this.#writeCodexConfig(
      lines.toSpliced(index, 1, ...(foreign.length > 0 ? [`notify = [${foreign.join(', ')}]`] : [])),
    )
    log.info('codex notify 已卸载')
  }

  #writeCodexConfig(lines: readonly string[]): void {
    rewriteLines(this.#codexConfig, lines)
  }

  #hasCodexNotify(): boolean {
    try {
      const found = findCodexNotify(readLinesIfExists(this.#codexConfig))
      return Boolean(found?.elements?.length) && found?.foreign.length === 0
    } catch {
      // unreadable: nothing to rely on
      return false
    }
  }

  #writeState(installed: boolean): void {
    const state = { installed, at: this.#clock.now(), v: HOOK_SCRIPT_VERSION }
    atomicWrite(join(this.#folder, 'state.json'), JSON.stringify(state))
  }
}

function asList(value: unknown): unknown[] {
  return Array.isArray(value) ? value : []
}

function hasOurEntry(entries: unknown): boolean {
  return asList(entries).some(isOurs)
}

function isOurs(entry: unknown): boolean {
  if (!isJsonObject(entry)) return false
  return asList(entry.hooks).some(
    (hook) => isJsonObject(hook) && typeof hook.command === 'string' && hook.command.includes(CLAUDE_SHIM),
  )
}
