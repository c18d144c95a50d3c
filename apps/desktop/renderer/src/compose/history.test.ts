import { expect, test } from 'vitest'
import { ComposeHistory, type EditKind, editKindOf } from './history.ts'

const step = (text: string, size = 1) => ({ text, size })

/** Types each character at its time and then undoes as far as it goes. */
function undoAll(edits: readonly (readonly [text: string, time: number, kind?: EditKind])[]): string[] {
  const history = new ComposeHistory(step(''))
  for (const [text, time, kind = 'insert'] of edits) history.push(step(text), kind, time)
  const seen: string[] = []
  for (let back = history.undo(); back; back = history.undo()) seen.push(back.text)
  return seen
}

test('typing without a pause is one step; a pause, a deletion and a paste begin another', () => {
  expect(
    undoAll([
      ['a', 1000],
      ['ab', 1600],
      ['abc', 2300],
      ['ab', 2400, 'delete'],
      ['a', 2500, 'delete'],
      ['a[x]', 2600, 'other'],
      ['a[x][y]', 2700, 'other'],
    ]),
  ).toEqual(['a[x]', 'a', 'abc', 'ab', ''])
})

test('after an undo, new typing takes the place of what was undone', () => {
  const history = new ComposeHistory(step(''))
  history.push(step('a'), 'insert', 1000)
  history.push(step('ab'), 'insert', 2000)
  expect(history.undo()?.text).toBe('a')
  expect(history.redo()?.text).toBe('ab')
  expect(history.redo()).toBeUndefined()
  history.undo()
  history.push(step('ac'), 'insert', 2100)
  expect(history.redo()).toBeUndefined()
  expect(history.undo()?.text).toBe('a')
})

test('the newest 200 steps stay, fewer when they are large, and always the present one', () => {
  const many = Array.from({ length: 250 }, (_, index) => [String(index), index * 1000] as const)
  expect(undoAll(many)).toHaveLength(199)

  const history = new ComposeHistory(step('', 0))
  for (const text of ['a', 'b', 'c']) history.push(step(text, 3_000_000), 'other', 0)
  expect(history.undo()?.text).toBe('b')
  expect(history.undo()).toBeUndefined()
  history.push(step('huge', 9_000_000), 'other', 0)
  expect(history.undo()).toBeUndefined()
})

test.each([
  ['insertText', 'insert'],
  ['insertCompositionText', 'insert'],
  ['insertFromPaste', 'other'],
  ['insertLineBreak', 'other'],
  ['deleteContentBackward', 'delete'],
  ['deleteWordBackward', 'delete'],
  ['deleteByCut', 'other'],
  ['', 'other'],
])('%s counts as %s', (inputType, kind) => expect(editKindOf(inputType)).toBe(kind))
