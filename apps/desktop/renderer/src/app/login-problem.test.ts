/*
 * Pins which text wins after a failed login: the answer's own error, then the failure of the call,
 * then a fixed sentence.
 */
import { expect, it } from 'vitest'
import { loginProblem } from './login-problem.ts'

it.each([
  [{ answer: { ok: true }, failure: '' }, ''],
  [{ answer: { ok: false, error: '授权已取消' }, failure: '' }, '授权已取消'],
  [{ answer: { ok: false, error: '' }, failure: '' }, '登录失败，请重试'],
  [{ answer: undefined, failure: '' }, '登录失败，请重试'],
  [{ answer: undefined, failure: 'channel closed' }, 'channel closed'],
])('%j says %j', (result, text) => expect(loginProblem(result)).toBe(text))
