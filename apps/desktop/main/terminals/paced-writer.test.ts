import { constants, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type IPty, spawn } from '@lydell/node-pty'
import { expect, test, vi } from 'vitest'
import { keyReading } from './key-reading.ts'
import { chunksOf, openFile, PacedWriter, pauseAfterWrite } from './paced-writer.ts'

test('long texts are cut into chunks, never inside a character', () => {
  expect(chunksOf('a'.repeat(10_000)).map((chunk) => chunk.length)).toEqual([4096, 4096, 1808])
  const emoji = `${'a'.repeat(4095)}😀b`
  expect(chunksOf(emoji)).toEqual(['a'.repeat(4095), '😀b'])
})

test('an Enter that comes along with a text waits until agents don’t take it for a part of that', () => {
  vi.useFakeTimers()
  const written: string[] = []
  const pty = { write: (data: string) => written.push(data) } as unknown as IPty
  const writer = new PacedWriter(pty, 'a', () => 0)
  const after = (ms: number) => {
    vi.advanceTimersByTime(ms)
    return written.splice(0)
  }
  writer.type('go on\r')
  writer.type('!')
  expect([after(150), after(100)]).toEqual([['go on'], ['\r', '!']])
  for (const key of ['y', 'e', 's', '\r']) writer.type(key)
  expect([after(150), after(100)]).toEqual([['y', 'e', 's'], ['\r']])
  // as a hand types, and a line break of the agent's own
  for (const key of ['y', '\r', 'a\x1b\r']) {
    writer.type(key)
    expect(after(100)).toEqual([key])
  }
  vi.useRealTimers()
})

test.each([
  [0, 0, 20],
  [0, 13_000, 60],
  [0, 50_000, 150],
  [0, 140_000, 250],
  [41, 0, 200],
  [121, 140_000, 300],
])('a write of %i ms with %i bytes waiting is followed by %i ms', (writeMs, pending, pause) => {
  expect(pauseAfterWrite(writeMs, pending)).toBe(pause)
})

test.skipIf(process.platform === 'win32')('answers that nobody reads end somewhere, keys are kept', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'paced-writer-'))
  const script = 'stty raw -echo; touch ready; while [ ! -e wake ]; do sleep 0.05; done; exec cat > input'
  const pty = spawn('sh', ['-c', script], { cwd: folder })
  await vi.waitFor(() => expect(readdirSync(folder)).toContain('ready'))
  const writer = new PacedWriter(pty, 'a', () => 0)
  for (let count = 0; count < 100_000; count++) writer.write('\x1b[24;80R')
  writer.write('a key')
  writeFileSync(join(folder, 'wake'), '')
  await vi.waitFor(() => expect(readFileSync(join(folder, 'input'), 'utf8')).toMatch(/80Ra key$/))
  expect(statSync(join(folder, 'input')).size).toBeLessThan(200_000)
  writer.close()
  pty.kill()
  rmSync(folder, { recursive: true })
})

test.skipIf(process.platform !== 'linux')('whoever looks at a terminal leaves it so that no write waits', async () => {
  const pty = spawn('sh', ['-c', 'stty raw -echo; sleep 60'], {})
  const isWaiting = () => {
    const [, flags = ''] = /flags:\s*(\d+)/.exec(readFileSync(`/proc/self/fdinfo/${openFile(pty)}`, 'utf8')) ?? []
    return (Number.parseInt(flags, 8) & constants.O_NONBLOCK) === 0
  }
  await vi.waitFor(async () => expect(await keyReading(pty)).toBe('keys'))
  expect(isWaiting()).toBe(false)
  pty.kill()
})
