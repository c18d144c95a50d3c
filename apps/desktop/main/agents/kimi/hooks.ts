import { existsSync } from 'node:fs'
import {
  readLinesIfExists,
  rewriteLines,
  type TomlSection,
  tomlEscape,
  tomlFindSection,
  tomlFindTopKey,
  tomlIndex,
  tomlRemoveTables,
} from '../../kit/cli-config-io.ts'
import { logOf } from '../../kit/log.ts'
import { hookCommand, KIMI_SHIM } from '../hook-programs.ts'
import type { HookPlace, Hooks } from '../hooks.ts'
import { configFile } from './providers.ts'

const log = logOf('CliHook')

/** Known since 0.10. An event that Kimi doesn't know keeps its whole configuration from loading. */
const EVENTS = ['UserPromptSubmit', 'Stop', 'SessionEnd'] as const

export const hooks: Hooks = { name: '钩子', install, remove, isInstalled }

function install(place: HookPlace): void {
  // without this file Kimi was never started here
  if (!existsSync(configFile(place))) return
  const lines = readLinesIfExists(configFile(place))
  const command = `command = "${tomlEscape(hookCommand(place, KIMI_SHIM))}"`
  // an entry may name an earlier data folder, which may be gone
  if (hasAllEvents(lines, command)) return
  if (tomlFindTopKey(lines, 'hooks') || tomlFindSection(lines, 'hooks')) {
    log.info('kimi 的 hooks 不是 [[hooks]] 表形态，未安装')
    return
  }
  const kept = tomlRemoveTables(lines, ourTables(lines))
  const end = kept.findLastIndex((line) => line.trim() !== '') + 1
  const ours = EVENTS.flatMap((event) => ['', '[[hooks]]', `event = "${event}"`, command])
  rewriteLines(configFile(place), [...kept.slice(0, end), ...ours, ''])
  log.info('kimi hooks 已安装')
}

function remove(place: HookPlace): void {
  const lines = readLinesIfExists(configFile(place))
  const ours = ourTables(lines)
  if (ours.length === 0) return
  rewriteLines(configFile(place), tomlRemoveTables(lines, ours))
  log.info('kimi hooks 已卸载')
}

function isInstalled(place: HookPlace): boolean {
  return hasAllEvents(readLinesIfExists(configFile(place)), '')
}

function hasAllEvents(lines: readonly string[], command: string): boolean {
  const ours = ourTables(lines).map((table) => textOf(lines, table))
  return EVENTS.every((event) => ours.some((text) => text.includes(`event = "${event}"`) && text.includes(command)))
}

function ourTables(lines: readonly string[]): readonly TomlSection[] {
  return tomlIndex(lines).sections.filter(
    (table) => table.isArray && table.name === 'hooks' && textOf(lines, table).includes(KIMI_SHIM),
  )
}

function textOf(lines: readonly string[], { headerIndex, end }: TomlSection): string {
  return lines.slice(headerIndex, end).join('\n')
}
