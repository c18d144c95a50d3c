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
  /** The width that this window gave each terminal. */
  cols: otherwise(tableOf(amount), {}),
})

/** Of the page before it was loaded again. */
export function lastLayout(): ReadBy<typeof panelLayout> {
  return readPageJson(LAYOUT_KEY, panelLayout) ?? { selectedId: '', gridSize: 0, excluded: [], cols: {} }
}

export function saveLayout({ panes, selectedId, gridSize }: PanelState): void {
  const excluded = panes.filter((pane) => pane.gridExcluded).map(({ sessionId }) => sessionId)
  const cols = Object.fromEntries(panes.map(({ sessionId, ownCols }) => [sessionId, ownCols]))
  writePageJson(LAYOUT_KEY, { selectedId, gridSize, excluded, cols })
}
