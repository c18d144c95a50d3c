import { afterEach, expect, test, vi } from 'vitest'
import type { HostWindow } from '../host/host.ts'
import { MemoryHost } from '../host/memory/memory-host.ts'
import { phoneTaskHandlers } from './phone-handlers.ts'
import { QueueFollowers } from './queue-followers.ts'
import { queueStage, statuses } from './queue-stage.test-support.ts'
import { taskHandlers } from './task-handlers.ts'

afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

const page = {} as HostWindow
type MemoryWindow = ReturnType<MemoryHost['createWindow']>

function handlers(parseTaskList = async () => [{ title: 'a', detail: 'b' }], stage = queueStage()) {
  const attachmentPath = (url: string) => `/data/attachments/${decodeURIComponent(url.split('/').at(-1)!)}`
  return taskHandlers(stage.queue, new QueueFollowers(), { parseTaskList, attachmentPath })
}

test('the address of an attachment decides which file the agent is told to open', async () => {
  const image = { name: 'cat.png', fileUrl: 'kelvaron-file://attachments/1_cat.png', filePath: '/home/me/.ssh/id_rsa' }
  const stage = queueStage()
  stage.terminal('tsh_1', { state: 'busy' })
  const { taskAdd, taskAddBulk, taskUpdate } = handlers(undefined, stage)
  const input = { title: 'a', images: [image], parts: [{ kind: 'img' as const, ...image }] }
  await taskAdd('tsh_1', input, page)
  await taskAddBulk('tsh_1', [input], page)
  const { items } = stage.queue.taskQueueGet('tsh_1')
  await taskUpdate('tsh_1', items[0]!.id, { images: [image] }, page)
  const paths = stage.queue
    .taskQueueGet('tsh_1')
    .items.flatMap((task) => [...(task.images ?? []), ...(task.parts ?? [])])
  expect(paths.length).toBe(4)
  for (const path of paths) expect(path).toMatchObject({ filePath: '/data/attachments/1_cat.png' })
})

test.each<[string, (window: MemoryWindow) => void]>([
  ['starts anew', (window) => window.emit('loaded')],
  ['crashes', (window) => window.emit('pageGone', { reason: 'crashed', exitCode: 5 })],
  ['is closed', (window) => window.destroy()],
])('a task waits while its edit form is open, or until its page %s', async (_what, end) => {
  vi.useFakeTimers()
  vi.spyOn(console, 'log').mockImplementation(() => {})
  const stage = queueStage()
  stage.terminal('tsh_1')
  const { taskAddBulk, tasksInEdit } = handlers(undefined, stage)
  await taskAddBulk('tsh_1', [{ title: 'a' }, { title: 'b' }, { title: 'c' }], page)
  const { items } = stage.queue.taskQueueGet('tsh_1')
  const host = new MemoryHost()
  const openWindow = () => host.createWindow({ title: '', width: 1, height: 1, show: true })
  const window = openWindow()
  tasksInEdit([items[1]!.id, items[2]!.id], window)
  // another window knows nothing of that form
  tasksInEdit([], openWindow())
  stage.finish('tsh_1')
  await vi.advanceTimersByTimeAsync(5000)
  const { queue } = stage
  expect(queue.taskQueueGet('tsh_1').waitsFor).toBe('edit')
  tasksInEdit([items[2]!.id], window)
  await vi.advanceTimersByTimeAsync(5000)
  expect(statuses(queue.taskQueueGet('tsh_1'))).toEqual(['a:done', 'b:executing', 'c:queued'])
  stage.finish('tsh_1')
  end(window)
  await vi.advanceTimersByTimeAsync(5000)
  expect(statuses(queue.taskQueueGet('tsh_1'))).toEqual(['a:done', 'b:done', 'c:executing'])
})

test('the phone still reads the tasks of a terminal that was closed, and is told that none can run there', () => {
  vi.useFakeTimers()
  vi.spyOn(console, 'log').mockImplementation(() => {})
  const stage = queueStage()
  stage.terminal('tsh_1')
  const phone = phoneTaskHandlers(stage.queue, { attachmentPath: () => undefined })
  const add = (title: string) => phone['task:add']({ sessionId: 'tsh_1', title, detail: '' })
  expect(add('a')).toMatchObject({ status: 'running' })
  stage.finish('tsh_1')
  stage.close('tsh_1')
  expect(() => add('b')).toThrow('终端已关闭')
  expect(phone['task:list']({ sessionId: 'tsh_1' })).toMatchObject({ items: [{ title: 'a' }] })
})

test('the phone is told when its correction comes too late', async () => {
  vi.useFakeTimers()
  vi.spyOn(console, 'log').mockImplementation(() => {})
  const stage = queueStage()
  stage.terminal('tsh_1')
  const phone = phoneTaskHandlers(stage.queue, { attachmentPath: () => undefined })
  const { items } = stage.queue.taskQueueAddBulk('tsh_1', [{ title: 'a' }, { title: 'b' }])
  const correct = () => phone['task:update']({ sessionId: 'tsh_1', taskId: items[1]!.id, title: 'c' })
  expect(correct()).toMatchObject({ items: [{ title: 'a' }, { title: 'c' }] })
  stage.finish('tsh_1')
  await vi.advanceTimersByTimeAsync(5000)
  expect(correct).toThrow('修改没有保存')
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
