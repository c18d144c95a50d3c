import { amount, listOf, oneOf, otherwise, type ReadBy, record, tableOf, text, textOrEmpty } from '@kelvaron/shared'
import { readPageJson, writePageJson } from '../base/page-storage.ts'
import type { PanelState } from './panel-state.ts'
import { GRID_SIZES } from './panes.ts'

const LAYOUT_KEY = 'kelvaron-term-layout'

/** How the terminals lay in the window, so that a reloaded page shows them the same way. */
const panelLayout = record({
  selectedId: textOrEmpty,
  gridSize: otherwise(oneOf(0, ...GRID_SIZES), 0),
  excluded: otherwise(listOf(text), []),
  /** The width that this window gave each terminal; another one was given by a phone. */
  cols: otherwise(tableOf(amount), {}),
})
type PanelLayout = ReadBy<typeof panelLayout>

const NO_LAYOUT: PanelLayout = { selectedId: '', gridSize: 0, excluded: [], cols: {} }

export class LayoutMemory {
  /** Of the page before it was loaded again. */
  readonly last = readPageJson(LAYOUT_KEY, panelLayout) ?? NO_LAYOUT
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
