import { read, taskInput } from '@kelvaron/shared'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { queueStage, type StageTerminal, statuses } from './queue-stage.test-support.ts'
import { slimTaskStateForBridge } from './task-state-delivery.ts'

beforeEach(() => {
  vi.useFakeTimers({ now: 1_000_000_000 })
  vi.spyOn(console, 'log').mockImplementation(() => {})
})
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

const T = 'tsh_1'
const ESCAPE = '\x1b'
const ENTER = '\r'

function started(...titles: string[]) {
  const stage = queueStage()
  stage.terminal(T)
  stage.queue.taskQueueAddBulk(
    T,
    titles.map((title) => ({ title })),
  )
  const id = (title: string) => stage.queue.taskQueueGet(T).items.find((task) => task.title === title)!.id
  return { ...stage, id, list: () => statuses(stage.queue.taskQueueGet(T)) }
}

function moveOneIn({ queue, terminal }: ReturnType<typeof started>): void {
  terminal('tsh_2', { state: 'busy' })
  const [task] = queue.taskQueueAdd('tsh_2', { title: 'moved' }).items
  queue.taskQueueMigrate('tsh_2', task!.id, T)
}

function retryMovedIn({ queue, id, terminal }: ReturnType<typeof started>): void {
  terminal('tsh_2')
  const [task] = queue.taskQueueAdd('tsh_2', { title: 'failed there' }).items
  queue.taskQueueSkipCurrent('tsh_2')
  queue.taskQueueMigrate('tsh_2', task!.id, T)
  queue.taskQueueRetry(T, id('failed there'))
}

function retryAfterTyping({ queue, id, endRound }: ReturnType<typeof started>): void {
  queue.taskQueueLogCliInstruction(T, 'log in')
  vi.advanceTimersByTime(1000)
  endRound(T)
  queue.taskQueueRetry(T, id('b'))
}

describe('feeding', () => {
  test('runs the tasks one after the other and keeps what the agent said', async () => {
    const { queue, written, finish, list } = started('a', 'b')
    expect(list()).toEqual(['a:executing', 'b:queued'])
    await vi.advanceTimersByTimeAsync(800)
    expect(written).toHaveLength(2)
    expect(written[0]).toMatch(/^\x1b\[200~请完成以下任务：[^\x1b]*\x1b\[201~$/)
    expect(written[1]).toBe(ENTER)

    finish(T, 'renamed three files')
    expect(list()).toEqual(['a:done', 'b:queued'])
    expect(queue.taskQueueGet(T).items[0]!.resultDetail).toContain('renamed three files')
    await vi.advanceTimersByTimeAsync(1500)
    expect(written).toHaveLength(2)
    await vi.advanceTimersByTimeAsync(1500)
    expect(list()).toEqual(['a:done', 'b:executing'])
    finish(T)
    expect(queue.taskQueueGet(T).status).toBe('idle')
    expect(queue.taskQueueIsAwaited(T)).toBe(false)
    // the check of the last Enter is over as well
    await vi.advanceTimersByTimeAsync(10_000)
    expect(vi.getTimerCount()).toBe(0)
  })

  test('an instruction typed into the agent ends when its work does, and at once when it needs none', async () => {
    const { queue, terminal, endRound } = started()
    const times = () => {
      const { startedAt = 0, finishedAt } = queue.taskQueueGet(T).items.at(-1)!
      return finishedAt && finishedAt - startedAt
    }
    terminal(T, { state: 'busy' })
    queue.taskQueueLogCliInstruction(T, 'explain this')
    await vi.advanceTimersByTimeAsync(12_000)
    expect(times()).toBeUndefined()
    endRound(T)
    expect(times()).toBe(12_000)
    terminal(T, { state: 'idle' })
    queue.taskQueueLogCliInstruction(T, '/clear')
    await vi.advanceTimersByTimeAsync(6000)
    expect(times()).toBe(0)
  })

  test('publishes an added task before the queue runs', () => {
    const { published } = started('a')
    expect(published.map((state) => `${state.status} ${statuses(state)}`)).toEqual([
      'idle a:queued',
      'running a:queued',
      'running a:executing',
    ])
  })

  test('settles at once when nothing is left to run', () => {
    const { queue, published } = started()
    published.length = 0
    queue.taskQueueAddBulk(T, [{ title: ' ' }, {}])
    expect(published.map((state) => state.status)).toEqual(['idle', 'running', 'idle'])
    published.length = 0
    queue.taskQueueStart(T)
    queue.taskQueueAdd(T, { title: ' ' })
    expect(published).toEqual([])
  })

  test.each([
    ['a permission prompt', { waitsForAnswer: true }, { waitsForAnswer: false }, 'permission', 'answer'],
    ['an open menu', { hasDialog: true }, { hasDialog: false }, 'permission', 'answer'],
    [
      'an offer',
      { hasDialog: true, hasPanel: true, waitsForAnswer: true },
      { hasDialog: false },
      'permission',
      'answer',
    ],
    ['the user’s panel', { hasDialog: true, hasPanel: true }, { hasDialog: false }, 'permission', 'panel'],
    ['a busy agent', { state: 'busy' as const, hasWorked: true }, { state: 'idle' as const }, 'cli_busy', 'work'],
    [
      'an agent that still draws its start',
      { state: 'busy' as const },
      { state: 'idle' as const },
      'cli_busy',
      'start',
    ],
    [
      'an agent that loads once more',
      { state: 'busy' as const, hasWorked: true, isGettingReady: true },
      { state: 'idle' as const, isGettingReady: false },
      'cli_busy',
      'start',
    ],
    ['an agent that has not drawn yet', { state: 'unknown' as const }, { state: 'idle' as const }, 'cli_busy', 'start'],
    [
      'an agent that has yet to draw its box once more',
      { isCovered: true, isGettingReady: true },
      { isCovered: false, isGettingReady: false },
      'cli_busy',
      'start',
    ],
    ['an editor', { isCovered: true }, { isCovered: false }, 'manual', 'program'],
    [
      'an agent that Ctrl+Z has put to sleep',
      { isAtShell: true, presence: 'asleep' as const },
      { isAtShell: false, presence: 'there' as const },
      'manual',
      'sleep',
    ],
    ['an agent that is about to end', { isLeaving: true }, { isLeaving: false }, undefined, undefined],
    ['a typing user', { types: true }, {}, undefined, undefined],
  ])('waits for %s', async (_what, before, after, reason, waitsFor) => {
    const { queue, terminal, written, list } = started()
    terminal(T, before)
    queue.taskQueueAdd(T, { title: 'a' })
    await vi.advanceTimersByTimeAsync(2000)
    expect(written).toEqual([])
    const told = slimTaskStateForBridge(queue.taskQueueGet(T))
    expect([told.blockedReason, told.waitsFor], 'in the phone’s words, and in ours').toEqual([reason, waitsFor])
    terminal(T, after)
    await vi.advanceTimersByTimeAsync(2000)
    expect(list()).toEqual(['a:executing'])
    expect(queue.taskQueueGet(T).waitsFor).toBeUndefined()
  })

  test('goes on when the system’s clock is set back', async () => {
    const { terminal, finish, written, list } = started('a', 'b')
    await vi.advanceTimersByTimeAsync(2000)
    terminal(T, { types: true })
    finish(T)
    vi.setSystemTime(Date.now() - 3_600_000)
    await vi.advanceTimersByTimeAsync(5000)
    expect(list()).toEqual(['a:done', 'b:executing'])
    expect(written).toHaveLength(4)
  })

  test.each([
    ['', 1900, 1500],
    [', however slowly it starts,', 90_000, 9000],
  ])(
    'writes nothing into an agent that%s looks ready for a moment before its first question',
    async (_, start, moment) => {
      const { queue, terminal, written } = started()
      terminal(T, { state: 'unknown' })
      queue.taskQueueAdd(T, { title: 'a' })
      await vi.advanceTimersByTimeAsync(start)
      terminal(T, { state: 'idle' })
      await vi.advanceTimersByTimeAsync(moment)
      terminal(T, { hasDialog: true })
      await vi.advanceTimersByTimeAsync(5000)
      expect(written).toEqual([])
    },
  )

  test.each([
    ['a plain shell terminal', { kind: 'local' as const, state: 'unknown' as const }, '只能在 AI CLI 终端里执行任务'],
    ['an agent that has ended', { isAtShell: true }, 'CLI 已经退出'],
    ['a shell whose prompt looks like an input box', { presence: 'gone' as const }, 'CLI 已经退出'],
    ['a shell below the last question of its agent', { presence: 'gone' as const, hasDialog: true }, 'CLI 已经退出'],
  ])('never writes into %s', async (_what, screen, reason) => {
    const { queue, terminal, written, list } = started()
    terminal(T, screen)
    queue.taskQueueAddBulk(T, [{ title: 'a' }, { title: 'b' }])
    await vi.advanceTimersByTimeAsync(6000)
    expect(written).toEqual([])
    expect(list()).toEqual(['a:aborted', 'b:queued'])
    expect(queue.taskQueueGet(T).items[0]!.result).toContain(reason)
    expect(queue.taskQueueGet(T).status).toBe('stopped')
  })

  test('says soon that an agent has ended which never got as far as its input box', async () => {
    const { queue, terminal, written, id, list } = started()
    terminal(T, { state: 'unknown', presence: 'gone', output: '➜ shop claude' })
    queue.taskQueueAddBulk(T, [{ title: 'a' }, { title: 'b' }])
    await vi.advanceTimersByTimeAsync(20_000)
    expect(list()).toEqual(['a:queued', 'b:queued'])
    terminal(T, { output: '➜ shop claude\nFailed to connect\n➜ shop' })
    await vi.advanceTimersByTimeAsync(1000)
    expect(list()).toEqual(['a:aborted', 'b:queued'])
    expect(queue.taskQueueGet(T).items[0]?.result).toMatch(/^CLI 已经退出/)
    terminal(T, { state: 'idle', presence: 'there', output: '' })
    await vi.advanceTimersByTimeAsync(5000)
    queue.taskQueueRetry(T, id('a'))
    await vi.advanceTimersByTimeAsync(1000)
    expect(list()).toEqual(['a:executing', 'b:queued'])
    expect(written[0]).not.toContain('【继续上次执行】')
  })

  test.each<[string, StageTerminal]>([
    ['an agent that is seen to load', { agentInFront: 'gemini' }],
    ['a shell that asks its user something before it starts the agent', { isOpening: true }],
  ])('waits for %s, however long that takes', async (_, terminalThen) => {
    const { queue, terminal, list } = started()
    terminal(T, { state: 'unknown', ...terminalThen })
    queue.taskQueueAddBulk(T, [{ title: 'a' }, { title: 'b' }])
    await vi.advanceTimersByTimeAsync(600_000)
    expect(list()).toEqual(['a:queued', 'b:queued'])
    expect(queue.taskQueueGet(T).waitsFor).toBe('start')
    terminal(T, { state: 'idle', isOpening: false })
    await vi.advanceTimersByTimeAsync(30_000)
    expect(list()).toEqual(['a:executing', 'b:queued'])
    expect(queue.taskQueueGet(T).waitsFor).toBeUndefined()
  })

  test('gives up on an agent that never starts after two minutes', async () => {
    const { queue, terminal, list } = started()
    terminal(T, { state: 'unknown' })
    queue.taskQueueAddBulk(T, [{ title: 'a' }, { title: 'b' }])
    await vi.advanceTimersByTimeAsync(119_000)
    expect(list()).toEqual(['a:queued', 'b:queued'])
    await vi.advanceTimersByTimeAsync(1000)
    expect(list()).toEqual(['a:aborted', 'b:queued'])
  })

  test('an agent that has ended between two tasks gets also the one that it has never had, once its user continues', async () => {
    const { queue, terminal, finish, written, list } = started('a', 'b', 'c')
    finish(T)
    terminal(T, { presence: 'gone' })
    await vi.advanceTimersByTimeAsync(5000)
    expect(list()).toEqual(['a:done', 'b:aborted', 'c:queued'])
    terminal(T, { presence: 'there' })
    queue.taskQueueAdd(T, { title: 'new' })
    await vi.advanceTimersByTimeAsync(5000)
    expect(list()).toEqual(['a:done', 'b:aborted', 'c:paused', 'new:executing'])
    finish(T)
    queue.taskQueueContinue(T)
    await vi.advanceTimersByTimeAsync(5000)
    expect(list()).toEqual(['a:done', 'b:executing', 'c:queued', 'new:done'])
    expect(written.at(-2)).not.toContain('【继续上次执行】')
  })

  test('stops when the terminal closes, and a retry asks the agent to go on', async () => {
    const { queue, terminal, close, written, id, list } = started('a', 'b')
    close(T)
    await vi.advanceTimersByTimeAsync(1000)
    expect(list()).toEqual(['a:aborted', 'b:queued'])
    expect(queue.taskQueueGet(T).status).toBe('stopped')
    terminal(T)
    queue.taskQueueRetry(T, id('a'))
    expect(list()).toEqual(['a:executing', 'b:queued'])
    expect(written.at(-1)).toContain('【继续上次执行】')
  })

  test('a task that is about to be sent when its agent is put to sleep is sent once that wakes up', async () => {
    const { terminal, written, list } = started('a', 'b')
    terminal(T, { presence: 'asleep' })
    await vi.advanceTimersByTimeAsync(20_000)
    expect([list(), written.length]).toEqual([['a:executing', 'b:queued'], 1])
    terminal(T, { presence: 'there', hasUnsentInput: true })
    await vi.advanceTimersByTimeAsync(2000)
    expect(written.slice(1)).toEqual([ENTER])
  })

  test('a task whose agent has left is no finished task, unless the marker stands there', async () => {
    const { queue, terminal, looksFinished, list, armed, id } = started('a', 'b')
    await vi.advanceTimersByTimeAsync(2000)
    terminal(T, { waitsForAnswer: true })
    await vi.advanceTimersByTimeAsync(2000)
    expect(list()).toEqual(['a:needs_review', 'b:queued'])
    terminal(T, { presence: 'asleep', waitsForAnswer: false })
    looksFinished(T)
    await vi.advanceTimersByTimeAsync(20_000)
    expect(list()).toEqual(['a:executing', 'b:queued'])
    expect(queue.taskQueueGet(T).waitsFor).toBe('sleep')
    expect(armed.size).toBe(1)
    terminal(T, { presence: 'there' })
    await vi.advanceTimersByTimeAsync(6000)
    expect(queue.taskQueueGet(T).waitsFor).toBeUndefined()

    terminal(T, { presence: 'gone' })
    await vi.advanceTimersByTimeAsync(4000)
    expect(list()).toEqual(['a:executing', 'b:queued'])
    await vi.advanceTimersByTimeAsync(7000)
    expect(list()).toEqual(['a:aborted', 'b:queued'])
    expect(armed.size).toBe(0)

    terminal(T, { presence: 'there' })
    queue.taskQueueRetry(T, id('a'))
    queue.taskQueueStart(T)
    await vi.advanceTimersByTimeAsync(1000)
    terminal(T, { presence: 'replaced' })
    looksFinished(T)
    expect(list()).toEqual(['a:aborted', 'b:queued'])

    terminal(T, { presence: 'there' })
    queue.taskQueueStart(T)
    await vi.advanceTimersByTimeAsync(1000)
    terminal(T, { presence: 'gone', output: `TASK_DONE_${id('b')} ok` })
    await vi.advanceTimersByTimeAsync(11_000)
    expect(list()).toEqual(['a:aborted', 'b:done'])
  })

  test.each([
    ['has finished where it was seen at work', true, ['a:done', 'b:executing']],
    ['may work on in a way that nobody sees', undefined, ['a:aborted', 'b:queued']],
  ])('an agent that forgets the marker %s', async (_case, hasWorked, statuses) => {
    const { terminal, looksFinished, list } = started('a', 'b')
    await vi.advanceTimersByTimeAsync(2000)
    terminal(T, { output: 'It is deleted.', ...(hasWorked && { hasWorked }) })
    looksFinished(T)
    await vi.advanceTimersByTimeAsync(5000)
    expect(list()).toEqual(statuses)
  })

  test.each([
    ['in plain words', { output: 'Shall I delete it?' }],
    ['beside its work', { output: 'The rest is done.', hasAsked: true }],
  ] as const)('an agent that forgets the marker and asks something %s has not finished', async (_, said) => {
    const { queue, terminal, looksFinished, list } = started('a', 'b')
    await vi.advanceTimersByTimeAsync(2000)
    terminal(T, said)
    looksFinished(T)
    await vi.advanceTimersByTimeAsync(5000)
    expect(list()).toEqual(['a:aborted', 'b:queued'])
    const { status, items } = queue.taskQueueGet(T)
    expect(status).toBe('stopped')
    expect(queue.taskQueueIsAwaited(T)).toBe(true)
    expect(items[0]).toMatchObject({ result: expect.stringContaining('完成标记'), resultDetail: said.output })
  })

  test('shows also in a paused queue that its running task waits for permission', async () => {
    const { queue, terminal, list } = started('a', 'b')
    const told = () => slimTaskStateForBridge(queue.taskQueueGet(T))
    queue.taskQueuePause(T)
    terminal(T, { waitsForAnswer: true, boxText: '' })
    await vi.advanceTimersByTimeAsync(3000)
    expect(list()).toEqual(['a:needs_review', 'b:queued'])
    expect(told()).toMatchObject({ status: 'paused', blockedReason: 'permission', waitsFor: 'answer' })
    terminal(T, { boxText: 'and th' })
    await vi.advanceTimersByTimeAsync(1000)
    // the agent takes no answer before that is sent or deleted
    expect(told()).toMatchObject({ blockedReason: 'permission', waitsFor: 'draft' })
    terminal(T, { waitsForAnswer: false })
    await vi.advanceTimersByTimeAsync(1000)
    expect(list()).toEqual(['a:executing', 'b:queued'])
    expect(told()).toMatchObject({ status: 'paused', blockedReason: 'manual', waitsFor: 'resume' })
  })

  test('shows that its agent has asked something beside the work, for which nothing waits', async () => {
    const { queue, terminal, list } = started('a', 'b')
    await vi.advanceTimersByTimeAsync(2000)
    for (const [asksBeside, status] of [
      [true, 'needs_review'],
      [false, 'executing'],
    ] as const) {
      terminal(T, { asksBeside, boxText: 'and th' })
      await vi.advanceTimersByTimeAsync(1000)
      expect([list(), queue.taskQueueGet(T).waitsFor]).toEqual([[`a:${status}`, 'b:queued'], undefined])
    }
  })

  test('shows that a running task waits for permission, unless prompts are answered automatically', async () => {
    const { queue, terminal, prompt, list } = started('a')
    await vi.advanceTimersByTimeAsync(2000)
    terminal(T, { waitsForAnswer: true })
    prompt(T)
    expect(list()).toEqual(['a:needs_review'])
    expect(queue.taskQueueGet(T).waitsFor).toBe('answer')
    terminal(T, { waitsForAnswer: false })
    await vi.advanceTimersByTimeAsync(1000)
    expect(list()).toEqual(['a:executing'])

    terminal(T, { waitsForAnswer: true, permMode: 'auto' })
    prompt(T)
    await vi.advanceTimersByTimeAsync(5000)
    expect(list()).toEqual(['a:executing'])
    await vi.advanceTimersByTimeAsync(1000)
    expect(list()).toEqual(['a:needs_review'])
  })
})

describe('Enter', () => {
  test('is never pressed into a prompt that came up after the paste', async () => {
    const { terminal, written } = started('a')
    terminal(T, { hasDialog: true })
    await vi.advanceTimersByTimeAsync(10_000)
    expect(written).toHaveLength(1)
    terminal(T, { hasDialog: false })
    await vi.advanceTimersByTimeAsync(2000)
    expect(written.slice(1)).toEqual([ENTER])
  })

  test.each([
    ['', { hasUnsentInput: true }],
    [' behind a text that fills the pane, without an edge', { hasInputBox: false, output: '再跟一句话结果摘要。' }],
  ])('waits while the user writes%s, and until he has taken that back', async (_, box) => {
    const { queue, terminal, written, armed } = started('a')
    await vi.advanceTimersByTimeAsync(500)
    terminal(T, { types: true, typedText: 'he', ...box })
    await vi.advanceTimersByTimeAsync(60_000)
    expect(written).toHaveLength(1)
    expect(queue.taskQueueGet(T).waitsFor).toBe('letters')
    armed.clear()
    terminal(T, { types: true, typedText: '' })
    await vi.advanceTimersByTimeAsync(5000)
    expect(written.slice(1)).toEqual([ENTER])
    // the time for its first sign of work begins now
    expect(armed.has(T)).toBe(true)
    expect(queue.taskQueueGet(T).waitsFor).toBeUndefined()
  })

  test('isn’t for what its user writes next, who has sent the text himself', async () => {
    const { terminal, written } = started('a')
    await vi.advanceTimersByTimeAsync(500)
    terminal(T, { types: true, typedText: 'and', boxText: 'and', state: 'busy', hasWorked: true })
    await vi.advanceTimersByTimeAsync(60_000)
    expect(written).toHaveLength(1)
  })

  test('isn’t waited for where he has sent it and writes on: the task ends with the agent’s work', async () => {
    const { terminal, looksFinished, list } = started('a', 'b')
    await vi.advanceTimersByTimeAsync(500)
    terminal(T, {
      types: true,
      lineEnd: 'sent',
      typedText: 'and',
      boxText: 'and',
      hasUnsentInput: true,
      hasWorked: true,
    })
    await vi.advanceTimersByTimeAsync(5000)
    looksFinished(T)
    expect(list()).toEqual(['a:done', 'b:queued'])
  })

  test('is never pressed into a shell; the text is taken away from its prompt', async () => {
    const { queue, terminal, written, list } = started('a', 'b')
    terminal(T, { presence: 'gone' })
    await vi.advanceTimersByTimeAsync(5000)
    expect(written.slice(1)).toEqual(['\x03'])
    expect(list()).toEqual(['a:aborted', 'b:queued'])
    expect(queue.taskQueueGet(T).status).toBe('stopped')
  })

  test('is pressed once, however long the text sits in the box; again only where it has become a line break there', async () => {
    const { queue, terminal, written } = started('a')
    terminal(T, { hasUnsentInput: true, boxLines: ['请完成', 'a'] })
    await vi.advanceTimersByTimeAsync(600_000)
    expect(written.slice(1)).toEqual([ENTER])
    expect(queue.taskQueueGet(T).waitsFor).toBe('enter')
    terminal(T, { boxLines: ['请完成', 'a', ''] })
    await vi.advanceTimersByTimeAsync(600_000)
    expect(written.slice(1)).toEqual([ENTER, ENTER])
    // a box that is full shows the end of its text
    terminal(T, { boxLines: ['a', '', ''] })
    await vi.advanceTimersByTimeAsync(600_000)
    // Enter breaks lines there, and Ctrl+Enter sends
    expect(written.slice(1)).toEqual([ENTER, ENTER, '\x1b[13;5u'])
    terminal(T, { boxLines: ['', '', ''] })
    await vi.advanceTimersByTimeAsync(600_000)
    expect(written).toHaveLength(4)
  })

  test('comes only after the box was cleared of a prompt that the agent gave back', async () => {
    const { queue, terminal, written, list } = started('a', 'b')
    await vi.advanceTimersByTimeAsync(1000)
    queue.taskQueueSkipCurrent(T)
    terminal(T, { hasUnsentInput: true, boxText: '[Pasted text #1 +4 lines]' })
    await vi.advanceTimersByTimeAsync(2000)
    expect(written.slice(2)).toEqual([ESCAPE, '\x03'])
    terminal(T, { hasUnsentInput: false })
    await vi.advanceTimersByTimeAsync(2000)
    expect(list()).toEqual(['a:aborted', 'b:executing'])
  })

  test('comes after the same when the user himself has stopped the agent with Esc, and wants the task again', async () => {
    const { queue, terminal, written, list, looksFinished } = started('a')
    await vi.advanceTimersByTimeAsync(5000)
    terminal(T, { types: true, wasStopped: true })
    looksFinished(T)
    terminal(T, { hasUnsentInput: true, boxText: '请完成以下任务：' })
    await vi.advanceTimersByTimeAsync(5000)
    queue.taskQueueRetry(T, queue.taskQueueGet(T).items[0]!.id)
    expect(written.slice(2)).toEqual(['\x03'])
    terminal(T, { hasUnsentInput: false })
    await vi.advanceTimersByTimeAsync(2000)
    expect(list()).toEqual(['a:executing'])
  })

  test.each([
    ['left the agent for', { presence: 'replaced' as const }],
    ['opened, from within the agent,', { isCovered: true }],
  ])('is kept, with its task, from an editor that the user has %s', async (_, editor) => {
    const { queue, terminal, written, list } = started()
    terminal(T, editor)
    queue.taskQueueAdd(T, { title: 'a' })
    await vi.advanceTimersByTimeAsync(600_000)
    expect((await queue.taskQueueRunCommand(T, '/clear')).ok).toBe(false)
    expect(written).toEqual([])
    expect(queue.taskQueueGet(T).waitsFor).toBe('program')
    terminal(T, { presence: 'there', isCovered: false })
    await vi.advanceTimersByTimeAsync(1000)
    expect(list()).toEqual(['a:executing'])
  })

  test('leaves a text alone that neither its user has typed nor this application has pasted', async () => {
    const { terminal, finish, written, list } = started('a', 'b')
    await vi.advanceTimersByTimeAsync(2000)
    terminal(T, { hasUnsentInput: true, boxText: 'and then the tests' })
    finish(T)
    await vi.advanceTimersByTimeAsync(60_000)
    expect(written).toHaveLength(2)
    expect(list()).toEqual(['a:done', 'b:queued'])
  })

  test('does not send the half-written message of a user who is thinking', async () => {
    const { queue, terminal, written, list } = started()
    terminal(T, { hasUnsentInput: true, types: true })
    queue.taskQueueAdd(T, { title: 'a' })
    await vi.advanceTimersByTimeAsync(600_000)
    expect((await queue.taskQueueRunCommand(T, '/clear')).ok).toBe(false)
    expect(written).toEqual([])
    expect(queue.taskQueueGet(T).waitsFor).toBe('draft')
    terminal(T, { hasUnsentInput: false })
    await vi.advanceTimersByTimeAsync(1000)
    expect(list()).toEqual(['a:executing'])
  })

  test('joins no letters that a busy agent hasn’t drawn yet', async () => {
    const { queue, terminal, written } = started()
    terminal(T, { types: true, typedText: 'half', boxText: '', isStill: true })
    const command = queue.taskQueueRunCommand(T, '/clear')
    queue.taskQueueAdd(T, { title: 'a' })
    await vi.advanceTimersByTimeAsync(30_000)
    terminal(T, { hasUnsentInput: true, boxText: 'half' })
    await vi.advanceTimersByTimeAsync(1000)
    expect((await command).ok).toBe(false)
    expect(written).toEqual([])
    expect(queue.taskQueueGet(T).waitsFor).toBe('draft')
  })

  test('is not for an agent that its own script has started again after the text was lost', async () => {
    const { terminal, written, list } = started('a', 'b')
    terminal(T, { isPasteLost: true, hasUnsentInput: true, boxText: 'Killed' })
    await vi.advanceTimersByTimeAsync(20_000)
    expect(written).toHaveLength(1)
    expect(list()).toEqual(['a:aborted', 'b:queued'])
  })

  test('waits for the user whose letters stand before the text after all', async () => {
    const { queue, terminal, written } = started()
    terminal(T, { types: true, typedText: 'half', boxText: '' })
    await vi.advanceTimersByTimeAsync(15_000)
    queue.taskQueueAdd(T, { title: 'a' })
    expect(written).toHaveLength(1)
    terminal(T, { hasUnsentInput: true, boxText: 'half请完成以下任务：' })
    await vi.advanceTimersByTimeAsync(20_000)
    expect(written).toHaveLength(1)
    expect(queue.taskQueueGet(T).waitsFor).toBe('letters')
  })

  test('comes once its user has deleted his letters behind a text that is taller than the box', async () => {
    const { terminal, written } = started('a')
    await vi.advanceTimersByTimeAsync(100)
    const boxLines = ['【任务内容】a', '完成标记：前缀 TASK_DONE_ 紧接本任务ID']
    terminal(T, { hasUnsentInput: true, boxText: '【任务内容】a', boxLines, types: true, typedText: 'and' })
    await vi.advanceTimersByTimeAsync(10_000)
    expect(written).toHaveLength(1)
    terminal(T, { types: true, typedText: '' })
    await vi.advanceTimersByTimeAsync(5000)
    expect(written.slice(1)).toEqual([ENTER])
  })

  test.each([
    ['sends a command once the agent has read it, and no task joins that', {}, ['/compact', ENTER], 'executing'],
    ['never takes along what its user writes behind a command', { types: true }, ['/compact'], 'executing'],
    ['runs no command in the shell of an agent that has ended', { presence: 'gone' as const }, ['/compact'], 'aborted'],
  ])('%s', async (_, meanwhile, sent, next) => {
    const { queue, terminal, written, list } = started()
    terminal(T, { boxText: '' })
    expect((await queue.taskQueueRunCommand(T, ' ')).ok).toBe(false)
    expect((await queue.taskQueueRunCommand(T, '/compact')).ok).toBe(true)
    queue.taskQueueAdd(T, { title: 'a' })
    await vi.advanceTimersByTimeAsync(20_000)
    expect(written).toEqual(['/compact'])
    terminal(T, { boxText: '/compact', ...meanwhile })
    await vi.advanceTimersByTimeAsync(500)
    expect(written).toEqual(sent)
    await vi.advanceTimersByTimeAsync(5000)
    expect(list()).toEqual([`a:${next}`])
  })

  test.each([
    ['takes', '', true, []],
    ['doesn’t know and gives back', "Unrecognized command '/users'.", false, ['\x03']],
  ])('comes after a command with words that the agent %s', async (_, output, isKnown, cleared) => {
    const { queue, terminal, written } = started()
    const command = '/users answers 500'
    terminal(T, { boxText: command })
    const outcome = queue.taskQueueRunCommand(T, command)
    await vi.advanceTimersByTimeAsync(500)
    terminal(T, { output, boxText: isKnown ? '' : command })
    await vi.advanceTimersByTimeAsync(5000)
    expect(await outcome).toEqual({ ok: isKnown })
    expect(written).toEqual([command, ENTER, ...cleared])
  })

  test('waits until the agent has read the text; one that never does gets it once', async () => {
    const { queue, terminal, written, list } = started('a', 'b')
    const unread = { hasWorked: false, hasEmptyBox: true, boxText: '' }
    terminal(T, unread)
    await vi.advanceTimersByTimeAsync(60_000)
    expect(queue.taskQueueGet(T).waitsFor).toBe('start')
    expect(written).toHaveLength(1)
    terminal(T, { hasEmptyBox: false, boxText: 'a' })
    await vi.advanceTimersByTimeAsync(4000)
    // it may still take an Enter for a part of what was pasted
    expect(written).toHaveLength(1)
    await vi.advanceTimersByTimeAsync(2000)
    expect(written.slice(1)).toEqual([ENTER])
    // it is as slow to show that it works
    terminal(T, unread)
    await vi.advanceTimersByTimeAsync(30_000)
    expect(written).toHaveLength(2)

    queue.taskQueueSkipCurrent(T)
    await vi.advanceTimersByTimeAsync(5000)
    expect(written.slice(3)).toEqual([expect.stringContaining('】b')])
    await vi.advanceTimersByTimeAsync(130_000)
    expect(written).toHaveLength(4)
    expect(list()).toEqual(['a:aborted', 'b:aborted'])
  })

  test('comes also in a pane so small that the text leaves no room for the edges of the box', async () => {
    const { terminal, written } = started('a')
    terminal(T, { hasInputBox: false, isCovered: true, boxText: '', output: 'loading' })
    await vi.advanceTimersByTimeAsync(10_000)
    expect(written).toHaveLength(1)
    terminal(T, { output: '间无空格无引号，同一行后\n面再跟一句话\n结果摘要。' })
    await vi.advanceTimersByTimeAsync(6000)
    expect(written.slice(1)).toEqual([ENTER])
  })

  test('comes after the same text again where a question has taken that with it', async () => {
    const { terminal, written, list } = started('a', 'b')
    for (let pastes = 1; pastes <= 3; pastes++) {
      terminal(T, { hasDialog: true })
      await vi.advanceTimersByTimeAsync(5000)
      expect(written).toEqual(Array(pastes).fill(written[0]))
      terminal(T, { hasDialog: false, hasWorked: false, hasEmptyBox: true, boxText: '' })
      await vi.advanceTimersByTimeAsync(1000)
    }
    expect(list()).toEqual(['a:aborted', 'b:queued'])
  })

  test.each<[string, StageTerminal, number, string[]]>([
    ['again where Ctrl+C has taken that out with its user’s letters', {}, 2, [ENTER]],
    ['again where he has sent a message of his own after that', { lineEnd: 'cleared', hasWorked: true }, 2, [ENTER]],
    ['once only where he has sent it himself', { lineEnd: 'sent' }, 1, []],
  ])('comes after the same text %s', async (_, change, pastes, keys) => {
    const { terminal, written, list } = started('a')
    terminal(T, { types: true, typedText: 'and', hasUnsentInput: true, hasWorked: false })
    await vi.advanceTimersByTimeAsync(5000)
    terminal(T, { types: true, typedText: '', hasUnsentInput: false, hasEmptyBox: true, boxText: '', ...change })
    await vi.advanceTimersByTimeAsync(4500)
    expect(written).toEqual(Array(pastes).fill(written[0]))
    terminal(T, { boxText: 'a' })
    await vi.advanceTimersByTimeAsync(5000)
    expect(written.slice(pastes)).toEqual(keys)
    expect(list()).toEqual(['a:executing'])
  })

  test.each([
    ['to have the agent do something else', true],
    ['and nothing waits for it', false],
  ])('never comes after a text that its user has cleared, %s', async (_, hasWorked) => {
    const { terminal, written, list } = started('a', 'b')
    await vi.advanceTimersByTimeAsync(100)
    terminal(T, { types: true, lineEnd: 'cleared', typedText: 'first', hasUnsentInput: true, boxText: 'first' })
    await vi.advanceTimersByTimeAsync(1000)
    terminal(T, { types: true, typedText: '', hasUnsentInput: false, hasEmptyBox: true, boxText: '', hasWorked })
    await vi.advanceTimersByTimeAsync(5000)
    expect(written).toHaveLength(1)
    expect(list()).toEqual(['a:aborted', 'b:queued'])
  })

  test('is left to the user who has typed since', async () => {
    const { terminal, written } = started('a')
    await vi.advanceTimersByTimeAsync(1000)
    terminal(T, { hasUnsentInput: true, types: true })
    await vi.advanceTimersByTimeAsync(30_000)
    expect(written.slice(1)).toEqual([ENTER])
  })

  test('ends the task of an agent that refuses it at once, with its reason', async () => {
    const { queue, terminal, looksFinished, list } = started('a', 'b')
    terminal(T, { hasWorked: false })
    await vi.advanceTimersByTimeAsync(1000)
    terminal(T, { failure: 'nobody is logged in' })
    await vi.advanceTimersByTimeAsync(5000)
    looksFinished(T)
    expect(list()).toEqual(['a:aborted', 'b:queued'])
    expect(queue.taskQueueGet(T).items[0]?.result).toContain('nobody is logged in')
  })

  test('leaves a task to its user who has refused a part of it, whatever the agent says', () => {
    const { queue, terminal, finish, list } = started('a', 'b')
    terminal(T, { wasRefused: true })
    finish(T, 'All is done.')
    expect(list()).toEqual(['a:aborted', 'b:queued'])
    expect(queue.taskQueueGet(T).items[0]).toMatchObject({
      result: expect.stringContaining('拒绝'),
      resultDetail: expect.stringContaining('All is done'),
    })
  })

  test.each([true, false])(
    'isn’t done when its agent was started again meanwhile (it came to rest: %s)',
    async (rests) => {
      const { queue, terminal, looksFinished, list } = started('a', 'b')
      await vi.advanceTimersByTimeAsync(5000)
      terminal(T, { hasWorked: true, process: '102' })
      if (rests) looksFinished(T)
      await vi.advanceTimersByTimeAsync(15_000)
      expect(list()).toEqual(['a:aborted', 'b:queued'])
      expect(queue.taskQueueGet(T).items[0]?.result).toMatch(/^CLI 已经退出/)
    },
  )

  test('ends as its agent ends turns, which a script of its user’s may have started', () => {
    const { queue, terminal, armedFor } = queueStage()
    terminal(T, { agentInFront: 'gemini', meta: { cmd: './claude' } })
    queue.taskQueueAdd(T, { title: 'a' })
    expect(armedFor).toEqual(['gemini'])
  })

  test('waits for what its agent has left running, though not for ever', async () => {
    const { queue, terminal, looksFinished, list } = started('a', 'b', 'c')
    await vi.advanceTimersByTimeAsync(5000)
    terminal(T, { hasWorked: true, leftRunning: '1 shell' })
    looksFinished(T)
    expect(list()).toEqual(['a:executing', 'b:queued', 'c:queued'])
    terminal(T, { leftRunning: '' })
    looksFinished(T)
    expect(list()).toEqual(['a:done', 'b:queued', 'c:queued'])

    // a server that was there before says nothing of the next task
    terminal(T, { leftRunning: '1 shell' })
    await vi.advanceTimersByTimeAsync(5000)
    looksFinished(T)
    expect(list()).toEqual(['a:done', 'b:done', 'c:queued'])
    await vi.advanceTimersByTimeAsync(5000)
    terminal(T, { leftRunning: '2 shells' })
    await vi.advanceTimersByTimeAsync(3_600_000)
    looksFinished(T)
    expect(queue.taskQueueGet(T).items[2]).toMatchObject({
      status: 'aborted',
      result: expect.stringContaining('后台'),
    })
  })

  test('an idle screen does not end a task whose text was never sent', async () => {
    const { terminal, looksFinished, finish, armed, list } = started('a')
    terminal(T, { hasUnsentInput: true })
    await vi.advanceTimersByTimeAsync(2000)
    looksFinished(T)
    expect(list()).toEqual(['a:executing'])
    expect(armed.has(T)).toBe(true)
    await vi.advanceTimersByTimeAsync(3000)
    terminal(T, { hasUnsentInput: false })
    finish(T)
    expect(list()).toEqual(['a:done'])
  })
})

describe('what the user does', () => {
  test('stop with abort sends one Esc; the task does not come back', async () => {
    const { queue, written, list, finish } = started('a', 'b')
    await vi.advanceTimersByTimeAsync(5000)
    queue.taskQueueStop(T, true)
    expect(written.slice(2)).toEqual([ESCAPE])
    expect(list()).toEqual(['a:aborted', 'b:paused'])
    finish(T)
    await vi.advanceTimersByTimeAsync(5000)
    expect(list()).toEqual(['a:aborted', 'b:paused'])
    expect(queue.taskQueueGet(T).status).toBe('stopped')
  })

  test('what was stopped runs neither before nor after a new task, until the user continues', async () => {
    const { queue, id, list, finish } = started('a', 'b', 'c')
    queue.taskQueueSetPaused(T, id('b'), true)
    queue.taskQueueStop(T, true)
    await vi.advanceTimersByTimeAsync(5000)
    queue.taskQueueAdd(T, { title: 'new' })
    await vi.advanceTimersByTimeAsync(3000)
    expect(list()).toEqual(['a:aborted', 'b:paused', 'c:paused', 'new:executing'])
    finish(T)
    await vi.advanceTimersByTimeAsync(5000)
    queue.taskQueueStart(T) // as a plan does
    expect(list()).toEqual(['a:aborted', 'b:paused', 'c:paused', 'new:done'])
    queue.taskQueueContinue(T)
    expect(list()).toEqual(['a:aborted', 'b:paused', 'c:executing', 'new:done'])
  })

  test.each<[string, (stage: ReturnType<typeof started>) => void, string[]]>([
    ['a new task', ({ queue }) => queue.taskQueueAdd(T, { title: 'new' }), ['c:paused', 'new:executing']],
    [
      'one that was paused',
      ({ queue, id }) => queue.taskQueueSetPaused(T, id('d'), false),
      ['c:paused', 'd:executing'],
    ],
    ['one of another terminal', moveOneIn, ['c:paused', 'moved:executing']],
    ['one that has failed in another terminal', retryMovedIn, ['c:paused', 'failed there:executing']],
    ['an older one', ({ queue, id }) => queue.taskQueueRetry(T, id('a')), ['a:executing', 'c:paused']],
    ['the failed one', ({ queue, id }) => queue.taskQueueRetry(T, id('b')), ['b:executing', 'c:queued']],
    ['the failed one, helped by hand', retryAfterTyping, ['b:executing', 'c:queued']],
  ])('behind a failed task, %s runs alone, unless the others followed it anyway', async (_, start, expected) => {
    const stage = started('a', 'b', 'c', 'd')
    const { queue, id, list, terminal, looksFinished } = stage
    queue.taskQueueSetPaused(T, id('d'), true)
    queue.taskQueueSkipCurrent(T)
    await vi.advanceTimersByTimeAsync(5000)
    terminal(T, { failure: 'no money' })
    looksFinished(T)
    expect(list()).toEqual(['a:aborted', 'b:aborted', 'c:queued', 'd:paused'])
    terminal(T, { failure: undefined })
    start(stage)
    await vi.advanceTimersByTimeAsync(3000)
    expect(list()).toEqual(expect.arrayContaining(expected))
    queue.taskQueueContinue(T)
    expect(list()).toContain('c:queued')
  })

  test('clearing takes what is over; the running task ends as ever', async () => {
    const { queue, id, list, finish } = started('a', 'b', 'c', 'd')
    await vi.advanceTimersByTimeAsync(1000)
    finish(T)
    await vi.advanceTimersByTimeAsync(5000)
    queue.taskQueueSetPaused(T, id('d'), true)
    queue.taskQueueLogCliInstruction(T, 'typed')
    queue.taskQueueClearFinished(T)
    expect(list()).toEqual(['b:executing', 'c:queued', 'd:paused', 'typed:logged'])
    finish(T)
    expect(list()[0]).toBe('b:done')
  })

  test.each([
    ['a title made from the old text goes with it', {}, { detail: '只列出表\n不要删' }, '只列出表'],
    ['also when a page sends it back', {}, { title: '清空数据库', detail: '只列出表' }, '只列出表'],
    ['one of its own stays', { title: '数据库' }, { detail: '只列出表' }, '数据库'],
    ['one that is taken away is made anew', { title: '数据库' }, { title: ' ', detail: '只列出表' }, '只列出表'],
    ['a new one is taken', {}, { title: '列表', detail: '只列出表' }, '列表'],
    ['a task without a text is its title', { title: '清空', detail: '' }, { title: ' ' }, '清空'],
  ])('%s', (_, task, patch, title) => {
    const { queue } = started('now')
    const added = queue.taskQueueAdd(T, { title: '清空数据库', detail: '清空数据库', ...task }).items[1]!
    expect(queue.taskQueueUpdate(T, added.id, patch).items[1]!.title).toBe(title)
  })

  test('a finished task can’t be edited: the agent had the old text', () => {
    const { queue, id, list, finish } = started('a')
    finish(T)
    queue.taskQueueUpdate(T, id('a'), { title: 'x', detail: 'x' })
    expect(list()).toEqual(['a:done'])
  })

  test('an agent that draws on has missed the Esc and gets it again; one that stands still may read it yet', async () => {
    const { queue, terminal, written } = started('a')
    await vi.advanceTimersByTimeAsync(1000)
    terminal(T, { state: 'busy', isStill: true })
    queue.taskQueueStop(T, true)
    await vi.advanceTimersByTimeAsync(60_000)
    expect(written.slice(2)).toEqual([ESCAPE])
    terminal(T, { isStill: false })
    await vi.advanceTimersByTimeAsync(3000)
    terminal(T, { state: 'idle' })
    await vi.advanceTimersByTimeAsync(5000)
    expect(written.slice(2)).toEqual([ESCAPE, ESCAPE])
  })

  test('a skip reaches an agent whose user has sent the text himself, and leaves him what he writes next', async () => {
    const { queue, terminal, written, list } = started('a', 'b')
    await vi.advanceTimersByTimeAsync(500)
    terminal(T, { types: true, lineEnd: 'sent', hasWorked: true, waitsForAnswer: true, boxText: '' })
    await vi.advanceTimersByTimeAsync(20_000)
    expect(queue.taskQueueGet(T).waitsFor).toBe('answer')
    queue.taskQueueSkipCurrent(T)
    terminal(T, { waitsForAnswer: false, types: true, typedText: 'my', boxText: 'my', hasUnsentInput: true })
    await vi.advanceTimersByTimeAsync(10_000)
    expect(written.slice(1)).toEqual([ESCAPE])
    terminal(T, { typedText: '', boxText: '', hasUnsentInput: false })
    await vi.advanceTimersByTimeAsync(2000)
    expect(list()).toEqual(['a:aborted', 'b:executing'])
  })

  test('a stop reaches an agent that sleeps once it wakes up, and never its shell', async () => {
    const { queue, terminal, written } = started('a')
    await vi.advanceTimersByTimeAsync(1000)
    terminal(T, { state: 'busy', presence: 'asleep' })
    queue.taskQueueStop(T, true)
    await vi.advanceTimersByTimeAsync(20_000)
    expect(written).toHaveLength(2)
    terminal(T, { presence: 'there' })
    await vi.advanceTimersByTimeAsync(1000)
    expect(written.slice(2)).toEqual([ESCAPE])
    terminal(T, { state: 'idle' })

    queue.taskQueueAdd(T, { title: 'b' })
    await vi.advanceTimersByTimeAsync(5000)
    written.length = 0
    terminal(T, { presence: 'gone' })
    queue.taskQueueStop(T, true)
    await vi.advanceTimersByTimeAsync(5000)
    expect(written).toEqual([])
  })

  test('skip before Enter takes the text back, and the next task follows', async () => {
    const { queue, written, list } = started('a', 'b')
    queue.taskQueueSkipCurrent(T)
    expect(written.slice(1)).toEqual(['\x03'])
    await vi.advanceTimersByTimeAsync(1000)
    expect(list()).toEqual(['a:aborted', 'b:queued'])
    await vi.advanceTimersByTimeAsync(1000)
    expect(list()).toEqual(['a:aborted', 'b:executing'])
    expect(written).toHaveLength(3)
  })

  test('skip presses its key only once, however late the agent reads it: two of them would end it', async () => {
    const { queue, terminal, written, list } = started('a', 'b')
    terminal(T, { hasUnsentInput: true, boxText: '请完成以下任务：' })
    queue.taskQueueSkipCurrent(T)
    await vi.advanceTimersByTimeAsync(60_000)
    expect(written.slice(1)).toEqual(['\x03'])
    terminal(T, { hasUnsentInput: false })
    await vi.advanceTimersByTimeAsync(1000)
    expect(list()).toEqual(['a:aborted', 'b:executing'])
  })

  test('skip touches nothing that its user writes while the agent rests, as a build still runs', async () => {
    const { queue, terminal, written } = started('a')
    terminal(T, { hasWorked: true })
    await vi.advanceTimersByTimeAsync(10_000)
    terminal(T, { types: true, hasUnsentInput: true, boxText: 'half a message' })
    written.length = 0
    queue.taskQueueSkipCurrent(T)
    await vi.advanceTimersByTimeAsync(180_000)
    expect(written).toEqual([])
    terminal(T, { types: true, hasUnsentInput: false, boxText: '', state: 'busy' })
    await vi.advanceTimersByTimeAsync(10_000)
    expect(written).toEqual([])
  })

  test('a paused queue finishes its task and starts none', async () => {
    const { queue, finish, list } = started('a', 'b')
    queue.taskQueuePause(T)
    finish(T)
    queue.taskQueueAdd(T, { title: 'c' })
    await vi.advanceTimersByTimeAsync(5000)
    expect(list()).toEqual(['a:done', 'b:queued', 'c:queued'])
    queue.taskQueueResume(T)
    expect(list()).toEqual(['a:done', 'b:executing', 'c:queued'])
  })

  test('the running task can be neither edited, moved, paused nor removed', () => {
    const { queue, id, list, published } = started('a', 'b')
    published.length = 0
    const [a, b] = [id('a'), id('b')]
    queue.taskQueueUpdate(T, a, { title: 'x' })
    queue.taskQueueRemove(T, a)
    queue.taskQueueMove(T, b, -1)
    queue.taskQueueMoveTo(T, a, b, 'after')
    queue.taskQueueSetPaused(T, a, true)
    queue.taskQueueMarkDone(T, [a])
    queue.taskQueueMigrate(T, a, 'tsh_2')
    expect(list()).toEqual(['a:executing', 'b:queued'])
    expect(published).toEqual([])
  })

  test('many tasks are removed in one step, without the running one', () => {
    const { queue, id, list, published } = started('a', 'b', 'c', 'd')
    published.length = 0
    queue.taskQueueRemove(T, ['a', 'b', 'd'].map(id))
    expect(list()).toEqual(['a:executing', 'c:queued'])
    expect(published).toHaveLength(1)
  })

  test('moves tasks by one place and by dragging', () => {
    const { queue, id, list } = started('now', 'a', 'b', 'c')
    const titles = () =>
      list()
        .map((entry) => entry.split(':')[0])
        .join(' ')
    queue.taskQueueMove(T, id('a'), 1)
    expect(titles()).toBe('now b a c')
    queue.taskQueueMoveTo(T, id('c'), id('b'), 'before')
    expect(titles()).toBe('now c b a')
    queue.taskQueueMoveTo(T, id('c'), id('a'), 'after')
    expect(titles()).toBe('now b a c')
    queue.taskQueueMove(T, id('c'), 1)
    expect(titles()).toBe('now b a c')
  })

  test('a resumed task keeps its place and starts the queue', async () => {
    const { queue, id, list } = started('now', 'a', 'b')
    queue.taskQueueSetPaused(T, id('a'), true)
    queue.taskQueueStop(T)
    queue.taskQueueSetPaused(T, id('a'), false)
    // the agent still gets the task that is no longer followed, and then this one
    await vi.advanceTimersByTimeAsync(2000)
    expect(list()).toEqual(['now:aborted', 'a:executing', 'b:paused'])
  })

  test('what was held, resumed by itself and then skipped does not come back with the others', async () => {
    const { queue, id, list } = started('a', 'b', 'c')
    queue.taskQueueStop(T, true)
    await vi.advanceTimersByTimeAsync(5000)
    queue.taskQueueSetPaused(T, id('b'), false)
    await vi.advanceTimersByTimeAsync(3000)
    queue.taskQueueSkipCurrent(T)
    await vi.advanceTimersByTimeAsync(5000)
    queue.taskQueueContinue(T)
    await vi.advanceTimersByTimeAsync(3000)
    expect(list()).toEqual(['a:aborted', 'b:aborted', 'c:executing'])
  })

  test('marking the last waiting task done settles the queue', () => {
    const { queue, id, list, finish } = started('now', 'a')
    queue.taskQueuePause(T)
    finish(T)
    queue.taskQueueMarkDone(T, id('a'))
    expect(list()).toEqual(['now:done', 'a:done'])
    expect(queue.taskQueueGet(T).status).toBe('idle')
  })

  test('a task that was ended keeps its history where it moves to, and starts nothing there', async () => {
    const { queue, terminal, id } = started('a')
    terminal('tsh_2')
    queue.taskQueueStop(T)
    const task = id('a')
    expect(queue.taskQueueMigrate(T, task, 'tsh_2').ok).toBe(true)
    expect(queue.taskQueueGet('tsh_2')).toMatchObject({
      status: 'idle',
      items: [{ id: task, status: 'aborted', result: '队列已停止（任务仍在终端里继续跑，不再跟踪）' }],
    })
  })

  test('moves a task to another agent and starts it there', () => {
    const { queue, terminal, id, list } = started('now', 'a')
    const task = id('a')
    terminal('tsh_2')
    terminal('tsh_3', { kind: 'ssh' })
    expect(queue.taskQueueMigrate(T, task, T).error).toBe('目标终端不能是当前终端')
    expect(queue.taskQueueMigrate(T, task, 'tsh_9').error).toBe('目标终端已经关闭了')
    expect(queue.taskQueueMigrate(T, task, 'tsh_3').error).toBe('只能迁移到 AI CLI 终端')
    expect(queue.taskQueueMigrate(T, 't_9', 'tsh_2').error).toBe('任务不存在（可能已被删除）')
    expect(queue.taskQueueMigrate(T, task, 'tsh_2').ok).toBe(true)
    expect(list()).toEqual(['now:executing'])
    expect(statuses(queue.taskQueueGet('tsh_2'))).toEqual(['a:executing'])
  })

  test('text between pictures keeps its line breaks; broken pictures go', () => {
    const { queue } = started('now')
    const image = { name: ' shot.png ', fileUrl: 'kelvaron-file://attachments/1.png', filePath: '/a/1.png' }
    const parts = [
      { kind: 'text', text: 'look' },
      { kind: 'text', text: '\n' },
      { kind: 'img', ...image },
      { kind: 'text', text: '' },
      { kind: 'img', name: '', fileUrl: 'x', filePath: '' },
    ]
    const input = read(taskInput, { title: 'x'.repeat(150), parts, images: [image] })!
    const task = queue.taskQueueAdd(T, input).items[1]!
    expect(task.title).toHaveLength(120)
    expect(task.parts).toEqual([...parts.slice(0, 2), { kind: 'img', ...image, name: 'shot.png' }])
    const edited = queue.taskQueueUpdate(T, task.id, { detail: 'only text' }).items[1]!
    expect(edited.parts).toBeUndefined()
    expect(edited.images).toHaveLength(1)
  })
})

test('a failing listener neither stops an operation nor the queue', () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  const { queue, terminal } = queueStage()
  queue.setTaskQueueHandlers({
    onState: () => {
      throw new Error('window gone')
    },
  })
  terminal(T)
  expect(statuses(queue.taskQueueAdd(T, { title: 'a' }))).toEqual(['a:executing'])
})

test('waitCliReady tells a ready agent from a closed terminal', async () => {
  const { queue, terminal, close } = queueStage()
  terminal(T, { state: 'unknown' })
  const ready = queue.waitCliReady(T, 10_000)
  await vi.advanceTimersByTimeAsync(3000)
  terminal(T, { state: 'idle' })
  await vi.advanceTimersByTimeAsync(1000)
  await expect(ready).resolves.toBe(true)
  close(T)
  const gone = queue.waitCliReady(T, 10_000)
  await vi.advanceTimersByTimeAsync(1000)
  await expect(gone).resolves.toBe(false)
})
