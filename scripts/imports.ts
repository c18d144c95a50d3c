import { globSync, readFileSync } from 'node:fs'
import { join, posix, sep } from 'node:path'

/** The rooms of the main process. Each may use those before it; the ones in one line don't know each other. */
const LEVELS = [
  ['kit'],
  ['host'],
  ['cloud'],
  ['relay', 'attachments', 'llm', 'updates'],
  ['providers'],
  ['terminals'],
  ['sensing'],
  ['queue'],
  ['plans', 'reports', 'deploy'],
  ['attention', 'phone'],
  ['shell'],
]

const ROOMS = 'apps/desktop/main/'

/** What stands on its own: it reaches other folders only by the name of their package, but for those listed. */
const HOUSES: Readonly<Record<string, readonly string[]>> = {
  'apps/desktop/main/': ['apps/desktop/bridge/'],
  'apps/desktop/bridge/': [],
  'apps/desktop/renderer/': [],
  'apps/local-cloud/': [],
  'packages/server/': [],
  'packages/shared/': [],
}

/** The words between `import` and `from` hold only names, braces, commas and stars. */
const IMPORT = /^(?:import|export)\s(?:[\w$\s{},*]*?\sfrom\s*)?['"]([^'"]+)['"]|\bimport\(\s*['"]([^'"]+)['"]/gm

/** Imports that run against the order of the house, one line each. Tests may borrow from anywhere. */
export function findImportFaults(root: string): string[] {
  const files = globSync('{apps,packages}/**/*.{ts,tsx}', {
    cwd: root,
    exclude: (name) => name === 'node_modules' || name === 'dist',
  })
  return files
    .map((file) => file.split(sep).join('/'))
    .filter((file) => !file.includes('.test') && !file.startsWith('apps/desktop/test/'))
    .flatMap((file) =>
      importsOf(readFileSync(join(root, file), 'utf8'))
        .map((target) => ({ target, fault: faultOf(file, resolveImport(file, target)) }))
        .filter(({ fault }) => fault)
        .map(({ target, fault }) => `${file}: ${target}: ${fault}`),
    )
}

function importsOf(source: string): string[] {
  return [...source.matchAll(IMPORT)].map((match) => (match[1] ?? match[2])!)
}

function resolveImport(file: string, target: string): string {
  return target.startsWith('.') ? posix.join(posix.dirname(file), target) : target
}

/** Empty when `file` may import `target`, a path from the root or the name of a package. */
function faultOf(file: string, target: string): string {
  if (target === 'electron') {
    const mayUse = file.startsWith(`${ROOMS}host/electron/`) || file === 'apps/desktop/bridge/preload-electron.ts'
    return mayUse ? '' : 'only the Electron host imports electron: elsewhere that starts a download'
  }
  const [house, others = []] = Object.entries(HOUSES).find(([folder]) => file.startsWith(folder)) ?? []
  const isFile = /^(apps|packages)\//.test(target)
  if (house && isFile && ![house, ...others].some((folder) => target.startsWith(folder))) return `lies outside ${house}`

  const from = levelOf(file)
  const to = levelOf(target)
  const isSameRoom = roomOf(file) === roomOf(target)
  return from !== undefined && to !== undefined && to >= from && !isSameRoom
    ? 'runs against the order of the rooms'
    : ''
}

function levelOf(path: string): number | undefined {
  const level = LEVELS.findIndex((rooms) => rooms.includes(roomOf(path)))
  return level < 0 ? undefined : level
}

function roomOf(path: string): string {
  return path.startsWith(ROOMS) ? path.slice(ROOMS.length).split('/')[0]! : ''
}
