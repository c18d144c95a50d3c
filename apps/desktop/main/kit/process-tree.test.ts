import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { expect, test } from 'vitest'
import { killChildren, killNow } from './process-tree.ts'

test.skipIf(process.platform === 'win32')('whoever has got the id of an ended process is left alone', async () => {
  const stranger = spawn('sh', ['-c', 'sleep 60 & echo ready; wait $!'])
  await once(stranger.stdout, 'data')
  const ended = { pid: stranger.pid, exitCode: 0, signalCode: null } as ChildProcess
  expect(killChildren(ended)).toBe(false)
  killNow(ended)
  // the shell would end with what it waits for
  const end = once(stranger, 'exit')
  expect(killChildren(stranger)).toBe(true)
  expect(await end).toEqual([137, null])
})
