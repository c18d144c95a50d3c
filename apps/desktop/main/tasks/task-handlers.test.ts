import { afterEach, expect, test, vi } from 'vitest'
import type { HostWindow } from '../host/host.ts'
import { queueStage } from './queue-stage.test-support.ts'
import { taskHandlers } from './task-handlers.ts'

afterEach(() => vi.restoreAllMocks())

const page = {} as HostWindow

function handlers(parseTaskList = async () => [{ title: 'a', detail: 'b' }]) {
  const stage = queueStage()
  stage.terminal('tsh_1', { agent: 'busy' })
  const attachmentPath = (url: string) => `/data/attachments/${decodeURIComponent(url.split('/').at(-1)!)}`
  return taskHandlers(stage.queue, { parseTaskList, attachmentPath })
}

test('the address of an attachment decides which file the agent is told to open', async () => {
  const image = { name: 'cat.png', fileUrl: 'kelvaron-file://attachments/1_cat.png', filePath: '/home/me/.ssh/id_rsa' }
  const { taskAdd, taskAddBulk, taskUpdate } = handlers()
  const input = { title: 'a', images: [image], parts: [{ kind: 'img' as const, ...image }] }
  const { items } = await taskAdd('tsh_1', input, page)
  await taskAddBulk('tsh_1', [input], page)
  const state = await taskUpdate('tsh_1', items[0]!.id, { images: [image] }, page)
  const paths = state.items.flatMap((task) => [...(task.images ?? []), ...(task.parts ?? [])])
  expect(paths.length).toBe(4)
  for (const path of paths) expect(path).toMatchObject({ filePath: '/data/attachments/1_cat.png' })
})

test('a text is parsed up to the length that can be reviewed', async () => {
  const { taskParseContent } = handlers()
  expect(await taskParseContent(` ${'x'.repeat(50_000)} `, page)).toEqual({
    drafts: [{ title: 'a', detail: 'b' }],
  })
  expect((await taskParseContent('x'.repeat(50_001), page)).error).toBe('文件太大，请裁剪到 5 万字符以内')
  expect(await taskParseContent('  ', page)).toEqual({ drafts: [] })
  const failing = handlers(async () => {
    throw new Error('no key')
  })
  expect(await failing.taskParseContent('x', page)).toEqual({ drafts: [], error: 'no key' })
})
