import { resolve } from 'node:path'

/** An environment whose search path may grow. */
export type SearchPathHolder = Record<string, string | undefined>

/** Windows writes its name in any letter case. */
function nameOfPath(environment: SearchPathHolder, platform: NodeJS.Platform): string {
  const found = platform === 'win32' && Object.keys(environment).find((name) => name.toUpperCase() === 'PATH')
  return found || 'PATH'
}

const separatorOf = (platform: NodeJS.Platform) => (platform === 'win32' ? ';' : ':')

/** Where programs are looked for, in order. */
export function searchFolders(environment: SearchPathHolder, platform: NodeJS.Platform): string[] {
  const folders = environment[nameOfPath(environment, platform)]?.split(separatorOf(platform)) ?? []
  return folders.filter((folder) => folder !== '')
}

/** Puts a folder in front, unless it is there already. */
export function extendSearchPath(environment: SearchPathHolder, folder: string, platform: NodeJS.Platform): void {
  const keyOf = (path: string) => (platform === 'win32' ? resolve(path).toLowerCase() : resolve(path))
  const known = searchFolders(environment, platform)
  // without any, programs start with the system's own, which one folder must not replace
  if (known.length === 0 || known.some((path) => keyOf(path) === keyOf(folder))) return
  environment[nameOfPath(environment, platform)] = [folder, ...known].join(separatorOf(platform))
}
