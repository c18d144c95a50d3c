import { basename } from 'node:path'
import { type CliKind, messageOf, type ProviderSwitchStatus, type providerFacts, type ReadBy } from '@kelvaron/shared'
import type { FileChange } from '../../kit/atomic-write.ts'
import { readTextIfExists, rewriteFiles } from '../../kit/cli-config-io.ts'
import type { Clock } from '../../kit/clock.ts'
import { originalOf, type ProviderWriteState, WriteRecord } from './write-state.ts'

export interface ProviderSwitchResult {
  readonly ok: boolean
  /** One line for the user. */
  readonly detail: string
  readonly cli?: CliKind
  /** After a success. */
  readonly status?: ProviderSwitchStatus
}

export type Environment = Readonly<Record<string, string | undefined>>

/** What the adapter of each agent works with. */
export interface SwitchTools extends Places {
  readonly store: {
    readWriteState(cli: CliKind): ProviderWriteState | null
    writeWriteState(cli: CliKind, state: ProviderWriteState | null): void
  }
  readonly clock: Clock
}

/** Where an agent keeps its files. */
export interface Places {
  readonly home: string
  readonly environment: Environment
}

/** A model provider with its key. */
export type DecryptedProvider = ReadBy<typeof providerFacts> & { readonly apiKey: string }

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
