import { spawn, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { chmodSync, existsSync, readdirSync, statSync, utimesSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import type { HostWindow } from '../host/host.ts'
import { backupFile } from '../kit/cli-config-io.ts'
import { addProvider, openTestHome, switchProvider, type TestHome } from './home.test-support.ts'
import type { Providers } from './open-providers.ts'

let home: TestHome
let providers: Providers
beforeEach(async () => {
  ;({ home, providers } = await openTestHome())
})
afterEach(() => home.remove())

const apply = (id: string) => switchProvider(providers, id)
const restore = (cli: Cli) => switchProvider(providers, null, { cli })

/** Each agent's files as a user has them, in the form in which they are written back. */
const FILES = {
  claude: {
    '.claude/settings.json': `${JSON.stringify(
      {
        model: 'opus',
        env: {
          ANTHROPIC_MODEL: 'mine',
          ANTHROPIC_DEFAULT_OPUS_MODEL: 'my-opus',
          ANTHROPIC_AUTH_TOKEN: 'sk-mine',
          OTHER: '1',
        },
        hooks: { Stop: [] },
      },
      null,
      2,
    )}\n`,
  },
  codex: {
    '.codex/config.toml': `# mine
model = "gpt-5" # the best one
model_provider = "local"
notify = ["say"]
prompt = """
[Rules]
model = "no key"
"""

# the local server
[model_providers.local]
base_url = "http://127.0.0.1/v1"
`,
  },
  gemini: {
    '.gemini/.env': 'OTHER=1\n# mine\nGEMINI_MODEL=flash\n',
    '.gemini/settings.json': `${JSON.stringify({ security: { auth: { selectedType: 'vertex-ai' } }, ui: {} }, null, 2)}\n`,
  },
  kimi: { '.kimi-code/config.toml': 'default_model = "own/k2"\n\n[providers.own]\ntype = "kimi"\n' },
}
type Cli = keyof typeof FILES

describe.each(Object.keys(FILES) as Cli[])('%s', (cli) => {
  const files: Readonly<Record<string, string>> = FILES[cli]
  const names = Object.keys(files)

  test('one provider, another, and back: the files are as they were before the first', async () => {
    for (const [name, text] of Object.entries(files)) home.write(name, text)
    const first = addProvider(providers, cli, { model: 'deep-1[1M]' })
    const second = addProvider(providers, cli, {
      baseUrl: 'https://other.test',
      apiKeyPlain: 'sk "other" #1\\',
      model: cli === 'kimi' ? 'o.1' : '',
    })
    expect(await apply(first)).toMatchObject({ ok: true, cli, status: 'active' })
    expect(providers.localConfigs.resolveLiveProviderId(cli)).toBe(first)
    expect(await apply(second)).toMatchObject({ ok: true, status: 'active' })
    expect(providers.localConfigs.detectLiveConfig(cli)?.baseUrl).toBe('https://other.test')
    for (const name of names) expect(home.read(name)).not.toContain('sk-deep')

    const also = cli === 'kimi' && { also: '；已经在用供应商的对话要重新打开' }
    // two of them had a provider of their own before
    const own = { codex: '你原来的设置（local）', kimi: '你原来的设置（own/k2）', claude: '', gemini: '' }[cli]
    const detail = `已恢复${own || '官方默认'} —— 新打开的终端生效${also ? also.also : ''}`
    expect(await restore(cli)).toEqual({ ok: true, cli, status: 'off', detail, ...also })
    for (const [name, text] of Object.entries(files)) expect(sortEnv(home.read(name))).toEqual(sortEnv(text))
  })

  test('copies of the files keep what is the user’s own, and no key of a provider that is gone', async () => {
    vi.useFakeTimers({ toFake: ['Date'] })
    const later = () => vi.advanceTimersByTime(2000)
    for (const [name, text] of Object.entries(files)) home.write(name, text)
    const ids = ['sk-one', 'sk-two'].map((apiKeyPlain) => addProvider(providers, cli, { model: 'm', apiKeyPlain }))
    for (const id of [...ids, ...ids]) {
      later()
      expect((await apply(id)).ok).toBe(true)
    }
    later()
    for (const name of names) backupFile(home.path(name))
    later()
    await restore(cli)
    vi.useRealTimers()
    const copies = names.flatMap((name) => {
      const folder = dirname(name)
      const own = readdirSync(home.path(folder)).filter((file) => file.startsWith(`${basename(name)}.kelvaron-bak-`))
      return own.map((file) => ({ name, copy: home.read(join(folder, file)) }))
    })
    expect(copies.length).toBeGreaterThan(4)
    for (const { name, copy } of copies) expect(sortEnv(copy)).toEqual(sortEnv(files[name] ?? ''))
  })

  test('starts from nothing, with files that only their owner can read', async () => {
    const id = addProvider(providers, cli, { model: 'm' })
    expect((await apply(id)).status).toBe('active')
    const withKey = names[0]!
    expect(home.read(withKey)).toContain('sk-deep')
    if (process.platform !== 'win32') expect(statSync(home.path(withKey)).mode & 0o777).toBe(0o600)
    expect((await restore(cli)).ok).toBe(true)
    // without a line of its user's, Gemini's would keep it from reading his `~/.env`
    if (cli === 'gemini') expect(existsSync(home.path(withKey))).toBe(false)
    else expect(home.read(withKey)).not.toMatch(/sk-deep|deep\.test/)
  })

  test('what somebody else has changed since is theirs', async () => {
    await apply(addProvider(providers, cli, { model: 'm' }))
    const pointer = { claude: 'm', codex: 'm', gemini: 'm', kimi: 'kelvaron' }[cli]
    const name = names[0]!
    home.write(name, home.read(name).replace(new RegExp(`((?:MODEL|model)"?(?:: |\\s*=\\s*)"?)${pointer}`), '$1theirs'))
    expect(providers.providerSwitch.detectStatus(cli)).toBe('external')
    expect((await restore(cli)).detail).toMatch(/跳过被外部修改.*model/i)
    expect(home.read(name)).toContain('theirs')
  })
})

/** The order within Claude Code's `env` and the place of a dotenv line have no meaning. */
function sortEnv(text: string): unknown {
  if (!text.startsWith('{')) return text.includes('OTHER=') ? text.trim().split('\n').sort() : text
  return JSON.parse(text)
}

test('a provider set by hand is taken over and goes with the way back; only the copy from before keeps it', async () => {
  const env = {
    ANTHROPIC_BASE_URL: 'https://deep.test/v1/',
    ANTHROPIC_AUTH_TOKEN: 'sk-deep',
    ANTHROPIC_MODEL: 'deep-1',
    CLAUDE_CODE_SUBAGENT_MODEL: 'deep-1',
    X: '1',
  }
  home.write('.claude/settings.json', JSON.stringify({ env }))
  vi.useFakeTimers({ toFake: ['Date'] })
  await apply(addProvider(providers, 'claude', { model: 'deep-2' }))
  vi.advanceTimersByTime(2000)
  await restore('claude')
  vi.useRealTimers()
  expect(JSON.parse(home.read('.claude/settings.json'))).toEqual({ env: { X: '1' } })
  const copies = readdirSync(home.path('.claude')).filter((name) => name.includes('-bak-'))
  expect(copies.map((name) => home.read(`.claude/${name}`).includes('sk-deep'))).toEqual([true, false])
})

test.each([
  [{ ANTHROPIC_API_KEY: 'sk-deep' }, 'whole'],
  [{ ANTHROPIC_AUTH_TOKEN: 'sk-deep', ANTHROPIC_CUSTOM_HEADERS: 'X-Key: sk-deep' }, 'whole'],
  // another account, or one that only its program knows
  [{ ANTHROPIC_API_KEY: 'sk-second' }, 'not'],
  [{}, 'not'],
])('a provider set by hand with %j goes with the way back %s', async (keys, goes) => {
  const byHand = { apiKeyHelper: 'print-key', env: { ANTHROPIC_BASE_URL: 'https://deep.test/v1', ...keys } }
  const file = '.claude/settings.json'
  home.write(file, JSON.stringify(byHand))
  await apply(addProvider(providers, 'claude'))
  await restore('claude')
  expect(JSON.parse(home.read(file))).toEqual(goes === 'whole' ? {} : byHand)
  // the second press is meant for it
  await restore('claude')
  expect(JSON.parse(home.read(file))).toEqual({})
})

test.each<[Cli, string]>([
  ['codex', '.codex/config.toml'],
  ['kimi', '.kimi-code/config.toml'],
])('%s: what a crash has left behind is no setting of the user’s', async (cli, file) => {
  const own = 'a = 1\n\n[providers.own]\ntype = "kimi"\n'
  home.write(file, own)
  const [first, second] = [1, 2].map((n) => addProvider(providers, cli, { model: 'm', apiKeyPlain: `sk-secret-${n}` }))
  const crash = async () => {
    await apply(first!)
    providers.store.writeWriteState(cli, null)
  }
  const value = () => home.read(file).replace(/^model = .*\n/m, '')
  await crash()
  expect((await restore(cli)).detail).toMatch(/^已恢复官方默认/)
  expect(value()).toBe(own)
  await crash()
  await apply(second!)
  expect(home.read(file)).not.toContain('sk-secret-1')
  await restore(cli)
  expect(value()).toBe(own)
})

test.each<[Cli, string, string]>([
  ['claude', '.claude/settings.json', '{"env": {"ANTHROPIC_API_KEY": "sk-own"}}'],
  ['codex', '.codex/config.toml', 'model_provider = "own"\n[model_providers.own]\nkey = "sk-own"\n'],
  ['gemini', '.gemini/.env', 'GEMINI_API_KEY=sk-own\n'],
  ['kimi', '.kimi-code/config.toml', 'default_model = "own"\n[providers.own]\napi_key = "sk-own"\n'],
])('%s: with the record damaged, the way back says where the user’s own settings are', async (cli, file, own) => {
  home.write(file, own)
  await apply(addProvider(providers, cli, { model: 'm' }))
  home.write('data/cli-providers.json', '{"providers": [')
  providers = await home.open()
  const [, copy = ''] = /留在 ~\/(\S+)$/.exec((await restore(cli)).detail) ?? []
  expect(home.read(copy)).toBe(own)
})

test('conversations keep the provider’s name, so it is the same for every entry; names of earlier versions go', async () => {
  for (const [cli, pointer] of [
    ['codex', 'model_provider'],
    ['kimi', 'default_model'],
  ] as const) {
    const file = Object.keys(FILES[cli])[0]!
    home.write(file, 'a = 1\n[model_providers.kelvaron-p1]\nx = "sk-old"\n[models."kelvaron-p1/m"]\nx = "sk-old"\n')
    for (const name of ['one', 'two']) {
      await apply(addProvider(providers, cli, { name, model: name }))
      expect(home.read(file).split('\n')).toContain(`${pointer} = "kelvaron"`)
    }
    expect(home.read(file)).not.toContain('sk-old')
  }
})

test.each([false, true])(
  'a switch of an earlier version is undone (after another one: %s)',
  async (isSwitchedAgain) => {
    const own = 'model = "gpt-5"\nmodel_provider = "local"\n\n[model_providers.local]\nbase_url = "http://a"\n'
    const written = own.replace('gpt-5', 'm').replace('"local"', '"kelvaron-p1"')
    home.write(
      '.codex/config.toml',
      `${written}\n[model_providers.kelvaron-p1]\nexperimental_bearer_token = "sk-old"\n`,
    )
    const state = {
      activeId: 'p1',
      writtenKeys: { model_provider: 'kelvaron-p1', model: 'm' },
      priorValues: { model_provider: 'local', model: 'gpt-5' },
      sections: ['model_providers.kelvaron-p1'],
      at: '',
    }
    home.write('data/cli-providers.json', JSON.stringify({ providers: [], state: { codex: state } }))
    providers = await home.open()
    if (isSwitchedAgain) {
      expect((await apply(addProvider(providers, 'codex'))).ok).toBe(true)
      expect(home.read('.codex/config.toml')).not.toContain('sk-old')
    }
    expect((await restore('codex')).detail).toMatch(/^已恢复你原来的设置（local） /)
    expect(home.read('.codex/config.toml').trim()).toBe(own.trim())
  },
)

test('a model of the user’s own comes back, although the provider’s has the same name', async () => {
  home.write('.codex/config.toml', 'model = "gpt-5" # the best one\n')
  await apply(addProvider(providers, 'codex', { model: 'gpt-5[1M]' }))
  home.write('.codex/config.toml', `${home.read('.codex/config.toml')}\n[new]\na = 1\n`)
  await restore('codex')
  expect(home.read('.codex/config.toml')).toBe('model = "gpt-5" # the best one\n\n[new]\na = 1\n')
})

test('each key comes back to its own line, although the agent has written meanwhile', async () => {
  const own = 'model_provider = "local"\nmodel = "own"\nnotify = ["say"]\n\n[tui]\nstarts = 1\n'
  home.write('.codex/config.toml', own)
  for (const name of ['one', 'two']) await apply(addProvider(providers, 'codex', { name, model: name }))
  home.write('.codex/config.toml', home.read('.codex/config.toml').replace('starts = 1', 'starts = 2'))
  await restore('codex')
  expect(home.read('.codex/config.toml')).toBe(own.replace('starts = 1', 'starts = 2'))
})

test('what the user adds to a provider’s table stays while that provider is on', async () => {
  const [first, second] = [1, 2].map(() => addProvider(providers, 'codex'))
  await apply(first!)
  const [, table = ''] = /^\[(.*)\]$/m.exec(home.read('.codex/config.toml')) ?? []
  home.write('.codex/config.toml', `${home.read('.codex/config.toml')}\n[${table}.http_headers]\nTeam = "a"\n`)
  await apply(first!)
  expect(home.read('.codex/config.toml')).toContain('Team = "a"')
  await apply(second!)
  expect(home.read('.codex/config.toml')).not.toContain('Team = "a"')
})

test('what the user has for another provider is no business of this one, and comes back', async () => {
  const env = { ANTHROPIC_API_KEY: 'sk-mine', CLAUDE_CODE_USE_BEDROCK: '1', ANTHROPIC_DEFAULT_OPUS_MODEL: 'mine' }
  const own = JSON.stringify({ apiKeyHelper: 'print-my-key', env })
  home.write('.claude/settings.json', own)
  for (const name of ['first', 'second']) {
    await apply(addProvider(providers, 'claude', { name }))
    const settings = JSON.parse(home.read('.claude/settings.json'))
    expect(settings).not.toHaveProperty('apiKeyHelper')
    // empty and not absent: the shell may bring one too
    expect(settings.env).toMatchObject(Object.fromEntries(Object.keys(env).map((name) => [name, ''])))
  }
  home.write('.claude/settings.json', home.read('.claude/settings.json').replace('{', '{"theme": "dark",'))
  await restore('claude')
  expect(JSON.parse(home.read('.claude/settings.json'))).toEqual({ theme: 'dark', ...JSON.parse(own) })
})

test('presses that come quickly count in their order, each with what the one before has left', async () => {
  const file = '.claude/settings.json'
  const own = '{"env": {"ANTHROPIC_API_KEY": "sk-own"}}'
  home.write(file, own)
  const [a, b] = ['a', 'b'].map((name) => addProvider(providers, 'claude', { name, apiKeyPlain: `sk-${name}` }))
  const page = {} as HostWindow
  const answers = await Promise.all([
    apply(a!),
    restore('claude'),
    apply(a!),
    providers.handlers.cliProviderDelete(a!, page),
    apply(a!),
    apply(b!),
  ])
  expect(answers.map(({ ok }) => ok)).toEqual([true, true, true, true, false, true])
  expect(JSON.parse(home.read(file)).env).toMatchObject({ ANTHROPIC_AUTH_TOKEN: 'sk-b', ANTHROPIC_API_KEY: '' })
  await restore('claude')
  expect(home.read(file)).toBe(own)
})

test('no provider is mixed with what a project has for a conversation that runs there', async () => {
  const id = addProvider(providers, 'claude')
  const session = (pid: number, cwd: string, since = new Date()) => {
    const note = `.claude/sessions/${pid}.json`
    home.write(note, JSON.stringify({ pid, cwd: home.path(cwd) }))
    utimesSync(home.path(note), since, since)
  }
  home.write('team/.claude/settings.local.json', '{"env": {"ANTHROPIC_AUTH_TOKEN": ""}}')
  home.write('.claude/settings.json', '{"env": {"ANTHROPIC_API_KEY": "sk-own"}}')
  session(process.pid, 'team')
  home.readers = [{ pid: process.pid, environment: {} }]
  expect(await apply(id)).toMatchObject({ ok: false, detail: expect.stringContaining(home.path('team')) })
  expect(home.read('.claude/settings.json')).toContain('sk-own')
  // a terminal of ours stays with the provider that it was started with
  home.readers = []
  expect((await apply(id)).ok).toBe(true)
  // one has ended without a word, the other one ran before the computer was started
  home.readers = [{ pid: process.pid, environment: {} }]
  session(spawnSync(process.execPath, ['-e', '']).pid, 'team')
  session(process.pid, 'team', new Date(0))
  expect((await apply(id)).ok).toBe(true)
})

const GATEWAY = 'https://own.test'
test.each<[own: Record<string, string>, shell: Record<string, string>, asks: string[]]>([
  [{ ANTHROPIC_API_KEY: 'sk-own' }, {}, ['', '', 'sk-own']],
  [{ ANTHROPIC_API_KEY: 'sk-own', ANTHROPIC_BASE_URL: GATEWAY }, {}, [GATEWAY, '', 'sk-own']],
  [{ ANTHROPIC_API_KEY: 'sk-own' }, { ANTHROPIC_BASE_URL: GATEWAY }, [GATEWAY, '', 'sk-own']],
  [{ ANTHROPIC_BASE_URL: GATEWAY }, { ANTHROPIC_API_KEY: 'sk-shell' }, [GATEWAY, '', 'sk-shell']],
  // started by an agent, which passes on what its provider needs
  [
    { ANTHROPIC_API_KEY: 'sk-own' },
    { ANTHROPIC_BASE_URL: 'https://deep.test/v1', CLAUDECODE: '1' },
    ['', '', 'sk-own'],
  ],
  // with an empty token alone it would send the provider what it has from its login
  [{ ANTHROPIC_AUTH_TOKEN: '' }, {}, ['', '', '']],
  [{ OTHER: '1' }, {}, ['https://deep.test/v1', 'sk-deep', '']],
])(
  'with %j of his own and %j in the shell, a conversation goes back whole or stays whole',
  async (env, shell, asks) => {
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
    const file = '.claude/settings.json'
    const own = JSON.stringify({ env })
    home.write(file, own)
    /** It keeps what its settings no longer name. */
    const running: Record<string, string> = { ...shell }
    const agent = spawn(process.execPath, ['-e', 'setInterval(() => {}, 1000)'], { stdio: 'ignore' })
    const ended = once(agent, 'exit')
    home.readers = [{ pid: agent.pid!, environment: shell }]
    const readAgain = () => {
      Object.assign(running, JSON.parse(home.read(file)).env)
      return ['BASE_URL', 'AUTH_TOKEN', 'API_KEY'].map((name) => running[`ANTHROPIC_${name}`] ?? '')
    }
    try {
      for (const name of ['one', 'two']) {
        await apply(addProvider(providers, 'claude', { name }))
        readAgain()
        expect((await restore('claude')).status).toBe('off')
        expect(readAgain()).toEqual(asks)
      }
      await apply(addProvider(providers, 'claude'))
      readAgain()
      await restore('claude')
      // it sleeps, while the application is started again
      vi.advanceTimersByTime(3_600_000)
      providers.dispose()
      providers = await home.open()
      vi.advanceTimersByTime(3_600_000)
      expect(providers.providerSwitch.detectStatus('claude')).toBe('off')
      expect(readAgain()).toEqual(asks)
    } finally {
      agent.kill('SIGKILL')
      await ended
    }
    vi.advanceTimersByTime(10_000)
    expect(home.read(file)).toBe(own)
    const copies = readdirSync(home.path('.claude')).map((name) => home.read(`.claude/${name}`))
    expect(copies.join()).not.toContain('sk-shell')
    vi.useRealTimers()
  },
)

test('what the way back repeats of a shell for agents that still run is nobody’s provider', async () => {
  const shell = { ANTHROPIC_BASE_URL: GATEWAY }
  home.write('.claude/settings.json', '{"env": {"ANTHROPIC_API_KEY": "sk-own"}}')
  home.readers = [{ pid: process.pid, environment: shell }]
  await apply(addProvider(providers, 'claude'))
  await restore('claude')
  expect(JSON.parse(home.read('.claude/settings.json')).env).toMatchObject(shell)
  const { live, state } = await providers.handlers.cliProviderList({} as HostWindow)
  expect([live, state.claude]).toEqual([{}, { activeId: null, status: 'off' }])
})

describe('another tool sets a provider while a conversation from before the way back still runs', () => {
  const FILE = '.claude/settings.json'
  const env = () => {
    const entries = Object.entries(JSON.parse(home.read(FILE)).env as Record<string, string>)
    return Object.fromEntries(entries.filter(([, value]) => value))
  }
  const other = { ANTHROPIC_BASE_URL: 'https://other.test', ANTHROPIC_AUTH_TOKEN: 'sk-other' }
  const OWN = [
    { ANTHROPIC_API_KEY: 'sk-own' },
    { ANTHROPIC_AUTH_TOKEN: 'sk-own' },
    { ANTHROPIC_AUTH_TOKEN: 'sk-own', ANTHROPIC_BASE_URL: GATEWAY },
  ]
  const start = async (own: object) => {
    home.write(FILE, JSON.stringify({ env: own }))
    home.readers = [{ pid: process.pid, environment: {} }]
    await apply(addProvider(providers, 'claude'))
    await restore('claude')
    const settings = JSON.parse(home.read(FILE))
    home.write(FILE, JSON.stringify({ ...settings, theme: 'dark', env: { ...settings.env, ...other } }))
  }

  test.each(OWN)('the next way back takes only that away: %j', async (own) => {
    await start(own)
    expect(await restore('claude')).toMatchObject({
      ok: true,
      status: 'off',
      detail: expect.stringContaining('已清掉'),
    })
    expect(env()).toEqual(own)
    // what runs has read the other tool's address
    expect(JSON.parse(home.read(FILE)).env).toMatchObject({ ANTHROPIC_BASE_URL: '', ...own })
    providers.dispose()
    home.readers = []
    providers = await home.open()
    expect(JSON.parse(home.read(FILE))).toEqual({ env: own, theme: 'dark' })
  })

  test.each(OWN)('a switch and its way back leave it whole: %j', async (own) => {
    await start(own)
    await apply(addProvider(providers, 'claude', { name: 'two' }))
    await restore('claude')
    expect(env()).toEqual({ ...own, ...other })
  })
})

test('the Gemini CLI goes on with the user’s own key, or else with the login', async () => {
  const settings = '{ "ui": {} }'
  for (const [env, type] of [
    ['GEMINI_API_KEY=mine # own\nGEMINI_MODEL=\n', undefined],
    ['OTHER=1\n', 'oauth-personal'],
  ]) {
    home.write('.gemini/.env', env ?? '')
    for (const isChanged of [false, true]) {
      home.write('.gemini/settings.json', settings)
      await apply(addProvider(providers, 'gemini', { model: 'm' }))
      if (isChanged) home.write('.gemini/settings.json', `${home.read('.gemini/settings.json')}\n`)
      await restore('gemini')
      expect(home.read('.gemini/.env')).toBe(env)
      if (isChanged) expect(JSON.parse(home.read('.gemini/settings.json')).security?.auth.selectedType).toBe(type)
      else expect(home.read('.gemini/settings.json')).toBe(settings)
    }
  }
})

test.each<[Cli, string]>([
  ['claude', '.claude/settings.json'],
  ['gemini', '.gemini/settings.json'],
])('%s: an empty file is as good as none', async (cli, file) => {
  home.write(file, '\n')
  expect((await apply(addProvider(providers, cli, { model: 'm' }))).ok).toBe(true)
  expect((await restore(cli)).ok).toBe(true)
  expect(home.read(file)).toBe('\n')
})

test('Kimi gets nothing with which it wouldn’t start', async () => {
  await apply(addProvider(providers, 'kimi', { model: 'm', kimiType: 'imported', kimiMaxContext: 1e30 }))
  expect(home.read('.kimi-code/config.toml')).toMatch(/type = "openai"[\s\S]*max_context_size = \d+$/m)
})

test('the Gemini CLI reads no project’s .env in place of the provider, and then as before', async () => {
  home.write('.gemini/settings.json', '{"advanced": {"ignoreLocalEnv": false}}')
  await apply(addProvider(providers, 'gemini', { model: 'm' }))
  const settings = () => JSON.parse(home.read('.gemini/settings.json'))
  expect(settings().advanced).toEqual({ ignoreLocalEnv: true })
  home.write('.gemini/settings.json', JSON.stringify({ ...settings(), ui: {} }))
  await restore('gemini')
  expect(settings()).toMatchObject({ advanced: { ignoreLocalEnv: false }, ui: {} })
})

test('only who exports what the Gemini CLI prefers to its files is warned of it', async () => {
  const id = addProvider(providers, 'gemini')
  expect((await apply(id)).detail).toMatch(/新打开的终端生效$/)
  Object.assign(home.environment, { GEMINI_API_KEY: 'sk-own', GEMINI_MODEL: '' })
  expect((await apply(id)).detail).toContain('你导出了 GEMINI_API_KEY，')
})

test('a declared big window brings the tiers and a cap', async () => {
  const { detail } = await apply(addProvider(providers, 'claude', { model: 'flash[1M]' }))
  expect(detail).toBe(
    '已写入 settings.json —— 新打开的终端生效，含分档模型 8 项，自动压缩上限 70 万（已清理其余模型别名键）',
  )
  expect(JSON.parse(home.read('.claude/settings.json')).env).toMatchObject({
    ANTHROPIC_DEFAULT_HAIKU_MODEL: 'flash[1M]',
    ANTHROPIC_DEFAULT_HAIKU_MODEL_NAME: 'flash',
    CLAUDE_CODE_AUTO_COMPACT_WINDOW: '700000',
  })
})

test('without a switch of ours, the way back clears what another tool has set', async () => {
  home.write('.claude/settings.json', '{"env": {"ANTHROPIC_BASE_URL": "x", "ANTHROPIC_API_KEY": "x"}, "hooks": {}}')
  expect((await restore('claude')).detail).toContain('2 个键')
  expect(JSON.parse(home.read('.claude/settings.json'))).toEqual({ hooks: {} })
  expect((await restore('claude')).detail).toBe('当前没有激活的供应商')
})

test('what another tool has set in the place of a provider of ours goes with the second press', async () => {
  await apply(addProvider(providers, 'claude'))
  const env = { ANTHROPIC_BASE_URL: 'https://other.test', ANTHROPIC_AUTH_TOKEN: 'sk-other' }
  home.write('.claude/settings.json', JSON.stringify({ env, hooks: {} }))
  expect(await restore('claude')).toMatchObject({
    status: 'external',
    detail: expect.stringMatching(/^Claude Code 仍在使用 https:\/\/other\.test，没有改动这项设置（[^）]*）$/),
  })
  expect((await restore('claude')).status).toBe('off')
  expect(JSON.parse(home.read('.claude/settings.json'))).toEqual({ hooks: {} })
})

test.each<[Cli, string, string, string]>([
  ['claude', '.claude/settings.json', '{"env": ', '解析失败'],
  ['claude', '.claude/settings.json', '{"env": []}', 'env 段不是对象'],
  ['codex', '.codex/config.toml', "model = 'single'\n", '顶层 model 形态复杂'],
  ['codex', '.codex/config.toml', '"model_provider" = "quoted"\n', '顶层 model_provider 形态复杂'],
  ['kimi', '.kimi-code/config.toml', 'default_model = """\nx"""\n', '顶层 default_model 形态复杂'],
  ['gemini', '.gemini/settings.json', '[]', '.env 也未写'],
])('%s: %s with %j is left alone', async (cli, name, text, reason) => {
  home.write(name, text)
  const result = await apply(addProvider(providers, cli, { model: 'm' }))
  expect(result).toEqual({ ok: false, cli, detail: expect.stringContaining(reason) })
  expect(home.read(name)).toBe(text)
  expect(readdirSync(home.path(name.split('/')[0]!))).toHaveLength(1)
  expect(providers.store.readWriteState(cli)).toBeNull()
})

test.each<[Cli, string, string]>([
  ['claude', 'CLAUDE_CONFIG_DIR', 'moved/settings.json'],
  ['codex', 'CODEX_HOME', 'moved/config.toml'],
  ['gemini', 'GEMINI_CLI_HOME', 'moved/.gemini/.env'],
  ['kimi', 'KIMI_CODE_HOME', 'moved/config.toml'],
])('%s is switched in the folder that %s names', async (cli, variable, file) => {
  home.environment[variable] = home.path('moved')
  await apply(addProvider(providers, cli, { model: 'm' }))
  expect(home.read(file)).toContain('sk-deep')
})

test('what can’t be applied at all', async () => {
  expect((await apply('p-gone')).detail).toMatch(/^供应商不存在/)
  expect((await apply(addProvider(providers, 'codex', { apiKeyPlain: '' }))).detail).toMatch(/^该供应商未配置 API Key/)
  expect((await apply(addProvider(providers, 'kimi'))).detail).toMatch(/^Kimi CLI 必须指定模型名/)
  expect((await switchProvider(providers, null)).ok).toBe(false)
  expect(existsSync(home.path('.codex'))).toBe(false)
})

test.skipIf(process.platform === 'win32')('a settings file keeps its own rights', async () => {
  home.write('.claude/settings.json', '{}')
  chmodSync(home.path('.claude/settings.json'), 0o640)
  await apply(addProvider(providers, 'claude'))
  expect(statSync(home.path('.claude/settings.json')).mode & 0o777).toBe(0o640)
})

test.each([
  [
    'claude',
    '.claude/settings.json',
    '{"env": {"ANTHROPIC_API_KEY": "sk-own"}}',
    `${JSON.stringify({ env: { ANTHROPIC_API_KEY: 'sk-new' } }, null, 2)}\n`,
  ],
  ['codex', '.codex/config.toml', 'model = "own"\n', 'model = "new"\n'],
] as const)(
  '%s gets rid of a provider also on a new computer, which can’t open what was kept',
  async (cli, file, own, next) => {
    home.write(file, own)
    const id = addProvider(providers, cli, { model: 'm' })
    await apply(id)
    home.write(file, `${home.read(file)}\n`)
    home.user = 'new computer'
    providers = await home.open()
    expect((await switchProvider(providers, null, { cli })).detail).toContain('请从')
    expect(home.read(file)).not.toMatch(/deep|kelvaron|"m"/)
    expect(providers.providerSwitch.detectStatus(cli)).not.toBe('active')

    // what he has found again, or written anew, is his own from now on
    home.write(file, next)
    addProvider(providers, cli, { id, model: 'm', apiKeyPlain: 'sk-deep' })
    expect((await switchProvider(providers, id)).status).toBe('active')
    expect((await switchProvider(providers, null, { cli })).status).toBe('off')
    expect(home.read(file)).toBe(next)
  },
)
