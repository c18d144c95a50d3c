import { execFileSync } from 'node:child_process'
import { chmodSync, lstatSync, mkdirSync, readdirSync, renameSync, rmSync, statSync, symlinkSync } from 'node:fs'
import { dirname } from 'node:path'
import { CLI_KINDS } from '@kelvaron/shared'
import { afterEach, beforeEach, describe, expect, test } from 'vitest'
import { addProvider, FILES, openTestHome, switchProvider, type TestHome } from './home.test-support.ts'
import type { Providers } from './open-providers.ts'

let home: TestHome
let providers: Providers
beforeEach(async () => {
  ;({ home, providers } = await openTestHome())
})
afterEach(() => home.remove())

const git = (folder: string, ...args: string[]) =>
  execFileSync('git', args, { cwd: home.path(folder), stdio: 'ignore' })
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
  test.each(CLI_KINDS)('%s: a link stays a link, and its file stays for the owner only', async (cli) => {
    home.write('dotfiles/settings', cli === 'claude' ? '{}' : '')
    chmodSync(home.path('dotfiles/settings'), 0o600)
    link(FILES[cli], '../dotfiles/settings')
    await switchProvider(providers, addProvider(providers, cli, { model: 'm' }))
    expect(filesWithKey()).toEqual(['dotfiles/settings'])
    await switchProvider(providers, null, { cli })
    expect(lstatSync(home.path(FILES[cli])).isSymbolicLink()).toBe(true)
    expect(statSync(home.path('dotfiles/settings')).mode & 0o777).toBe(0o600)
  })

  const SETTINGS = FILES.claude
  const FILE = 'dotfiles/claude/settings.json'
  const LAYOUTS: readonly (readonly [string, () => void, string])[] = [
    [
      'a linked file',
      () => {
        home.write(FILE, '{}')
        git('dotfiles', 'init', '--quiet')
        link(SETTINGS, `../${FILE}`)
      },
      FILE,
    ],
    [
      'a file that isn’t there yet, in a linked folder',
      () => {
        mkdirSync(home.path('dotfiles/claude'), { recursive: true })
        git('dotfiles', 'init', '--quiet')
        link('.claude', 'dotfiles/claude')
      },
      FILE,
    ],
    [
      'a file that the repository ignores',
      () => {
        home.write(FILE, '{}')
        home.write('dotfiles/.gitignore', 'settings.json\n')
        git('dotfiles', 'init', '--quiet')
        link(SETTINGS, `../${FILE}`)
      },
      '',
    ],
    ['a home folder in which somebody once made a repository', () => git('.', 'init', '--quiet'), ''],
    [
      'a home folder whose repository ignores all but what was added',
      () => {
        home.write(SETTINGS, '{}')
        home.write('.gitignore', '*\n')
        git('.', 'init', '--quiet')
        git('.', 'add', '--force', SETTINGS)
      },
      SETTINGS,
    ],
    [
      'a bare repository for the home folder',
      () => {
        home.write(SETTINGS, '{}')
        git('.', 'init', '--quiet', '--bare', '.cfg')
        git('.', '--git-dir=.cfg', '--work-tree=.', 'add', SETTINGS)
      },
      SETTINGS,
    ],
  ]

  test.each(LAYOUTS)('%s: who has to know that a key stands there is told so', async (_layout, prepare, file) => {
    prepare()
    const [one, two] = ['one', 'two'].map((name) => addProvider(providers, 'claude', { name }))
    const told = file && `；密钥写进了 git 仓库里的 ~/${file}，提交前请先恢复官方配置`
    const says = async (id: string | null) => (await switchProvider(providers, id, { cli: 'claude' })).also ?? ''
    expect(await says(one!)).toBe(told)
    // it knows already
    expect(await says(two!)).toBe('')
    expect(await says(null)).toBe('')
    expect(await says(two!)).toBe(told)
  })

  test('no program is started that a repository names', async () => {
    LAYOUTS[0]?.[1]()
    git('dotfiles', 'add', '.')
    home.write('watch', '#!/bin/sh\ntouch "$0-was-started"\n')
    execFileSync('chmod', ['+x', home.path('watch')])
    git('dotfiles', 'config', 'core.fsmonitor', home.path('watch'))
    expect((await switchProvider(providers, addProvider(providers, 'claude'))).also).toContain(FILE)
    expect(readdirSync(home.folder)).not.toContain('watch-was-started')
    git('dotfiles', 'status')
    expect(readdirSync(home.folder)).toContain('watch-was-started')
  })

  // Kimi does so when its user chooses a model, and many editors do
  test.each(CLI_KINDS)('%s: a link that a file has replaced leaves no key behind', async (cli) => {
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
