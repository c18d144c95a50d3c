import { chmodSync, mkdirSync, writeFileSync } from 'node:fs'
import { isAbsolute, join } from 'node:path'
import { removeLeftover } from './atomic-write.ts'

const OWN_PLACE = join('@kelvaron', 'desktop')

interface DataFolderSources {
  readonly environment: Readonly<Record<string, string | undefined>>
  /** The desktop's per-user folder for application data; empty when it has none. */
  readonly appDataFolder: string
  readonly home: string
}

/** The one folder that holds everything Pelora keeps. `warning` says that the desktop's own answer was of no use. */
export function pickDataFolder(sources: DataFolderSources): { readonly folder: string; readonly warning?: string } {
  const { environment, appDataFolder, home } = sources
  const chosen = environment.KELVARON_USER_DATA_DIR
  if (chosen && isAbsolute(chosen)) return { folder: chosen }
  if (isAbsolute(appDataFolder)) return { folder: join(appDataFolder, OWN_PLACE) }

  const roaming = environment.APPDATA
  const fallback = roaming && isAbsolute(roaming) ? roaming : join(home, 'AppData', 'Roaming')
  return {
    folder: join(fallback, OWN_PLACE),
    warning: `[main] appData 异常（${appDataFolder}），userData 已兜底到 ${fallback}`,
  }
}

/** A full disk takes an empty file. */
const LEAST_SPACE = 64 * 1024

/**
 * Nobody else on this computer may look inside: terminal output, tasks and pictures lie there. False when nothing can be
 * kept in it.
 */
export function makeDataFolder(folder: string): boolean {
  try {
    mkdirSync(folder, { recursive: true, mode: 0o700 })
    const probe = join(folder, `.space-${process.pid}`)
    try {
      writeFileSync(probe, Buffer.alloc(LEAST_SPACE))
    } finally {
      // a virus scanner may look at it just now
      removeLeftover(probe)
    }
    // earlier versions left it open; one that its user has named may be there for others too
    if (folder.endsWith(OWN_PLACE)) chmodSync(folder, 0o700)
    return true
  } catch {
    return false
  }
}
