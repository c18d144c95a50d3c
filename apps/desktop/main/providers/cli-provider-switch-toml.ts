import { existsSync } from 'node:fs'
import type { ProviderSwitchStatus } from '@kelvaron/shared'
import { OWNER_ONLY } from '../kit/atomic-write.ts'
import {
  joinLines,
  readLinesIfExists,
  readTextIfExists,
  rewriteFiles,
  splitLines,
  type TomlObstacle,
  tomlEscape,
  tomlFindObstacle,
  tomlFindSection,
  tomlGetSectionKey,
  tomlGetTopKey,
  tomlIndex,
  tomlRemoveSection,
  tomlReplaceSection,
  tomlSetTopKey,
} from '../kit/cli-config-io.ts'
import type { DecryptedProvider } from './cli-provider-store.ts'
import {
  holdsAll,
  isOurName,
  noSwitchText,
  type ProviderSwitchResult,
  restoredText,
  SwitchRefusal,
  type SwitchTools,
  sidOf,
  switchBack,
  switchTo,
  wordForWord,
  writeFiles,
} from './cli-provider-switch-shared.ts'
import { restoreStep } from './cli-provider-write-state.ts'

const DEFAULT_KIMI_CONTEXT = 131_072
const READ_BACK_FAILED = '已写入但读回验证失败，请检查 config.toml（备份为 .kelvaron-bak-*）'

type TomlCli = 'codex' | 'kimi'

/** The key that says which provider the agent uses. */
const POINTERS: Readonly<Record<TomlCli, string>> = { codex: 'model_provider', kimi: 'default_model' }

interface TomlTable {
  readonly name: string
  /** As it is written in the file and named to the user. */
  readonly header: string
  readonly body: readonly string[]
}

/** What a provider means to an agent with a TOML file: top-level keys that point to tables of ours. */
interface TomlTarget {
  readonly keys: Readonly<Record<string, string>>
  readonly tables: readonly TomlTable[]
  readonly arrayTableText: string
  /** How the user can write a key that can't be rewritten. */
  readonly keyExample: (key: string) => string
  isWritten(lines: readonly string[]): boolean
}

export function applyCodex(tools: SwitchTools, entry: DecryptedProvider): ProviderSwitchResult {
  const sid = sidOf(entry.id)
  const name = `model_providers.${sid}`
  return applyToml(tools, 'codex', entry, {
    keys: { model_provider: sid, ...(entry.model && { model: entry.model }) },
    tables: [
      table(name, `[${name}]`, {
        name: entry.name,
        base_url: entry.baseUrl,
        // the only one that today's Codex speaks
        wire_api: 'responses',
        experimental_bearer_token: entry.apiKey,
      }),
    ],
    arrayTableText: `config.toml 存在 [[${name}]] 数组表形态，无法安全改写，请手动处理`,
    keyExample: (key) => `（多行/非双引号字符串），请手动改成 ${key} = "..." 单行形态后重试`,
    isWritten: (lines) =>
      tomlGetTopKey(lines, 'model_provider')?.value === sid &&
      tomlGetSectionKey(lines, name, 'base_url') === entry.baseUrl &&
      tomlGetSectionKey(lines, name, 'experimental_bearer_token') === entry.apiKey,
  })
}

export function applyKimi(tools: SwitchTools, entry: DecryptedProvider): ProviderSwitchResult {
  const { model } = entry
  if (!model) {
    const detail = 'Kimi CLI 必须指定模型名（models 段校验要求），请在编辑框填写「模型」'
    return { ok: false, detail, cli: 'kimi' }
  }
  const sid = sidOf(entry.id)
  const alias = `${sid}/${model}`
  const context = Number.isFinite(entry.kimiMaxContext) ? Number(entry.kimiMaxContext) : DEFAULT_KIMI_CONTEXT
  const provider = table(`providers.${sid}`, `[providers.${sid}]`, {
    type: entry.kimiType || 'openai',
    base_url: entry.baseUrl,
    api_key: entry.apiKey,
  })
  const models = table(`models.${alias}`, `[models."${tomlEscape(alias)}"]`, { provider: sid, model })
  return applyToml(tools, 'kimi', entry, {
    keys: { default_model: alias },
    tables: [provider, { ...models, body: [...models.body, `max_context_size = ${Math.max(1, Math.floor(context))}`] }],
    arrayTableText: 'config.toml 存在同名 [[数组表]] 形态，无法安全改写，请手动处理',
    keyExample: (key) => `（多行/非双引号字符串），请手动改成单行 ${key} = "..." 后重试`,
    isWritten: (lines) =>
      tomlGetTopKey(lines, 'default_model')?.value === alias &&
      tomlGetSectionKey(lines, provider.name, 'base_url') === entry.baseUrl &&
      tomlGetSectionKey(lines, models.name, 'model') === model,
  })
}

function table(name: string, header: string, values: Readonly<Record<string, string>>): TomlTable {
  const body = Object.entries(values).map(([key, value]) => `${key} = "${tomlEscape(value)}"`)
  return { name, header, body: [header, ...body] }
}

function applyToml(
  tools: SwitchTools,
  cli: TomlCli,
  entry: DecryptedProvider,
  target: TomlTarget,
): ProviderSwitchResult {
  const statusOf = () => tomlStatus(tools, cli)
  return switchTo(tools, entry, statusOf, (record) => {
    const file = configOf(tools, cli)
    let lines = readLinesIfExists(file)
    for (const { name } of target.tables) {
      const obstacle = tomlFindObstacle(lines, name)
      if (obstacle) throw new SwitchRefusal(obstacleText(obstacle, name, target))
    }

    for (const [key, value] of Object.entries(target.keys)) {
      const found = tomlGetTopKey(lines, key)
      if (found?.value === null) throw new SwitchRefusal(`config.toml 顶层 ${key} 形态复杂${target.keyExample(key)}`)
      const prior = found?.value ?? null
      record.notePrior(key, isOurName(prior) ? null : prior, value)
      record.noteWritten(key, value)
    }
    for (const [key, value] of Object.entries(target.keys)) {
      lines = orRefuse(tomlSetTopKey(lines, key, value), `config.toml 顶层 ${key} 写入被拒（形态复杂），未改动`)
    }
    for (const key of Object.keys(record.previous?.writtenKeys ?? {}).filter((old) => record.isStale(old))) {
      const prior = record.priorOf(key)
      const back = tomlSetTopKey(lines, key, typeof prior === 'string' ? prior : null)
      lines = orRefuse(back, `config.toml 顶层 ${key} 回滚被拒（形态复杂）`)
    }
    for (const { name, header, body } of target.tables) {
      lines = orRefuse(tomlReplaceSection(lines, name, body), `config.toml 写入 ${header} 段被拒，未改动`)
    }
    const sections = target.tables.map(({ name }) => name)
    record.sections = sections
    // the key of the provider before must not stay in the file
    lines = withoutOurTables(lines, sections)

    writeFiles(record, [tomlChange(file, lines)])
    if (!target.isWritten(readLinesIfExists(file))) throw new SwitchRefusal(READ_BACK_FAILED)
    return `已写入 config.toml —— 新开 ${cli} 会话生效`
  })
}

function withoutOurTables(lines: string[], kept: readonly string[] = []): string[] {
  const ours = tomlIndex(lines).sections.filter(
    ({ path }) => isOurName(path[1]) && !kept.includes(path.slice(0, 2).join('.')),
  )
  return ours.reduce((left, { name }) => tomlRemoveSection(left, name) ?? left, lines)
}

function obstacleText({ name, isArray }: TomlObstacle, table: string, target: TomlTarget): string {
  if (isArray && name === table) return target.arrayTableText
  const form = isArray ? ' [[数组表]]' : '值（如 { … }）'
  return `config.toml 的 ${name} 写成了${form}，无法安全改写，未改动；请手动改成 [${name}.名称] 表形态后重试`
}

function tomlChange(file: string, lines: readonly string[]) {
  return { file, content: joinLines(lines, readTextIfExists(file) ?? ''), mode: OWNER_ONLY }
}

function orRefuse(lines: string[] | null, text: string): string[] {
  if (!lines) throw new SwitchRefusal(text)
  return lines
}

export function restoreToml(tools: SwitchTools, cli: TomlCli): ProviderSwitchResult {
  return switchBack(tools, cli, (state) => {
    const file = configOf(tools, cli)
    let lines = readLinesIfExists(file)
    if (!state) {
      const pointer = POINTERS[cli]
      if (!isOurName(tomlGetTopKey(lines, pointer)?.value)) return noSwitchText(cli)
      rewriteFiles([tomlChange(file, withoutOurTables(tomlSetTopKey(lines, pointer, null) ?? lines))])
      return restoredText([])
    }
    if (!existsSync(file)) return '配置文件不存在，已清除状态'

    const skipped: string[] = []
    const change = (name: string, changed: string[] | null) => {
      if (changed) lines = changed
      else skipped.push(name)
    }
    for (const key of Object.keys(state.writtenKeys)) {
      const found = tomlGetTopKey(lines, key)
      const isComplex = found?.value === null
      const step = isComplex ? 'skip' : restoreStep(state, key, found?.value ?? null)
      if (step !== 'keep') change(key, step === 'skip' ? null : tomlSetTopKey(lines, key, step.to))
    }
    // whatever was changed inside: the name says that it is ours
    for (const name of state.sections ?? []) change(name, tomlRemoveSection(lines, name))

    const saysTheSame = (original: string) => {
      const old = splitLines(original)
      const valueIn = (text: readonly string[], key: string) => tomlGetTopKey(text, key)?.value ?? null
      return (
        Object.keys(state.priorValues).every((key) => valueIn(old, key) === valueIn(lines, key)) &&
        !state.sections?.some((name) => tomlFindSection(old, name))
      )
    }
    rewriteFiles([wordForWord(state, tomlChange(file, lines), saysTheSame)])
    return restoredText(skipped)
  })
}

export function tomlStatus(tools: SwitchTools, cli: TomlCli): ProviderSwitchStatus {
  const state = tools.store.readWriteState(cli)
  if (!state) return 'off'
  const lines = readLinesIfExists(configOf(tools, cli))
  const hasTables = (state.sections ?? []).every((name) => tomlFindSection(lines, name))
  return hasTables && holdsAll(state, (key) => tomlGetTopKey(lines, key)?.value ?? null) ? 'active' : 'external'
}

function configOf({ paths }: SwitchTools, cli: TomlCli): string {
  return cli === 'codex' ? paths.codexConfig : paths.kimiConfig
}
