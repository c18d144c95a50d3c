import { existsSync } from 'node:fs'
import type { CliKind, ProviderSwitchStatus } from '@kelvaron/shared'
import { OWNER_ONLY } from '../../kit/atomic-write.ts'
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
  tomlGetTopKey,
  tomlIndex,
  tomlRemoveSection,
  tomlReplaceSection,
  tomlSetTopKey,
} from '../../kit/cli-config-io.ts'
import {
  type DecryptedProvider,
  holdsAll,
  isOurName,
  noSwitchText,
  type Places,
  type ProviderSwitchResult,
  restoredText,
  SwitchRefusal,
  type SwitchTools,
  switchBack,
  switchTo,
  wordForWord,
  writeFiles,
} from './switch.ts'
import { restoreStep } from './write-state.ts'

const READ_BACK_FAILED = '已写入但读回验证失败，请检查 config.toml（备份为 .kelvaron-bak-*）'

/** An agent with a TOML file. */
export interface TomlAgent {
  readonly cli: CliKind
  /** The key that says which provider it uses. */
  readonly pointer: string
  readonly file: (places: Places) => string
}

interface TomlTable {
  readonly name: string
  /** As it is written in the file and named to the user. */
  readonly header: string
  readonly body: readonly string[]
}

/** What a provider means to an agent with a TOML file: top-level keys that point to tables of ours. */
export interface TomlTarget {
  readonly keys: Readonly<Record<string, string>>
  readonly tables: readonly TomlTable[]
  readonly arrayTableText: string
  /** How the user can write a key that can't be rewritten. */
  readonly keyExample: (key: string) => string
  isWritten(lines: readonly string[]): boolean
}

export function table(name: string, header: string, values: Readonly<Record<string, string>>): TomlTable {
  const body = Object.entries(values).map(([key, value]) => `${key} = "${tomlEscape(value)}"`)
  return { name, header, body: [header, ...body] }
}

export function applyToml(
  tools: SwitchTools,
  agent: TomlAgent,
  entry: DecryptedProvider,
  target: TomlTarget,
): ProviderSwitchResult {
  const statusOf = () => tomlStatus(tools, agent)
  return switchTo(tools, entry, statusOf, (record) => {
    const file = agent.file(tools)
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
    return `已写入 config.toml —— 新开 ${agent.cli} 会话生效`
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

export function restoreToml(tools: SwitchTools, agent: TomlAgent): ProviderSwitchResult {
  return switchBack(tools, agent.cli, (state) => {
    const file = agent.file(tools)
    let lines = readLinesIfExists(file)
    if (!state) {
      const pointer = agent.pointer
      if (!isOurName(tomlGetTopKey(lines, pointer)?.value)) return noSwitchText(agent.cli)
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

export function tomlStatus(tools: SwitchTools, agent: TomlAgent): ProviderSwitchStatus {
  const state = tools.store.readWriteState(agent.cli)
  if (!state) return 'off'
  const lines = readLinesIfExists(agent.file(tools))
  const hasTables = (state.sections ?? []).every((name) => tomlFindSection(lines, name))
  return hasTables && holdsAll(state, (key) => tomlGetTopKey(lines, key)?.value ?? null) ? 'active' : 'external'
}
