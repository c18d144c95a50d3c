import type { ReportRound } from '@kelvaron/shared'
import { expect, test, vi } from 'vitest'
import { SentEntries } from './report-fingerprints.ts'
import { type PushKind, type PushOutcome, SendSlots } from './send-slots.ts'

test('what changes while it is on its way is sent again', () => {
  const sent = new SentEntries()
  const round = { roundId: 'tsh_a:1', at: 1, detail: 'done', summary: '', source: 'l2-claude' }
  const entries = { rounds: [round as ReportRound], tasks: [] }
  const arrived = sent.sending(entries)
  expect(sent.changedOf(entries).rounds).toHaveLength(1)
  round.summary = 'it is done'
  arrived()
  expect(sent.changedOf(entries).rounds).toHaveLength(1)
  sent.sending(entries)()
  expect(sent.changedOf(entries).rounds).toHaveLength(0)
})

const LOST = 'fail'
test.each<{ wished: PushKind[]; sent: PushKind[]; outcomes: PushOutcome[] }>([
  { wished: ['delta', 'full', 'delta'], sent: ['delta', 'full'], outcomes: [LOST, 'ok', 'ok'] },
  { wished: ['delta', 'delta', 'final', 'full'], sent: ['delta', 'final'], outcomes: [LOST, 'ok', 'ok', 'ok'] },
  { wished: ['final', 'delta', 'full'], sent: ['final'], outcomes: ['ok', 'ok', 'ok'] },
])('of $wished, wished for at once, $sent are sent one after the other', async ({ wished, sent, outcomes }) => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  const slots = new SendSlots()
  const pushed: PushKind[] = []
  let underWay = 0
  const pushes = wished.map((kind) =>
    slots.enqueueSessionPush('tsh_a', kind, async () => {
      pushed.push(kind)
      underWay++
      await new Promise(setImmediate)
      expect(underWay--).toBe(1)
      if (kind === 'delta') throw new Error('no network')
      return 'ok'
    }),
  )
  expect(await Promise.all(pushes)).toEqual(outcomes)
  expect(pushed).toEqual(sent)
})
