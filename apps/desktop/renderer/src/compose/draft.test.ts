import { expect, test } from 'vitest'
import { cleanDraft, contentOfDraft } from './draft.ts'

const image = { name: 'a.png', fileUrl: 'kelvaron-file://attachments/a.png', filePath: '/data/a.png' }

test.each([undefined, null, 'text', []])('%o is no draft', (value) => {
  expect(contentOfDraft(cleanDraft(value)).images).toEqual([])
  expect(cleanDraft(value).text).toBe('')
})

test('entries that make no sense are left out, the others stay', () => {
  const stored = {
    text: 7,
    images: [image, null, { fileUrl: 'x' }],
    segs: [{ t: 'img' }, { t: 'img', name: 'a.png' }, { t: 'text' }, 'text', { t: 'text', s: 'b' }, { t: 'video' }],
    quote: { title: 'without a task' },
  }
  expect(contentOfDraft(cleanDraft(stored))).toEqual({
    segs: [
      { t: 'img', name: 'a.png' },
      { t: 'text', s: 'b' },
    ],
    images: [image],
    quotes: [],
  })
})

test('in a draft of an early version the pictures follow the text', () => {
  expect(contentOfDraft(cleanDraft({ text: '改颜色', images: [image] })).segs).toEqual([
    { t: 'text', s: '改颜色' },
    { t: 'img', name: 'a.png' },
  ])
})
