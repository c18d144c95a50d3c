import { mkdirSync, readdirSync, rmSync, statSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'

interface Target {
  /** The folder under `dist` and the name in `vite.NAME.ts`. */
  readonly name: string
  readonly modes: readonly string[]
}

const root = join(import.meta.dirname, '..')
const desktop = join(root, 'apps/desktop')
const dist = join(desktop, 'dist')

const targets: readonly Target[] = [
  { name: 'renderer', modes: ['production'] },
  { name: 'main', modes: ['production'] },
  { name: 'bridge', modes: ['electron', 'chromium'] },
]

/** A running Pelora may still load files of an earlier build, so they stay for a day. */
const KEEP_OLD_FILES_MS = 24 * 60 * 60 * 1000

export async function run(): Promise<void> {
  if (!(await build())) process.exit(1)
}

/** Builds what is older than its sources. False when something could not be built. */
export async function build(): Promise<boolean> {
  const started = performance.now()
  const stale = targets.filter(isStale)
  if (!stale.length) return true
  const { NODE_ENV } = process.env
  const results = await Promise.allSettled(stale.map(buildTarget))
  // Vite sets it, and whatever is started next would inherit it: Pelora, its terminals, and every `npm install` there.
  if (NODE_ENV === undefined) delete process.env.NODE_ENV
  else process.env.NODE_ENV = NODE_ENV
  const failed = results.filter((result) => result.status === 'rejected')
  const reasons = new Set(failed.map(({ reason }) => (reason instanceof Error ? reason.message : String(reason))))
  for (const reason of reasons) console.error(reason)
  if ([...reasons].some((reason) => /\b(?:EACCES|EPERM|EROFS)\b/.test(reason))) {
    console.error(
      `Pelora is built in ${root}, where you may not write. Does it belong to another user, as after a start`,
    )
    console.error('with sudo? Take it over with chown, or clone Pelora into a folder of your own.')
  }
  if (failed.length) return false
  const seconds = ((performance.now() - started) / 1000).toFixed(1)
  console.log(`Built ${stale.map(({ name }) => name).join(', ')} in ${seconds} s`)
  return true
}

function isStale({ name }: Target): boolean {
  const built = statSync(stampFile(name), { throwIfNoEntry: false })?.mtimeMs ?? 0
  const sources = [
    join(desktop, name),
    join(desktop, `vite.${name}.ts`),
    join(root, 'packages'),
    join(root, 'package-lock.json'),
  ]
  return sources.some((path) => isNewer(path, built))
}

/** Folders count as well: their time changes when a file in them is removed or renamed. */
function isNewer(path: string, time: number): boolean {
  const entry = statSync(path, { throwIfNoEntry: false })
  if (!entry) return false
  if (entry.mtimeMs > time) return true
  return (
    entry.isDirectory() &&
    readdirSync(path).some(
      (name) => name !== 'node_modules' && !name.includes('.test') && isNewer(join(path, name), time),
    )
  )
}

async function buildTarget({ name, modes }: Target): Promise<void> {
  const started = new Date()
  const vite = await import('vite')
  for (const mode of modes) {
    await vite.build({ configFile: join(desktop, `vite.${name}.ts`), mode, logLevel: 'warn' })
  }
  removeOldFiles(join(dist, name), started.getTime() - KEEP_OLD_FILES_MS)
  // The time of the start, so that what was saved during the build is built next time.
  writeFileSync(stampFile(name), '')
  utimesSync(stampFile(name), started, started)
}

function stampFile(name: string): string {
  mkdirSync(dist, { recursive: true })
  return join(dist, `.${name}-built`)
}

function removeOldFiles(folder: string, time: number): void {
  for (const entry of readdirSync(folder, { recursive: true, withFileTypes: true })) {
    const path = join(entry.parentPath, entry.name)
    if (entry.isFile() && statSync(path).mtimeMs < time) rmSync(path)
  }
}
