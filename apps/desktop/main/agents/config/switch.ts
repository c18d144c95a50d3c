import { basename } from 'node:path'
import { type CliKind, factsOf, isUsableAddress, type ProviderSwitchStatus } from '@kelvaron/shared'
import { OWNER_ONLY } from '../../kit/atomic-write.ts'
import { readTextIfExists, rewriteFiles } from '../../kit/cli-config-io.ts'
import { faultText } from '../../kit/fault-text.ts'
import { realPath } from '../../kit/folder-look.ts'
import { logOf } from '../../kit/log.ts'
import {
  type DecryptedProvider,
  type OpenSettings,
  type SettingsFiles,
  SwitchRefusal,
  type SwitchTools,
  type Texts,
} from './agent-settings.ts'
import {
  cleanCopies,
  earlierText,
  ownSettings,
  removeLeftovers,
  setValue,
  withoutParting,
  withoutProvider,
} from './own-settings.ts'
import {
  fingerprint,
  keepFile,
  type PriorValue,
  type ProviderWriteState,
  planSwitch,
  type Values,
  type WayBack,
} from './write-state.ts'

export interface ProviderSwitchResult {
  readonly ok: boolean
  /** One line for the user. */
  readonly detail: string
  /** Its end: what else he should know. */
  readonly also?: string | undefined
  /** After a success. */
  readonly status?: ProviderSwitchStatus
  /** After a change: whether an agent that runs, and reads its settings again, goes along or keeps what it has. */
  readonly isFollowed?: boolean
  /** Where a key of ours stands since this switch, and none stood before. */
  readonly keyFile?: string | undefined
}

const log = logOf('CliProviders')

/** `write` says what the provider needs, and what to tell the user. */
export function switchTo<Open extends OpenSettings>(
  tools: SwitchTools,
  agent: SettingsFiles<Open>,
  entry: DecryptedProvider,
  write: (
    settings: Open,
    previous: ProviderWriteState | null,
  ) => Pick<ProviderSwitchResult, 'detail' | 'also'> & { readonly wanted: Values },
): ProviderSwitchResult {
  const { cli, pointer } = agent
  const { store } = tools
  return attempt(`${cli} 切换失败`, () => {
    const state = store.readWriteState(cli)
    const previous = state?.activeId ? state : null
    const files = agent.files(tools)
    const found = readAll(files)
    if (tools.isFinishing && state && !isAsLeft(agent, state, found)) {
      throw new SwitchRefusal('配置已被外部修改，未改动')
    }
    const settings = agent.open(withoutParting(agent, state, found))
    if (!previous) removeLeftovers(settings, pointer)
    const own = settings.texts()
    const { wanted, ...said } = write(settings, previous)
    const { changes, ...record } = planSwitch(previous, wanted, agent, settings)
    for (const [key, value] of Object.entries(changes)) setValue(settings, key, value)

    const texts = settings.texts()
    const kept = Object.entries(texts).flatMap(([name, next = '']) => {
      const file = keepFile(previous, name, { found: found[name], own: own[name], next })
      return file ? [[name, file]] : []
    })
    const now = new Date()
    const replacedKeys = previous ? record.replacedKeys : state?.writtenKeys
    const next = {
      ...{ activeId: entry.id, ...record, replacedKeys },
      ...{ files: Object.fromEntries(kept), at: now.toISOString() },
    }
    rewrite(tools, agent, { found, texts, now, before: state, during: { ...next, begun: 'switch' }, after: next })
    if (!holdsAll(agent.open(readAll(files)), record.writtenKeys)) {
      const names = files.map((file) => basename(file)).join(' 与 ')
      throw new SwitchRefusal(`已写入但读回验证失败，请检查 ${names}（备份为 .kelvaron-bak-*）`)
    }
    return { ok: true, ...said, status: 'active', isFollowed: true, keyFile: previous ? undefined : files[0] }
  })
}

/** Whether a switch that was cut off has left the agent with the provider of before, or with the new one. */
function isAsLeft<Open extends OpenSettings>(agent: SettingsFiles<Open>, state: ProviderWriteState, found: Texts) {
  const { writtenKeys, replacedKeys = {}, priorValues } = state
  const settings = agent.open(found)
  return Object.entries(writtenKeys)
    .filter(([key]) => key === agent.pointer || agent.isCredential(key))
    .every(([key, written]) => {
      const now = settings.get(key)
      return now === written || now === (replacedKeys[key] ?? priorValues[key] ?? null)
    })
}

/**
 * Gives the agent's files back. `cleanUp` is for a provider that somebody else has set there: it takes it away and says so
 * to the user. `own` is what he had before that, where it is known.
 */
export function switchBack<Open extends OpenSettings>(
  tools: SwitchTools,
  agent: SettingsFiles<Open>,
  cleanUp?: (settings: Open, own: Open | undefined) => string,
): ProviderSwitchResult {
  const { cli } = agent
  return attempt(`${cli} 恢复失败`, () => {
    const state = tools.store.readWriteState(cli)
    const found = readAll(agent.files(tools))
    return state?.activeId ? undo(tools, agent, state, found) : clear(tools, agent, state, found, cleanUp)
  })
}

/** None of ours is on, but something may have been left behind, or set by somebody else. */
function clear<Open extends OpenSettings>(
  tools: SwitchTools,
  agent: SettingsFiles<Open>,
  state: ProviderWriteState | null,
  found: Texts,
  cleanUp?: (settings: Open, own: Open | undefined) => string,
): ProviderSwitchResult {
  const { cli, pointer } = agent
  const settings = agent.open(withoutParting(agent, state, found))
  const before = settings.texts()
  removeLeftovers(settings, pointer)
  const cleaned = cleanUp?.(settings, state ? ownSettings(agent, state) : undefined) || restoredText()
  const texts = settings.texts()
  // without a record, as after damage to its file, the user's own settings can only be found by hand
  const earlier = state ? '' : earlierText(tools, agent, found)
  if (!isSame(texts, before)) {
    const isFollowed = giveBack(tools, agent, state, found, texts)
    return { ok: true, detail: cleaned + earlier, status: 'off', isFollowed }
  }
  const elsewhere = settings.get(pointer) ?? ''
  if (!isUsableAddress(elsewhere)) return { ok: true, detail: '当前没有激活的供应商', status: 'off' }
  return { ok: true, detail: wayBackText(cli, { elsewhere, kept: undefined }, earlier), status: 'external' }
}

/** Takes back what our switches have written. */
function undo<Open extends OpenSettings>(
  tools: SwitchTools,
  agent: SettingsFiles<Open>,
  state: ProviderWriteState,
  found: Texts,
): ProviderSwitchResult {
  const { cli } = agent
  const { texts, way, stuck } = withoutProvider(agent, state, found)
  const named = (label: string, keys: readonly string[]) =>
    keys.length > 0 ? `（${label}：${keys.map((key) => agent.nameOf?.(key) ?? key).join(', ')}）` : ''
  const { skippedLabel = '跳过被外部修改' } = agent
  const copies = agent
    .files(tools)
    .map((file) => `${basename(file)}.kelvaron-bak-*`)
    .join(' 与 ')
  const skipped =
    named(skippedLabel, [...way.skipped, ...stuck]) +
    named(`这台电脑解不开你原来的这几项，请从 ${copies} 里找回`, way.unopened)
  const isGone = Object.values(texts).every((text) => text === undefined)
  const own = state.priorValues[agent.pointer]
  const detail = isGone ? '配置文件不存在，已清除状态' : wayBackText(cli, way, skipped, own)
  if (!way.kept) {
    const isFollowed = giveBack(tools, agent, state, found, texts)
    return { ok: true, detail, status: way.elsewhere === '' ? 'off' : 'external', isFollowed }
  }
  const after = { ...state, ...way.kept, begun: undefined }
  rewrite(tools, agent, { found, texts, before: state, during: { ...after, begun: 'way back' }, after })
  return { ok: true, detail, status: 'external' }
}

/** Writes the user's own settings, and answers whether an agent that runs goes along. */
function giveBack<Open extends OpenSettings>(
  tools: SwitchTools,
  agent: SettingsFiles<Open>,
  state: ProviderWriteState | null,
  found: Texts,
  own: Texts,
): boolean {
  if (!state) {
    writeAll(agent.files(tools), found, own)
    return false
  }
  const parting = partingTexts(agent, state, found, own)
  const during = { ...state, ...parting?.kept, begun: 'way back' } as const
  const after = parting?.rest ?? null
  rewrite(tools, agent, { found, texts: parting?.texts ?? own, before: state, during, after })
  return Boolean(parting)
}

/**
 * Changes the agent's files. Their record comes first, since each way back rests on it, and says what was begun until that
 * is done.
 */
function rewrite<Open extends OpenSettings>(
  tools: SwitchTools,
  agent: SettingsFiles<Open>,
  change: {
    readonly found: Texts
    readonly texts: Texts
    readonly now?: Date
    readonly before: ProviderWriteState | null
    readonly during: ProviderWriteState
    readonly after: ProviderWriteState | null
  },
): void {
  const { found, texts, now, before, during, after } = change
  const files = agent.files(tools)
  tools.store.writeWriteState(agent.cli, during)
  try {
    writeAll(files, found, texts, now)
  } catch (error) {
    if (isSame(readAll(files), found)) setRecord(tools, agent.cli, before)
    throw error
  }
  if (before) cleanCopies(agent, before, files)
  const places = Object.fromEntries(files.map((file) => [basename(file), realPath(file)]))
  setRecord(tools, agent.cli, after && { ...after, places })
}

/**
 * An agent that runs would put the user's own key beside the provider's address, which it keeps. So the settings first say
 * all that it has to forget, and `finishWayBack` takes that out once nobody runs who has read the provider's.
 */
function partingTexts<Open extends OpenSettings>(
  agent: SettingsFiles<Open>,
  state: ProviderWriteState,
  found: Texts,
  own: Texts,
) {
  const settings = agent.open(own)
  const said = Object.entries(agent.besideOwn?.(settings) ?? {}).filter(([key]) => settings.get(key) === null)
  if (said.length === 0) return undefined
  for (const [key, value] of said) settings.set(key, value)
  const texts = settings.texts()
  const before = agent.open(found)
  const writtenKeys = Object.fromEntries(said)
  const files = Object.fromEntries(
    Object.entries(own).map(([name, text = '']) => [
      name,
      { text, written: fingerprint(texts[name] ?? ''), replaced: fingerprint(found[name] ?? '') },
    ]),
  )
  return {
    texts,
    /** For the record while the files change: what they hold is ours, before and after. */
    kept: {
      writtenKeys: { ...state.writtenKeys, ...writtenKeys },
      replacedKeys: { ...state.replacedKeys, ...Object.fromEntries(said.map(([key]) => [key, before.get(key) ?? ''])) },
      files,
    },
    rest: {
      activeId: '',
      writtenKeys,
      priorValues: Object.fromEntries(said.map(([key]) => [key, null])),
      files,
      at: state.at,
    },
  }
}

/** Comes once no agent runs that has read the provider's settings. */
export function finishWayBack<Open extends OpenSettings>(tools: SwitchTools, agent: SettingsFiles<Open>): void {
  const state = tools.store.readWriteState(agent.cli)
  if (state?.activeId !== '') return
  const files = agent.files(tools)
  const found = readAll(files)
  writeAll(files, found, withoutParting(agent, state, found))
  cleanCopies(agent, state, files)
  setRecord(tools, agent.cli, null)
}

/** Do the agent's files still hold what the switch wrote? Where it was cut off before it began, nothing is on. */
export function switchStatus<Open extends OpenSettings>(
  tools: SwitchTools,
  agent: SettingsFiles<Open>,
): ProviderSwitchStatus {
  const state = tools.store.readWriteState(agent.cli)
  if (!state?.activeId) return 'off'
  const settings = agent.open(readAll(agent.files(tools)))
  if (agent.pointer in state.writtenKeys && holdsAll(settings, state.writtenKeys)) return 'active'
  return holdsAll(settings, state.priorValues) ? 'off' : 'external'
}

/** Whatever goes wrong becomes the answer. */
function attempt(failure: string, run: () => ProviderSwitchResult): ProviderSwitchResult {
  try {
    return run()
  } catch (error) {
    if (error instanceof SwitchRefusal) return { ok: false, detail: error.message }
    const text = faultText(error)
    const { path = '' } = error as NodeJS.ErrnoException
    // behind a link it may be a file that only its owner, or a package manager, can change
    const where = text.includes(path) ? '' : `（${path.replace('.kelvaron-tmp', '')}）`
    return { ok: false, detail: `${failure}：${text}${where}` }
  }
}

function readAll(files: readonly string[]): Texts {
  return Object.fromEntries(files.map((file) => [basename(file), readTextIfExists(file)]))
}

/** All of them or none, and only those that change. */
function writeAll(files: readonly string[], found: Texts, texts: Texts, now?: Date): void {
  rewriteFiles(
    files.flatMap((file) => {
      const content = texts[basename(file)]
      // they hold keys now, or did so until now
      return content === undefined || content === found[basename(file)] ? [] : { file, content, mode: OWNER_ONLY }
    }),
    now,
  )
}

function isSame(a: Texts, b: Texts): boolean {
  return Object.keys(a).every((name) => a[name] === b[name])
}

function holdsAll(settings: OpenSettings, values: Readonly<Record<string, PriorValue>>): boolean {
  return Object.entries(values).every(([key, value]) => settings.get(key) === value)
}

/** The files are what they were, and a record that says more does no harm. */
function setRecord({ store }: SwitchTools, cli: CliKind, state: ProviderWriteState | null): void {
  try {
    store.writeWriteState(cli, state)
  } catch (error) {
    log.warn(`the record of ${cli} stays:`, error)
  }
}

function wayBackText(
  cli: CliKind,
  { elsewhere, kept }: Pick<WayBack, 'elsewhere' | 'kept'>,
  skipped: string,
  own?: PriorValue,
): string {
  if (elsewhere === '') return restoredText(skipped, own)
  const rest = kept ? '；你自己的密钥不会发给它，先留在 Pelora：去掉这个地址后再恢复一次即可写回' : ''
  return `${factsOf(cli).label} 仍在使用 ${elsewhere}，没有改动这项设置${skipped}${rest}`
}

/** `own`: where the user himself had led the agent before. */
function restoredText(skipped = '', own?: PriorValue): string {
  const what = typeof own === 'string' ? `已恢复你原来的设置（${own}）` : '已恢复官方默认'
  return `${what}${skipped} —— 新打开的终端生效`
}
