import { expect, test } from 'vitest'
import { fileKindOf, stripImageLines } from './file-kinds.ts'

test.each([
  ['截图.JPEG', 'image'],
  ['backup.tar.gz', 'archive'],
  ['notes.png.txt', 'text'],
  ['Makefile', 'other'],
  ['png', 'other'],
  ['', 'other'],
  [undefined, 'other'],
])('%s is of the kind %s', (name, kind) => expect(fileKindOf(name)).toBe(kind))

test.each([
  ['图片1：a.png → D:\\pictures\\a.png', true],
  ['  图片 2 : b.png -> ~/b.png', true],
  ['图片：c.png → \\\\nas\\c.png', true],
  ['图片1：a → b.png → /home/lin/b.png', true],
  ['图片1：a.png → pictures/a.png', false],
  ['图片太大了：/home/lin/a.png', false],
  ['把图片1 → /tmp 的路径改掉', false],
])('the line "%s" only says where a picture lies: %s', (line, dropped) => {
  expect(stripImageLines(`改标题\n${line}\n再改颜色\n`)).toBe(
    dropped ? '改标题\n再改颜色' : `改标题\n${line}\n再改颜色`,
  )
})
