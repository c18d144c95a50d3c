import { mkdirSync, readFileSync } from 'node:fs'
import { DatabaseSync } from 'node:sqlite'
import { afterEach, beforeEach, describe, expect, test } from 'vitest'
import type { HostWindow } from '../host/host.ts'
import { type AppType, displayName, readRow } from './cc-switch-rows.ts'
import { addProvider, openTestHome, type TestHome } from './home.test-support.ts'
import type { Providers } from './open-providers.ts'

const LOCAL = 'http://127.0.0.1:15721'

const row = (appType: AppType, settings: object, endpoints: string[] = []) =>
  readRow({ id: '1', appType, name: 'A', notes: '', settings: JSON.stringify(settings), isCurrent: false, endpoints })
const claude = (env: object, endpoints?: string[]) => row('claude', { env, hooks: {} }, endpoints)
const to = (name: string, address: string) =>
  `model_provider = "${name}"\n[model_providers.${name}]\nrequires_openai_auth = true\nbase_url = "${address}"`
const codex = (config: string, endpoints?: string[]) =>
  row('codex', { auth: { OPENAI_API_KEY: ' sk ' }, config }, endpoints)

describe('a row of the other tool', () => {
  test.each([
    [claude({ ANTHROPIC_AUTH_TOKEN: 'sk' }), '缺少 ANTHROPIC_BASE_URL'],
    [claude({ ANTHROPIC_BASE_URL: 'https://a.test' }), '缺少 API Key'],
    [claude({ ANTHROPIC_BASE_URL: LOCAL }, [' ', 'http://localhost:1']), '本地代理（127.0.0.1），且没有登记的备用端点'],
    [row('claude', { env: [] }), '没有可用的 env 段'],
    [row('codex', { auth: { auth_mode: 'chatgpt' } }), '走 ChatGPT 登录（OAuth），没有 API Key'],
    [row('codex', { auth: {} }), '没有 API Key'],
    [codex(' '), '没有 config（TOML）文本'],
    [codex("[model_providers.a]\nbase_url = 'https://single.test'"), '找不到可用端点'],
    // the official service, and another provider that isn't chosen
    [codex('[model_providers.b]\nbase_url = "https://b.test"\nexperimental_bearer_token = "sk-b"'), '找不到可用端点'],
    [codex(`${to('a', LOCAL)}\n[model_providers.b]\nbase_url = "https://b.test"`), '找不到可用端点'],
    // Codex sends the login's key to none of these
    [codex(to('a', 'https://a.test').replace('true', 'false')), '没有 API Key（Codex 不会把登录用的密钥发给这个端点）'],
    [codex(to('a', 'https://a.test').replace('requires_openai_auth = true', 'env_key = "A_KEY"')), '没有 API Key'],
    [codex('model = "m"', ['https://c.test']), '找不到可用端点'],
  ])('%#: no entry, and why', (result, why) => expect(result).toContain(why))

  test.each([
    [
      claude({ ANTHROPIC_BASE_URL: LOCAL, ANTHROPIC_API_KEY: 'sk', ANTHROPIC_DEFAULT_OPUS_MODEL: 'o' }, [
        'https://b.test',
      ]),
      { name: 'A（端点已修正）', baseUrl: 'https://b.test', aliasModels: { ANTHROPIC_DEFAULT_OPUS_MODEL: 'o' } },
    ],
    [
      codex(`model = "m"\n${to('a', LOCAL)}\n[model_providers.b]\nbase_url = "https://b.test"`, ['https://a.test']),
      { name: 'A（端点已修正）', baseUrl: 'https://a.test', apiKeyPlain: 'sk', model: 'm' },
    ],
    [
      codex(to('b', 'https://b.test').replaceAll('\n', '\r\n')),
      { name: 'A', baseUrl: 'https://b.test', apiKeyPlain: 'sk' },
    ],
    [codex(`${to('b', 'https://b.test')}\nexperimental_bearer_token = "sk-b"`), { apiKeyPlain: 'sk-b' }],
  ])('%#: the provider itself instead of the tool’s relay', (result, expected) =>
    expect(result).toMatchObject(expected),
  )

  test.each([
    [' A ', 'A', 'A'],
    ['', '', '(未命名)'],
    ['A', 'x'.repeat(41), `A · ${'x'.repeat(40)}…`],
  ])('%j with the note %j is called %j', (name, notes, shown) => expect(displayName({ name, notes })).toBe(shown))
})

describe('its database', () => {
  let home: TestHome
  let providers: Providers
  let database: DatabaseSync | undefined
  const page = { isDestroyed: () => false } as HostWindow
  const scan = async () => providers.toolHandlers.cliProviderScanCcSwitch(page)
  const take = async (mode: 'auto' | 'sync', ids?: string[]) =>
    providers.toolHandlers.cliProviderImportCcSwitch({ mode, ids }, page)

  beforeEach(async () => {
    ;({ home, providers } = await openTestHome())
  })
  afterEach(() => {
    if (database?.isOpen) database.close()
    home.remove()
  })

  function fill(): DatabaseSync {
    mkdirSync(home.path('.cc-switch'), { recursive: true })
    database = new DatabaseSync(home.path('.cc-switch/cc-switch.db'))
    database.exec(`PRAGMA journal_mode = WAL;
      CREATE TABLE providers (id TEXT, app_type TEXT, name TEXT, notes TEXT, settings_config TEXT, is_current INT, sort_index INT, created_at INT)`)
    const insert = database.prepare('INSERT INTO providers VALUES (?, ?, ?, ?, ?, ?, ?, ?)')
    const env = (host: string) =>
      JSON.stringify({ env: { ANTHROPIC_BASE_URL: `https://${host}.test`, ANTHROPIC_AUTH_TOKEN: `sk-${host}` } })
    insert.run('b', 'claude', 'Same', null, env('b'), 1, 2, 0)
    // a time in nanoseconds is larger than any safe number
    insert.run('a', 'claude', 'Same', null, env('a'), 0, null, 1_760_000_000_000_000_001n)
    insert.run('broken', 'claude', 'Broken', null, '{"env": sk-secret', 0, 3, 0)
    insert.run('g', 'gemini', 'Other', null, '{}', 0, 0, 0)
    return database
  }

  test('is read while the tool has it open, and stays as it is', async () => {
    const tool = fill()
    const before = readFileSync(home.path('.cc-switch/cc-switch.db'))
    const found = await scan()
    expect(found).toMatchObject({
      available: true,
      candidates: [
        { name: 'Same', baseUrl: 'https://a.test', hasKey: true, imported: false, ccSwitchCurrent: false },
        { name: 'Same (2)', baseUrl: 'https://b.test', ccSwitchCurrent: true },
      ],
      skipped: [{ name: 'Broken', appType: 'claude' }],
    })
    expect(JSON.stringify(found)).not.toContain('sk-')
    tool.exec("UPDATE providers SET name = 'New' WHERE id = 'a'")
    expect((await scan()).candidates[0]?.name).toBe('New')
    expect(readFileSync(home.path('.cc-switch/cc-switch.db')).equals(before)).toBe(true)
  })

  test('gives its entries once by itself, then only when asked, and never over the user’s changes', async () => {
    fill()
    expect(await take('auto')).toMatchObject({ ok: true, created: 2, skipped: { length: 1 } })
    const [first] = providers.store.providerList()
    addProvider(providers, 'claude', { id: first?.id, name: 'Mine' })
    for (const entry of providers.store.providerList().slice(1)) providers.store.providerRemove(entry.id)
    expect(await take('sync', ['a'])).toMatchObject({ created: 0, kept: 1 })
    expect(await take('sync')).toMatchObject({ created: 1, kept: 1 })
    expect(providers.store.providerList()[0]?.name).toBe('Mine')
    for (const entry of providers.store.providerList()) providers.store.providerRemove(entry.id)
    expect(await take('auto')).toMatchObject({ created: 0, reason: 'already-imported' })
    expect(providers.store.providerGetDecrypted(first?.id ?? '')).toBeNull()
  })

  test('is waited for while it is locked', async () => {
    const tool = fill()
    tool.exec('PRAGMA journal_mode = DELETE; BEGIN EXCLUSIVE')
    const waiting = scan()
    tool.exec('COMMIT')
    expect((await waiting).available).toBe(true)
    tool.exec('BEGIN EXCLUSIVE')
    expect(await scan()).toMatchObject({ available: false, code: 'busy', reason: 'cc-switch 正在写入数据，稍后再试' })
    expect(await take('sync')).toMatchObject({ ok: false, error: 'cc-switch 正在写入数据，稍后再试' })
  })

  test('that isn’t there, or isn’t known, says so', async () => {
    expect(await scan()).toMatchObject({ available: false, code: 'no-db' })
    fill().exec('ALTER TABLE providers DROP COLUMN sort_index')
    expect(await scan()).toMatchObject({ code: 'schema', reason: expect.stringContaining('sort_index') })
    database?.close()
    home.write('.cc-switch/cc-switch.db', 'no database at all, but long enough to be taken for a damaged one')
    expect(await scan()).toMatchObject({ code: 'error' })
  })
})
