import { join } from 'node:path'
import type { CliKind, ProviderSwitchStatus } from '@kelvaron/shared'
import type { Clock } from '../kit/clock.ts'
import type { CliProviderStore } from './cli-provider-store.ts'
import type { ProviderWriteState } from './cli-provider-write-state.ts'

export interface ProviderSwitchResult {
  readonly ok: boolean
  /** One line for the user. */
  readonly detail: string
  readonly cli?: CliKind
  /** After a success. */
  readonly status?: ProviderSwitchStatus
}

export interface SwitchPaths {
  readonly claudeSettings: string
  readonly codexConfig: string
  readonly codexAuth: string
  readonly geminiFolder: string
  readonly geminiEnv: string
  readonly geminiSettings: string
  readonly kimiConfig: string
  /** Of the Kimi CLI before. */
  readonly kimiLegacyConfig: string
}

export type Environment = Readonly<Record<string, string | undefined>>

export function switchPaths(home: string, environment: Environment): SwitchPaths {
  const geminiFolder = join(environment.GEMINI_CLI_HOME || home, '.gemini')
  return {
    claudeSettings: join(home, '.claude', 'settings.json'),
    codexConfig: join(home, '.codex', 'config.toml'),
    codexAuth: join(home, '.codex', 'auth.json'),
    geminiFolder,
    geminiEnv: join(geminiFolder, '.env'),
    geminiSettings: join(geminiFolder, 'settings.json'),
    kimiConfig: join(environment.KIMI_CODE_HOME || join(home, '.kimi-code'), 'config.toml'),
    kimiLegacyConfig: join(home, '.kimi', 'config.toml'),
  }
}

/** What the adapter of each agent works with. */
export interface SwitchTools {
  readonly store: CliProviderStore
  readonly paths: SwitchPaths
  readonly clock: Clock
}

/** A text for the user that ends a switch before anything was written, or tells what was found after it. */
export class SwitchRefusal extends Error {}

export function succeed(cli: CliKind, detail: string, status: ProviderSwitchStatus): ProviderSwitchResult {
  return { ok: true, detail, cli, status }
}

/** Runs one switch or way back; whatever goes wrong becomes its answer. */
export function attemptSwitch(cli: CliKind, failure: string, run: () => ProviderSwitchResult): ProviderSwitchResult {
  try {
    return run()
  } catch (error) {
    if (error instanceof SwitchRefusal) return { ok: false, detail: error.message, cli }
    return { ok: false, detail: `${failure}：${error instanceof Error ? error.message : String(error)}`, cli }
  }
}

/** Says what a way back had to leave alone. */
export function restoredText(skipped: readonly string[], label = '跳过被外部修改'): string {
  const note = skipped.length > 0 ? `（${label}：${skipped.join(', ')}）` : ''
  return `已恢复官方默认${note} —— 新开会话生效`
}

export function nothingToRestore(tools: SwitchTools, cli: CliKind, detail: string): ProviderSwitchResult {
  tools.store.writeWriteState(cli, null)
  return succeed(cli, detail, 'off')
}

/** Names the tables that are ours in an agent's TOML file. */
export function sidOf(entryId: string): string {
  return `kelvaron-${entryId.replace(/[^A-Za-z0-9]/g, '').slice(0, 10)}`
}

/** `deepseek-flash[1M]`: the name, and the context window that is declared with it. */
export function splitModelDecl(model: string): { readonly base: string; readonly decl: string } {
  const [, base = '', decl = ''] = /^(.*?)(\[[^\]]+\])$/s.exec(model.trim()) ?? [undefined, model.trim()]
  return { base: base.trim(), decl }
}

/** Do the agent's files still hold what the switch wrote? */
export function holdsAll(state: ProviderWriteState, read: (key: string) => string | null): boolean {
  return Object.entries(state.writtenKeys).every(([key, written]) => read(key) === written)
}
