import { existsSync, readFileSync } from 'node:fs'
import { dirname, join } from 'node:path'

/** The folder of the desktop application: above the sources as well as above the built program. */
export const appFolder = findAppFolder(import.meta.dirname)

/** On windows and taskbars. */
export const appIcon = join(appFolder, 'assets', 'icon.png')

export const appVersion = manifestVersion() ?? '0.0.0'

function findAppFolder(start: string): string {
  for (let folder = start; folder !== dirname(folder); folder = dirname(folder)) {
    if (existsSync(join(folder, 'package.json'))) return folder
  }
  throw new Error(`No package.json above ${start}`)
}

/** As it stands there now; nothing while somebody is writing it. */
export function manifestVersion(): string | undefined {
  try {
    const { version } = JSON.parse(readFileSync(join(appFolder, 'package.json'), 'utf8')) as { version?: unknown }
    return typeof version === 'string' && /^\d+\.\d+\.\d+$/.test(version) ? version : undefined
  } catch {
    return undefined
  }
}
