import { lstatSync, mkdirSync, readdirSync, renameSync, rmSync, symlinkSync } from 'node:fs'
import { dirname } from 'node:path'
import { afterEach, beforeEach, describe, expect, test } from 'vitest'
import { addProvider, openTestHome, switchProvider, type TestHome } from './home.test-support.ts'
import type { Providers } from './open-providers.ts'

let home: TestHome
let providers: Providers
beforeEach(async () => {
  ;({ home, providers } = await openTestHome())
})
afterEach(() => home.remove())

const FILES = {
  claude: '.claude/settings.json',
  codex: '.codex/config.toml',
  gemini: '.gemini/.env',
  kimi: '.kimi-code/config.toml',
} as const
type Cli = keyof typeof FILES

const link = (name: string, target: string) => {
  mkdirSync(dirname(home.path(name)), { recursive: true })
  symlinkSync(target, home.path(name))
}
/** Pelora's own folder holds the keys of all providers, and protects them. */
const filesWithKey = () =>
  readdirSync(home.folder, { recursive: true, encoding: 'utf8' }).filter(
    (name) => !/^data\b|(^|\/)\.git\//.test(name) && lstatSync(home.path(name)).isFile() && /sk-/.test(home.read(name)),
  )

describe.skipIf(process.platform === 'win32')('settings that are linked into a repository', () => {
  // Kimi does so when its user chooses a model, and many editors do
  test.each(Object.keys(FILES) as Cli[])('%s: a link that a file has replaced leaves no key behind', async (cli) => {
    const file = FILES[cli]
    const own = cli === 'claude' ? '{ "env": {} }' : '# mine\n'
    home.write('dotfiles/settings', own)
    link(file, '../dotfiles/settings')
    const replaceLink = () => {
      const text = home.read(file)
      rmSync(home.path(file))
      home.write(file, text)
    }
    const moveAndLink = () => {
      renameSync(home.path(file), home.path('dotfiles/settings'))
      link(file, '../dotfiles/settings')
    }
    const [one, two] = ['one', 'two'].map((name) =>
      addProvider(providers, cli, { name, model: name, apiKeyPlain: `sk-${name}` }),
    )
    // to another provider, and then back
    for (const next of [two!, null]) {
      await switchProvider(providers, one!)
      replaceLink()
      await switchProvider(providers, next, { cli })
      expect(filesWithKey()).toEqual(next ? [file] : [])
      expect(home.read('dotfiles/settings')).toBe(own)
      moveAndLink()
      await switchProvider(providers, null, { cli })
      expect(filesWithKey()).toEqual([])
      expect(home.read(file)).toBe(own)
    }
  })
})
