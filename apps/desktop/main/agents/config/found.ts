import type { CliKind } from '@kelvaron/shared'
import { type TomlKeyLine, tomlFindSectionKey, tomlUnescape } from '../../kit/cli-config-io.ts'

/** The provider that an agent's own files point to, whoever wrote them. Holds a plain key: never for a page. */
export interface LocalConfig {
  readonly cli: CliKind
  readonly key: string
  readonly name: string
  readonly baseUrl: string
  readonly apiKeyPlain: string
  readonly model: string
  readonly aliasModels?: Readonly<Record<string, string>>
  readonly kimiType?: string
  readonly kimiMaxContext?: number
}

export type Found = Omit<LocalConfig, 'cli' | 'key' | 'name'>

/** Reads more forms than an edit may touch: bare values, single quotes, comments behind the value. */
export function rawSectionValue(lines: readonly string[], section: string, key: string): string {
  return rawValue(tomlFindSectionKey(lines, section, key))
}

export function rawValue(line: TomlKeyLine | null): string {
  const raw = line?.raw ?? ''
  const quoted = /^"((?:[^"\\]|\\.)*)"\s*(?:#.*)?$|^'([^']*)'\s*(?:#.*)?$/.exec(raw)
  const [, double, single = ''] = quoted ?? []
  if (quoted) return double === undefined ? single : tomlUnescape(double)
  return raw.replace(/(?<=.)#.*$/, '').trim()
}
