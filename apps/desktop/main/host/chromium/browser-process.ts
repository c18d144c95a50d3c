import { type ChildProcess, spawn } from 'node:child_process'
import { mkdirSync, readlinkSync, rmSync, writeFileSync } from 'node:fs'
import { hostname } from 'node:os'
import { join } from 'node:path'
import type { Readable, Writable } from 'node:stream'
import { setTimeout as wait } from 'node:timers/promises'
import { withOwnHandles } from '../../kit/own-handles.ts'
import { readProc } from '../../kit/running-programs.ts'
import { DevTools } from './devtools.ts'

const UNWANTED_FEATURES = [
  'Translate',
  'MediaRouter',
  'OptimizationHints',
  'OptimizationGuideModelDownloading',
  'NetworkTimeServiceQuerying',
  'AutofillServerCommunication',
  'CertificateTransparencyComponentUpdater',
  // pages for an address bar that nobody sees; they cost seconds of work at every start
  'PreloadTopChromeWebUI',
  'WebUIOmniboxPopup',
  'WebUIOmniboxAimPopup',
  'WebUIOmniboxFullPopup',
]

const FLAGS = [
  '--no-first-run',
  '--no-default-browser-check',
  '--no-service-autorun',
  '--no-pings',
  '--disable-sync',
  '--disable-background-networking',
  '--disable-component-update',
  '--disable-client-side-phishing-detection',
  '--disable-domain-reliability',
  '--disable-default-apps',
  '--disable-extensions',
  '--disable-breakpad',
  '--disable-search-engine-choice-screen',
  '--disable-session-crashed-bubble',
  '--hide-crash-restore-bubble',
  '--metrics-recording-only',
  '--disable-component-extensions-with-background-pages',
  '--allow-browser-signin=false',
  `--disable-features=${UNWANTED_FEATURES.join()}`,
  // what still calls home finds nobody
  `--host-resolver-rules=${['google.com', 'googleapis.com', 'gvt1.com'].map((host) => `MAP *.${host} ~NOTFOUND`).join()}`,
  // no question for a key ring at every start
  '--password-store=basic',
  '--use-mock-keychain',
  // hidden and covered pages keep their timers
  '--disable-backgrounding-occluded-windows',
  '--disable-renderer-backgrounding',
  '--disable-background-timer-throttling',
  '--autoplay-policy=no-user-gesture-required',
  '--lang=zh-CN',
  // a date field follows the language of its page, not that of the system
  '--enable-blink-features=LangAttributeAwareFormControlUI',
]

/** A browser that was ended with its main process needs a moment to let go of its profile. */
const PROFILE_RELEASE_MS = 3000

interface BrowserOptions {
  readonly program: string
  readonly profileFolder: string
  readonly headless: boolean
  readonly flags?: readonly string[]
}

/** The browser that draws our windows. It ends when this process does, because its pipe closes. */
export class BrowserProcess {
  readonly devtools: DevTools
  readonly ended: Promise<{ code: number | null; signal: string | null }>
  readonly #child: ChildProcess

  private constructor(child: ChildProcess) {
    this.#child = child
    this.devtools = new DevTools(child.stdio[3] as Writable, child.stdio[4] as Readable)
    this.ended = new Promise((resolve) => {
      child.once('error', () => resolve({ code: null, signal: null }))
      child.once('exit', (code, signal) => resolve({ code, signal }))
    })
    void this.ended.then(() => this.devtools.close())
  }

  static async start({ program, profileFolder, headless, flags = [] }: BrowserOptions): Promise<BrowserProcess> {
    const profile = await findProfile(profileFolder)
    prepareProfile(profile)
    const runsAsRoot = process.getuid?.() === 0
    const args = [
      ...FLAGS,
      ...(headless ? ['--headless=new'] : []),
      // the browser refuses to run as root with its sandbox; `test-type` hides its warning bar about that
      ...(runsAsRoot ? ['--no-sandbox', '--test-type'] : []),
      ...flags,
      profileFlag(profile),
      '--remote-debugging-pipe',
      // an application window: it has no address bar, and opens others without tabs. The empty page saves a process,
      // but on a display it gets a normal window.
      `--app=${headless ? 'about:blank' : 'data:text/html,'}`,
    ]
    const stdio = ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'] as const
    // its own group, so that Ctrl+C in the terminal of the main process leaves the closing to us
    const detached = process.platform !== 'win32'
    const child = spawn(...withOwnHandles(program, args, stdio.length), { stdio: [...stdio], detached })
    return new BrowserProcess(child)
  }

  /** Lets the browser write its profile; a browser that hangs is ended. */
  async stop(graceMs: number): Promise<void> {
    this.devtools.tell('Browser.close')
    const timer = setTimeout(() => this.#child.kill('SIGKILL'), graceMs)
    await this.ended
    clearTimeout(timer)
  }
}

/** Answers a profile that no other browser uses; instances that run beside each other have one each. */
async function findProfile(folder: string): Promise<string> {
  const deadline = performance.now() + PROFILE_RELEASE_MS
  while (isProfileInUse(folder) && performance.now() < deadline) await wait(25)
  let profile = folder
  for (let number = 2; isProfileInUse(profile); number++) profile = `${folder}-${number}`
  // the lock of a browser that is gone
  for (const name of ['SingletonLock', 'SingletonSocket', 'SingletonCookie']) {
    rmSync(join(profile, name), { force: true })
  }
  return profile
}

function profileFlag(folder: string): string {
  return `--user-data-dir=${folder}`
}

function isProfileInUse(folder: string): boolean {
  try {
    const owner = readlinkSync(join(folder, 'SingletonLock'))
    const dash = owner.lastIndexOf('-')
    if (owner.slice(0, dash) !== hostname()) return false
    const pid = owner.slice(dash + 1)
    process.kill(Number(pid), 0)
    // after a power cut its id may be another program's, and another profile has nothing of what the pages have kept
    const command = readProc(pid, 'cmdline')
    // one that is just ending says nothing any more, and still holds its files
    return command === '' || command.split('\0').includes(profileFlag(folder))
  } catch {
    return false // no lock, or its process is gone
  }
}

/** The desktop's own title bars can be switched off for each window; the browser's can't. */
function prepareProfile(folder: string): void {
  const profile = join(folder, 'Default')
  mkdirSync(profile, { recursive: true, mode: 0o700 })
  try {
    const preferences = {
      browser: { custom_chrome_frame: false },
      translate: { enabled: false },
      credentials_enable_service: false,
    }
    writeFileSync(join(profile, 'Preferences'), JSON.stringify(preferences), { flag: 'wx' })
  } catch {
    // the profile has its preferences already
  }
}
