import { expect, test } from 'vitest'
import {
  dragTarget,
  type GridSize,
  movePane,
  type PaneRecord,
  recommendedGrid,
  replacePane,
  selectionAfter,
  visiblePanes,
} from './panes.ts'

function pane(sessionId: string, rest: Partial<PaneRecord> = {}): PaneRecord {
  return {
    sessionId,
    cwd: '',
    permMode: 'confirm',
    idleTimeoutMs: 0,
    doneNotify: true,
    kind: 'local',
    providerId: null,
    effectiveProviderId: null,
    ...rest,
  }
}
const panes = (ids: string) => [...ids].map((id) => pane(id))
const ids = (list: readonly PaneRecord[]) => list.map(({ sessionId }) => sessionId).join('')

test('a restarted terminal takes the old place, with what its user has said of the old one', () => {
  const kept = { gridExcluded: true, presetId: 's-1', summary: '对账' }
  const after = replacePane([pane('a'), pane('b', kept), pane('c'), pane('n')], 'b', 'n')
  expect(ids(after)).toBe('anc')
  expect(after[1]).toMatchObject(kept)
})

test.each([
  ['a tab to the left closes', 'abcd', 'bcd', 'c', 'c'],
  ['the selected one closes', 'abcd', 'abd', 'c', 'd'],
  ['the selected last one closes', 'abc', 'ab', 'c', 'b'],
  ['the only one closes', 'a', '', 'a', ''],
  ['the first one opens', '', 'a', '', 'a'],
])('selection: %s', (_case, before, after, selected, expected) => {
  expect(selectionAfter(panes(before), panes(after), selected)).toBe(expected)
})

test.each([
  [0, 2, 'bcad'],
  [3, 1, 'adbc'],
  [1, 1, 'abcd'],
  [1, 9, 'abcd'],
])('moves %i to %i', (from, to, order) => expect(ids(movePane(panes('abcd'), from, to))).toBe(order))

test('the grid shows the first terminals that take part', () => {
  const list = [pane('a'), pane('b', { gridExcluded: true }), pane('c'), pane('d')]
  expect(visiblePanes(list, 2, 'd')).toEqual(['a', 'c'])
  expect(visiblePanes(list, 0, 'd')).toEqual(['d'])
})

test.each<[number, GridSize]>([
  [1, 0],
  [2, 2],
  [3, 4],
  [7, 8],
  [12, 8],
])('%i terminals: a grid of %i', (count, size) => expect(recommendedGrid(count)).toBe(size))

test('a dragged tab moves only where it stays under the pointer', () => {
  const narrowThenWide = [
    { left: 0, right: 60 },
    { left: 60, right: 260 },
  ]
  expect(dragTarget(narrowThenWide, 0, 70)).toBe(0)
  expect(dragTarget(narrowThenWide, 0, 210)).toBe(1)
  expect(dragTarget(narrowThenWide, 1, 50)).toBe(0)
})
