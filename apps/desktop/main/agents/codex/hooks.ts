import { readLinesIfExists, rewriteLines, tomlAddTopLine } from '../../kit/cli-config-io.ts'
import { logOf } from '../../kit/log.ts'
import type { HookPlace, Hooks } from '../hooks.ts'
import { findCodexNotify, notifyLine, ourNotifyElements } from './notify-entry.ts'
import { configFile } from './providers.ts'

const log = logOf('CliHook')

export const hooks: Hooks = { name: '通知', install, remove, isInstalled }

function install(place: HookPlace): void {
  const lines = readLinesIfExists(configFile(place))
  const ours = ourNotifyElements(place)
  const found = findCodexNotify(lines)
  if (!found) {
    const added = lines.length > 0 ? tomlAddTopLine(lines, notifyLine(ours)) : [notifyLine(ours), '']
    rewriteLines(configFile(place), added)
  } else if (!found.elements || found.foreign.length > 0) {
    // Codex knows only one notifier, and the user has chosen it; ours behind it would be no more than its arguments
    log.info('codex notify 已被占用，未安装')
    return
  } else {
    const line = notifyLine(ours)
    if (lines[found.index] === line) return
    rewriteLines(configFile(place), lines.with(found.index, line))
  }
  log.info('codex notify 已安装')
}

function remove(place: HookPlace): void {
  const lines = readLinesIfExists(configFile(place))
  const found = findCodexNotify(lines)
  if (!found?.elements || found.foreign.length === found.elements.length) return
  const { index, foreign } = found
  rewriteLines(
    configFile(place),
    lines.toSpliced(index, 1, ...(foreign.length > 0 ? [`notify = [${foreign.join(', ')}]`] : [])),
  )
  log.info('codex notify 已卸载')
}

function isInstalled(place: HookPlace): boolean {
  const found = findCodexNotify(readLinesIfExists(configFile(place)))
  return Boolean(found?.elements?.length) && found?.foreign.length === 0
}
