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

/** Does a path lie in the folder, or is it the folder itself? `~` counts as the home that `user` normally has. */
export function isInside(path: string | undefined, folder: string | undefined, user: string): boolean {
  if (!path?.trim() || !folder?.trim()) return false
  const home = user === 'root' ? '/root' : `/home/${user}`
  const whole = (place: string) =>
    `${normalizeRemotePath(place.trim().replace(/^~(?=\/|$)/, home))}/`.replace('//', '/')
  return whole(path).startsWith(whole(folder))
}
