import type { DeployServer } from './deploy.ts'

/** Without `.`, `..` and doubled slashes. `..` leads out of neither the root nor a home folder. */
export function normalizeRemotePath(path: string): string {
  const segments = path.split('/')
  const home = path.startsWith('~') ? segments.shift() : ''
  const kept: string[] = []
  for (const segment of segments) {
    if (segment === '..') kept.pop()
    else if (segment && segment !== '.') kept.push(segment)
  }
  return kept.length > 0 || !home ? [home, ...kept].join('/') || '/' : home
}

/** The home folder of a login: as the server has told it, or else where it usually is. */
export function homeOf(server: Pick<DeployServer, 'user' | 'lastTest'> | undefined): string {
  return server?.lastTest?.home ?? (server?.user === 'root' ? '/root' : `/home/${server?.user}`)
}

/** Does a path lie in the folder, or is it the folder itself? `~` stands for `home`. */
export function isInside(path: string | undefined, folder: string | undefined, home: string): boolean {
  if (!path?.trim() || !folder?.trim()) return false
  const whole = (place: string) =>
    `${normalizeRemotePath(place.trim().replace(/^~(?=\/|$)/, home))}/`.replace('//', '/')
  return whole(path).startsWith(whole(folder))
}
