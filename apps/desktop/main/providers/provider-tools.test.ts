import { mkdirSync, statSync } from 'node:fs'
import { afterEach, beforeEach, describe, expect, test } from 'vitest'
import type { HostWindow } from '../host/host.ts'
import { addProvider, openTestHome, type TestHome } from './home.test-support.ts'
import type { Providers } from './open-providers.ts'
import { TestVendor } from './vendor.test-support.ts'

let home: TestHome
let providers: Providers
beforeEach(async () => {
  ;({ home, providers } = await openTestHome())
})
afterEach(() => home.remove())

const page = { isDestroyed: () => false } as HostWindow

describe('the file for another machine', () => {
  const exportAll = async () => {
    home.chosenFile = home.path('export.json')
    return providers.toolHandlers.cliProviderExportProviders({ clis: ['codex', 'claude'] }, page)
  }
  const importAgain = async () => providers.toolHandlers.cliProviderImportProviders(page)

  test('takes the entries with their keys to a place where they weren’t', async () => {
    addProvider(providers, 'claude', { aliasModels: { A: 'x' }, model: 'm' })
    addProvider(providers, 'codex', { apiKeyPlain: '' })
    addProvider(providers, 'kimi')
    expect(await exportAll()).toMatchObject({ ok: true, count: 2, unreadableKeys: 0, filePath: home.chosenFile })
    if (process.platform !== 'win32') expect(statSync(home.chosenFile).mode & 0o777).toBe(0o600)
    expect(await importAgain()).toMatchObject({ ok: true, imported: 0, skipped: 2 })

    for (const { id } of providers.store.providerList()) providers.store.providerRemove(id)
    expect(await importAgain()).toMatchObject({ ok: true, imported: 2, skipped: 0, failed: [] })
    const [first] = providers.store.providerList()
    expect(first).toMatchObject({ cli: 'claude', aliasModels: { A: 'x' }, source: { tool: 'local-config' } })
    expect(providers.store.providerGetDecrypted(first?.id ?? '')?.apiKey).toBe('sk-deep')
  })

  test('counts the keys that don’t open here', async () => {
    addProvider(providers, 'claude')
    home.user = 'bob'
    providers = await home.open()
    expect(await exportAll()).toMatchObject({ ok: true, count: 1, unreadableKeys: 1 })
    expect(JSON.parse(home.read('export.json')).providers).toEqual([
      { cli: 'claude', name: 'Deep', baseUrl: 'https://deep.test/v1' },
    ])
  })

  test('comes whole or not at all', async () => {
    addProvider(providers, 'claude')
    home.chosenFile = home.path('in.json')
    home.write(
      'in.json',
      JSON.stringify({ providers: [1, 2].map((n) => ({ cli: 'kimi', name: `${n}`, baseUrl: 'http://a' })) }),
    )
    mkdirSync(home.path('data/cli-providers.json.kelvaron-tmp/x'), { recursive: true })
    expect(await importAgain()).toMatchObject({ ok: false, error: expect.stringContaining('写入失败') })
    expect(providers.store.providerList()).toHaveLength(1)
  })

  test('is read row by row', async () => {
    const good = { cli: 'kimi', name: 'A', baseUrl: 'https://a.test/', apiKey: 'sk-1' }
    const rows = [good, { ...good, baseUrl: 'https://A.test' }, { ...good, apiKey: 'sk-2' }, 7]
    const bad = [
      { ...good, cli: 'new' },
      { ...good, name: ' ' },
      { ...good, baseUrl: 'ftp://a' },
    ]
    home.chosenFile = home.path('in.json')
    home.write('in.json', `\uFEFF${JSON.stringify({ providers: [...rows, ...bad] })}`)
    expect(await importAgain()).toMatchObject({
      imported: 2,
      skipped: 1,
      failed: [
        { name: '（无名）', why: '未知的 CLI 类型' },
        { name: 'A', why: '未知的 CLI 类型' },
        { name: '（无名）', why: '名称必填' },
        { name: 'A', why: 'Base URL 必须以 http(s):// 开头' },
      ],
    })
  })

  test.each([
    ['{', '文件不是合法 JSON'],
    ['[]', '不是有效的导出文件'],
  ])('%j: %s', async (text, error) => {
    home.chosenFile = home.path('in.json')
    home.write('in.json', text)
    expect(await importAgain()).toMatchObject({ ok: false, canceled: false, error })
  })

  test('nothing chosen is no failure; a folder that is gone is one', async () => {
    expect(await importAgain()).toMatchObject({ ok: false, canceled: true })
    home.write('file', '')
    home.chosenFile = home.path('file/export.json')
    const result = await providers.toolHandlers.cliProviderExportProviders({ clis: ['claude'] }, page)
    expect(result).toMatchObject({ ok: false, canceled: false, error: expect.stringMatching(/^写入失败：/) })
  })
})

test('a configuration of an agent’s own is offered until an entry or the other tool has it', async () => {
  home.write(
    '.codex/config.toml',
    'model_provider = "x"\n[model_providers.x]\nbase_url = "https://Deep.test/v1/"\nexperimental_bearer_token = "sk-x"\n',
  )
  const scan = async () => providers.toolHandlers.cliProviderScanLocal(page)
  const live = [{ cli: 'codex', baseUrl: 'https://Deep.test/v1/' }]
  const offered = await scan()
  expect(offered).toMatchObject({ candidates: [{ cli: 'codex', key: 'local|codex', hasKey: true }], live })
  expect(JSON.stringify(offered)).not.toContain('sk-x')
  addProvider(providers, 'codex')
  expect(await scan()).toEqual({ candidates: [], live })
})

describe('with a vendor', () => {
  let vendor: TestVendor
  beforeEach(async () => {
    vendor = await new TestVendor().open()
  })
  afterEach(() => vendor.close())

  test('a switch that the gateway then refuses stays, and says so', async () => {
    vendor.reply = () => ({ status: 403, body: '{"error": {"message": "no (AIGW-403)"}}' })
    const activate = async (id: string) => providers.handlers.cliProviderActivate({ id, preflight: true }, page)
    const id = addProvider(providers, 'claude', { baseUrl: vendor.url, model: 'm[1m]' })
    expect(await activate(id)).toMatchObject({
      ok: true,
      status: 'active',
      preflight: { ok: false, model: 'm[1m]', transient: false, detail: expect.stringContaining('「m」') },
    })
    expect(vendor.paths).toEqual(['POST /v1/messages'])
    const codex = await activate(addProvider(providers, 'codex', { baseUrl: vendor.url, model: 'm' }))
    expect(codex).toMatchObject({ ok: true, preflight: { ok: false } })
    expect(await activate(addProvider(providers, 'claude', { baseUrl: vendor.url }))).not.toHaveProperty('preflight')
  })

  test('an empty key field means the stored key, for its own host and never without encryption', async () => {
    const id = addProvider(providers, 'codex', { baseUrl: `${vendor.url}/v1` })
    const endpoint = { cli: 'codex', baseUrl: vendor.url, model: 'm' } as const
    await providers.toolHandlers.cliProviderTest({ ...endpoint, id, apiKeyPlain: ' ' }, page)
    await providers.toolHandlers.cliProviderBalance({ ...endpoint, id, apiKeyPlain: 'sk-typed' }, page)
    const keys = new Set(vendor.asked.map(({ headers }) => headers.authorization))
    expect(keys).toEqual(new Set(['Bearer sk-deep', 'Bearer sk-typed']))
    const elsewhere = { ...endpoint, id: addProvider(providers, 'codex') }
    const encrypted = { ...endpoint, id: addProvider(providers, 'codex', { baseUrl: vendor.url.replace(':', 's:') }) }
    for (const keyless of [endpoint, elsewhere, encrypted]) {
      const { detail } = await providers.toolHandlers.cliProviderTest(keyless, page)
      expect(detail).toBe('没有 API Key 可测，请先填写（换了地址时，已存的密钥不会发过去）')
    }
  })
})
