import { spawn, spawnSync } from 'node:child_process'
import { once } from 'node:events'

const isInstalled = (program: string) => spawnSync(program, ['--version']).error === undefined

export const hasVirtualDisplay = isInstalled('Xvfb')
export const hasWindowManager = hasVirtualDisplay && isInstalled('openbox')

/** A display that nobody sees, of 1600 × 1000 pixels. Without a window manager it is bare. */
export async function openVirtualDisplay({ managed = false } = {}) {
  const display = spawn('Xvfb', ['-displayfd', '3', '-screen', '0', '1600x1000x24'], {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
  })
  const [number] = await once(display.stdio[3]!, 'data')
  const name = `:${String(number).trim()}`
  // it ends with its display
  if (managed) spawn('openbox', { env: { ...process.env, DISPLAY: name }, stdio: 'ignore' })
  return { name, [Symbol.dispose]: () => void display.kill() }
}
