import {
  type CliKind,
  isUsableAddress,
  keyFits,
  listOf,
  maybe,
  modelNameFor,
  type Outcome,
  openRecord,
  otherwise,
  type ProviderInput,
  type ProviderPublicView,
  providerFacts,
  type ReadBy,
  randomTail,
  read,
  record,
  tableOf,
  text,
  textOrEmpty,
} from '@kelvaron/shared'
import type { DecryptedProvider } from '../agents/config/agent-settings.ts'
import type { ProviderWriteState } from '../agents/config/write-state.ts'
import { OWNER_ONLY } from '../kit/atomic-write.ts'
import { faultText } from '../kit/fault-text.ts'
import { JsonStore } from '../kit/json-store.ts'
import { Listeners } from '../kit/listeners.ts'
import { logOf } from '../kit/log.ts'
import { openWriteState, protectWriteState, storedWriteState } from './cli-provider-write-state.ts'
import type { ProviderCrypto } from './provider-crypto.ts'
import { baseOf } from './provider-models.ts'

const log = logOf('CliProviders')

/** One model provider for one agent. */
const providerEntry = openRecord({
  ...providerFacts.entries,
  /** Protected; empty without a key. */
  apiKeyEnc: textOrEmpty,
})
export type ProviderEntry = ReadBy<typeof providerEntry>

type ProviderResult =
  { readonly ok: true; readonly entry: ProviderEntry } | { readonly ok: false; readonly error: string }

const storeFile = record({
  providers: otherwise(listOf(providerEntry), []),
  /** What the switch last wrote into each agent's files, its values protected. */
  state: otherwise(tableOf(storedWriteState), {}),
  ccSwitchAutoImportAt: maybe(text),
  ccSwitchDismissed: maybe(listOf(text)),
})
type StoreFile = ReadBy<typeof storeFile>

/**
 * The model providers of this machine. They are never synced: a key opens only here. Every change is on disk before the
 * operation answers, since only what stands there can later undo a switch.
 */
export class CliProviderStore {
  readonly #file: JsonStore<StoreFile>
  readonly #crypto: ProviderCrypto
  #isHeld = false
  readonly changed = new Listeners<[]>('[CliProviders] changed')

  constructor(file: string, crypto: ProviderCrypto) {
    this.#crypto = crypto
    this.#file = new JsonStore({
      file,
      name: '[CliProviders]',
      parse: parseStore,
      toFile: (value) => ({ version: 1, ...value }),
      mode: OWNER_ONLY,
    })
    log.info(`loaded ${this.providerList().length} provider(s) from ${file}`)
  }

  providerCryptoAvailable(): boolean {
    return this.#crypto.available()
  }

  /** In display order. */
  providerList(): readonly ProviderEntry[] {
    return this.#file.value.providers
  }

  providerGet(id: string): ProviderEntry | null {
    return this.providerList().find((entry) => entry.id === id) ?? null
  }

  /** Nothing for an entry whose key doesn't open. */
  providerGetDecrypted(id: string): DecryptedProvider | null {
    const entry = this.providerGet(id)
    if (!entry) return null
    if (entry.apiKeyEnc === '') return { ...entry, apiKey: '' }
    try {
      return { ...entry, apiKey: this.#crypto.decrypt(entry.apiKeyEnc) }
    } catch (error) {
      log.warn('密钥解密失败（DPAPI 换机/换用户？）:', error)
      return null
    }
  }

  /** With an id: changes that entry. What is missing is cleared, except for the key, the model aliases and the source. */
  providerUpsert(input: ProviderInput): ProviderResult {
    const { name = '', baseUrl: address = '', model = '', apiKeyPlain: key = '' } = input
    const baseUrl = baseOf({ ...input, baseUrl: address })
    if (name === '') return refuse('名称必填')
    if (!isUsableAddress(baseUrl)) return refuse('Base URL 必须以 http(s):// 开头')
    if (key !== '' && !this.#crypto.available()) return refuse('系统安全存储不可用，无法保存 API Key')
    let apiKeyEnc: string | undefined
    try {
      apiKeyEnc = key === '' ? undefined : this.#crypto.encrypt(key)
    } catch (error) {
      return refuse(`API Key 加密失败：${faultText(error)}`)
    }

    const old = input.id ? this.providerGet(input.id) : null
    if (input.id && !old) return refuse('供应商不存在')
    if (old?.apiKeyEnc && key === '' && !keyFits(old.baseUrl, baseUrl)) {
      return refuse('Base URL 换了主机，或不再是 https：原来的密钥不会发给它，请填写它的 API Key')
    }
    const now = new Date().toISOString()
    const entry: ProviderEntry = withoutUnset({
      id: old?.id ?? this.#newId(),
      cli: input.cli,
      name,
      baseUrl,
      apiKeyEnc: apiKeyEnc ?? old?.apiKeyEnc ?? '',
      model: modelNameFor(input.cli, model),
      kimiType: input.kimiType,
      kimiMaxContext: input.kimiMaxContext,
      aliasModels: input.aliasModels === undefined ? old?.aliasModels : normalizeAliasModels(input.aliasModels),
      source: input.source ?? old?.source,
      createdAt: old?.createdAt ?? now,
      updatedAt: now,
    })
    const providers = old
      ? this.providerList().map((candidate) => (candidate === old ? entry : candidate))
      : [...this.providerList(), entry]
    return this.#change({ providers }) ?? { ok: true, entry }
  }

  /** The copy stands behind the original, with the same key. */
  providerDuplicate(id: string): ProviderResult {
    const original = this.providerGet(id)
    if (!original) return refuse('供应商不存在')
    const { source: _source, ...fields } = original
    const now = new Date().toISOString()
    const entry = { ...fields, id: this.#newId(), name: `${original.name}（复制）`, createdAt: now, updatedAt: now }
    const list = this.providerList()
    return this.#change({ providers: list.toSpliced(list.indexOf(original) + 1, 0, entry) }) ?? { ok: true, entry }
  }

  /** The agents' files are the caller's business. */
  providerRemove(id: string): Outcome {
    const providers = this.providerList().filter((entry) => entry.id !== id)
    return this.#change({ providers }) ?? { ok: true }
  }

  /** Entries of other agents keep their places. */
  providerReorder(cli: CliKind, ids: readonly string[]): Outcome {
    const own = this.providerList().filter((entry) => entry.cli === cli)
    const named = [...new Set(ids)].flatMap((id) => own.filter((entry) => entry.id === id))
    const ordered = [...named, ...own.filter((entry) => !named.includes(entry))].values()
    const providers = this.providerList().map((entry) => (entry.cli === cli ? (ordered.next().value ?? entry) : entry))
    return this.#change({ providers }) ?? { ok: true }
  }

  /** The entry that is on. */
  activeId(cli: CliKind): string | null {
    return this.#file.value.state[cli]?.activeId || null
  }

  readWriteState(cli: CliKind): ProviderWriteState | null {
    const stored = this.#file.value.state[cli]
    return stored ? openWriteState(stored, this.#crypto) : null
  }

  /** Null: the agent's files hold nothing of ours. Throws where it can't be kept: no way back would rest on it. */
  writeWriteState(cli: CliKind, state: ProviderWriteState | null): void {
    const { [cli]: _old, ...others } = this.#file.value.state
    const next = state ? { ...others, [cli]: protectWriteState(state, this.#crypto) } : others
    const refusal = this.#change({ state: next })
    if (refusal) throw new Error(refusal.error)
  }

  getCcSwitchAutoImportAt(): string | null {
    return this.#file.value.ccSwitchAutoImportAt ?? null
  }

  markCcSwitchAutoImported(time: string): void {
    this.#change({ ccSwitchAutoImportAt: time })
  }

  getCcSwitchDismissed(): readonly string[] {
    return this.#file.value.ccSwitchDismissed ?? []
  }

  dismissCcSwitchCandidates(keys: readonly string[]): void {
    const added = keys.map((key) => key.trim()).filter(Boolean)
    this.#change({ ccSwitchDismissed: [...new Set([...this.getCcSwitchDismissed(), ...added])] })
  }

  /** Many changes in one write. Throws when it fails; all of them are then taken back. */
  together<Result>(change: () => Result): Result {
    const before = this.#file.value
    this.#isHeld = true
    let result: Result
    try {
      result = change()
    } finally {
      this.#isHeld = false
    }
    const refusal = before === this.#file.value ? undefined : this.#change({}, before)
    if (refusal) throw new Error(refusal.error)
    return result
  }

  /** Answers the refusal when the change couldn't be written; it is then taken back. */
  #change(
    changed: Partial<StoreFile>,
    before = this.#file.value,
  ): { readonly ok: false; readonly error: string } | undefined {
    this.#file.set({ ...this.#file.value, ...changed })
    if (this.#isHeld) return undefined
    try {
      this.#file.saveNow()
      this.changed.emit()
      return undefined
    } catch (error) {
      log.warn('persist failed:', error)
      this.#file.takeBack(before)
      return refuse(`写入失败：${faultText(error)}`)
    }
  }

  #newId(): string {
    return `p-${Date.now().toString(36)}${randomTail(6)}`
  }
}

function parseStore(content: unknown): StoreFile {
  const store = read(storeFile, content ?? {})
  if (!store) throw new Error('not a provider store')
  // earlier versions kept what was meant for Claude Code alone
  const providers = store.providers.map((entry) => ({ ...entry, model: modelNameFor(entry.cli, entry.model) }))
  return { ...store, providers }
}

function normalizeAliasModels(map: Readonly<Record<string, string>>): Record<string, string> | undefined {
  const pairs = Object.entries(map)
    .map(([key, value]) => [key.trim(), value.trim()] as const)
    .filter(([key, value]) => key !== '' && value !== '')
  return pairs.length > 0 ? Object.fromEntries(pairs) : undefined
}

export function toPublicView({ apiKeyEnc, ...entry }: ProviderEntry): ProviderPublicView {
  return { ...entry, hasKey: apiKeyEnc !== '' }
}

function withoutUnset<Value extends object>(value: Value): Value {
  return Object.fromEntries(Object.entries(value).filter(([, field]) => field !== undefined)) as Value
}

function refuse(error: string): { readonly ok: false; readonly error: string } {
  return { ok: false, error }
}
