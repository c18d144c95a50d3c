import { execFile } from 'node:child_process'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { expect, test } from 'vitest'
import { withOwnHandles } from './own-handles.ts'

test.skipIf(process.platform === 'win32')('a program starts whatever stands in its user’s start files', async () => {
  const home = mkdtempSync(join(tmpdir(), 'own-handles-'))
  writeFileSync(join(home, '.bashrc'), 'echo Welcome back\nexit\n')
  // as a desktop starts it: bash has not counted any shell yet
  const env = { HOME: home, PATH: process.env.PATH }
  const { stdout } = await promisify(execFile)(...withOwnHandles('echo', ['started']), { env })
  rmSync(home, { recursive: true })
  expect(stdout).toBe('started\n')
})
