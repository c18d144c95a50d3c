import { mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { parse } from 'dotenv'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import {
  backupFile,
  envGetValue,
  envKeys,
  envRemoveKeys,
  envSetKey,
  parseJsonLoose,
  scanHeader,
  splitLines,
  tomlEscape,
  tomlGetSectionKey,
  tomlGetTopKey,
  tomlIndex,
  tomlRemoveSection,
  tomlReplaceSection,
  tomlSetTopKey,
  tomlUnescape,
} from './cli-config-io.ts'

describe('JSON as people write it', () => {
  test.each([
    ['comments and trailing commas', '{ // a\n "a": [1, 2, /* b */ ], /* c */\n}', { a: [1, 2] }],
    [
      'the same inside texts',
      '{"url": "http://x/*y*/", "b": "a,}", "q": "\\"//", }',
      { url: 'http://x/*y*/', b: 'a,}', q: '"//' },
    ],
    ['a byte order mark', '\uFEFF{"a": 1}', { a: 1 }],
  ])('%s', (_name, text, value) => expect(parseJsonLoose(text)).toEqual(value))

  test('what stays invalid is nobody’s to rewrite', () => {
    const warn = vi.spyOn(console, 'warn').mockReturnValueOnce()
    expect(parseJsonLoose('{"ANTHROPIC_AUTH_TOKEN": sk-secret"}')).toBeNull()
    expect(warn.mock.lastCall).toEqual(['[CliConfig] JSON 解析失败（调用方应跳过改写）:', "Unexpected token 's'"])
  })
})

/** A grown file: prompt texts and lists that look like headers and keys. */
const CODEX = `# my settings
model = "gpt-5"  # the fast one
instructions = """
[Rules]
model_provider = "not a key"
"""
notify = [
  "notify-send",
]

# where the work is done
[projects."/home/ann/a.b"]
trust_level = "trusted"
note = '''
[not a table]
'''
# the local server
[model_providers.local]
base_url = "http://127.0.0.1/v1"
`

describe('TOML', () => {
  const lines = splitLines(CODEX)

  test('lines inside multi-line values are neither headers nor keys', () => {
    expect(tomlIndex(lines).sections.map((section) => section.name)).toEqual([
      'projects./home/ann/a.b',
      'model_providers.local',
    ])
    expect(tomlGetTopKey(lines, 'model_provider')).toBeNull()
    const edited = tomlSetTopKey(lines, 'model_provider', 'mine')?.join('\n')
    expect(edited).toBe(CODEX.replace('\n\n# where the work', '\nmodel_provider = "mine"\n\n# where the work'))
  })

  test.each([
    ['single quotes', "model = 'a'"],
    ['a quoted key', '"model" = "a"'],
    ['a dotted key', 'model.name = "a"'],
    ['a multi-line text', 'model = """a"""'],
  ])('%s can’t be rewritten safely', (_name, line) => {
    expect(tomlGetTopKey([line], 'model')).toEqual({ index: 0, value: null })
    expect(tomlSetTopKey([line], 'model', 'b')).toBeNull()
  })

  test.each([
    ['an empty file', '', 'k = "v"'],
    ['a file that begins with a table', '[a]\nx = 1', 'k = "v"\n\n[a]\nx = 1'],
    ['blank lines before the first table', 'a = 1\n\n\n[a]', 'a = 1\nk = "v"\n\n\n[a]'],
    ['a file without tables', 'a = 1\n', 'a = 1\nk = "v"\n'],
    ['a longer key with the same beginning', 'kk = "x"\n', 'kk = "x"\nk = "v"\n'],
    ['the place of an old one, before its comment', 'k = "x" # "mine"\n', 'k = "v" # "mine"\n'],
  ])('a new top-level key in %s', (_name, before, after) => {
    expect(tomlSetTopKey(splitLines(before), 'k', 'v')?.join('\n')).toBe(after)
  })

  test('a replaced or removed table takes no comment and no other line along', () => {
    const body = ['[projects."/home/ann/a.b"]', 'trust_level = "untrusted"']
    const replaced = tomlReplaceSection(lines, 'projects./home/ann/a.b', body)?.join('\n')
    expect(replaced).toContain('"untrusted"\n\n# the local server\n[model_providers.local]')
    const removed = tomlRemoveSection(lines, 'projects./home/ann/a.b')?.join('\n')
    expect(removed).toContain('# where the work is done\n# the local server\n[model_providers.local]')
  })

  test('appending a table and removing it again gives the old file', () => {
    const added = tomlReplaceSection(lines, 'model_providers.mine', ['[model_providers.mine]', 'base_url = "x"']) ?? []
    expect(added.join('\n')).toBe(`${CODEX}\n[model_providers.mine]\nbase_url = "x"\n`)
    expect(tomlGetSectionKey(added, 'model_providers.mine', 'base_url')).toBe('x')
    expect(tomlRemoveSection(added, 'model_providers.mine')?.join('\n')).toBe(CODEX)
  })

  test('one of several tables of a name is refused', () => {
    expect(tomlReplaceSection(['[[a.b]]'], 'a.b', ['[a.b]'])).toBeNull()
    expect(tomlRemoveSection(['[[ a . "b" ]]'], 'a.b')).toBeNull()
  })

  test.each([
    ['  [x] # note', { path: ['x'], isArray: false }],
    ['["a]b" . \'c.d\']', { path: ['a]b', 'c.d'], isArray: false }],
    ['[x] y', null],
    ['[x', null],
    ['[[x]', null],
  ])('header line %s', (line, header) => expect(scanHeader(line)).toEqual(header))

  test('any text survives escaping', () => {
    const text = 'C:\\new\\table "q"\n\t\u0001\u001b中😀'
    expect(tomlEscape(text)).not.toMatch(/[\u0000-\u001f]/)
    expect(tomlUnescape(tomlEscape(text))).toBe(text)
    expect(tomlUnescape('\\u4e2d\\U0001F600')).toBe('中😀')
  })
})

describe('dotenv', () => {
  const lines = splitLines(`# keys
export GEMINI_API_KEY="own" # mine
PLAIN=abc#1  # why
GOOGLE_PEM="-----BEGIN-----
A=b
-----END-----"
yaml: 'a b'
GEMINI_API_KEY=last`)

  test('is read as the agents read it', () => {
    const read = Object.fromEntries(envKeys(lines).map((key) => [key, envGetValue(lines, key)]))
    expect(read).toEqual(parse(lines.join('\n')))
    expect(read).toMatchObject({
      GEMINI_API_KEY: 'last',
      PLAIN: 'abc',
      GOOGLE_PEM: '-----BEGIN-----\nA=b\n-----END-----',
    })
  })

  test('a value of several lines goes and comes back whole', () => {
    const without = envRemoveKeys(lines, (key) => key === 'GOOGLE_PEM')
    expect(without.join('\n')).not.toMatch(/BEGIN|A=b|END/)
    const pem = envGetValue(lines, 'GOOGLE_PEM') ?? ''
    const back = envSetKey(envSetKey(without, 'GOOGLE_PEM', pem), 'GOOGLE_PEM', pem)
    expect(back.join('\n')).toBe(`${without.join('\n')}\nGOOGLE_PEM="${pem}"`)
  })

  test.each(['plain', 'two words', 'a#b', `it's`, '{"a": "b\\c"}', `"both" it's`, 'a\\', '#', ''])('%j', (value) => {
    const changed = envSetKey(lines, 'GEMINI_API_KEY', value).join('\n')
    expect(parse(changed)).toEqual({ ...parse(lines.join('\n')), GEMINI_API_KEY: value })
  })

  test('what no quote marks can hold is refused', () => {
    expect(() => envSetKey(lines, 'GEMINI_API_KEY', '"\'` #')).toThrow('GEMINI_API_KEY 的值无法写进 .env')
  })
})

describe('backups', () => {
  let folder: string
  beforeEach(() => {
    folder = mkdtempSync(join(tmpdir(), 'cli-config-'))
  })
  afterEach(() => rmSync(folder, { recursive: true, force: true }))

  test('the five newest of each file are kept, for the owner only', () => {
    for (const name of ['settings.json', 'config.toml']) writeFileSync(join(folder, name), name)
    backupFile(join(folder, 'config.toml'), new Date('2026-01-02T03:04:05Z'))
    for (let second = 0; second < 6; second++) {
      backupFile(join(folder, 'settings.json'), new Date(Date.UTC(2026, 0, 2, 3, 4, second)))
    }
    const copies = readdirSync(folder).filter((name) => name.includes('-bak-'))
    expect(copies).toEqual([
      'config.toml.kelvaron-bak-20260102030405',
      ...[1, 2, 3, 4, 5].map((second) => `settings.json.kelvaron-bak-2026010203040${second}`),
    ])
    const copy = join(folder, copies[5] ?? '')
    expect(readFileSync(copy, 'utf8')).toBe('settings.json')
    if (process.platform !== 'win32') expect(statSync(copy).mode & 0o777).toBe(0o600)
  })
})
