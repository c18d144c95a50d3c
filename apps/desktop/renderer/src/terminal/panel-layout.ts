import { asText } from '@kelvaron/shared'
import { readPageJson, writePageJson } from '../base/page-storage.ts'
import type { PanelState } from './panel-state.ts'
import { GRID_SIZES, type GridSize } from './panes.ts'

const LAYOUT_KEY = 'kelvaron-term-layout'

/** How the terminals lay in the window, so that a reloaded page shows them the same way. */
interface PanelLayout {
  readonly selectedId: string
  readonly gridSize: GridSize
  readonly excluded: readonly string[]
  /** The width that this window gave each terminal; another one was given by a phone. */
  readonly cols: Readonly<Record<string, number>>
}

function readLayout(): PanelLayout {
  const stored = readPageJson(LAYOUT_KEY)
  const layout: Partial<Record<keyof PanelLayout, unknown>> = typeof stored === 'object' && stored ? stored : {}
  const { selectedId, gridSize, excluded, cols } = layout
  return {
    selectedId: asText(selectedId),
    gridSize: GRID_SIZES.find((size) => size === gridSize) ?? 0,
    excluded: Array.isArray(excluded) ? excluded : [],
    cols: typeof cols === 'object' && cols ? (cols as Record<string, number>) : {},
  }
}

export class LayoutMemory {
  /** Of the page before it was loaded again. */
  readonly last = readLayout()
  readonly #cols = new Map<string, number>()

  /** This window has given a terminal its width. */
  noteWidth(sessionId: string, cols: number): void {
    this.#cols.set(sessionId, cols)
  }

  /** Was it this window that made the terminal so wide? */
  isOwnWidth(sessionId: string, cols: number | undefined): boolean {
    return cols !== undefined && cols === this.#widthOf(sessionId)
  }

  save({ panes, selectedId, gridSize }: PanelState): void {
    const excluded = panes.filter((pane) => pane.gridExcluded).map(({ sessionId }) => sessionId)
    const cols = Object.fromEntries(panes.map(({ sessionId }) => [sessionId, this.#widthOf(sessionId)]))
    writePageJson(LAYOUT_KEY, { selectedId, gridSize, excluded, cols })
  }

  #widthOf(sessionId: string): number | undefined {
    return this.#cols.get(sessionId) ?? this.last.cols[sessionId]
  }
}
