import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { TaskLabels } from './task-labels.ts'

beforeEach(() => {
  vi.spyOn(console, 'warn').mockImplementation(() => undefined)
})

afterEach(() => vi.restoreAllMocks())

test('one label at a time is made, then only that of the newest instruction, also after a failure', async () => {
  const labels: string[] = []
  const asked: string[] = []
  const maker = new TaskLabels((_id, label) => labels.push(label))
  let finish: (() => void) | undefined
  maker.add('a', 'before anybody makes labels')
  maker.register(async (text) => {
    asked.push(text)
    await new Promise<void>((resolve) => {
      finish = resolve
    })
    if (text === 'first') throw new Error('no answer')
    return text.toUpperCase()
  })
  for (const text of ['first', 'second', 'third']) {
    maker.add('a', text)
    await vi.waitFor(() => expect(asked).toEqual(['first']))
  }
  finish?.()
  await vi.waitFor(() => expect(asked).toEqual(['first', 'third']))
  finish?.()
  await vi.waitFor(() => expect(labels).toEqual(['THIRD']))
})
