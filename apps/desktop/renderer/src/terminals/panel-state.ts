import type { PresetGroup } from '@kelvaron/shared'
import type { PresetUses } from '../presets/preset-freq.ts'
import { type GridSize, type PaneRecord, selectionAfter, visiblePanes } from './panes.ts'

export interface PanelState {
  /** Until then nobody knows whether there are terminals. */
  readonly isListed: boolean
  readonly panes: readonly PaneRecord[]
  /** Empty without panes. */
  readonly selectedId: string
  /** The terminal that has the keyboard, or gets it back when the user returns to the terminals. */
  readonly focusId: string
  /** Grows whenever that terminal is to take the keyboard again. */
  readonly focusTurn: number
  readonly gridSize: GridSize
  /** What the user wants to close although agents are at work in it. */
  readonly closing?: { readonly sessionIds: readonly string[]; readonly atWork: readonly string[] } | undefined
  readonly presets: readonly PresetGroup[]
  readonly presetsLoaded: boolean
  readonly presetUses: PresetUses
}

/** The panel's state for those who look after a part of it. */
export interface PanelAccess {
  state(): PanelState
  set(change: Partial<PanelState>): void
  pane(sessionId: string): PaneRecord | undefined
  /** Nothing happens when the pane has gone. */
  changePane(sessionId: string, change: Partial<PaneRecord>): void
}

/** Tasks and keys go to the selected terminal, so it must be one that is there and can be seen. */
export function withSelection(before: readonly PaneRecord[], next: PanelState): PanelState {
  const { panes, gridSize } = next
  const remaining = selectionAfter(before, panes, next.selectedId)
  const visible = visiblePanes(panes, gridSize, remaining)
  const selectedId = visible.includes(remaining) ? remaining : (visible[0] ?? remaining)
  return selectedId === next.selectedId ? next : { ...next, selectedId, focusId: selectedId }
}
