import type { DeployQuestionAnswer } from '@kelvaron/shared'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { MainSession } from '../remote/transport.ts'
import { waitForOthers } from './other-runs.ts'
import { RunReport, type RunTools } from './run-tools.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test.each([
  ['nothing, and goes on behind them', undefined, undefined, []],
  ['to go on beside them', 'skip', undefined, ['和另一次发布同时进行，文件可能混在一起']],
  ['to give up', 'abort', expect.stringContaining('另一次发布还没有结束'), []],
] as const)('whoever waits for others for long is asked, and answers %s', async (_what, action, error, warnings) => {
  let others = [{ user: 'lin', startedAt: 0, isLeft: false }]
  const withdrawn = vi.fn()
  const askUser = vi.fn((_question: object, signal: AbortSignal) => {
    signal.addEventListener('abort', withdrawn)
    return action ? Promise.resolve({ action }) : new Promise<DeployQuestionAnswer>(() => {})
  })
  const run = { signal: new AbortController().signal, emit: () => {}, askUser }
  const report = new RunReport(run, 'v20261020-1103-07')
  const tools = { run, report, target: { remoteDir: '~/site' } } as unknown as RunTools
  const session = { othersIn: async () => others } as unknown as MainSession
  const waiting = waitForOthers(tools, session, 'next').then(
    () => undefined,
    ({ message }) => message,
  )
  await vi.advanceTimersByTimeAsync(60_000)
  expect(askUser).not.toHaveBeenCalled()
  await vi.advanceTimersByTimeAsync(60_000)
  expect(askUser).toHaveBeenCalledOnce()
  others = []
  await vi.advanceTimersByTimeAsync(2000)
  expect(await waiting).toEqual(error)
  expect([withdrawn.mock.calls.length > 0, report.warnings]).toEqual([!action, warnings])
})
