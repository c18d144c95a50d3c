import { expect, test } from 'vitest'
import { ScreenModel } from './screen-model.ts'

test('others have their turn while a program switches screens thousands of times', async () => {
  const model = new ScreenModel({ cols: 120, rows: 30 })
  let turns = 0
  const others = setInterval(() => turns++)
  model.feed(`${'\x1b[?1049h\x1b[?1049l'.repeat(10_000)}the end 😀`)
  expect(await model.drawing()).toBe('the end 😀')
  clearInterval(others)
  expect(turns).toBeGreaterThan(3)
  model.dispose()
})

test('a copied line separator ends no line of the screen', async () => {
  const model = new ScreenModel({ cols: 120, rows: 30 })
  model.feed('› the title\u2028the text')
  await model.drawing()
  expect(model.line(0)).toMatch(/^› .*text$/)
  model.dispose()
})
