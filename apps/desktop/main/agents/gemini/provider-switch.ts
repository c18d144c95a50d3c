import { lstatSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import {
  envGetValue,
  envKeys,
  envRemoveKeys,
  envSetKey,
  joinLines,
  readTextIfExists,
  splitLines,
} from '../../kit/cli-config-io.ts'
import type { DecryptedProvider, OpenSettings, SettingsFiles, SwitchTools, Texts } from '../config/agent-settings.ts'
import { JsonSettings } from '../config/json-settings.ts'
import { type ProviderSwitchResult, switchBack, switchStatus, switchTo } from '../config/switch.ts'
import type { Places } from '../places.ts'

export function filesOf({ home, environment }: Places) {
  const folder = join(environment.GEMINI_CLI_HOME || home, '.gemini')
  return { geminiEnv: join(folder, ENV_FILE), geminiSettings: join(folder, JSON_FILE) }
}

const ENV_FILE = '.env'
const JSON_FILE = 'settings.json'

/** Any of these may lead the agent elsewhere, so a switch clears them all. */
const GEMINI_MANAGED_EXACT = new Set([
  'GEMINI_API_KEY',
  'GEMINI_MODEL',
  'GEMINI_API_KEY_AUTH_MECHANISM',
  'GEMINI_CLI_CUSTOM_HEADERS',
  'GEMINI_DEFAULT_AUTH_TYPE',
  'GEMINI_CLI_USE_COMPUTE_ADC',
  'CODE_ASSIST_ENDPOINT',
  'CODE_ASSIST_API_VERSION',
])

/** The agent prefers them to its files. */
export const SHELL_VARIABLES = [
  'GEMINI_API_KEY',
  'GOOGLE_GEMINI_BASE_URL',
  'GEMINI_MODEL',
  'GEMINI_CLI_CUSTOM_HEADERS',
] as const

/** Stand before the keys of a write state: one state holds the values of both files. */
const IN_ENV = 'env.'
const IN_JSON = 'json.'

const API_KEY = `${IN_ENV}GEMINI_API_KEY`
const BASE_URL = `${IN_ENV}GOOGLE_GEMINI_BASE_URL`
const MODEL = `${IN_ENV}GEMINI_MODEL`
const AUTH_TYPE = `${IN_JSON}security.auth.selectedType`
const MODEL_NAME = `${IN_JSON}model.name`
/** Else the agent would read a project's `.env` in place of its own, and nearly every project has one. */
const SKIPS_PROJECT_ENV = `${IN_JSON}advanced.ignoreLocalEnv`
const OFFICIAL_AUTH_TYPE = 'oauth-personal'

function isGeminiManagedKey(key: string): boolean {
  return key.startsWith('GOOGLE_') || GEMINI_MANAGED_EXACT.has(key)
}

interface GeminiSettings extends OpenSettings {
  /** In the order of the file. */
  managedKeys(): readonly string[]
}

const files: SettingsFiles<GeminiSettings> = {
  cli: 'gemini',
  files: (places) => Object.values(filesOf(places)),
  pointer: BASE_URL,
  isCredential: (key) => key.startsWith(IN_ENV) && key !== MODEL,
  open: openGemini,
  // without a type the agent goes by the user's own variables, which a login's type would overrule
  defaultOf: (settings, key) => (key === AUTH_TYPE && settings.managedKeys().length === 0 ? OFFICIAL_AUTH_TYPE : null),
  nameOf: (key) => (key === AUTH_TYPE ? 'selectedType' : key.slice(key.indexOf('.') + 1)),
}

function openGemini(texts: Texts): GeminiSettings {
  const old = texts[ENV_FILE]
  const json = new JsonSettings(texts[JSON_FILE], '~/.gemini/settings.json 解析失败，未改动（.env 也未写）')
  const before = splitLines(old ?? '')
  let lines = before
  const pathOf = (key: string) => key.slice(IN_JSON.length).split('.')
  return {
    managedKeys: () => envKeys(lines).filter(isGeminiManagedKey),
    get: (key) => (key.startsWith(IN_ENV) ? envGetValue(lines, key.slice(IN_ENV.length)) : json.get(...pathOf(key))),
    set: (key, value) => {
      const name = key.slice(IN_ENV.length)
      if (key === SKIPS_PROJECT_ENV) json.set(value && value === 'true', ...pathOf(key))
      else if (key.startsWith(IN_JSON)) json.set(value, ...pathOf(key))
      else if (value === null) lines = envRemoveKeys(lines, (candidate) => candidate === name)
      else lines = envSetKey(lines, name, value)
    },
    texts: () => {
      const whole = lines.length === 0 || lines.at(-1) === '' ? lines : [...lines, '']
      return { [ENV_FILE]: lines === before ? old : joinLines(whole, old ?? ''), [JSON_FILE]: json.text }
    },
  }
}

export function applyGemini(tools: SwitchTools, entry: DecryptedProvider): ProviderSwitchResult {
  return switchTo(tools, files, entry, (settings, previous) => {
    const { model } = entry
    const aside = [...settings.managedKeys().map((key) => IN_ENV + key), ...Object.keys(previous?.priorValues ?? {})]
    const values = { [API_KEY]: entry.apiKey, [BASE_URL]: entry.baseUrl, ...(model && { [MODEL]: model }) }
    const broken = Object.entries(values).find(([, value]) => /[\r\n]/.test(value))
    if (broken) throw new Error(`${broken[0].slice(IN_ENV.length)} 的值里有换行，.env 写不了`)
    const wanted = {
      ...Object.fromEntries(aside.filter((key) => files.isCredential(key)).map((key) => [key, null])),
      ...values,
      // behind the variables: on the way back they decide on the type
      [AUTH_TYPE]: 'gemini-api-key',
      [SKIPS_PROJECT_ENV]: 'true',
      ...(model && { [MODEL_NAME]: model }),
    }
    // those that only a shell's start files export aren't seen here: the page itself speaks of them
    const exported = SHELL_VARIABLES.filter((name) => tools.environment[name])
    const mixed = `；你导出了 ${exported.join('、')}，自己在终端里启动的 gemini 会把它和这家供应商的混用，请先取消导出`
    const detail = '已写入 ~/.gemini/.env 与 settings.json —— 新打开的终端生效'
    return { wanted, detail, ...(exported.length > 0 && { also: mixed }) }
  })
}

export function restoreGemini(tools: SwitchTools): ProviderSwitchResult {
  const result = switchBack(tools, files)
  const { geminiEnv } = filesOf(tools)
  // the agent would read it in place of the user's `~/.env`, empty as it is
  if (result.ok && readTextIfExists(geminiEnv) === '' && lstatSync(geminiEnv).isFile()) rmSync(geminiEnv)
  return result
}

export function geminiStatus(tools: SwitchTools) {
  return switchStatus(tools, files)
}
