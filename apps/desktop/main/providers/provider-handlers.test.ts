import { existsSync, readdirSync, readFileSync, statSync } from 'node:fs'
import { type CliKind, hasOwnProvider } from '@kelvaron/shared'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { rawSectionValue } from '../agents/config/found.ts'
import type { HostWindow } from '../host/host.ts'
import { settingsFileName } from './cli-provider-session.ts'
import { addProvider, openTestHome, switchProvider, type TestHome } from './home.test-support.ts'
import type { Providers } from './open-providers.ts'
import { VendorRequests } from './vendor-requests.ts'

let home: TestHome
let providers: Providers
beforeEach(async () => {
  ;({ home, providers } = await openTestHome())
})
afterEach(() => home.remove())

const page = {} as HostWindow

test('the list tells what is on, and never a key', async () => {
  home.write('.codex/config.toml', 'model_provider = "x"\n[model_providers.x]\nbase_url = "https://Deep.test/v1/"\n')
  home.write('.kimi/config.toml', '')
  const kimi = addProvider(providers, 'kimi', { model: 'm' })
  const codex = addProvider(providers, 'codex', { apiKeyPlain: '' })
  await switchProvider(providers, kimi)
  const list = await providers.handlers.cliProviderList(page)
  expect(JSON.stringify(list)).not.toMatch(/sk-deep|apiKeyEnc/)
  expect(list).toMatchObject({
    providers: [
      { id: kimi, hasKey: true },
      { id: codex, hasKey: false },
    ],
    state: { claude: { activeId: null, status: 'off' }, kimi: { activeId: kimi, status: 'active' } },
    live: { codex: 'https://Deep.test/v1/', kimi: 'https://deep.test/v1' },
    liveProviderId: { claude: null, codex, gemini: null, kimi },
    obstacles: { kimi: expect.stringContaining('旧版') },
    safeStorageAvailable: true,
  })
})

test('whoever gets his own settings back while a slow model is asked needs no word on the switch any more', async () => {
  const id = addProvider(providers, 'claude', { model: 'm' })
  const activate = () => providers.handlers.cliProviderActivate({ id, preflight: true }, page)
  const send = vi.spyOn(VendorRequests.prototype, 'send')
  const answered = { method: 'POST', url: '', status: 200, ms: 1 } as const
  send.mockResolvedValue(answered)
  expect(await activate()).toMatchObject({ ok: true, isPast: false })
  send.mockImplementation(async () => {
    await providers.providerSwitch.applyProvider(null, { cli: 'claude' })
    return answered
  })
  expect(await activate()).toMatchObject({ ok: true, isPast: true })
})

test('deleting: an entry in use gives the agent its own settings back first', async () => {
  const handlers = providers.handlers
  const used = addProvider(providers, 'claude')
  const twin = providers.store.providerDuplicate(used)
  await switchProvider(providers, used)
  expect(await handlers.cliProviderDelete(twin.ok ? twin.entry.id : '', page)).toEqual({ ok: true })
  expect(home.read('.claude/settings.json')).toContain('sk-deep')

  const settings = home.read('.claude/settings.json')
  home.write('.claude/settings.json', '{')
  expect(await handlers.cliProviderDelete(used, page)).toMatchObject({ ok: false })
  expect(providers.store.providerGet(used)).not.toBeNull()

  home.write('.claude/settings.json', settings)
  const kept = vi.fn(() => ['写文档'])
  providers.providerSwitch.setFollowers(kept)
  const also = '；「写文档」里正在进行的对话仍用原来的供应商，重新打开后才恢复'
  expect(await handlers.cliProviderDelete(used, page)).toEqual({ ok: true, also })
  expect(kept).toHaveBeenCalledWith('claude', used)
  expect(JSON.parse(home.read('.claude/settings.json'))).toEqual({})
})

test('deleting an entry that was made of the user’s own settings leaves them alone', async () => {
  const own = '{"env": {"ANTHROPIC_BASE_URL": "https://own.test", "ANTHROPIC_API_KEY": "sk-own"}}'
  home.write('.claude/settings.json', own)
  providers.localConfigs.importLocalConfigs()
  const [entry] = providers.store.providerList()
  expect(providers.localConfigs.resolveLiveProviderId('claude')).toBe(entry?.id)
  expect(await providers.handlers.cliProviderDelete(entry!.id, page)).toEqual({ ok: true })
  expect(home.read('.claude/settings.json')).toBe(own)
})

describe('which entry is on', () => {
  const settings = (key: string) =>
    home.write(
      '.claude/settings.json',
      `{"env": {"ANTHROPIC_BASE_URL": "https://deep.test/v1/", "ANTHROPIC_API_KEY": "${key}"}}`,
    )
  const live = () => providers.localConfigs.resolveLiveProviderId('claude')

  test('two accounts of one vendor are told apart by their keys', () => {
    const first = addProvider(providers, 'claude')
    settings('changed by hand')
    expect(live()).toBe(first)
    const second = addProvider(providers, 'claude', { apiKeyPlain: 'sk-2' })
    expect(live()).toBeNull()
    settings('sk-2')
    expect(live()).toBe(second)
    providers.store.providerDuplicate(second)
    expect(live()).toBeNull()
  })
})

test.each<[CliKind, Record<string, string>, object]>([
  [
    'codex',
    {
      '.codex/config.toml':
        'model = "m"\nmodel_provider = "b"\n[model_providers.a]\nbase_url = "http://a"\n[model_providers.b]\nbase_url = "http://b" # mine\nrequires_openai_auth = true\n',
      '.codex/auth.json': '{"OPENAI_API_KEY": " sk "}',
    },
    { name: 'b（本机配置）', baseUrl: 'http://b', apiKeyPlain: 'sk', model: 'm' },
  ],
  [
    'codex',
    { '.codex/config.toml': 'model_provider = "b"\n[model_providers.b]\nbase_url = "http://b"\nenv_key = "B_KEY"\n' },
    { baseUrl: 'http://b', apiKeyPlain: 'sk-exported' },
  ],
  [
    'kimi',
    {
      '.kimi-code/config.toml':
        'default_model = "q/m/1"\n[providers.p]\nbase_url = "http://p"\n[providers.q]\nbase_url = "https://api.moonshot.cn/v1"\napi_key = "a#b"\n[models."q/m/1"]\nmax_context_size = 200000\n',
    },
    { name: 'Kimi（本机配置）', apiKeyPlain: 'a#b', model: 'm/1', kimiType: 'openai', kimiMaxContext: 200_000 },
  ],
  [
    'gemini',
    {
      '.gemini/.env': 'GOOGLE_GEMINI_BASE_URL=http://g # relay\nGEMINI_API_KEY="k" # mine\n',
      '.gemini/settings.json': '{"model": {"name": "pro"}}',
    },
    { baseUrl: 'http://g', apiKeyPlain: 'k', model: 'pro' },
  ],
])('a provider set by hand for %s is found and adopted once', async (cli, files, expected) => {
  home.environment.B_KEY = 'sk-exported'
  for (const [name, text] of Object.entries(files)) home.write(name, text)
  expect(providers.localConfigs.detectLiveConfig(cli)).toMatchObject(expected)
  const adopt = () => providers.handlers.cliProviderImportLocal([cli], page)
  expect(await adopt()).toEqual({ ok: true, created: 1, kept: 0, failed: [] })
  expect(await adopt()).toMatchObject({ created: 0, kept: 1 })
  expect(providers.localConfigs.resolveLiveProviderId(cli)).toBe(providers.store.providerList()[0]?.id)
  for (const [name, text] of Object.entries(files)) expect(home.read(name)).toBe(text)
})

test('the next provider that a user sets by hand is taken over as well', () => {
  for (const name of ['first', 'second', 'second']) {
    home.write('.claude/settings.json', `{"env": {"ANTHROPIC_BASE_URL": "https://${name}.test"}}`)
    providers.localConfigs.importLocalConfigs()
  }
  expect(providers.store.providerList().map(({ baseUrl }) => baseUrl)).toEqual([
    'https://first.test',
    'https://second.test',
  ])
})

test('a provider that waits in Codex’s file is not in use', () => {
  const table = '[model_providers.x]\nbase_url = "https://deep.test/v1"\n'
  addProvider(providers, 'codex')
  for (const chosen of ['', 'model_provider = "openai"\n', 'model_provider = "ollama"\n']) {
    home.write('.codex/config.toml', chosen + table)
    expect(providers.localConfigs.detectLocalConfigs()).toEqual([])
    expect(providers.localConfigs.resolveLiveProviderId('codex')).toBeNull()
  }
  home.write('.codex/config.toml', `model_provider = 'x' # mine\n${table}`)
  expect(providers.localConfigs.resolveLiveProviderId('codex')).not.toBeNull()
  // Codex itself doesn't send its login's key there either
  home.write('.codex/auth.json', '{"OPENAI_API_KEY": "sk-login"}')
  expect(providers.localConfigs.detectLiveConfig('codex')?.apiKeyPlain).toBe('')
})

test('a model of the Kimi CLI may have any name, and its login is no provider', () => {
  home.write(
    '.kimi-code/config.toml',
    `default_model = "fast"
[providers.a]
base_url = "https://a.test"
[providers.b]
base_url = "https://b.test"
[models.fast]
provider = "b"
model = "k2-turbo"
max_context_size = 9
`,
  )
  expect(providers.localConfigs.detectLiveConfig('kimi')).toMatchObject({
    baseUrl: 'https://b.test',
    model: 'k2-turbo',
    kimiMaxContext: 9,
  })

  const login = '[providers."managed:kimi-code"]\nbase_url = "https://api.kimi.com/coding/v1"\n'
  const model = 'default_model = "a/b"\n[models."a/b"]\nprovider = "managed:kimi-code"\n'
  for (const oauth of ['oauth = { key = "x" }\n', '[providers."managed:kimi-code".oauth]\nkey = "x"\n']) {
    home.write('.kimi-code/config.toml', model + login + oauth)
    expect(providers.localConfigs.detectLiveConfig('kimi')).toBeUndefined()
  }
})

test.each([
  ['x = "a#b" # c', 'a#b'],
  ["x = 'a#b'", 'a#b'],
  [String.raw`x = "a\"b\\c\u0041"`, String.raw`a"b\cA`],
  ['x = 200000 # c', '200000'],
])('%s', (line, value) => expect(rawSectionValue(['[s]', line], 's', 'x')).toBe(value))

describe('one terminal with a provider of its own', () => {
  test.each([
    ['claude', true],
    ['  CLAUDE.CMD -c', true],
    ['"C:\\my tools\\claude.cmd" -c', true],
    ['& "C:\\tools\\claude.ps1"', true],
    ["'/opt/my tools/claude'", true],
    ['claudex', false],
    ['npx claude', false],
    ['claude -c --settings mine.json', false],
    ['', false],
  ])('%s', (command, expected) => expect(hasOwnProvider(command)).toBe(expected))

  test('the agent gets its settings in a file that nobody else can read', () => {
    const id = addProvider(providers, 'claude', { model: 'flash[2m]' })
    const own = providers.withOwnProvider('claude -c', id, home.path('s'))
    if (!own.ok) throw new Error(own.error)
    const seen = JSON.parse(readFileSync(own.settings.file, 'utf8'))
    expect(seen.env).toMatchObject({
      ANTHROPIC_AUTH_TOKEN: 'sk-deep',
      ANTHROPIC_API_KEY: '',
      ANTHROPIC_MODEL: 'flash[2m]',
      CLAUDE_CODE_AUTO_COMPACT_WINDOW: '700000',
    })
    const { mode, ino } = statSync(own.settings.file)
    expect(mode & 0o777).toBe(0o600)
    // the next terminal gets the same file
    providers.withOwnProvider('claude', id, home.path('s'))
    expect(statSync(own.settings.file).ino).toBe(ino)
  })

  test('keys in plain text go with their entry, and with the application', async () => {
    const [kept, deleted] = ['sk-kept', 'sk-"gone"'].map((apiKeyPlain) =>
      addProvider(providers, 'claude', { model: 'm', apiKeyPlain }),
    )
    const folder = home.path('data/cli-provider-sessions')
    providers.withOwnProvider('claude', kept!, folder)
    await switchProvider(providers, deleted!)
    expect(providers.withOwnProvider('claude', null, folder).ok).toBe(true)
    expect(readdirSync(folder)).toHaveLength(2)
    await providers.handlers.cliProviderDelete(deleted!, page)
    expect(readdirSync(folder)).toEqual([settingsFileName(kept!)])
    providers.dispose()
    expect(existsSync(folder)).toBe(false)
  })

  test('a changed entry is written anew: who has left the agent may start it again by hand', async () => {
    const { handlers } = providers
    const id = addProvider(providers, 'claude', { model: 'm' })
    const save = (more: object) =>
      handlers.cliProviderSave({ id, cli: 'claude', name: 'Deep', model: 'm', ...more }, page)
    const folder = home.path('data/cli-provider-sessions')
    await save({ baseUrl: 'https://deep.test/early' })
    expect(existsSync(folder)).toBe(false)
    await switchProvider(providers, id)
    // chosen for one terminal, or for all
    for (const chosen of [id, null]) {
      const own = providers.withOwnProvider('claude', chosen, folder)
      await save({ baseUrl: `https://deep.test/${chosen}` })
      expect(own.ok && readFileSync(own.settings.file, 'utf8')).toContain(`https://deep.test/${chosen}`)
      await switchProvider(providers, id)
    }
  })

  test('what can’t work is refused before the terminal starts', () => {
    const refusal = (id: string) => providers.withOwnProvider('claude', id, home.path('s'))
    expect(refusal('p-gone')).toMatchObject({ ok: false, error: expect.stringContaining('供应商不存在') })
    expect(refusal(addProvider(providers, 'codex'))).toMatchObject({
      error: '「Deep」不是 Claude Code 供应商（codex）',
    })
    expect(refusal(addProvider(providers, 'claude', { apiKeyPlain: '' }))).toMatchObject({
      error: expect.stringContaining('没有配置 API Key'),
    })
    expect(refusal(addProvider(providers, 'claude'))).toMatchObject({
      error: expect.stringContaining('没有填写模型名'),
    })
    expect(settingsFileName('../中')).toBe('provider-provider.json')
  })
})
