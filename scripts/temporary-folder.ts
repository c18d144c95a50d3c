import { mkdtempSync, readdirSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { isAlive } from '../apps/desktop/main/kit/process-tree.ts'

const PREFIX = 'pelora-run-'

/**
 * From now on this process, and all that it starts, has a folder of its own for temporary files. What nobody tidies up
 * goes with it; what a killed one has left goes now.
 */
export function useTemporaryFolder(): string {
  for (const name of readdirSync(tmpdir())) {
    const maker = Number(name.startsWith(PREFIX) && name.slice(PREFIX.length).split('-')[0])
    if (maker && !isAlive(maker)) remove(join(tmpdir(), name))
  }
  const folder = mkdtempSync(join(tmpdir(), `${PREFIX}${process.pid}-`))
  process.env[process.platform === 'win32' ? 'TEMP' : 'TMPDIR'] = folder
  process.on('exit', () => remove(folder))
  return folder
}

function remove(folder: string): void {
  try {
    rmSync(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 })
  } catch {
    // somebody still writes there, or it is another user's
  }
}
