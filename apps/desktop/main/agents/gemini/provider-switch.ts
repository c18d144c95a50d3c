import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { ProviderSwitchStatus } from '@kelvaron/shared'
import { type FileChange, OWNER_ONLY } from '../../kit/atomic-write.ts'
import {
  envGetValue,
  envKeys,
  envRemoveKeys,
  envSetKey,
  joinLines,
  jsonText,
  parseJsonLoose,
  readJsonObject,
  readLinesIfExists,
  readTextIfExists,
  rewriteFiles,
  splitLines,
} from '../../kit/cli-config-io.ts'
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
import { restoreStep, type WriteRecord } from '../config/write-state.ts'

export function filesOf({ home, environment }: Places) {
  const folder = join(environment.GEMINI_CLI_HOME || home, '.gemini')
  return { geminiEnv: join(folder, '.env'), geminiSettings: join(folder, 'settings.json') }
}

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

/** Stand before the keys of a write state: one state holds the values of both files. */
const IN_ENV = 'env.'
const IN_JSON = 'json.'

const AUTH_TYPE = 'security.auth.selectedType'
const MODEL_NAME = 'model.name'
const OFFICIAL_AUTH_TYPE = 'oauth-personal'

function isGeminiManagedKey(key: string): boolean {
  return key.startsWith('GOOGLE_') || GEMINI_MANAGED_EXACT.has(key)
}

export function applyGemini(tools: SwitchTools, entry: DecryptedProvider): ProviderSwitchResult {
  return switchTo(tools, entry, geminiStatus, (record) => {
    const { geminiEnv, geminiSettings } = filesOf(tools)
    const before = readLinesIfExists(geminiEnv)
    const settings = readJsonObject(geminiSettings)
    if (!settings) throw new SwitchRefusal('~/.gemini/settings.json 解析失败，未改动（.env 也未写）')
    const lines = writeEnv(before, entry, record)
    writeJsonKeys(settings, entry, record)

    writeFiles(record, [envChange(geminiEnv, lines), { file: geminiSettings, content: jsonText(settings) }])

    const written = readLinesIfExists(geminiEnv)
    const isWritten =
      envGetValue(written, 'GEMINI_API_KEY') === entry.apiKey &&
      envGetValue(written, 'GOOGLE_GEMINI_BASE_URL') === entry.baseUrl
    if (!isWritten) throw new SwitchRefusal('已写入但读回验证失败，请检查 ~/.gemini/.env')
    return '已写入 ~/.gemini/.env 与 settings.json —— 新开 gemini 会话生效（注意：项目目录下的 .env 会遮蔽全局配置）'
  })
}

function writeEnv(before: readonly string[], entry: DecryptedProvider, record: WriteRecord): string[] {
  const values = {
    GEMINI_API_KEY: entry.apiKey,
    GOOGLE_GEMINI_BASE_URL: entry.baseUrl,
    ...(entry.model && { GEMINI_MODEL: entry.model }),
  }
  const broken = Object.entries(values).find(([, value]) => /[\r\n]/.test(value))
  if (broken) throw new Error(`${broken[0]} 的值里有换行，.env 写不了`)
  for (const key of envKeys(before).filter(isGeminiManagedKey)) record.notePrior(IN_ENV + key, envGetValue(before, key))
  let lines = envRemoveKeys(before, isGeminiManagedKey)
  for (const [key, value] of Object.entries(values)) {
    record.notePrior(IN_ENV + key, null)
    if (record.priorOf(IN_ENV + key) === value) record.forgetPrior(IN_ENV + key)
    lines = envSetKey(lines, key, value)
    record.noteWritten(IN_ENV + key, value)
  }
  const priorModel = record.priorOf(`${IN_ENV}GEMINI_MODEL`)
  if (record.isStale(`${IN_ENV}GEMINI_MODEL`) && typeof priorModel === 'string' && priorModel !== '') {
    lines = envSetKey(lines, 'GEMINI_MODEL', priorModel)
  }
  return lines
}

function writeJsonKeys(settings: JsonObject, entry: DecryptedProvider, record: WriteRecord): void {
  const authType = 'gemini-api-key'
  record.notePrior(IN_JSON + AUTH_TYPE, textAt(settings, AUTH_TYPE))
  setDeep(settings, AUTH_TYPE, authType)
  record.noteWritten(IN_JSON + AUTH_TYPE, authType)
  if (entry.model) {
    record.notePrior(IN_JSON + MODEL_NAME, textAt(settings, MODEL_NAME), entry.model)
    setDeep(settings, MODEL_NAME, entry.model)
    record.noteWritten(IN_JSON + MODEL_NAME, entry.model)
  } else if (record.isStale(IN_JSON + MODEL_NAME)) {
    const prior = record.priorOf(IN_JSON + MODEL_NAME)
    setDeep(settings, MODEL_NAME, typeof prior === 'string' ? prior : null)
  }
}

export function restoreGemini(tools: SwitchTools): ProviderSwitchResult {
  return switchBack(tools, 'gemini', (state) => {
    const { geminiEnv, geminiSettings } = filesOf(tools)
    if (!state) return noSwitchText('gemini')
    const skipped: string[] = []
    const keysIn = (place: string) =>
      Object.keys(state.priorValues)
        .filter((key) => key.startsWith(place))
        .map((key) => key.slice(place.length))

    const changes: FileChange[] = []
    let lines = readLinesIfExists(geminiEnv)
    if (existsSync(geminiEnv)) {
      for (const key of keysIn(IN_ENV)) {
        const step = restoreStep(state, IN_ENV + key, envGetValue(lines, key))
        if (step === 'skip') skipped.push(key)
        else if (step !== 'keep') {
          const isUnwanted = (candidate: string) => candidate === key
          lines = step.to === null ? envRemoveKeys(lines, isUnwanted) : envSetKey(lines, key, step.to)
        }
      }
      const saysTheSame = (original: string) => {
        const old = splitLines(original)
        return keysIn(IN_ENV).every((key) => envGetValue(old, key) === envGetValue(lines, key))
      }
      changes.push(wordForWord(state, envChange(geminiEnv, lines), saysTheSame))
    }

    // without a type the agent goes by the user's own variables, which a login's type would overrule
    const authType = envKeys(lines).some(isGeminiManagedKey) ? null : OFFICIAL_AUTH_TYPE
    const defaultOf = (key: string) => (key === AUTH_TYPE ? authType : null)
    const settings = readJsonObject(geminiSettings)
    if (settings) {
      const old = JSON.stringify(settings)
      for (const key of keysIn(IN_JSON)) {
        const step = restoreStep(state, IN_JSON + key, textAt(settings, key))
        if (step === 'skip') skipped.push(key === AUTH_TYPE ? 'selectedType' : key)
        else if (step !== 'keep') setDeep(settings, key, step.to ?? defaultOf(key))
      }
      const saysTheSame = (original: string) => {
        const before = parseJsonLoose(original)
        return keysIn(IN_JSON).every((key) => (textAt(before, key) ?? defaultOf(key)) === textAt(settings, key))
      }
      const change = { file: geminiSettings, content: jsonText(settings) }
      if (JSON.stringify(settings) !== old) changes.push(wordForWord(state, change, saysTheSame))
    } else skipped.push('settings.json(解析失败)')
    rewriteFiles(changes)

    return restoredText(skipped)
  })
}

export function geminiStatus(tools: SwitchTools): ProviderSwitchStatus {
  const state = tools.store.readWriteState('gemini')
  if (!state) return 'off'
  const lines = readLinesIfExists(filesOf(tools).geminiEnv)
  const settings = readJsonObject(filesOf(tools).geminiSettings)
  const read = (key: string) =>
    key.startsWith(IN_ENV) ? envGetValue(lines, key.slice(IN_ENV.length)) : textAt(settings, key.slice(IN_JSON.length))
  return holdsAll(state, read) ? 'active' : 'external'
}

/** The file holds a key now, so it is for its owner only. */
function envChange(file: string, lines: readonly string[]): FileChange & { readonly content: string } {
  const whole = lines.length === 0 || lines.at(-1) === '' ? lines : [...lines, '']
  return { file, content: joinLines(whole, readTextIfExists(file) ?? ''), mode: OWNER_ONLY }
}

function textAt(value: unknown, path: string): string | null {
  const found = path.split('.').reduce((at: unknown, key) => (isJsonObject(at) ? at[key] : undefined), value)
  return typeof found === 'string' ? found : null
}

/** Null removes the value, and whatever holds nothing without it. */
function setDeep(at: JsonObject, path: string, value: string | null): void {
  const [key = '', ...rest] = path.split('.')
  if (rest.length === 0) {
    if (value === null) delete at[key]
    else at[key] = value
    return
  }
  const inner = isJsonObject(at[key]) ? at[key] : {}
  setDeep(inner, rest.join('.'), value)
  if (value === null && Object.keys(inner).length === 0) delete at[key]
  else at[key] = inner
}
