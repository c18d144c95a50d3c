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
export function findBrowser(env: NodeJS.ProcessEnv = process.env): string | undefined {
  const names = env.PELORA_BROWSER ? [env.PELORA_BROWSER] : BROWSER_NAMES
  for (const name of names) {
    const program = findProgram(name, env)
    if (program) return program
  }
  return undefined
}

export function findProgram(name: string, env: NodeJS.ProcessEnv = process.env): string | undefined {
  const suffixes = process.platform === 'win32' ? ['.exe', '.cmd', ''] : ['']
  const folders = isAbsolute(name) ? [''] : (env.PATH ?? '').split(delimiter).filter(isAbsolute)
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
