import { expect, test } from 'vitest'
import { type ComposeContent, joinContents, NO_CONTENT, slashCommandOf, taskInputOf } from './segments.ts'

const image = { name: '1_a.png', fileUrl: 'kelvaron-file://attachments/1_a.png', filePath: '/data/1_a.png' }
const quote = { taskId: 't_1', title: '对账' }

const text = (s: string): ComposeContent => ({ ...NO_CONTENT, segs: [{ t: 'text', s }] })
const withImage = (s: string): ComposeContent => ({
  segs: [
    { t: 'text', s },
    { t: 'img', name: image.name },
  ],
  images: [image],
  quotes: [],
})

test('a task keeps text, picture, folded paste and line breaks in their order', () => {
  const content: ComposeContent = {
    segs: [
      { t: 'quote', id: 't_1' },
      { t: 'text', s: ' 按 ' },
      { t: 'img', name: image.name },
      { t: 'text', s: ' 改' },
      { t: 'text', s: '\n' },
      { t: 'paste', s: 'log' },
      { t: 'img', name: 'gone.png' },
    ],
    images: [image],
    quotes: [quote],
  }
  expect(taskInputOf(content)).toEqual({
    title: '按  改',
    detail: '按  改\nlog',
    images: [image],
    parts: [
      { kind: 'text', text: ' 按 ' },
      { kind: 'img', ...image },
      { kind: 'text', text: ' 改' },
      { kind: 'text', text: '\n' },
      { kind: 'text', text: 'log\n' },
    ],
    quote,
  })
})

test('a pasted text stands on lines of its own', () => {
  const segs: ComposeContent['segs'] = [
    { t: 'text', s: '改按钮' },
    { t: 'paste', s: 'ERROR 0' },
    { t: 'paste', s: 'ERROR 1\n' },
    { t: 'text', s: '再测试' },
  ]
  expect(taskInputOf({ segs, images: [], quotes: [] }).detail).toBe('改按钮\nERROR 0\nERROR 1\n再测试')
})

test.each([
  [text('\n  修复登录 \n第二行'), '修复登录'],
  [text(`${'长'.repeat(29)}😀了`), '长'.repeat(29)],
  [withImage(''), '图片任务'],
])('the title is the beginning of the first line', (content, title) => {
  expect(taskInputOf(content).title).toBe(title)
})

test.each([
  [text(' /compact\n'), '/compact'],
  [text('/model opus 4'), '/model opus 4'],
  [text('? how does this work'), '? how does this work'],
  [text('/clear\n/compact'), undefined],
  [text('/home/lin/a.ts 报错'), undefined],
  [text('/logout 之后没有跳转'), undefined],
  [text('/status 接口返回 500'), undefined],
  [text('修复 /compact'), undefined],
  [withImage('/compact'), undefined],
  [{ ...text('/compact'), quotes: [quote] }, undefined],
])('only a lone line that begins as a command is one', (content, command) => {
  expect(slashCommandOf(content)).toBe(command)
})

test('what could not be sent goes before what was written since; one quote stays', () => {
  const quoted = (id: string): ComposeContent => ({
    segs: [
      { t: 'quote', id },
      { t: 'text', s: id },
    ],
    images: [],
    quotes: [{ taskId: id, title: id }],
  })
  expect(joinContents(quoted('a'), quoted('b'))).toEqual({
    segs: [
      { t: 'text', s: 'a' },
      { t: 'text', s: '\n' },
      { t: 'quote', id: 'b' },
      { t: 'text', s: 'b' },
    ],
    images: [],
    quotes: [{ taskId: 'b', title: 'b' }],
  })
})
