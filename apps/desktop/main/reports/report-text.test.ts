import { expect, test } from 'vitest'
import { cleanQuestionText, extractSentinelTaskId, stripSentinelLine } from './report-text.ts'

test.each([
  ['the last line', 'done\nTASK_DONE_t_1 all is well\n\n  ', 't_1'],
  ['the last but one', 'done\nTASK_DONE_t_1\nbye', 't_1'],
  ['further up, where it is only spoken of', 'I will write TASK_DONE_t_1\nlater\nbye', undefined],
  ['something else', 'TASK_DONE_soon', undefined],
])('a task’s marker in %s', (_place, answer, taskId) => {
  expect(extractSentinelTaskId(answer)).toBe(taskId)
  expect(stripSentinelLine(answer)).not.toContain('TASK_DONE_t_1')
})

const CUT = '\n……（粘贴的日志内容已省略）'
const LOG = '2026-03-09 12:00:00 error'
test.each([
  ['one line, however long', 'x'.repeat(3000), 'x'.repeat(3000)],
  ['a question with a log', `why?\r\n\n${LOG}\n${LOG}`, `why?${CUT}`],
  ['an address, which looks like a log', 'look\nhttps://a.b', `look${CUT}`],
  ['a log alone', `${LOG}\n${LOG.repeat(30)}`, `${LOG} ${LOG.repeat(30)}`.slice(0, 500)],
  ['a long text', `a\n${'b'.repeat(1999)}\nc`, `a\n${'b'.repeat(1999)}${CUT}`],
  ['two lines', ' a \n b ', 'a\nb'],
])('of a question that is %s', (_name, question, cleaned) => {
  expect(cleanQuestionText(question)).toBe(cleaned)
})
