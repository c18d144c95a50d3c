import type { TaskDoneNotice } from '@kelvaron/shared'
import { beforeEach, expect, test, vi } from 'vitest'
import { UserNotices } from './user-notices.ts'

const notice = { title: '定时任务完成：夜间检查', body: 'x'.repeat(300), nav: 'terminal', sessionId: 't1' }

let cards: TaskDoneNotice[]
let hasPopup: boolean
const notify = vi.fn<(notice: { title: string; body: string; onClick: () => void }) => void>()
const showView = vi.fn()
const notices = new UserNotices({
  popup: {
    sendTaskDoneToPopup(card) {
      if (!hasPopup) throw new Error('no window')
      cards.push(card)
    },
  },
  notify,
  showView,
})

beforeEach(() => {
  for (const method of ['log', 'warn'] as const) vi.spyOn(console, method).mockImplementation(() => {})
  vi.clearAllMocks()
  cards = []
  hasPopup = true
})

test('notices that come together are all seen, and each leads to its own terminal', () => {
  notices.tell(notice)
  notices.tell({ ...notice, sessionId: 't2', kind: 'failed' })
  expect(cards.map(({ sessionId, kind }) => [sessionId, kind])).toEqual([
    ['t1', undefined],
    ['t2', 'failed'],
  ])
  expect(new Set(cards.map(({ id }) => id)).size).toBe(2)
  expect(cards[0]?.body).toHaveLength(200)
  expect(notify).not.toHaveBeenCalled()
})

test.each([
  ['it has to be there the next morning', true, true, 1],
  ['it is soon forgotten', true, false, 0],
  ['no card can be shown', false, false, 1],
])('whether the desktop keeps it too: %s', (_, canShowCards, stays, times) => {
  hasPopup = canShowCards
  notices.tell({ ...notice, stays })
  expect(notify).toHaveBeenCalledTimes(times)
  notify.mock.calls[0]?.[0].onClick()
  expect(showView.mock.calls).toEqual(times ? [['terminal', 't1']] : [])
})
