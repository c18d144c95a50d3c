import type { CliPermRequest } from '@kelvaron/shared'
import { expect, test } from 'vitest'
import { titleWithoutMark, withNotice, withRequest } from './cards.ts'

const request = (sessionId: string, promptText: string) => ({ sessionId, promptText }) as CliPermRequest

test('a newer request of a terminal replaces its card and comes last', () => {
  const cards = [request('a', 'one'), request('b', 'two')]
  expect(withRequest(cards, request('a', 'three')).map((card) => card.promptText)).toEqual(['two', 'three'])
})

test('the fourth notice drops the oldest', () => {
  const notices = ['1', '2', '3', '4'].map((id) => ({ id, title: '', body: '' }))
  expect(notices.reduce(withNotice, [] as typeof notices).map(({ id }) => id)).toEqual(['2', '3', '4'])
})

test.each([
  ['✅ api 任务完成', 'api 任务完成'],
  ['❌ 发布失败：web', '发布失败：web'],
  ['发布 ✅', '发布 ✅'],
])('%s reads %s', (title, shown) => {
  expect(titleWithoutMark(title)).toBe(shown)
})
