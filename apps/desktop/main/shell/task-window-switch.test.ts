import { expect, test } from 'vitest'
import { MemoryHost } from '../host/memory/memory-host.ts'
import { NO_TERMINAL } from '../terminals/terminals.ts'
import { TaskWindowSwitch } from './task-window-switch.ts'

type Step = `${'pick' | 'main'} ${string}`

/** What the task window shows after each step. */
const follow = (...steps: readonly Step[]) => play(steps).shown.join('')

function play(steps: readonly Step[]) {
  const window = new MemoryHost().createWindow({
    x: 0,
    y: 0,
    width: 400,
    height: 600,
    title: '',
    show: true,
  })
  const shown: string[] = []
  const taskWindow = {
    window,
    get sessionId() {
      return shown.at(-1) ?? null
    },
    showSession: (sessionId: string) => void shown.push(sessionId),
  }
  const terminals = ['a', 'b', 'c'].map((sessionId) => ({ sessionId, kind: 'cli', cwd: '/' }))
  const taskSwitch = new TaskWindowSwitch({
    taskWindow,
    mainWindow: () => undefined,
    terminals: {
      terminal: () => NO_TERMINAL,
      shellStreamList: () => terminals,
      shellStreamEndedList: () => [{ sessionId: 'closed' }],
      sessionIdentity: () => ({ group: '', name: '' }),
    },
    queue: { taskQueuePeek: () => null },
  } as unknown as ConstructorParameters<typeof TaskWindowSwitch>[0])
  for (const step of steps) {
    const [who, sessionId = ''] = step.split(' ')
    if (who === 'pick') taskSwitch.select(sessionId)
    else taskSwitch.mainWindowSelected(sessionId)
  }
  return { shown, taskSwitch }
}

test('a busy main window that follows late turns no newer pick back', () => {
  expect(follow('pick a', 'pick b', 'pick c', 'main a', 'main b', 'main c')).toBe('abc')
  // it showed the picked one already, so it had nothing to tell
  expect(follow('main a', 'pick a', 'main b')).toBe('aab')
  expect(follow('pick a', 'pick b', 'main a', 'main b', 'main c')).toBe('abc')
})

test('the task window follows to a closed terminal too: what is written there would go to another project', () => {
  expect(follow('main a', 'main closed')).toBe('aclosed')
})

test.each([
  ['a', 'a'],
  ['closed', 'closed'],
  ['dismissed', ''],
])('opened while %s is in front, the task window is meant for „%s“', (inFront, active) => {
  expect(play([`main ${inFront}`]).taskSwitch.sessions().active).toBe(active)
})
