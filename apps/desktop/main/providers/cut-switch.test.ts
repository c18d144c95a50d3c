import type * as Files from 'node:fs'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { addProvider, openTestHome, switchProvider, type TestHome } from './home.test-support.ts'
import type { Providers } from './open-providers.ts'

/** How many more file operations succeed. After a crash none does, on a full disk only the next one fails. */
const disk = vi.hoisted(() => ({ left: Number.POSITIVE_INFINITY, isCrash: true }))

vi.mock('node:fs', async (original) => {
  const files = await original<typeof Files>()
  const changing = ['openSync', 'writeFileSync', 'fsyncSync', 'renameSync', 'rmSync', 'mkdirSync'] as const
  const cut = changing.map((name) => {
    const run = files[name] as (...given: unknown[]) => unknown
    const counted = (...given: unknown[]) => {
      // nothing here outlives the power, and waiting for the disk takes long
      if (disk.left-- > 0) return name === 'fsyncSync' ? undefined : run(...given)
      if (!disk.isCrash) disk.left = Number.POSITIVE_INFINITY
      throw new Error(`ENOSPC: ${name}`)
    }
    return [name, counted]
  })
  return { ...files, ...Object.fromEntries(cut) }
})

const OWN = {
  claude: {
    '.claude/settings.json':
      '{\n  // mine\n  "apiKeyHelper": "print-my-key",\n  "env": {"ANTHROPIC_API_KEY": "sk-own", "ANTHROPIC_MODEL": "own"}\n}\n',
  },
  codex: {
    '.codex/config.toml':
      'model = "own" # mine\nmodel_provider = "own"\n[model_providers.own]\nbase_url = "https://own.test"\nexperimental_bearer_token = "sk-own"\n',
  },
  gemini: {
    '.gemini/.env': '# mine\nGEMINI_API_KEY=sk-own\nGEMINI_MODEL=own\n',
    '.gemini/settings.json': '{"model": {"name": "own"}, "ui": {}}',
  },
  kimi: {
    '.kimi-code/config.toml':
      'default_model = "own"\n[providers.own]\nbase_url = "https://own.test"\napi_key = "sk-own"\n[models.own]\nprovider = "own"\nmodel = "own"\n',
  },
}

type Cli = keyof typeof OWN

let home: TestHome
let providers: Providers
beforeEach(async () => {
  // an application that has crashed doesn't try again to save
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  ;({ home, providers } = await openTestHome())
})
afterEach(() => {
  home.remove()
  vi.useRealTimers()
})

describe.each(Object.keys(OWN) as Cli[])('%s', (cli) => {
  const files = Object.entries(OWN[cli])
  const use = (id: string | null) => switchProvider(providers, id, { cli })

  /** From the user's own settings to the first provider, to the second one, and back. */
  const STEPS = ['a', 'b', 'own'] as const

  async function begin(step: number): Promise<() => unknown> {
    home.remove()
    ;({ home, providers } = await openTestHome())
    for (const [name, text] of files) home.write(name, text)
    const ids = ['a', 'b'].map((name) =>
      addProvider(providers, cli, { name, baseUrl: `https://${name}.test`, apiKeyPlain: `sk-${name}`, model: name }),
    )
    const [run, ...before] = [...ids, null].slice(0, step + 1).reverse()
    for (const id of before.reverse()) await use(id!)
    return () => use(run ?? null)
  }

  const isWhole = () => {
    const live = providers.localConfigs.detectLiveConfig(cli)
    return live === undefined || live.baseUrl === `https://${live.apiKeyPlain.replace('sk-', '')}.test`
  }

  test.each([true, false])('is cut at every file operation (crash: %s), and always comes back', async (isCrash) => {
    for (const [step, name] of STEPS.entries()) {
      for (let at = 0; ; at++) {
        const run = await begin(step)
        Object.assign(disk, { left: at, isCrash })
        await run()
        const isCut = disk.left <= 0 || (!isCrash && disk.left === Number.POSITIVE_INFINITY)
        disk.left = Number.POSITIVE_INFINITY
        providers = await home.open()
        const where = `to ${name}, cut at operation ${at}`
        expect(isWhole(), where).toBe(true)
        expect(providers.providerSwitch.detectStatus(cli), where).not.toBe('external')
        await use(null)
        expect(Object.fromEntries(files.map(([file]) => [file, home.read(file)])), where).toEqual(OWN[cli])
        if (!isCut) break
      }
    }
  })

  test('what its user has chosen by hand since a crash stays', async () => {
    for (let at = 0; ; at++) {
      const run = await begin(1)
      Object.assign(disk, { left: at, isCrash: true })
      await run()
      const isCut = disk.left <= 0
      disk.left = Number.POSITIVE_INFINITY
      for (const [name, text] of files) home.write(name, text)
      providers = await home.open()
      await switchProvider(providers, null, { cli: 'nobody' as never }) // waits for its turn
      expect(Object.fromEntries(files.map(([file]) => [file, home.read(file)])), `cut at operation ${at}`).toEqual(
        OWN[cli],
      )
      if (!isCut) break
    }
  })
})

test('an entry takes its key along, also where the switch away from it was cut off and is not done yet', async () => {
  for (let at = 0; ; at++) {
    home.remove()
    ;({ home, providers } = await openTestHome())
    const [a, b] = ['a', 'b'].map((name) => addProvider(providers, 'claude', { name, apiKeyPlain: `sk-${name}` }))
    await switchProvider(providers, a!)
    Object.assign(disk, { left: at, isCrash: true })
    await switchProvider(providers, b!)
    const isCut = disk.left <= 0
    disk.left = Number.POSITIVE_INFINITY
    await providers.handlers.cliProviderDelete(a!, undefined as never)
    expect(home.read('.claude/settings.json'), `cut at operation ${at}`).not.toContain('sk-a')
    if (!isCut) break
  }
})

test('a switch that is cut while an agent from before the way back still runs leaves nothing of that way back', async () => {
  const [[file, own]] = Object.entries(OWN.claude) as [[string, string]]
  for (let at = 0; ; at++) {
    home.remove()
    ;({ home, providers } = await openTestHome())
    home.write(file, own)
    home.readers = [{ pid: process.pid, environment: {} }]
    const [a, b] = ['a', 'b'].map((name) => addProvider(providers, 'claude', { name }))
    for (const id of [a!, null]) await switchProvider(providers, id, { cli: 'claude' })
    expect(home.read(file)).toContain('"ANTHROPIC_BASE_URL": ""')
    Object.assign(disk, { left: at, isCrash: true })
    await switchProvider(providers, b!)
    const isCut = disk.left <= 0
    disk.left = Number.POSITIVE_INFINITY
    home.readers = []
    home.write(file, home.read(file).replace('{', '{"theme": "dark",'))
    providers = await home.open()
    await switchProvider(providers, null, { cli: 'claude' })
    const left = JSON.parse(home.read(file).replace('// mine', ''))
    const env = { ANTHROPIC_API_KEY: 'sk-own', ANTHROPIC_MODEL: 'own' }
    expect(left, `cut at operation ${at}`).toEqual({ theme: 'dark', apiKeyHelper: 'print-my-key', env })
    if (!isCut) break
  }
})
