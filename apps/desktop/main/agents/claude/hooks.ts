import { readJsonObject, rewriteJson } from '../../kit/cli-config-io.ts'
import { isJsonObject } from '../../kit/json.ts'
import { logOf } from '../../kit/log.ts'
import { CLAUDE_SHIM, hookCommand } from '../hook-programs.ts'
import type { HookPlace, Hooks } from '../hooks.ts'
import { settingsFile } from './provider-switch.ts'

const log = logOf('CliHook')

/** A prompt was submitted, a round has ended, the agent has quit. */
const CLAUDE_HOOK_EVENTS = ['UserPromptSubmit', 'Stop', 'SessionEnd'] as const

/** Seconds. At its end Claude Code gives a hook only one and a half, and tells its user that it has failed. */
const TIMEOUT = 60

export const hooks: Hooks = { name: '钩子', install, remove, isInstalled }

function install(place: HookPlace): void {
  const settings = readJsonObject(settingsFile(place))
  if (!settings) return
  const hooks = isJsonObject(settings.hooks) ? settings.hooks : {}
  const command = hookCommand(place, CLAUDE_SHIM)
  // also where an entry names an earlier data folder, which may be gone
  const missing = CLAUDE_HOOK_EVENTS.filter((event) => !hasOurEntry(hooks[event], command))
  if (missing.length > 0) {
    for (const event of missing) {
      const others = asList(hooks[event]).flatMap(withoutOurs)
      hooks[event] = [...others, { hooks: [{ type: 'command', command, timeout: TIMEOUT }] }]
    }
    settings.hooks = hooks
    rewriteJson(settingsFile(place), settings)
    log.info(`claude hooks 已安装（事件：${missing.join(', ')}）`)
  }
}

function remove(place: HookPlace): void {
  const settings = readJsonObject(settingsFile(place))
  if (!settings) return
  const { hooks } = settings
  // without an entry of ours there is no reason to cost the user the comments in this file
  if (isJsonObject(hooks) && Object.values(hooks).some((entries) => hasOurEntry(entries))) {
    const kept = Object.entries(hooks)
      .map(([event, entries]) => [event, Array.isArray(entries) ? entries.flatMap(withoutOurs) : entries])
      .filter(([, entries]) => !Array.isArray(entries) || entries.length > 0)
    if (kept.length > 0) settings.hooks = Object.fromEntries(kept)
    else delete settings.hooks
    rewriteJson(settingsFile(place), settings)
  }
  log.info('claude hooks 已卸载')
}

function isInstalled(place: HookPlace): boolean {
  const hooks = readJsonObject(settingsFile(place))?.hooks
  return isJsonObject(hooks) && CLAUDE_HOOK_EVENTS.every((event) => hasOurEntry(hooks[event]))
}

function asList(value: unknown): unknown[] {
  return Array.isArray(value) ? value : []
}

function hasOurEntry(entries: unknown, command?: string): boolean {
  return asList(entries).some((entry) => isOurs(entry, command))
}

function isOurs(entry: unknown, command?: string): boolean {
  return isJsonObject(entry) && asList(entry.hooks).some((hook) => isOurHook(hook, command))
}

function isOurHook(hook: unknown, command = CLAUDE_SHIM): boolean {
  return isJsonObject(hook) && typeof hook.command === 'string' && hook.command.includes(command)
}

/** An entry may have got hooks of the user's beside ours: those stay. */
function withoutOurs(entry: unknown): unknown[] {
  if (!isJsonObject(entry) || !isOurs(entry)) return [entry]
  const others = asList(entry.hooks).filter((hook) => !isOurHook(hook))
  return others.length > 0 ? [{ ...entry, hooks: others }] : []
}
