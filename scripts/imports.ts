import { globSync, readFileSync } from 'node:fs'
import { join, posix, sep } from 'node:path'

/** Stands for the folders that aren't named: whoever adds a room or a screen family needs no line here. */
const EVERY_OTHER = '*'

/** Folders in order, where there is one. Each may use those before it; the ones in one line don't know each other. */
const ORDERS: Readonly<Record<string, readonly (readonly string[])[]>> = {
  'apps/desktop/main/': [
    ['kit'],
    ['host'],
    ['cloud'],
    ['relay', 'attachments', 'llm', 'updates'],
    ['agents'],
    ['providers'],
    ['terminals'],
    ['sensing'],
    ['tasks'],
    [EVERY_OTHER],
    ['attention', 'phone'],
    ['shell'],
  ],
  'apps/desktop/main/deploy/': [['remote'], ['project'], ['advice'], ['run']],
  'apps/desktop/renderer/src/': [
    ['assets'],
    ['base'],
    ['widgets'],
    ['compose', 'presets', 'emulator'],
    [EVERY_OTHER],
    ['settings'],
    ['app'],
  ],
}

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
    const mayUse =
      file.startsWith('apps/desktop/main/host/electron/') || file === 'apps/desktop/bridge/preload-electron.ts'
    return mayUse ? '' : 'only the Electron host imports electron: elsewhere that starts a download'
  }
  const [house, others = []] = Object.entries(HOUSES).find(([folder]) => file.startsWith(folder)) ?? []
  const isFile = /^(apps|packages)\//.test(target)
  if (house && isFile && ![house, ...others].some((folder) => target.startsWith(folder))) return `lies outside ${house}`

  const isBackwards = Object.entries(ORDERS).some(([house, levels]) => {
    if (!file.startsWith(house) || !target.startsWith(house)) return false
    const from = placeOf(file.slice(house.length), levels)
    const to = placeOf(target.slice(house.length), levels)
    return from.folder !== to.folder && to.level >= from.level
  })
  return isBackwards ? 'runs against the order of the folders' : ''
}

interface Place {
  readonly folder: string
  readonly level: number
}

/** What lies beside the folders holds them together: it stands behind them all. */
function placeOf(path: string, levels: readonly (readonly string[])[]): Place {
  const [folder = '', ...rest] = path.split('/')
  if (rest.length === 0) return { folder: '', level: levels.length }
  const named = levels.findIndex((folders) => folders.includes(folder))
  return { folder, level: named < 0 ? levels.findIndex((folders) => folders.includes(EVERY_OTHER)) : named }
}
