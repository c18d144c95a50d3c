import { execFileSync } from 'node:child_process'
import { readFileSync, writeFileSync } from 'node:fs'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { addProvider, openTestHome, type TestHome } from '../providers/home.test-support.ts'
import type { Providers } from '../providers/open-providers.ts'
import { continuedWith } from './agent-command.ts'
import { keeping } from './initial-command.ts'
import { applyProvider } from './session-provider.ts'

let home: TestHome
let providers: Providers
beforeEach(async () => {
  ;({ home, providers } = await openTestHome())
})
afterEach(() => home.remove())

const start = (initialCommand: string) =>
  applyProvider({ kind: 'cli', initialCommand }, providers, home.path('data/sessions'))

test('a Claude Code terminal keeps the provider with which it was opened', async () => {
  home.write('.claude/settings.json', '{"env": {"ANTHROPIC_API_KEY": "sk-own"}}')
  expect(start('claude -c')).toMatchObject({ command: 'claude -c', effectiveProviderId: null })

  const [first, second] = ['one', 'two'].map((name) =>
    addProvider(providers, 'claude', { name, baseUrl: `https://${name}.test`, apiKeyPlain: `sk-${name}` }),
  )
  const files: string[] = []
  for (const id of [first!, second!]) {
    await providers.providerSwitch.applyProvider(id)
    const { command, ...started } = start('claude -c')
    expect(started).toMatchObject({ providerId: null, effectiveProviderId: id })
    files.push(/^claude --settings "(.*)" -c$/.exec(command)?.[1] ?? '')
  }
  const [env] = files.map((file) => JSON.parse(readFileSync(file, 'utf8')).env)
  // what is missing would come from the settings of whichever provider is on later
  expect(env).toMatchObject({
    ANTHROPIC_BASE_URL: 'https://one.test',
    ANTHROPIC_AUTH_TOKEN: 'sk-one',
    ANTHROPIC_MODEL: '',
    ANTHROPIC_DEFAULT_OPUS_MODEL: '',
  })

  writeFileSync(home.path('.claude/settings.json'), '{"env": {"ANTHROPIC_BASE_URL": "https://two.test"}}')
  expect(start('claude')).toMatchObject({ command: 'claude', effectiveProviderId: null })
})

test('a conversation of Codex goes on with a model that the provider of now has, unless it belongs to another one', async () => {
  const talk = (name: string, cwd: string, provider: string) =>
    home.write(
      `.codex/sessions/2026/01/02/${name}.jsonl`,
      `{"payload": {"cwd": "${cwd}", "model_provider": "${provider}"}}\n`,
    )
  const besides = (command: string, cwd = '/a') => continuedWith(command, cwd, { home: home.folder, environment: {} })
  talk('a', '/a', 'kelvaron')
  talk('b', '/b', 'openai')
  expect(await besides('codex resume --last')).toBe('')
  await providers.providerSwitch.applyProvider(addProvider(providers, 'codex', { model: 'new/1' }))
  expect(await besides('codex resume --last')).toBe('--model new/1')
  expect(await besides('codex resume --last -m mine')).toBe('')
  expect(await besides('codex resume --last', '/b')).toBe('')
  expect(await besides('codex')).toBe('')
})

test('what the shell exports doesn’t mix with the provider that is on', async () => {
  expect(start('gemini').keptKey).toBeUndefined()
  const id = addProvider(providers, 'gemini')
  const { unwantedVariables, keptKey } = start('gemini')
  expect(unwantedVariables).toEqual([])
  // an agent that reads its files only after a switch would send the shell's key to the provider
  const addressWith = (exported: Record<string, string>) => {
    const command = `${keeping(keptKey, 'linux')}printenv GOOGLE_GEMINI_BASE_URL || true`
    return execFileSync('sh', ['-c', command], {
      env: { PATH: process.env.PATH, ...exported },
      encoding: 'utf8',
    }).trim()
  }
  const official = 'https://generativelanguage.googleapis.com'
  expect(addressWith({ GEMINI_API_KEY: 'sk-own' })).toBe(official)
  expect(addressWith({ GEMINI_API_KEY: 'sk-own', GOOGLE_GEMINI_BASE_URL: 'https://own.test' })).toBe('https://own.test')
  // its key comes from the files as well
  expect(addressWith({})).toBe('')
  await providers.providerSwitch.applyProvider(id)
  expect(start('gemini')).toMatchObject({ unwantedVariables: expect.arrayContaining(['GEMINI_API_KEY']) })
  expect(start('gemini').keptKey).toBeUndefined()
  expect(start('codex').unwantedVariables).toEqual([])
})
