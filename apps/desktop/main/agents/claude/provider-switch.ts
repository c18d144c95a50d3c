import { existsSync, readdirSync, statSync } from 'node:fs'
import { uptime } from 'node:os'
import { join } from 'node:path'
import { maybe, readJson, record, text } from '@kelvaron/shared'
import { readJsonObject, readTextIfExists } from '../../kit/cli-config-io.ts'
import { isJsonObject, type JsonObject } from '../../kit/json.ts'
import { logOf } from '../../kit/log.ts'
import { isAlive } from '../../kit/process-tree.ts'
import { readStat } from '../../kit/running-programs.ts'
import {
  type DecryptedProvider,
  type OpenSettings,
  type SettingsFiles,
  SwitchRefusal,
  type SwitchTools,
} from '../config/agent-settings.ts'
import { JsonSettings } from '../config/json-settings.ts'
import { finishWayBack, type ProviderSwitchResult, switchBack, switchStatus, switchTo } from '../config/switch.ts'
import type { Environment, Places } from '../places.ts'
import {
  API_KEY_HELPER,
  CLOUD_SWITCHES,
  claudeTargetEnv,
  onlyFrom,
  PROVIDER_VARIABLES,
  USUAL_WINDOW,
} from './target-env.ts'

const log = logOf('CliProviders')

const CREDENTIALS = new Set(['ANTHROPIC_AUTH_TOKEN', 'ANTHROPIC_API_KEY', 'ANTHROPIC_CUSTOM_HEADERS', API_KEY_HELPER])
/** These decide whom the agent asks, and as whom. */
const LEADING = [...CREDENTIALS, 'ANTHROPIC_BASE_URL', ...CLOUD_SWITCHES]
const FILE = 'settings.json'
export const folder = ({ home, environment }: Places) => environment.CLAUDE_CONFIG_DIR || join(home, '.claude')
export const settingsFile = (places: Places) => join(folder(places), FILE)

const files: SettingsFiles = {
  cli: 'claude',
  files: (places) => [settingsFile(places)],
  pointer: 'ANTHROPIC_BASE_URL',
  isCredential: (key) => CREDENTIALS.has(key),
  open: (texts) => {
    const file = new JsonSettings(texts[FILE], 'settings.json 解析失败，未改动（请手动检查文件）')
    const { env = {} } = file.content
    if (!isJsonObject(env)) throw new SwitchRefusal('settings.json 的 env 段不是对象，未改动')
    const pathOf = (key: string) => (key === API_KEY_HELPER ? [key] : ['env', key])
    return {
      get: (key) => file.get(...pathOf(key)),
      set: (key, value) => file.set(value, ...pathOf(key)),
      texts: () => ({ [FILE]: file.text }),
    }
  },
  skippedLabel: '跳过被外部修改的键',
}

/**
 * Without an address or a key among the user's own settings, what runs may keep all that it has of its provider. Otherwise
 * it must forget all of it, and go by the user's settings and by what his shell exports.
 */
function besideOwn(own: OpenSettings, shells: readonly Environment[]): Readonly<Record<string, string>> {
  if (!LEADING.some((key) => own.get(key) !== null)) return {}
  // one that was started by another Claude Code has the variables of that, not those of the shell
  const shell = shells.find((values) => !values.CLAUDECODE && LEADING.some((key) => values[key])) ?? {}
  return Object.fromEntries(PROVIDER_VARIABLES.map((key) => [key, shell[key] ?? '']))
}

const MANAGED_FILE =
  {
    darwin: '/Library/Application Support/ClaudeCode/managed-settings.json',
    win32: 'C:\\Program Files\\ClaudeCode\\managed-settings.json',
  }[process.platform as string] ?? '/etc/claude-code/managed-settings.json'

/** An administrator's settings stand above all others: with an address there, that host would get the provider's key. */
export function refuseIfManaged(): void {
  if (!namesService(MANAGED_FILE)) return
  throw new SwitchRefusal(`管理员在 ${MANAGED_FILE} 里规定了 Claude Code 的服务，供应商的密钥会发到那里，所以没有切换`)
}

/** What each running Claude Code notes of itself. */
const sessionNote = record({
  sessionId: maybe(text),
  cwd: maybe(text),
  /** When it was started, in Linux's own figure. */
  procStart: maybe(text),
})
const sessionNotes = (places: Places) => join(folder(places), 'sessions')
const readNote = (file: string) => readJson(sessionNote, readTextIfExists(file) ?? '') ?? {}
export const noteOf = (pid: number, places: Places) => readNote(join(sessionNotes(places), `${pid}.json`))

/**
 * Each Claude Code leaves files there that begin with its process's number. A crash leaves them for good, and some day that
 * number means another program.
 */
export function notedProcesses(places: Places): ReadonlySet<number> {
  const notes = sessionNotes(places)
  const startOfComputer = Date.now() - uptime() * 1000
  const isOfNow = (name: string) => {
    const file = join(notes, name)
    const { procStart } = readNote(file)
    const { 19: startedAt } = readStat(Number.parseInt(name, 10))
    if (procStart && startedAt) return procStart === startedAt
    // less certain: the computer's clock may have been set since
    return (statSync(file, { throwIfNoEntry: false })?.mtimeMs ?? 0) > startOfComputer
  }
  const names = existsSync(notes) ? readdirSync(notes).filter(isOfNow) : []
  return new Set(names.map((name) => Number.parseInt(name, 10)).filter(isAlive))
}

/** Conversations in projects whose settings name a service of their own, by their processes. */
function sessionsElsewhere(tools: SwitchTools): ReadonlyMap<number, string> {
  const found = new Map<number, string>()
  for (const pid of notedProcesses(tools)) {
    const { cwd = '' } = noteOf(pid, tools)
    const own = [FILE, 'settings.local.json'].map((file) => join(cwd, '.claude', file))
    if (cwd && own.some((file) => file !== settingsFile(tools) && namesService(file))) found.set(pid, cwd)
  }
  return found
}

/** Of these, the ones that don't go along with a switch. To list what runs takes its time, and few need it. */
async function unconcernedSessions(tools: SwitchTools): Promise<readonly number[]> {
  try {
    const pids = [...sessionsElsewhere(tools).keys()]
    if (pids.length === 0) return []
    const readers = await tools.readersOf('claude')
    return pids.filter((pid) => !readers.some((reader) => reader.pid === pid))
  } catch (error) {
    log.warn('it is not known which conversations go along with a switch:', error)
    return []
  }
}

/**
 * A project's own settings stand above the user's too: a conversation that runs there would send the provider's key to the
 * project's address, or the project's key to the provider.
 */
function refuseIfMixed(tools: SwitchTools, unconcerned: readonly number[]): void {
  const [mixed] = [...sessionsElsewhere(tools)].filter(([pid]) => !unconcerned.includes(pid))
  if (!mixed) return
  const where = `${mixed[1]} 里正在运行的 Claude Code `
  throw new SwitchRefusal(
    `${where}用着项目自带的地址或密钥（.claude 文件夹），会和这家供应商的混用。请先退出它，再切换`,
  )
}

function namesService(file: string): boolean {
  try {
    const settings = files.open({ [FILE]: readTextIfExists(file) })
    return LEADING.some((key) => settings.get(key) !== null)
  } catch {
    // the agent can't read it either
    return false
  }
}

export async function applyClaude(tools: SwitchTools, entry: DecryptedProvider): Promise<ProviderSwitchResult> {
  const unconcerned = await unconcernedSessions(tools)
  return switchTo(tools, files, entry, () => {
    refuseIfManaged()
    refuseIfMixed(tools, unconcerned)
    const { keys, aliasMap, window } = claudeTargetEnv(entry)
    const tiers = Object.keys(aliasMap).length
    const detail = [
      '已写入 settings.json —— 新打开的终端生效',
      tiers > 0 ? `，含分档模型 ${tiers} 项` : '',
      window > USUAL_WINDOW ? `，自动压缩上限 ${Math.round(window / 10_000)} 万` : '',
      '（已清理其余模型别名键）',
    ]
    return { wanted: { ...onlyFrom(keys), [API_KEY_HELPER]: null }, detail: detail.join('') }
  })
}

export async function restoreClaude(tools: SwitchTools): Promise<ProviderSwitchResult> {
  const shells = await shellsOf(tools)
  return switchBack(tools, { ...files, besideOwn: (own) => besideOwn(own, shells) }, cleanUp)
}

/** The environments in which those were started that may have read the provider's settings. */
async function shellsOf(tools: SwitchTools): Promise<readonly Environment[]> {
  // Windows keeps them to itself, so our own is the best guess at the user's
  if (process.platform === 'win32') return [tools.environment]
  try {
    return (await tools.readersOf('claude')).map(({ environment }) => environment)
  } catch (error) {
    log.warn('it is not known with which variables Claude Code runs:', error)
    return [tools.environment]
  }
}

export function finishClaude(tools: SwitchTools): void {
  finishWayBack(tools, files)
}

/**
 * No provider of ours is on, but the file may still point to one that somebody set by hand. Else its key is the user's, as
 * is what stood there before that one came.
 */
function cleanUp(settings: OpenSettings, own: OpenSettings | undefined): string {
  const provider = settings.get(files.pointer)
  if (!provider) return ''
  const kept = own?.get(files.pointer) === provider ? undefined : own
  const ownValue = (key: string) => kept?.get(key) ?? null
  const keys = [...PROVIDER_VARIABLES, API_KEY_HELPER].filter((key) => settings.get(key) !== ownValue(key))
  for (const key of keys) settings.set(key, ownValue(key))
  return `已清掉 ~/.claude/settings.json 里的第三方端点设置（${keys.length} 个键；改动前已备份 .kelvaron-bak-*）`
}

export function claudeStatus(tools: SwitchTools) {
  return switchStatus(tools, files)
}

/** The `env` part of Claude Code's settings, if there is one. */
export function readClaudeEnv(file: string): JsonObject | undefined {
  const settings = readJsonObject(file)
  return isJsonObject(settings?.env) ? settings.env : undefined
}
