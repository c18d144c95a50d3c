import { execFileSync, spawnSync } from 'node:child_process'
import { existsSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { findBrowser, findProgram } from '../apps/desktop/main/host/chromium/find-browser.ts'

const electronFolder = join(import.meta.dirname, '../node_modules/electron')

export const hasDisplay = process.platform !== 'linux' || Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY)

/** Electron's program, if it can start here. Its package comes without it and fetches it on request. */
export function electronProgram(): string | undefined {
  const program = provideElectron()
  const missing = program ? missingLibraries(program) : []
  if (missing.length) {
    console.log(`Electron can't start here without ${missing.join(', ')}; an installed browser draws the windows.`)
    console.log('  Debian and Ubuntu have them in: libgtk-3-0 libnss3 libgbm1 libasound2')
    return undefined
  }
  const helper = program && findForbiddenSandbox(program)
  if (!helper) return program
  console.log("This system forbids Electron's sandbox, so an installed browser draws the windows. To mend it:")
  console.log(`  sudo chown root:root '${helper}' && sudo chmod 4755 '${helper}'`)
  return undefined
}

/** Slim desktops and WSL come without some. */
function missingLibraries(program: string): string[] {
  if (process.platform !== 'linux') return []
  const { stdout } = spawnSync('ldd', [program], { encoding: 'utf8' })
  return [...(stdout ?? '').matchAll(/^\s*(\S+) => not found/gm)].map(([, name = '']) => name)
}

/**
 * Electron shuts its pages in with namespaces of the user's own, which newer Ubuntu forbids, or else with a helper that
 * must belong to root. Answers the helper where neither works.
 */
function findForbiddenSandbox(program: string): string | undefined {
  if (process.platform !== 'linux' || process.getuid?.() === 0) return undefined
  const helper = join(dirname(program), 'chrome-sandbox')
  const stats = statSync(helper, { throwIfNoEntry: false })
  if (stats?.uid === 0 && (stats.mode & 0o7777) === 0o4755) return undefined
  const isSetTo = (name: string, value: string) => {
    const file = join('/proc/sys/kernel', name)
    return existsSync(file) && readFileSync(file, 'utf8').trim() === value
  }
  const isForbidden = isSetTo('apparmor_restrict_unprivileged_userns', '1') || isSetTo('unprivileged_userns_clone', '0')
  return isForbidden ? helper : undefined
}

/** Nobody who has another way to see the windows waits longer than this for a bad line. */
const DOWNLOAD_LIMIT_MS = 3 * 60_000
const HOW_TO_FETCH =
  '`npx install-electron` fetches it; ELECTRON_MIRROR=<address of a mirror> takes it from somewhere nearer.'

/** Where an installed browser can stand in, a download that has failed isn't repeated at every start. */
function provideElectron(): string | undefined {
  const found = findElectron()
  const failedFile = join(electronFolder, '.install-failed')
  const browser = findBrowser()
  if (found || process.env.CI || !existsSync(electronFolder) || (browser && existsSync(failedFile))) return found

  const patience = browser ? `, for at most ${DOWNLOAD_LIMIT_MS / 60_000} minutes` : ''
  console.log(`Fetching Electron's program, which draws the windows (some 110 MB)${patience}`)
  const { status } = spawnSync(process.execPath, [join(electronFolder, 'install.js')], {
    stdio: ['ignore', 'inherit', 'inherit'],
    // npm takes the proxy that the environment names by itself
    env: { ...process.env, ELECTRON_GET_USE_PROXY: '1' },
    ...(browser && { timeout: DOWNLOAD_LIMIT_MS }),
  })
  if (status !== 0) {
    if (browser) writeFileSync(failedFile, '')
    console.log(`Electron's program could not be fetched. ${HOW_TO_FETCH}`)
    if (browser) console.log('Until then an installed browser draws the windows.')
  }
  return findElectron()
}

/** Importing the package would start a download where the program is missing. */
function findElectron(): string | undefined {
  const pathFile = join(electronFolder, 'path.txt')
  if (!existsSync(pathFile)) return undefined
  const folder = process.env.ELECTRON_OVERRIDE_DIST_PATH || join(electronFolder, 'dist')
  const program = join(folder, readFileSync(pathFile, 'utf8'))
  return existsSync(program) ? program : undefined
}

/** Makes sure of a browser that can draw the windows, of Chinese letters in it, and of `ssh`. */
export function provideBrowser(): void {
  const missing = missingPackages()
  if (!missing.length) return
  const command = `apt-get install -y ${missing.join(' ')}`

  if (process.getuid?.() === 0 && findProgram('apt-get')) {
    console.log(command)
    const options = { stdio: 'inherit', env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' } } as const
    spawnSync('apt-get', ['update', '-q'], options)
    spawnSync('apt-get', ['install', '-y', '-q', '--no-install-recommends', ...missing], options)
  }
  if (!findBrowser()) {
    console.error(`Pelora needs Electron, or else Chromium, Chrome or Edge, to draw its windows. ${HOW_TO_FETCH}`)
    console.error(`Or take a browser. ${howToInstall(command)}`)
    process.exit(1)
  }
  const stillMissing = missingPackages()
  if (stillMissing.length) console.log(`Something is missing: ${stillMissing.join(', ')}. ${howToInstall(command)}`)
}

function missingPackages(): string[] {
  return [
    ...(findBrowser() ? [] : ['chromium']),
    ...(hasChineseFont() ? [] : ['fonts-noto-cjk']),
    ...(findProgram('ssh') ? [] : ['openssh-client']),
  ]
}

/** Other systems bring such a font with them. */
function hasChineseFont(): boolean {
  if (process.platform !== 'linux') return true
  try {
    return execFileSync('fc-list', [':lang=zh-cn', 'family'], { encoding: 'utf8' }).trim() !== ''
  } catch {
    // fontconfig comes with the browser
    return false
  }
}

function howToInstall(command: string): string {
  return findProgram('apt-get') ? `Install it with: sudo ${command}` : 'Please install it and start again.'
}
