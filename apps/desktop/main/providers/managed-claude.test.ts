import type * as Files from 'node:fs'
import { expect, test, vi } from 'vitest'
import { addProvider, openTestHome, switchProvider } from './home.test-support.ts'

const managed = vi.hoisted(() => ({ text: '' }))
vi.mock('node:fs', async (original) => {
  const files = await original<typeof Files>()
  const isManaged = (file: unknown) => String(file).endsWith('managed-settings.json')
  const statSync = (file: string, ...options: unknown[]) =>
    (files.statSync as (...given: unknown[]) => unknown)(isManaged(file) ? import.meta.filename : file, ...options)
  const readFileSync = (file: string, ...options: unknown[]) =>
    isManaged(file)
      ? Buffer.from(managed.text)
      : (files.readFileSync as (...given: unknown[]) => unknown)(file, ...options)
  return { ...files, statSync, readFileSync }
})

test.each([
  ['{"permissions": {}, "env": {"HTTPS_PROXY": "http://proxy.test"}}', true],
  ['{"env": {"ANTHROPIC_BASE_URL": "https://gateway.test"}}', false],
  ['{"apiKeyHelper": "print-key"}', false],
])('no provider’s key is given where an administrator leads Claude Code elsewhere: %s', async (text, isGiven) => {
  const { home, providers } = await openTestHome()
  managed.text = text
  const id = addProvider(providers, 'claude', { model: 'm' })
  expect((await switchProvider(providers, id)).ok).toBe(isGiven)
  expect(providers.withOwnProvider('claude', id, home.path('data/s')).ok).toBe(isGiven)
  if (!isGiven) expect(() => home.read('.claude/settings.json')).toThrow('ENOENT')
  home.remove()
})
