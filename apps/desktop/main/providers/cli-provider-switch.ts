import { existsSync } from 'node:fs'
import { CLI_KINDS, type CliKind, type ProviderSwitchStatus } from '@kelvaron/shared'
import { type Clock, systemClock } from '../kit/clock.ts'
import type { CliProviderStore } from './cli-provider-store.ts'
import { aliasKeysOf, applyClaude, claudeStatus, readClaudeEnv, restoreClaude } from './cli-provider-switch-claude.ts'
import { applyGemini, geminiStatus, restoreGemini } from './cli-provider-switch-gemini.ts'
import {
  type Environment,
  type ProviderSwitchResult,
  type SwitchPaths,
  type SwitchTools,
  switchPaths,
} from './cli-provider-switch-shared.ts'
import { applyCodex, applyKimi, restoreToml, tomlStatus } from './cli-provider-switch-toml.ts'

export interface ApplyOptions {
  /** Whose own settings come back; needed without an id. */
  readonly cli?: CliKind | undefined
  /** Claude Code only: other tools' model aliases go too. */
  readonly stripAliasModels?: boolean | undefined
}

/**
 * Makes an agent use a provider by writing it into the agent's own files: the terminals' environment carries no keys.
 * Sessions that run already keep what they have read. Nothing is ever rewritten unasked.
 */
export class CliProviderSwitch {
  readonly #tools: SwitchTools

  constructor(
    store: CliProviderStore,
    options: { readonly home: string; readonly environment: Environment; readonly clock?: Clock },
  ) {
    const paths = switchPaths(options.home, options.environment)
    this.#tools = { store, paths, clock: options.clock ?? systemClock }
  }

  get paths(): SwitchPaths {
    return this.#tools.paths
  }

  /** Null: back to the agent's own settings. */
  applyProvider(id: string | null, options: ApplyOptions = {}): ProviderSwitchResult {
    if (id === null) return this.#restore(options.cli)
    const entry = this.#tools.store.providerGetDecrypted(id)
    if (!entry) {
      const reason = '（换机/系统用户变更后 DPAPI blob 解不开——请重新编辑该条目输入 API Key）'
      return { ok: false, detail: `条目不存在，或密钥无法解密${reason}` }
    }
    if (entry.apiKey === '') return { ok: false, detail: '该供应商未配置 API Key，请先点「编辑」填写', cli: entry.cli }
    switch (entry.cli) {
      case 'claude':
        return applyClaude(this.#tools, entry, options.stripAliasModels === true)
      case 'codex':
        return applyCodex(this.#tools, entry)
      case 'gemini':
        return applyGemini(this.#tools, entry)
      case 'kimi':
        return applyKimi(this.#tools, entry)
    }
  }

  #restore(cli: CliKind | undefined): ProviderSwitchResult {
    if (!cli) return { ok: false, detail: '恢复官方默认需要指定 cli' }
    if (!CLI_KINDS.includes(cli)) return { ok: false, detail: `未知的 CLI 类型：${cli}` }
    if (cli === 'claude') return restoreClaude(this.#tools)
    return cli === 'gemini' ? restoreGemini(this.#tools) : restoreToml(this.#tools, cli)
  }

  detectStatus(cli: CliKind): ProviderSwitchStatus {
    try {
      if (cli === 'claude') return claudeStatus(this.#tools)
      return cli === 'gemini' ? geminiStatus(this.#tools) : tomlStatus(this.#tools, cli)
    } catch {
      // unreadable, so not what we wrote
      return 'external'
    }
  }

  detectClaudeAliasKeys(): string[] {
    try {
      return aliasKeysOf(readClaudeEnv(this.paths.claudeSettings) ?? {})
    } catch {
      // unreadable: none that we know of
      return []
    }
  }

  detectKimiLegacy(): boolean {
    return existsSync(this.paths.kimiLegacyConfig)
  }
}
