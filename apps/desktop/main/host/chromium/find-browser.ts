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
  return chosen ? undefined : windowsPlaces().find(isProgram)
}

/** Installers put no browser on the search path there. */
function windowsPlaces(): string[] {
  if (process.platform !== 'win32') return []
  const { ProgramFiles, LOCALAPPDATA } = process.env
  const roots = [ProgramFiles, process.env['ProgramFiles(x86)'], LOCALAPPDATA].filter((root) => root !== undefined)
  const programs = ['Google\\Chrome\\Application\\chrome.exe', 'Microsoft\\Edge\\Application\\msedge.exe']
  return programs.flatMap((program) => roots.map((root) => join(root, program)))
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
