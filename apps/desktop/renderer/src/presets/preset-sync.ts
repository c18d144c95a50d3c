import {
  groupOfPreset,
  listOf,
  type PresetGroup,
  presetGroup,
  presetGroupFromStore,
  presetGroupToStore,
  tableOf,
  text,
} from '@kelvaron/shared'
import { callBridge } from '../base/bridge.ts'
import { readPageJson, writePageJson } from '../base/page-storage.ts'

/** Also read by the deployment screens. */
const CACHE_KEY = 'kelvaron-term-presets'
const BIND_KEY = 'kelvaron-term-preset-bind'

/** The presets as this page last knew them. */
export function readPresetCache(): readonly PresetGroup[] {
  return readPageJson(CACHE_KEY, listOf(presetGroup)) ?? []
}

export function savePresets(groups: readonly PresetGroup[]): void {
  writePageJson(CACHE_KEY, groups)
  void callBridge(
    'presetReplace',
    groups.map((group) => presetGroupToStore(group)),
  )
}

/** undefined while the main process doesn't answer: what this page remembers must not replace what it cannot see. */
export async function loadTermPresets(): Promise<readonly PresetGroup[] | undefined> {
  const answer = await callBridge('presetList')
  if (!answer) return undefined
  if (answer.groups.length > 0) {
    const groups = answer.groups.map(presetGroupFromStore)
    writePageJson(CACHE_KEY, groups)
    return groups
  }
  const cached = readPresetCache()
  if (cached.length > 0) savePresets(cached)
  return cached
}

interface PresetUser {
  readonly sessionId: string
  readonly presetId?: string
  readonly projectId?: string
}

/**
 * Which preset each terminal belongs to. A reloaded page learns it from here, and so does the main process, which is
 * told only what has changed.
 */
export class PresetBinds {
  #table: Readonly<Record<string, string>>
  readonly #told = new Map<string, string>()

  constructor() {
    this.#table = readPageJson(BIND_KEY, tableOf(text)) ?? {}
    if (Object.keys(this.#table).length > 0) void callBridge('syncTermPresetBinds', this.#table)
  }

  presetOf(sessionId: string): string | undefined {
    return this.#table[sessionId]
  }

  update(terminals: readonly PresetUser[], presets: readonly PresetGroup[]): void {
    const binds = terminals.flatMap(({ sessionId, presetId = this.#table[sessionId] }) =>
      presetId ? [[sessionId, presetId] as const] : [],
    )
    this.#tell('binds', JSON.stringify(binds), () => {
      this.#table = Object.fromEntries(binds)
      writePageJson(BIND_KEY, this.#table)
      void callBridge('syncTermPresetBinds', this.#table)
    })
    for (const { sessionId, presetId, projectId } of terminals) {
      const group = groupOfPreset(presets, presetId)?.name ?? ''
      if (group) this.#tell(`group ${sessionId}`, group, () => void callBridge('shellSetGroup', sessionId, group))
      if (!presetId && !projectId) continue
      this.#tell(`project ${sessionId}`, `${presetId} ${projectId}`, () => {
        void callBridge('shellSetProject', sessionId, presetId, projectId)
      })
    }
  }

  #tell(subject: string, news: string, send: () => void): void {
    if (this.#told.get(subject) === news) return
    this.#told.set(subject, news)
    send()
  }
}
