import { appendFileSync, mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { CLI_KINDS, type CliKind } from '@kelvaron/shared'
import * as dotenv from 'dotenv'
import * as toml from 'smol-toml'
import { afterEach, beforeEach, describe, expect, test } from 'vitest'
import { addProvider, FILES, openTestHome, switchProvider, type TestHome } from './home.test-support.ts'
import type { Providers } from './open-providers.ts'

let home: TestHome
let providers: Providers
beforeEach(async () => {
  ;({ home, providers } = await openTestHome())
})
afterEach(() => home.remove())

/** With the parsers that the agents use. */
function parseAs(cli: CliKind, text: string): unknown {
  if (cli === 'gemini') return dotenv.parse(text)
  const plain = text.replace(/^\uFEFF/, '')
  return cli === 'claude' ? JSON.parse(plain) : toml.parse(plain)
}

const TOML = `# mine
  model = "gpt-5"
"quoted key" = 'C:\\dir' # why
prompt = """
[model_providers.not-a-table]
model = "no key"
# Rules """
list = [
  "[a]", # ]
]

# the local server
[model_providers.local]
base_url = "http://127.0.0.1/v1"
query_params = { a = "}" }

[projects."/home/ann/a.b"]
trust_level = "trusted"`

const TEXTS: readonly (readonly [CliKind, string, string])[] = [
  [
    'claude',
    'tabs and bare numbers',
    '{\n\t"env": {"CLAUDE_CODE_AUTO_COMPACT_WINDOW": 9, "ANTHROPIC_MODEL": "a\\u00e9"},\n\t"x": 1.50\n}',
  ],
  ['codex', 'texts of several lines, comments, quoted keys', TOML],
  [
    'codex',
    'tables before their parent',
    '[model_providers.a.http_headers]\nx = "1"\n\n[model_providers.a]\nbase_url = "x"\n',
  ],
  [
    'kimi',
    'tabs',
    'default_model\t=\t"p/m"\n\n[providers."p"]\n\ttype = "kimi"\n[models."p/m"]\n\tprovider = "p" # mine\n',
  ],
  [
    'gemini',
    'comments, quotes, doubled keys',
    'GEMINI_API_KEY=old\n# mine\nexport GEMINI_API_KEY="own" # key\nGOOGLE_X=a#b\nA=\'b\'\n',
  ],
  ['gemini', 'a key of several lines', 'GOOGLE_PEM="-----BEGIN-----\nA=b\n-----END-----"\nGEMINI_MODEL: `pro`\nB=1'],
]

describe.each(TEXTS)('%s: %s', (cli, _name, text) => {
  const forms: readonly (readonly [string, string])[] = [
    ['as it is', text],
    ['from Windows', text.replaceAll('\n', '\r\n')],
    ['with a byte order mark', `\uFEFF${text}`],
  ]

  const switchTwiceAndBack = async (meanwhile: () => void) => {
    const first = addProvider(providers, cli, { model: 'deep-1[1m]', apiKeyPlain: 'sk "1" \\' })
    const second = addProvider(providers, cli, { model: cli === 'kimi' ? 'deep-1' : '', baseUrl: 'https://b.test' })
    expect(await switchProvider(providers, first)).toMatchObject({ ok: true, status: 'active' })
    expect(JSON.stringify(parseAs(cli, home.read(FILES[cli])))).toContain(JSON.stringify('sk "1" \\'))
    expect(await switchProvider(providers, second)).toMatchObject({ ok: true, status: 'active' })
    meanwhile()
    const { detail, also = '' } = await switchProvider(providers, null, { cli })
    const own = cli === 'kimi' ? '你原来的设置（p/m）' : '官方默认'
    expect(detail).toBe(`已恢复${own} —— 新打开的终端生效${also}`)
  }

  test.each(forms)('%s: comes back word for word', async (_form, before) => {
    home.write(FILES[cli], before)
    await switchTwiceAndBack(() => {})
    expect(home.read(FILES[cli])).toBe(before)
  })

  // JSON can't be added to at its end; it has a test of its own below
  if (cli === 'claude') return
  test.each(forms)('%s: says the same, and keeps what came to it meanwhile', async (_form, before) => {
    home.write(FILES[cli], before)
    await switchTwiceAndBack(() =>
      appendFileSync(home.path(FILES[cli]), cli === 'gemini' ? 'NEW=1\n' : '\n[new]\na = 1\n'),
    )
    const added = cli === 'gemini' ? { NEW: '1' } : { new: { a: 1 } }
    expect(parseAs(cli, home.read(FILES[cli]))).toEqual({ ...(parseAs(cli, before) as object), ...added })
  })
})

test('comments in JSON come back too, and hooks that came meanwhile stay', async () => {
  const text = '{\n  // mine\n  "env": {"ANTHROPIC_MODEL": "own",}, /* end */\n}\n'
  home.write(FILES.claude, text)
  const id = addProvider(providers, 'claude')
  await switchProvider(providers, id)
  await switchProvider(providers, null, { cli: 'claude' })
  expect(home.read(FILES.claude)).toBe(text)

  await switchProvider(providers, id)
  home.write(FILES.claude, JSON.stringify({ ...JSON.parse(home.read(FILES.claude)), hooks: { Stop: [] } }))
  await switchProvider(providers, null, { cli: 'claude' })
  expect(JSON.parse(home.read(FILES.claude))).toEqual({ env: { ANTHROPIC_MODEL: 'own' }, hooks: { Stop: [] } })
})

test.each<[CliKind, string, string]>([
  ['codex', 'model_providers = { local = { base_url = "x" } }\n', 'model_providers 写成了值'],
  ['codex', '[[model_providers]]\nname = "x"\n', 'model_providers 写成了 [[数组表]]'],
  ['kimi', 'providers = { p = { type = "kimi" } }\n', 'providers 写成了值'],
  ['kimi', '[providers.p]\n[[models]]\nname = "x"\n', 'models 写成了 [[数组表]]'],
])('%s: %j is refused by name and stays', async (cli, text, reason) => {
  home.write(FILES[cli], text)
  const result = await switchProvider(providers, addProvider(providers, cli, { model: 'm' }))
  expect(result).toMatchObject({ ok: false, detail: expect.stringContaining(reason) })
  expect(home.read(FILES[cli])).toBe(text)
})

test.each(CLI_KINDS)('%s: another encoding than UTF-8 is refused and stays', async (cli) => {
  const bytes = Buffer.from([0x23, 0xd6, 0xd0, 0x0a]) // a comment in GBK
  home.write(FILES[cli], '')
  writeFileSync(home.path(FILES[cli]), bytes)
  const result = await switchProvider(providers, addProvider(providers, cli, { model: 'm' }))
  expect(result).toMatchObject({ ok: false, detail: expect.stringContaining('UTF-8') })
  expect(home.read(FILES[cli])).toBe(bytes.toString())
})

describe('a switch that can’t be written', () => {
  /** Takes the place of the file that comes before the new one, as a full disk or a locked folder would. */
  const block = (name: string) => mkdirSync(home.path(`${name}.kelvaron-tmp/x`), { recursive: true })

  test.each<[CliKind, string]>([
    ['claude', FILES.claude],
    ['codex', FILES.codex],
    ['gemini', FILES.gemini],
    ['gemini', '.gemini/settings.json'],
    ['kimi', FILES.kimi],
  ])('%s: when %s stays, everything stays', async (cli, blocked) => {
    const old = cli === 'claude' ? '{"env": {}}' : cli === 'gemini' ? 'GEMINI_API_KEY=own\n' : 'a = 1\n'
    home.write(FILES[cli], old)
    block(blocked)
    const result = await switchProvider(providers, addProvider(providers, cli, { model: 'm' }))
    expect(result).toMatchObject({ ok: false, detail: expect.stringMatching(new RegExp(`^${cli} 切换失败：`)) })
    expect(result.detail).not.toContain('sk-')
    expect(home.read(FILES[cli])).toBe(old)
    expect(providers.store.readWriteState(cli)).toBeNull()

    rmSync(home.path(`${blocked}.kelvaron-tmp`), { recursive: true })
    await switchProvider(providers, addProvider(providers, cli, { model: 'm' }))
    await switchProvider(providers, null, { cli })
    expect(home.read(FILES[cli])).toBe(old)
  })

  test('a line break in a value would make a second line in .env', async () => {
    const id = addProvider(providers, 'gemini', { model: 'm\nGOOGLE_CLOUD_PROJECT=x' })
    expect((await switchProvider(providers, id)).detail).toMatch(/^gemini 切换失败：GEMINI_MODEL/)
  })
})
