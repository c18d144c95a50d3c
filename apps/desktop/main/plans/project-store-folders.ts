import path from 'node:path'

/** Two folders are one project exactly when these are equal. */
export function rootKey(folder: string, platform: NodeJS.Platform): string {
  let key = absoluteFolder(folder, platform)
  // a drive keeps its separator
  while (key.length > 3 && /[\\/]$/.test(key)) key = key.slice(0, -1)
  return platform === 'win32' ? key.toLowerCase() : key
}

export function absoluteFolder(folder: string, platform: NodeJS.Platform): string {
  return rulesOf(platform).resolve(folder.trim())
}

export function folderName(folder: string, platform: NodeJS.Platform): string {
  return rulesOf(platform).basename(folder) || folder
}

function rulesOf(platform: NodeJS.Platform): path.PlatformPath {
  return platform === 'win32' ? path.win32 : path.posix
}
