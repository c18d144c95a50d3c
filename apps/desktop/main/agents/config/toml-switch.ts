import { basename } from 'node:path'
import type { CliKind } from '@kelvaron/shared'
import {
  joinLines,
  splitLines,
  type TomlObstacle,
  tomlEscape,
  tomlFindObstacle,
  tomlFindTopKey,
  tomlGetSectionKey,
  tomlGetTopKey,
  tomlIndex,
  tomlRemoveSection,
  tomlReplaceSection,
  tomlSetTopKey,
} from '../../kit/cli-config-io.ts'
import type { Places } from '../places.ts'
import {
  type DecryptedProvider,
  isOurName,
  type OpenSettings,
  type SettingsFiles,
  SwitchRefusal,
  type SwitchTools,
} from './agent-settings.ts'
import { type ProviderSwitchResult, switchTo } from './switch.ts'

/** An agent with a TOML file. */
export interface TomlAgent {
  readonly cli: CliKind
  /** The key that says which provider it uses. */
  readonly pointer: string
  readonly file: (places: Places) => string
  /** How the user can write a key that can't be rewritten. */
  readonly keyExample: (key: string) => string
  readonly arrayTableText: (name: string) => string
}

interface TomlTable {
  readonly name: string
  readonly body: readonly string[]
  /** What the agent must find there. */
  readonly values: Readonly<Record<string, string>>
}

/** What a provider means to an agent with a TOML file: top-level keys that point to tables of ours. */
interface TomlTarget {
  readonly keys: Readonly<Record<string, string>>
  readonly tables: readonly TomlTable[]
}

/** `bare` are values that are no texts. */
export function table(
  name: string,
  values: Readonly<Record<string, string>>,
  bare: Readonly<Record<string, number>> = {},
): TomlTable {
  const texts = Object.entries(values).map(([key, value]) => `${key} = "${tomlEscape(value)}"`)
  const others = Object.entries(bare).map(([key, value]) => `${key} = ${value}`)
  return { name, body: [`[${name}]`, ...texts, ...others], values }
}

interface TomlSettings extends OpenSettings {
  /** Puts a table in the place of the old one, once all else is known. */
  putTable(table: TomlTable): void
}

/** A key with dots stands in a table of ours, which is written as a whole. */
export function tomlFiles(agent: TomlAgent): SettingsFiles<TomlSettings> {
  const { cli, pointer, file } = agent
  return {
    cli,
    pointer,
    files: (places) => [file(places)],
    // each key stands in its provider's own table
    isCredential: () => false,
    open(texts) {
      const [[name = '', old] = []] = Object.entries(texts)
      const before = splitLines(old ?? '')
      let lines = before
      const get = (key: string) => {
        const dot = key.lastIndexOf('.')
        if (dot >= 0) return tomlGetSectionKey(lines, key.slice(0, dot), key.slice(dot + 1))
        return tomlGetTopKey(lines, key)?.value ?? tomlFindTopKey(lines, key)?.raw ?? null
      }
      const set = (key: string, value: string | null) => {
        if (key.includes('.')) return
        const changed = tomlSetTopKey(lines, key, value)
        if (!changed) throw new SwitchRefusal(`config.toml 顶层 ${key} 形态复杂${agent.keyExample(key)}`)
        lines = changed
      }
      const put = ({ name: section, body }: TomlTable) => {
        const obstacle = tomlFindObstacle(lines, section)
        if (obstacle) throw new SwitchRefusal(obstacleText(obstacle, section, agent))
        lines = tomlReplaceSection(lines, section, body) ?? lines
      }
      const tables: TomlTable[] = []
      return {
        get,
        set,
        removeOurs() {
          const stuck: string[] = []
          for (const { path, name: section } of tomlIndex(lines).sections) {
            if (!isOurName(path[1]?.split('/')[0])) continue
            const left = tomlRemoveSection(lines, section)
            if (left) lines = left
            else stuck.push(section)
          }
          return stuck
        },
        putTable: (added) => tables.push(added),
        texts: () => {
          for (const added of tables.splice(0)) put(added)
          return { [name]: lines === before ? old : joinLines(lines, old ?? '') }
        },
      }
    },
  }
}

export function applyToml(
  tools: SwitchTools,
  agent: TomlAgent,
  entry: DecryptedProvider,
  target: TomlTarget,
): ProviderSwitchResult {
  return switchTo(tools, tomlFiles(agent), entry, (settings, previous) => {
    // what the user has added to a provider's table stays while that provider is on
    if (previous?.activeId !== entry.id) settings.removeOurs?.()
    const values = target.tables.flatMap((written) => {
      settings.putTable(written)
      return Object.entries(written.values).map(([key, value]) => [`${written.name}.${key}`, value])
    })
    return {
      wanted: { ...target.keys, ...Object.fromEntries(values) },
      detail: `已写入 ${basename(agent.file(tools))} —— 新打开的终端生效`,
    }
  })
}

function obstacleText({ name, isArray }: TomlObstacle, table: string, agent: TomlAgent): string {
  if (isArray && name === table) return agent.arrayTableText(table)
  const form = isArray ? ' [[数组表]]' : '值（如 { … }）'
  return `config.toml 的 ${name} 写成了${form}，无法安全改写，未改动；请手动改成 [${name}.名称] 表形态后重试`
}
