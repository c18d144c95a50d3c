/*
 * Checks how the page merges the tasks of two records from one day.
 */
import { expect, test } from 'vitest'
import { reportPage } from './report-page.ts'

const NINE = Date.parse('2026-03-04T09:00:00Z')
const unit = { cwd: '/code/shop', cliCmd: 'claude' }

function record(startedAt: number, ...tasks: readonly (readonly [id: string, status: string])[]) {
  return {
    ...{ ...unit, sessionId: `s${startedAt}`, project: 'shop', label: '', startedAt, endedAt: startedAt + 1 },
    ...{ activeMs: 0, outputBytes: 0, summary: '', rounds: [] },
    tasks: tasks.map(([id, status]) => ({ id, title: `task ${id}`, detail: `task ${id}`, status, startedAt })),
  }
}

test('a task that was cut off and finished in the next terminal stands there once, in the order of the day', () => {
  // The later record stands first here, so the page has to sort. Task b is still executing in the
  // earlier one and done in the later one, which must win.
  const records = [record(NINE + 1000, ['b', 'done'], ['c', 'done']), record(NINE, ['a', 'done'], ['b', 'executing'])]
  const html = reportPage({ records, unit, date: '2026-03-04', timeZone: 'UTC' })
  // Each detail equals its title and is left out, so a task matches once, in its heading.
  expect(html.match(/task \w/g)).toEqual(['task a', 'task b', 'task c'])
  expect(html).not.toContain('没有完成的任务')
})
