import { expect, test } from 'vitest'
import { reasonOf, resultTextOf, splitTaskDoneSummary } from './task-result.ts'

test.each([
  [{ result: '已跳过' }, '已跳过'],
  [{ result: '队列已停止', resultDetail: 'half done' }, '队列已停止\n\nhalf done'],
  [{ result: 'half', resultDetail: 'half done' }, 'half done'],
  [{}, ''],
])('the result of %j', (task, text) => {
  expect(resultTextOf(task)).toBe(text)
})

test.each([
  [{ status: 'aborted', result: '没有找到 claude 2.1。请先安装它。' }, '没有找到 claude 2.1'],
  [{ status: 'aborted', result: 'claude: not found' }, 'claude: not found'],
  [{ status: 'aborted', result: '队列已停止', startedAt: 1 }, ''],
  [{ status: 'done', result: '改好了' }, ''],
  [{ status: 'aborted' }, ''],
] as const)('%j never began because of %j', (task, reason) => {
  expect(reasonOf(task)).toBe(reason)
})

const answer = '改好了 TASK_DONE_t_9 见上\n\nTASK_DONE_t_1 修复完成。\r\n\r\n  - 一\n- 二\n'

test.each([
  ['at the marker of this task', answer, 't_1', '改好了 TASK_DONE_t_9 见上', '修复完成。\n  - 一\n- 二'],
  ['not at the marker of another one', answer, 't_7', answer, ''],
  ['at the last marker when the id is unknown', answer, '', '改好了 TASK_DONE_t_9 见上', '修复完成。\n  - 一\n- 二'],
  ['nothing behind the marker', 'ok\nTASK_DONE_t_1', 't_1', 'ok', ''],
  ['an empty text', '', 't_1', '', ''],
])('splits %s', (_, text, id, output, summary) => {
  expect(splitTaskDoneSummary(text, id)).toEqual({ output, summary })
})
