import { existsSync } from 'node:fs'
import { type TermPresetGroup, type TermPresetSession, termPresetGroup } from '@kelvaron/shared'
import { JsonStore, storedList } from '../kit/json-store.ts'
import { logOf } from '../kit/log.ts'
import { isMarkedDone, type SettingAccess } from '../kit/setting-access.ts'

const log = logOf('TermPresets')

/** Set once the presets that an earlier version kept in the cloud have been asked for. */
const MIGRATED_KEY = 'presets.deviceLocal.migrated'

/** The user's saved terminals in their groups. They belong to this machine, so they live in a file of their own. */
export class TermPresetStore {
  readonly #store: JsonStore<readonly TermPresetGroup[]>
  readonly #settings: SettingAccess

  constructor(file: string, settings: SettingAccess) {
    this.#settings = settings
    this.#store = new JsonStore<readonly TermPresetGroup[]>({
      file,
      name: '[TermPresets]',
      parse: (content) => storedList(content, 'groups', termPresetGroup),
      toFile: (groups) => ({ version: 1, groups }),
    })
    const groups = this.#store.value
    if (existsSync(file)) log.info(`loaded ${groups.length} group(s) from ${file}`)
  }

  termPresetGroupsGet(): readonly TermPresetGroup[] {
    return this.#store.value
  }

  findPreset(id: string): TermPresetSession | undefined {
    const presets = this.termPresetGroupsGet().flatMap((group) => group.sessions ?? [])
    return presets.find((preset) => preset.id === id)
  }

  termPresetGroupsReplace(groups: readonly TermPresetGroup[]): void {
    this.#store.set(groups)
  }

  /** Copies the cloud's presets once; asks again at the next start while the cloud doesn't answer. */
  async migrateCloudPresetsToLocal(readCloud: () => Promise<readonly TermPresetGroup[] | undefined>): Promise<number> {
    if (isMarkedDone(this.#settings, MIGRATED_KEY)) return 0
    try {
      const groups = await readCloud()
      if (!groups) return 0
      const local = this.termPresetGroupsGet()
      const known = new Set(local.map(({ id }) => id))
      const imported = groups.filter(({ id }) => !known.has(id))
      if (imported.length > 0) this.#store.set([...local, ...imported])
      this.#settings.setSetting(MIGRATED_KEY, '1')
      if (imported.length > 0) {
        log.info(`migrated ${imported.length} group(s) from cloud to local (device-scoped)`)
      }
      return imported.length
    } catch (error) {
      log.warn('cloud migration failed (will retry next boot):', error)
      return 0
    }
  }

  /** Writes a change that still waits, such as at quit. */
  flush(): void {
    this.#store.flush()
  }
}
