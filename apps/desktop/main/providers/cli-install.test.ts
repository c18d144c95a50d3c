import { chmodSync } from 'node:fs'
import { afterEach, beforeEach, describe, expect, test } from 'vitest'
import { agentProgramHandlers } from './agent-program-handlers.ts'
import { AgentPrograms } from './cli-install.ts'
import { openTestHome, type TestHome } from './home.test-support.ts'
import { NodeDownload } from './node-download.ts'
import { TestVendor } from './vendor.test-support.ts'

let home: TestHome
beforeEach(async () => {
  ;({ home } = await openTestHome())
})
afterEach(() => home.remove())

const readEnv = (names: readonly string[]) => names.map((name) => home.environment[name]).find(Boolean)

function openPrograms() {
  home.environment.PATH = `/nowhere:${home.path('bin')}`
  const fallbackFolders = [home.path('elsewhere')]
  return new AgentPrograms({ home: home.folder, environment: home.environment, readEnv, fallbackFolders })
}

function install(name: string, rights = 0o755): void {
  home.write(name, '#!/bin/sh\n')
  chmodSync(home.path(name), rights)
}

describe.skipIf(process.platform === 'win32')('the agents’ programs', () => {
  test('are found on the search path, or where installers put them', async () => {
    const programs = openPrograms()
    install('bin/claude')
    install('bin/codex', 0o644)
    install('bin/gemini/inner')
    install('elsewhere/npm')
    const { runtimes, npmAvailable } = await programs.detectCliRuntimesAsync()
    expect(runtimes.map(({ installed }) => installed)).toEqual(runtimes.map(({ cli }) => cli === 'claude'))
    expect(runtimes[0]).toMatchObject({ via: home.path('bin/claude'), mirrorInstallCommand: '' })
    expect(npmAvailable).toBe(true)
    // whoever starts a terminal now finds npm too
    expect(home.environment.PATH).toBe(`${home.path('elsewhere')}:/nowhere:${home.path('bin')}`)
  })

  test.each([
    '.nvm/versions/node/v24.1.0/bin',
    '.local/share/pnpm/bin',
    'Library/Application Support/fnm/aliases/default/bin',
  ])('are found where only the user’s shell looks, and its choice of versions stays: %s', async (folder) => {
    const programs = openPrograms()
    const { PATH } = home.environment
    install(`${folder}/codex`)
    const { runtimes } = await programs.detectCliRuntimesAsync()
    expect(runtimes[1]?.via).toBe(home.path(`${folder}/codex`))
    expect(home.environment.PATH).toBe(PATH)
  })

  test('are looked for again only when asked, and once for all who ask', async () => {
    const programs = openPrograms()
    const [first, second] = [programs.detectCliRuntimesAsync(), programs.detectCliRuntimesAsync({ refresh: true })]
    expect(second).toBe(first)
    await first
    install('bin/kimi')
    const isThere = async (refresh: boolean) =>
      (await programs.detectCliRuntimesAsync({ refresh })).runtimes[3]?.installed
    expect(await isThere(false)).toBe(false)
    expect(await isThere(true)).toBe(true)
    expect(await isThere(false)).toBe(true)
  })

  test('come from a mirror where the deployment has one', async () => {
    home.environment.MIRROR_REGISTRY = 'https://mirror.test'
    const { runtimes } = await openPrograms().detectCliRuntimesAsync()
    expect(runtimes[1]).toMatchObject({
      installCommand: 'npm install -g @openai/codex',
      mirrorInstallCommand: 'npm install -g @openai/codex --registry=https://mirror.test',
      mirrorConfigCommand: 'npm config set registry https://mirror.test',
    })
    const claude = '@anthropic-ai/claude-code'
    expect(runtimes[0]?.installCommand).toBe(`npm install -g ${claude} --allow-scripts=${claude}`)
  })
})

describe('Node.js, where npm is missing', () => {
  let site: TestVendor
  beforeEach(async () => {
    site = await new TestVendor().open()
  })
  afterEach(() => site.close())

  const index = [
    { version: 'v25.1.0', lts: false },
    { version: 'v24.3.0', lts: 'Krypton' },
    { version: 'v22.1.0', lts: 'Jod' },
  ]

  test.each<[NodeJS.Platform, NodeJS.Architecture, string]>([
    ['win32', 'x64', 'node-v24.3.0-x64.msi'],
    ['darwin', 'arm64', 'node-v24.3.0.pkg'],
    ['linux', 'arm64', 'node-v24.3.0-linux-arm64.tar.xz'],
    ['linux', 'ia32', 'node-v24.3.0-linux-x64.tar.xz'],
  ])('%s on %s: %s', async (platform, arch, file) => {
    site.reply = () => ({ body: JSON.stringify(index) })
    home.environment.NODE_INSTALLER_MIRROR = 'https://mirror.test/node.msi'
    const download = new NodeDownload({ readEnv, platform, arch, site: site.url })
    const info = await download.resolveNodeDownload()
    expect(info).toMatchObject({ source: 'lts-installer', version: 'v24.3.0', url: `${site.url}/dist/v24.3.0/${file}` })
    expect(info.mirrorVersion).toBe(platform === 'win32' ? 'v22.20.0' : undefined)
  })

  test('its page is offered when there is no list, and only that is opened', async () => {
    const download = new NodeDownload({ readEnv, platform: 'linux', site: site.url })
    const page = `${site.url}/zh-cn/download`
    const openExternal = async (url: string) => void home.opened.push(url)
    const handlers = agentProgramHandlers(openPrograms(), download, { openExternal })
    const window = {} as Parameters<typeof handlers.cliProviderRuntimes>[1]
    expect(await handlers.cliProviderRuntimes(undefined, window)).toMatchObject({
      npmAvailable: false,
      nodeDownload: { url: page, source: 'download-page' },
    })
    expect(await handlers.cliProviderOpenNodeDownload({ mirror: true }, window)).toEqual({ ok: true, url: page })
    expect(home.opened).toEqual([page])
    expect(site.paths).toEqual(['GET /dist/index.json'])
  })
})
