import { mkdirSync, readdirSync, rmSync, statSync } from 'node:fs'
import { type ProviderInput, providerInput, read } from '@kelvaron/shared'
import { afterEach, beforeEach, describe, expect, test } from 'vitest'
import { addProvider, openTestHome, switchProvider, type TestHome } from './home.test-support.ts'
import type { Providers } from './open-providers.ts'

let home: TestHome
let providers: Providers
beforeEach(async () => {
  ;({ home, providers } = await openTestHome())
})
afterEach(() => home.remove())

const names = () => providers.store.providerList().map((entry) => entry.name)

test('keys and what a switch replaced survive a restart, and stand nowhere in plain text', async () => {
  home.write('.claude/settings.json', '{"env": {"ANTHROPIC_AUTH_TOKEN": "sk-earlier"}}')
  const id = addProvider(providers, 'claude', { apiKeyPlain: ' sk-deep \n' })
  await switchProvider(providers, id)
  expect(home.read('data/cli-providers.json')).not.toMatch(/sk-/)
  expect(statSync(home.path('data/cli-providers.json')).mode & 0o077).toBe(0)

  providers = await home.open()
  expect(providers.store.providerGetDecrypted(id)?.apiKey).toBe('sk-deep')
  expect(providers.store.readWriteState('claude')).toMatchObject({
    activeId: id,
    writtenKeys: { ANTHROPIC_AUTH_TOKEN: 'sk-deep' },
    priorValues: { ANTHROPIC_AUTH_TOKEN: 'sk-earlier', ANTHROPIC_BASE_URL: null },
  })

  home.user = 'bob'
  providers = await home.open()
  expect(providers.store.providerGetDecrypted(id)).toBeNull()
  expect(providers.providerSwitch.detectStatus('claude')).toBe('external')
  const restored = await switchProvider(providers, null, { cli: 'claude' })
  expect(restored.detail).toContain('ANTHROPIC_AUTH_TOKEN')
  expect(home.read('.claude/settings.json')).not.toContain('sk-')

  // only locked for a while
  home.user = 'ann'
  providers = await home.open()
  await switchProvider(providers, null, { cli: 'claude' })
  expect(home.read('.claude/settings.json')).toContain('sk-earlier')
})

describe('saving', () => {
  const valid: ProviderInput = { cli: 'kimi', name: 'A', baseUrl: 'https://a.test' }

  test.each([
    [{ ...valid, name: ' ' }, '名称必填'],
    [{ ...valid, baseUrl: 'HTTPS://a.test' }, 'Base URL 必须以 http(s):// 开头'],
    [{ ...valid, baseUrl: 'https://' }, 'Base URL 必须以 http(s):// 开头'],
    [{ ...valid, id: 'p-gone' }, '供应商不存在'],
  ])('refuses %j', (input, error) =>
    expect(providers.store.providerUpsert(read(providerInput, input)!)).toEqual({ ok: false, error }),
  )

  test('an edit keeps the key and the aliases that it doesn’t name, and clears the rest', () => {
    const id = addProvider(providers, 'kimi', { kimiType: 'kimi', aliasModels: { ' A ': ' x ', B: ' ' } })
    addProvider(providers, 'kimi', { ...valid, id, apiKeyPlain: '', baseUrl: 'https://deep.test//' })
    expect(providers.store.providerGetDecrypted(id)).toMatchObject({
      apiKey: 'sk-deep',
      aliasModels: { A: 'x' },
      baseUrl: 'https://deep.test',
    })
    expect(providers.store.providerGet(id)).not.toHaveProperty('kimiType')
    addProvider(providers, 'kimi', { id, aliasModels: {} })
    expect(providers.store.providerGet(id)).not.toHaveProperty('aliasModels')
  })

  test('a key stays with the host that gave it', () => {
    const id = addProvider(providers, 'kimi', { baseUrl: 'http://a.test/v1' })
    const save = (fields: object) => providers.store.providerUpsert({ ...valid, id, ...fields })
    expect(save({ baseUrl: 'https://b.test' })).toEqual({ ok: false, error: expect.stringContaining('API Key') })
    expect(save({}).ok).toBe(true)
    expect(save({ baseUrl: 'https://b.test', apiKeyPlain: 'sk-b' }).ok).toBe(true)
    expect(providers.store.providerGetDecrypted(id)?.apiKey).toBe('sk-b')
  })

  test('a key is only taken where it can be protected', () => {
    home.secretsAvailable = false
    const refused = { ok: false, error: '系统安全存储不可用，无法保存 API Key' }
    expect(providers.store.providerUpsert({ ...valid, apiKeyPlain: 'sk' })).toEqual(refused)
    expect(providers.store.providerUpsert(valid).ok).toBe(true)
  })

  test('a failed write is said and taken back', () => {
    addProvider(providers, 'kimi')
    rmSync(home.path('data/cli-providers.json'))
    mkdirSync(home.path('data/cli-providers.json/taken'), { recursive: true })
    const result = providers.store.providerUpsert(valid)
    expect(result).toMatchObject({ ok: false, error: expect.stringMatching(/^写入失败：./) })
    expect(names()).toEqual(['Deep'])
  })
})

test('order and copies', () => {
  const [a, , c] = ['a', 'b', 'c'].map((name) => {
    addProvider(providers, 'codex', { name: `other ${name}` })
    return addProvider(providers, 'claude', { name, source: { tool: 'local-config', id: 'claude' } })
  })
  providers.store.providerReorder('claude', [c!, 'unknown', a!, c!])
  expect(names()).toEqual(['other a', 'c', 'other b', 'a', 'other c', 'b'])
  const copy = providers.store.providerDuplicate(c!)
  expect(names().slice(0, 3)).toEqual(['other a', 'c', 'c（复制）'])
  expect(copy.ok && copy.entry.source).toBeUndefined()
  expect(copy.ok && providers.store.providerGetDecrypted(copy.entry.id)?.apiKey).toBe('sk-deep')
})

test('a damaged store is kept beside the new one; entries of unknown agents are dropped', async () => {
  home.write('data/cli-providers.json', '{"providers": [')
  providers = await home.open()
  addProvider(providers, 'claude')
  expect(readdirSync(home.path('data')).filter((name) => name.includes('.broken-'))).toHaveLength(1)

  home.write('data/cli-providers.json', '{"providers": [{"id": "x", "cli": "new"}, {"id": "y", "cli": "kimi"}, null]}')
  providers = await home.open()
  expect(providers.store.providerList().map((entry) => entry.id)).toEqual(['y'])

  const models = ['claude', 'codex'].map((cli) => ({ id: cli, cli, model: 'm[1M]' }))
  home.write('data/cli-providers.json', JSON.stringify({ providers: models }))
  providers = await home.open()
  expect(providers.store.providerList().map((entry) => entry.model)).toEqual(['m[1M]', 'm'])
})
