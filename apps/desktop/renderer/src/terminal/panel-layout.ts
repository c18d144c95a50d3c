import { readPageJson, writePageJson } from '../app/page-storage.ts'
import { GRID_SIZES, type GridSize } from './panes.ts'

const LAYOUT_KEY = 'kelvaron-term-layout'

/** How the terminals lay in the window, so that a reloaded page shows them the same way. */
export interface PanelLayout {
  readonly selectedId: string
  readonly gridSize: GridSize
  readonly excluded: readonly string[]
  /** The width that this window gave each terminal; another one was given by a phone. */
  readonly cols: Readonly<Record<string, number>>
}

export function readLayout(): PanelLayout {
  const stored = readPageJson(LAYOUT_KEY)
  const layout: Partial<Record<keyof PanelLayout, unknown>> = typeof stored === 'object' && stored ? stored : {}
  const { selectedId, gridSize, excluded, cols } = layout
  return {
    selectedId: typeof selectedId === 'string' ? selectedId : '',
    gridSize: GRID_SIZES.find((size) => size === gridSize) ?? 0,
    excluded: Array.isArray(excluded) ? excluded : [],
    cols: typeof cols === 'object' && cols ? (cols as Record<string, number>) : {},
  }
}

export function writeLayout(layout: PanelLayout): void {
  writePageJson(LAYOUT_KEY, layout)
}
