import { join } from 'node:path'
import { maybe, openRecord, read, tableOf, text } from '@kelvaron/shared'
import { entriesOf, isFile, readJsonFile, readText } from '../../kit/folder-look.ts'

const manifest = openRecord({
  main: maybe(text),
  scripts: maybe(tableOf(text)),
  dependencies: maybe(tableOf(text)),
  devDependencies: maybe(tableOf(text)),
})

export const manifestOf = (root: string) => read(manifest, readJsonFile(join(root, 'package.json'))) ?? {}

export function isProgram(root: string): boolean {
  const { main, scripts } = manifestOf(root)
  return Boolean(scripts?.start) || ['server.js', main].some((file) => file && isFile(join(root, file)))
}

export const PACKAGES = 'node_modules'
/** Not how the author's tools are set. */
const PAGE = /^(?!gulpfile|gruntfile|.*\.config\.).*\.(?:html?|css|m?js)$/i
const PAGE_LEVELS = 3

/** Beside the pages of a plain site are the tools of its author, unless a page takes something from there. */
function hasOnlyToolsIn(site: string): boolean {
  const takes = (folder: string, levels: number): boolean =>
    entriesOf(folder).some(({ name, isFolder, isFile }) => {
      const path = join(folder, name)
      if (isFile) return PAGE.test(name) && readText(path).includes(`${PACKAGES}/`)
      return isFolder && levels > 0 && name !== PACKAGES && !name.startsWith('.') && takes(path, levels - 1)
    })
  return isFile(join(site, 'index.html')) && !isProgram(site) && !takes(site, PAGE_LEVELS)
}

/** In the folder of a site anybody could fetch it. */
export const CODE_HISTORY = '.git'
/**
 * Keys and settings, which belong to the computer that they lie on: editors also keep the passwords of servers and databases.
 * To Windows and macOS `.ENV` is the same file.
 */
const OWN_SETTINGS = /^\.(?:env(?!\.(?:example|sample|template)$)(?:\.|$)|(?:vscode|idea|svn|hg|ssh|aws)$)/i
const PRIVATE_KEY = /^id_(?:rsa|dsa|ecdsa|ed25519)$|\.(?:pem|key|p12|pfx|jks|keystore)$/i
/** A site, or the code itself. What a build has made of it may bring settings along. */
const IS_OPEN = /^(?:index\.html|\.git|\.gitignore)$/i

/** Made for the place where it lies: over the server's own one, its service wouldn't start any more. */
export const isPythonEnvironment = (folder: string) => isFile(join(folder, 'pyvenv.cfg'))

/** What of a folder stays on this computer when it is uploaded. */
export function keptNames(folder: string, withoutPackages = false): string[] {
  const names = entriesOf(folder).map(({ name }) => name)
  const keepsSettings = names.some((name) => IS_OPEN.test(name))
  const staysHere = (name: string) =>
    name === CODE_HISTORY ||
    (keepsSettings && OWN_SETTINGS.test(name)) ||
    (name === PACKAGES && (withoutPackages || hasOnlyToolsIn(folder))) ||
    isPythonEnvironment(join(folder, name))
  return names.filter(staysHere)
}

/** These go along with a site, where anybody may fetch them. */
export function exposedSettings(site: string, levels = 3, from = ''): string[] {
  return entriesOf(join(site, from)).flatMap(({ name, isFolder }) => {
    const path = from ? `${from}/${name}` : name
    const mayHoldSome = levels > 0 && name !== PACKAGES && name !== CODE_HISTORY
    if (isFolder) return mayHoldSome ? exposedSettings(site, levels - 1, path) : []
    return PRIVATE_KEY.test(name) || (from && OWN_SETTINGS.test(name)) ? [path] : []
  })
}

/** What an upload of the folder brings to the server. */
export function uploadedNames(folder: string, withoutPackages = false): string[] {
  const kept = keptNames(folder, withoutPackages)
  return entriesOf(folder)
    .map(({ name }) => name)
    .filter((name) => !kept.includes(name))
}
