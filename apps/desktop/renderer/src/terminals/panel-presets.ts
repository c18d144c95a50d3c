import { readPageJson, writePageJson } from '../base/page-storage.ts'
import { countPresetUse, forgetPresetUse, presetUses, prunePresetUses } from '../presets/preset-freq.ts'
import { loadTermPresets, readPresetCache, savePresets } from '../presets/preset-sync.ts'
import type { PresetEdit } from '../presets/preset-types.ts'
import type { PanelAccess, PanelState } from './panel-state.ts'

const FREQUENT_KEY = 'kelvaron-term-preset-freq'
const LOAD_RETRY_MS = 2000

/** As this page last knew them, until the stored ones are there. */
export function rememberedPresets(): Pick<PanelState, 'presets' | 'presetsLoaded' | 'presetUses'> {
  return {
    presets: readPresetCache(),
    presetsLoaded: false,
    presetUses: readPageJson(FREQUENT_KEY, presetUses) ?? {},
  }
}

/** The saved terminals, and how often each is opened. */
export class PanelPresets {
  readonly #panel: PanelAccess
  /** Changes made before the stored presets are known; they are made again on those. */
  #earlyEdits: PresetEdit[] = []
  #retry: ReturnType<typeof setTimeout> | undefined

  constructor(panel: PanelAccess) {
    this.#panel = panel
  }

  async load(): Promise<void> {
    const loaded = await loadTermPresets()
    if (!loaded) {
      this.#retry = setTimeout(() => void this.load(), LOAD_RETRY_MS)
      return
    }
    const presets = this.#earlyEdits.reduce((groups, edit) => edit(groups), loaded)
    this.#earlyEdits = []
    this.#panel.set({ presets, presetsLoaded: true })
    if (presets !== loaded) savePresets(presets)
  }

  stop(): void {
    clearTimeout(this.#retry)
  }

  edit(edit: PresetEdit): void {
    const before = this.#panel.state()
    const presets = edit(before.presets)
    if (presets === before.presets) return
    this.#panel.set({ presets })
    if (before.presetsLoaded) savePresets(presets)
    else this.#earlyEdits.push(edit)
  }

  /** However many notices there are of one opened terminal, it counts once. */
  countUse(presetId: string, sessionId: string): void {
    if (this.#panel.pane(sessionId)?.isCounted) return
    this.#panel.changePane(sessionId, { isCounted: true })
    this.#panel.set({ presetUses: countPresetUse(this.#panel.state().presetUses, presetId, Date.now()) })
  }

  forgetUse(presetId: string): void {
    this.#panel.set({ presetUses: forgetPresetUse(this.#panel.state().presetUses, presetId) })
  }
}

/** The uses that remain after a change, remembered for the next page: those of deleted presets go with them. */
export function keepPresetUses(before: PanelState, now: PanelState): PanelState['presetUses'] {
  const { presets, presetsLoaded, presetUses } = now
  const isChanged = presets !== before.presets || presetUses !== before.presetUses || !before.presetsLoaded
  if (!presetsLoaded || !isChanged) return presetUses
  const kept = prunePresetUses(presetUses, presets)
  if (kept !== before.presetUses) writePageJson(FREQUENT_KEY, kept)
  return kept
}
