import { readFileSync, realpathSync, symlinkSync, writeFileSync } from 'node:fs'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { addProvider, openTestHome, type TestHome } from '../providers/home.test-support.ts'
import type { Providers } from '../providers/open-providers.ts'
import { continuedWith } from './agent-command.ts'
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
  const files: (string | undefined)[] = []
  for (const id of [first!, second!]) {
    await providers.providerSwitch.applyProvider(id)
    const { settings, ...started } = start('claude -c')
    expect(started).toMatchObject({ command: 'claude -c', providerId: null, effectiveProviderId: id })
    files.push(settings?.file)
  }
  const [env] = files.map((file) => JSON.parse(readFileSync(file!, 'utf8')).env)
  // what is missing would come from the settings of whichever provider is on later
  expect(env).toMatchObject({
    ANTHROPIC_BASE_URL: 'https://one.test',
    ANTHROPIC_AUTH_TOKEN: 'sk-one',
    ANTHROPIC_MODEL: '',
    ANTHROPIC_DEFAULT_OPUS_MODEL: '',
  })
  // the agent reads only the last settings that a command names
  const own = 'claude --settings mine.json'
  expect(start(own)).toEqual({ command: own, providerId: null, effectiveProviderId: null, unwantedVariables: [] })

  writeFileSync(home.path('.claude/settings.json'), '{"env": {"ANTHROPIC_BASE_URL": "https://two.test"}}')
  expect(start('claude')).toMatchObject({ command: 'claude', effectiveProviderId: null })
})

test('a conversation of Codex goes on with a model that the provider of now has, unless it belongs to another one', async () => {
  const talk = (name: string, cwd: string, provider: string) =>
    home.write(
      `.codex/sessions/2026/01/02/rollout-${name}.jsonl`,
      `{"payload": {"cwd": "${cwd}", "model_provider": "${provider}"}}\n`,
    )
  const besides = (command: string, cwd = '/a') => continuedWith(command, cwd, { home: home.folder, environment: {} })
  talk('a', '/a', 'kelvaron')
  talk('b', '/b', 'openai')
  expect(await besides('codex resume --last')).toBe('')
  await providers.providerSwitch.applyProvider(addProvider(providers, 'codex', { model: 'new/1' }))
  expect(await besides('codex resume --last')).toBe('--model new/1')
  expect(await besides('codex resume a')).toBe('--model new/1')
  expect(await besides('codex resume --last -m mine')).toBe('')
  expect(await besides('codex resume --last', '/b')).toBe('')
  expect(await besides('codex resume b')).toBe('')
  // Codex notes the folder's own name
  home.write('shop/README.md', '')
  symlinkSync(home.path('shop'), home.path('link'))
  talk('c', realpathSync(home.path('shop')), 'kelvaron')
  expect(await besides('codex resume --last', home.path('link'))).toBe('--model new/1')
  expect(await besides('codex')).toBe('')
})

test('what the shell exports doesn’t mix with the provider that is on', async () => {
  expect(start('gemini').keptKey).toBeUndefined()
  const id = addProvider(providers, 'gemini')
  expect(start('gemini')).toMatchObject({ unwantedVariables: [], keptKey: { key: 'GEMINI_API_KEY' } })
  await providers.providerSwitch.applyProvider(id)
  expect(start('gemini')).toMatchObject({ unwantedVariables: expect.arrayContaining(['GEMINI_API_KEY']) })
  expect(start('gemini').keptKey).toBeUndefined()
  expect(start('codex').unwantedVariables).toEqual([])
})
