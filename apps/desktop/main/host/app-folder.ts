import { existsSync, readFileSync } from 'node:fs'
import { dirname, join } from 'node:path'

/** The folder of the desktop application: above the sources as well as above the built program. */
export const appFolder = findAppFolder(import.meta.dirname)

/** On windows and taskbars. */
export const appIcon = join(appFolder, 'assets', 'icon.png')

export const appVersion = readVersion(appFolder)

function findAppFolder(start: string): string {
  for (let folder = start; folder !== dirname(folder); folder = dirname(folder)) {
    if (existsSync(join(folder, 'package.json'))) return folder
  }
  throw new Error(`No package.json above ${start}`)
}

function readVersion(folder: string): string {
  const { version } = JSON.parse(readFileSync(join(folder, 'package.json'), 'utf8')) as { version?: string }
  return version ?? '0.0.0'
}
