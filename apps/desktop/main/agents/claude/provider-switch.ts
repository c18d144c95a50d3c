import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { ProviderSwitchStatus } from '@kelvaron/shared'
import { OWNER_ONLY } from '../../kit/atomic-write.ts'
import { jsonText, parseJsonLoose, readJsonObject, rewriteFiles, rewriteJson } from '../../kit/cli-config-io.ts'
import { isJsonObject, type JsonObject } from '../../kit/json.ts'
import {
  type DecryptedProvider,
  holdsAll,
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
} from '../config/switch.ts'
import { type ProviderWriteState, restoreStep } from '../config/write-state.ts'
import {
  API_KEY_HELPER,
  AUTO_COMPACT_WINDOW_CAP,
  AUTO_COMPACT_WINDOW_KEY,
  CLAUDE_ALIAS_RE,
  claudeTargetEnv,
} from './target-env.ts'

/** What points Claude Code to a provider, whoever has written it. */
const MANAGED_KEYS = new Set([
  'ANTHROPIC_BASE_URL',
  'ANTHROPIC_AUTH_TOKEN',
  'ANTHROPIC_API_KEY',
  'ANTHROPIC_MODEL',
  AUTO_COMPACT_WINDOW_KEY,
])
/** Claude Code has no variable that moves it. */
export const settingsFile = ({ home }: Places) => join(home, '.claude', 'settings.json')
const BACKUP_HINT = '（备份为 .kelvaron-bak-*）'

export function applyClaude(
  tools: SwitchTools,
  entry: DecryptedProvider,
  stripAliasModels: boolean,
): ProviderSwitchResult {
  return switchTo(tools, entry, claudeStatus, (record) => {
    const file = settingsFile(tools)
    const settings = readJsonObject(file)
    if (!settings) throw new SwitchRefusal('settings.json 解析失败，未改动（请手动检查文件）')
    const hadHooks = 'hooks' in settings
    const env = settings.env === undefined ? {} : settings.env
    if (!isJsonObject(env)) throw new SwitchRefusal('settings.json 的 env 段不是对象，未改动')

    const target = claudeTargetEnv(entry)
    for (const [key, value] of Object.entries(target.keys)) {
      record.notePrior(key, textOf(env[key]), value)
      env[key] = value
      record.noteWritten(key, value)
    }
    for (const key of Object.keys(record.previous?.writtenKeys ?? {})) {
      if (record.isStale(key)) putBack(env, key, record.priorOf(key))
    }
    if (stripAliasModels) {
      for (const key of aliasKeysOf(env).filter((alias) => !(alias in target.aliasMap))) {
        record.notePrior(key, textOf(env[key]))
        delete env[key]
      }
    }
    if (API_KEY_HELPER in settings) {
      record.notePrior(API_KEY_HELPER, textOf(settings[API_KEY_HELPER]))
      delete settings[API_KEY_HELPER]
    }
    settings.env = env
    writeFiles(record, [{ file, content: jsonText(settings), mode: OWNER_ONLY }])
    verify(file, target.keys, hadHooks)

    const tiers = Object.keys(target.aliasMap).length
    return [
      '已写入 settings.json —— 新开 claude 会话生效',
      tiers > 0 ? `，含分档模型 ${tiers} 项` : '',
      AUTO_COMPACT_WINDOW_KEY in target.keys ? `，自动压缩上限 ${Math.round(AUTO_COMPACT_WINDOW_CAP / 10_000)} 万` : '',
      stripAliasModels ? '（已清理其余模型别名键）' : '',
    ].join('')
  })
}

function verify(file: string, keys: Readonly<Record<string, string>>, hadHooks: boolean): void {
  const settings = readJsonObject(file)
  const env = envOf(settings) ?? {}
  const wrong = Object.keys(keys).find((key) => env[key] !== keys[key])
  if (wrong === 'ANTHROPIC_BASE_URL' || wrong === 'ANTHROPIC_AUTH_TOKEN') {
    throw new SwitchRefusal(`已写入但读回验证失败，请检查 settings.json${BACKUP_HINT}`)
  }
  if (hadHooks && settings?.hooks === undefined) {
    throw new SwitchRefusal('已写入但 hooks 段丢失（不应发生），请从 .kelvaron-bak-* 备份恢复')
  }
  if (wrong) {
    const label = CLAUDE_ALIAS_RE.test(wrong) ? `分档键 ${wrong}` : wrong
    throw new SwitchRefusal(`已写入但 ${label} 读回不一致，请检查 settings.json${BACKUP_HINT}`)
  }
}

export function restoreClaude(tools: SwitchTools): ProviderSwitchResult {
  const file = settingsFile(tools)
  return switchBack(tools, 'claude', (state) => (state ? undoSwitch(file, state) : cleanUp(file)))
}

function undoSwitch(file: string, state: ProviderWriteState): string {
  if (!existsSync(file)) return 'settings.json 不存在，已清除状态'
  const settings = readJsonObject(file)
  if (!settings) throw new SwitchRefusal('settings.json 解析失败，未改动（状态保留）')
  const env = envOf(settings) ?? {}
  settings.env = env
  const skipped: string[] = []
  for (const key of Object.keys(state.priorValues)) {
    const place = placeOf(settings, key)
    const step = restoreStep(state, key, textOf(place[key]))
    if (step === 'skip') skipped.push(key)
    else if (step !== 'keep') putBack(place, key, step.to)
  }
  setEnv(settings, env)
  const change = { file, content: jsonText(settings), mode: OWNER_ONLY }
  const saysTheSame = (original: string) => {
    const old = parseJsonLoose(original)
    const valueIn = (content: JsonObject, key: string) => textOf(placeOf(content, key)[key])
    return (
      isJsonObject(old) && Object.keys(state.priorValues).every((key) => valueIn(old, key) === valueIn(settings, key))
    )
  }
  rewriteFiles([wordForWord(state, change, saysTheSame)])
  return restoredText(skipped, '跳过被外部修改的键')
}

/** Nothing of ours is known, but the file may still point to a provider that somebody set by hand. */
function cleanUp(file: string): string {
  const settings = readJsonObject(file)
  const env = envOf(settings) ?? {}
  const keys = Object.keys(env).filter((key) => MANAGED_KEYS.has(key) || CLAUDE_ALIAS_RE.test(key))
  if (!settings || keys.length === 0) return noSwitchText('claude')
  for (const key of keys) delete env[key]
  setEnv(settings, env)
  rewriteJson(file, settings, OWNER_ONLY)
  return `已清掉 ~/.claude/settings.json 里的第三方端点设置（${keys.length} 个键；改动前已备份 .kelvaron-bak-*）`
}

/** Changed in place, so that the file keeps its order. */
function setEnv(settings: JsonObject, env: JsonObject): void {
  if (Object.keys(env).length > 0) settings.env = env
  else delete settings.env
}

export function claudeStatus(tools: SwitchTools): ProviderSwitchStatus {
  const state = tools.store.readWriteState('claude')
  if (!state) return 'off'
  const env = readClaudeEnv(settingsFile(tools))
  const isOurs = env !== undefined && Object.keys(state.writtenKeys).length > 0
  return isOurs && holdsAll(state, (key) => textOf(env[key])) ? 'active' : 'external'
}

/** The `env` part of Claude Code's settings, if there is one. */
export function readClaudeEnv(file: string): JsonObject | undefined {
  return envOf(readJsonObject(file))
}

function placeOf(settings: JsonObject, key: string): JsonObject {
  return key === API_KEY_HELPER ? settings : (envOf(settings) ?? {})
}

function envOf(settings: unknown): JsonObject | undefined {
  return isJsonObject(settings) && isJsonObject(settings.env) ? settings.env : undefined
}

export function aliasKeysOf(env: JsonObject): string[] {
  return Object.keys(env).filter((key) => CLAUDE_ALIAS_RE.test(key))
}

function putBack(env: JsonObject, key: string, prior: unknown): void {
  if (typeof prior === 'string') env[key] = prior
  else delete env[key]
}

/** Numbers and switches are written bare at times; the agent reads their text. */
function textOf(value: unknown): string | null {
  if (value === undefined || value === null) return null
  return typeof value === 'string' ? value : JSON.stringify(value)
}
