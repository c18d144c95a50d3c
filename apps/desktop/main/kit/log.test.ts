import { execFile } from 'node:child_process'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { expect, test, vi } from 'vitest'
import { keepLogIn, logOf } from './log.ts'

test('tells that a program has failed, nothing of what it has printed, and no key of its user', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'log-'))
  const file = join(folder, 'pelora.log')
  const warn = vi.spyOn(console, 'warn').mockReturnValue()
  try {
    keepLogIn(file)
    const script = 'console.log(process.env.KEY); process.exit(7)'
    const error = await promisify(execFile)(process.execPath, ['-e', script], { env: { KEY: 'sk-printed' } }).catch(
      (reason) => reason,
    )
    expect(error.stdout).toContain('sk-printed')
    logOf('Test').warn('「try sk-of-my-own」 failed:', new Error('outside', { cause: error }))
    expect(readFileSync(file, 'utf8')).toMatch(/outside[\s\S]*code: 7/)
    expect(readFileSync(file, 'utf8')).not.toMatch(/sk-printed|sk-of-my-own/)
  } finally {
    keepLogIn(undefined)
    warn.mockRestore()
    rmSync(folder, { recursive: true, force: true })
  }
})
