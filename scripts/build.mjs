// Builds what is stale. Plain JavaScript, since it also runs with the Node that the machine happens to have.
import { mkdirSync, readdirSync, rmSync, statSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'

const root = join(import.meta.dirname, '..')
const desktop = join(root, 'apps/desktop')
const dist = join(desktop, 'dist')

/** Everything that any of the builds reads beside its own folders. */
const common = [join(root, 'packages'), join(root, 'package-lock.json')]

const targets = [
  { name: 'renderer', modes: ['production'], sources: [join(desktop, 'renderer')] },
  { name: 'main', modes: ['production'], sources: [join(desktop, 'main')] },
  { name: 'bridge', modes: ['electron', 'chromium'], sources: [join(desktop, 'bridge')] },
]

/** A running Pelora may still load files of an earlier build, so they stay for a day. */
const KEEP_OLD_FILES_MS = 24 * 60 * 60 * 1000

/** Answers the names of what was built. */
export async function build() {
  const stale = targets.filter(isStale)
  await Promise.all(stale.map(buildTarget))
  return stale.map((target) => target.name)
}

function isStale({ name, sources }) {
  const built = statSync(stampFile(name), { throwIfNoEntry: false })?.mtimeMs ?? 0
  return [...sources, ...common, join(desktop, `vite.${name}.ts`)].some((path) => isNewer(path, built))
}

/** Folders count as well: their time changes when a file in them is removed or renamed. */
function isNewer(path, time) {
  const entry = statSync(path, { throwIfNoEntry: false })
  if (!entry) return false
  if (entry.mtimeMs > time) return true
  return (
    entry.isDirectory() &&
    readdirSync(path).some(
      (name) => name !== 'node_modules' && !name.includes('.test.') && isNewer(join(path, name), time),
    )
  )
}

async function buildTarget({ name, modes }) {
  const started = new Date()
  const { build: viteBuild } = await import('vite')
  for (const mode of modes) {
    await viteBuild({ configFile: join(desktop, `vite.${name}.ts`), mode, logLevel: 'warn' })
  }
  removeOldFiles(join(dist, name), started.getTime() - KEEP_OLD_FILES_MS)
  // The time of the start, so that what was saved during the build is built next time.
  writeFileSync(stampFile(name), '')
  utimesSync(stampFile(name), started, started)
}

function stampFile(name) {
  mkdirSync(dist, { recursive: true })
  return join(dist, `.${name}-built`)
}

function removeOldFiles(folder, time) {
  for (const entry of readdirSync(folder, { recursive: true, withFileTypes: true })) {
    const path = join(entry.parentPath, entry.name)
    if (entry.isFile() && statSync(path).mtimeMs < time) rmSync(path)
  }
}

if (process.argv[1] === fileURLToPath(import.meta.url)) {
  const started = performance.now()
  const built = await build().catch((error) => {
    console.error(String(error.message ?? error))
    process.exitCode = 1
    return null
  })
  const seconds = ((performance.now() - started) / 1000).toFixed(1)
  if (built) console.log(built.length ? `Built ${built.join(', ')} in ${seconds} s.` : 'Everything is up to date.')
}
