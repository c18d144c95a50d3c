import { expect, it } from 'vitest'
import { WallpaperList } from './wallpaper-list.ts'

const entry = (id: string) => ({ id, dataUrl: `./wallpapers/${id}.jpg` })
const defaults = [entry('one'), entry('two')]

/** `stored` undefined: the store does not answer. */
function setUp(stored: string | null | undefined) {
  let ids = 0
  const box = { stored, written: [] as string[] }
  const list = new WallpaperList({
    read: async () => box.stored,
    write: (text) => {
      box.stored = text
      box.written.push(text)
    },
    newId: () => `new-${++ids}`,
    defaults,
  })
  return { box, list }
}

it.each([
  ['nothing stored', null, null, defaults, true],
  ['text that is no list', '{"id":1}', null, defaults, true],
  ['an empty list', '[]', null, [], false],
  ['entries that are none', JSON.stringify([entry('a'), { id: 'b' }, null, 7]), null, [entry('a')], false],
  [
    'a background that is not in the list',
    JSON.stringify([entry('a')]),
    'data:image/png,x',
    [{ id: 'new-1', dataUrl: 'data:image/png,x' }, entry('a')],
    true,
  ],
])('opens with %s', async (_case, stored, current, expected, writes) => {
  const { box, list } = setUp(stored)
  expect(await list.load(current)).toEqual(expected)
  expect(box.written).toEqual(writes ? [JSON.stringify(expected)] : [])
})

it('never puts a stand-in over pictures that could not be read', async () => {
  const { box, list } = setUp(undefined)
  const shown = await list.load(entry('b').dataUrl)
  expect(shown).toEqual([{ id: 'new-1', dataUrl: entry('b').dataUrl }])

  expect(await list.change((now) => [...now, entry('c')])).toHaveLength(2)
  expect(box.written).toEqual([])

  box.stored = JSON.stringify([entry('a'), entry('b')])
  const removed = await list.change((now) => now.filter(({ id }) => id !== 'new-1'))
  expect(removed).toEqual([entry('c'), entry('a')])
  expect(JSON.parse(box.stored)).toEqual(removed)
})
