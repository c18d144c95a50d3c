import { accessSync, constants, statSync } from 'node:fs'
import { delimiter, isAbsolute, join } from 'node:path'

/** Best known first; each of them understands the same flags. */
const BROWSER_NAMES = [
  'chromium',
  'chromium-browser',
  'google-chrome',
  'google-chrome-stable',
  'chrome',
  'microsoft-edge',
  'microsoft-edge-stable',
  'msedge',
  'brave-browser',
  'vivaldi',
]

/** The browser that draws the windows: the one named by `PELORA_BROWSER`, else the first one on the path. */
export function findBrowser(): string | undefined {
  const { PELORA_BROWSER: chosen } = process.env
  const names = chosen ? [chosen] : BROWSER_NAMES
  for (const name of names) {
    const program = findProgram(name)
    if (program) return program
  }
  return chosen ? undefined : installedPlaces(process.platform, process.env).find(isProgram)
}

/** Installers put no browser on the search path of Windows and macOS. */
export function installedPlaces(
  platform: NodeJS.Platform,
  environment: Readonly<Record<string, string | undefined>>,
): string[] {
  if (platform === 'win32') {
    const roots = [environment.ProgramFiles, environment['ProgramFiles(x86)'], environment.LOCALAPPDATA]
    return ['Google\\Chrome\\Application\\chrome.exe', 'Microsoft\\Edge\\Application\\msedge.exe'].flatMap((program) =>
      roots.filter((root) => root !== undefined).map((root) => `${root}\\${program}`),
    )
  }
  if (platform === 'darwin') {
    return ['Google Chrome', 'Microsoft Edge', 'Chromium', 'Brave Browser'].flatMap((name) =>
      ['', environment.HOME ?? ''].map((root) => `${root}/Applications/${name}.app/Contents/MacOS/${name}`),
    )
  }
  return []
}

export function findProgram(name: string): string | undefined {
  const suffixes = process.platform === 'win32' ? ['.exe', '.cmd', ''] : ['']
  const folders = isAbsolute(name) ? [''] : (process.env.PATH ?? '').split(delimiter).filter(isAbsolute)
  return folders
    .flatMap((folder) => suffixes.map((suffix) => (folder ? join(folder, name) : name) + suffix))
    .find(isProgram)
}

function isProgram(path: string): boolean {
  try {
    accessSync(path, constants.X_OK)
    return statSync(path).isFile()
  } catch {
    return false
  }
}
