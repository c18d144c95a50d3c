import { basename, join } from 'node:path'
import { type CliKind, messageOf, type ProviderSwitchStatus } from '@kelvaron/shared'
import type { FileChange } from '../kit/atomic-write.ts'
import { readTextIfExists, rewriteFiles } from '../kit/cli-config-io.ts'
import type { Clock } from '../kit/clock.ts'
import type { CliProviderStore, DecryptedProvider } from './cli-provider-store.ts'
import { originalOf, type ProviderWriteState, WriteRecord } from './cli-provider-write-state.ts'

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

/** `write` changes the agent's files and says so to the user. */
export function switchTo(
  tools: SwitchTools,
  { id, cli }: DecryptedProvider,
  statusOf: (tools: SwitchTools) => ProviderSwitchStatus,
  write: (record: WriteRecord) => string,
): ProviderSwitchResult {
  return attempt(cli, `${cli} 切换失败`, () => {
    const record = new WriteRecord(tools.store.readWriteState(cli))
    const detail = write(record)
    tools.store.writeWriteState(cli, record.finish(id, tools.clock.now()))
    return { ok: true, detail, cli, status: statusOf(tools) }
  })
}

/** The agent's files, all of them or none. */
export function writeFiles(record: WriteRecord, changes: readonly (FileChange & { readonly content: string })[]): void {
  for (const { file, content } of changes) record.noteFile(basename(file), readTextIfExists(file), content)
  rewriteFiles(changes)
}

/**
 * Where nobody else has changed the file and `saysTheSame`, it gets its old text back, with the comments, the order and
 * the spelling that an edit loses.
 */
export function wordForWord(
  state: ProviderWriteState,
  change: FileChange,
  saysTheSame: (original: string) => boolean,
): FileChange {
  const original = originalOf(state, basename(change.file), readTextIfExists(change.file))
  return original !== undefined && saysTheSame(original) ? { ...change, content: original } : change
}

/** `undo` gives the agent's files back and says so to the user; without a state there was no switch of ours. */
export function switchBack(
  tools: SwitchTools,
  cli: CliKind,
  undo: (state: ProviderWriteState | null) => string,
): ProviderSwitchResult {
  const state = tools.store.readWriteState(cli)
  return attempt(cli, state || cli !== 'claude' ? `${cli} 恢复失败` : '清理 claude 配置失败', () => {
    const detail = undo(state)
    tools.store.writeWriteState(cli, null)
    return { ok: true, detail, cli, status: 'off' }
  })
}

/** Whatever goes wrong becomes the answer. */
function attempt(cli: CliKind, failure: string, run: () => ProviderSwitchResult): ProviderSwitchResult {
  try {
    return run()
  } catch (error) {
    if (error instanceof SwitchRefusal) return { ok: false, detail: error.message, cli }
    return { ok: false, detail: `${failure}：${messageOf(error)}`, cli }
  }
}

/** Says what a way back had to leave alone. */
export function restoredText(skipped: readonly string[], label = '跳过被外部修改'): string {
  const note = skipped.length > 0 ? `（${label}：${skipped.join(', ')}）` : ''
  return `已恢复官方默认${note} —— 新开会话生效`
}

export function noSwitchText(cli: CliKind): string {
  return `当前没有激活的供应商（${cli}）`
}

const OUR_NAMES = 'kelvaron-'

/** Names the tables that are ours in an agent's TOML file. */
export function sidOf(entryId: string): string {
  return `${OUR_NAMES}${entryId.replace(/[^A-Za-z0-9]/g, '').slice(0, 10)}`
}

/** Also after a crash, or when another installation has written it: the name alone tells. */
export function isOurName(name: string | null | undefined): boolean {
  return name?.startsWith(OUR_NAMES) ?? false
}

/** Do the agent's files still hold what the switch wrote? */
export function holdsAll(state: ProviderWriteState, read: (key: string) => string | null): boolean {
  return Object.entries(state.writtenKeys).every(([key, written]) => read(key) === written)
}
