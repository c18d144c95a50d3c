import { type DeployBackup, type DeployVersion, makeId } from '@kelvaron/shared'

/**
 * A line of changes, each with the copy of what it replaced. So a version comes back by the copy of the change behind it,
 * what lay there before the first publish by that of the first, and what a rollback leaves by that of the rollback.
 */

/** Newest first; the first is on the server. */
export function versionsOf(versions: readonly DeployVersion[], targetId: string): DeployVersion[] {
  const own = versions.filter((version) => version.targetId === targetId)
  const keys = new Set(own.map(({ key }) => key))
  const found = own.flatMap((version) => (keys.has(version.replacedKey) ? [] : contentBefore(version)))
  return [...own, ...found].toSorted((a, b) => b.at - a.at)
}

/** It was there before Pelora, or nobody knows any more which version it is. */
function contentBefore({ key, id, targetId, at, backup }: DeployVersion): DeployVersion[] {
  if (!key || !backup?.restores.length) return []
  const name = { id: `${id} 之前`, key: beforeKey(key), note: '发布前的内容' }
  return [{ ...name, targetId, at: at - 1, via: 'manual', ok: true, steps: [] }]
}

const beforeKey = (key: string) => `before ${key}`

/** The copy that brings a version back. None: nobody has made one. */
export function copyOf(versions: readonly DeployVersion[], version: DeployVersion): DeployBackup | undefined {
  const [next] = versions
    .filter(({ targetId, key, replacedKey }) => {
      if (targetId !== version.targetId || !version.key) return false
      return replacedKey === version.key || (key !== undefined && beforeKey(key) === version.key)
    })
    .toSorted((a, b) => b.at - a.at)
  return next?.backup
}

export function restoresOf(versions: readonly DeployVersion[], version: DeployVersion): readonly string[] {
  const copy = copyOf(versions, version)
  return copy?.gone ? [] : (copy?.restores ?? [])
}

/** What the change has replaced that made the server what it is. Those that never became whole are passed over. */
export function previousVersion(versions: readonly DeployVersion[], targetId: string): DeployVersion | undefined {
  const line = versionsOf(versions, targetId)
  const byKey = (key: string | undefined) => line.find((version) => key !== undefined && version.key === key)
  const replacedBy = (version: DeployVersion) => {
    const place = (version.ok && byKey(version.contentKey)) || version
    return byKey(place.replacedKey) ?? byKey(place.key && beforeKey(place.key))
  }
  const seen = new Set<DeployVersion>()
  let version = line[0] && replacedBy(line[0])
  while (version && !version.ok && !seen.has(version)) {
    seen.add(version)
    version = replacedBy(version)
  }
  return version
}

/** Puts a change that has ended before the others. */
export function withChange(versions: readonly DeployVersion[], change: DeployVersion): DeployVersion[] {
  const [replaced] = versions.filter(({ targetId }) => targetId === change.targetId).toSorted((a, b) => b.at - a.at)
  return [{ key: makeId('dv', 6), ...change, ...(replaced?.key && { replacedKey: replaced.key }) }, ...versions]
}

/** Somebody has made room on the server. */
export function withoutCopy(versions: readonly DeployVersion[], version: DeployVersion): readonly DeployVersion[] {
  const copy = copyOf(versions, version)
  return versions.map((other) =>
    other.backup && other.backup === copy ? { ...other, backup: { ...other.backup, gone: true } } : other,
  )
}

/**
 * Versions from before there were keys: each was replaced by the next newer one. That can't be said where a version has
 * been brought back in between, since it has left its place.
 */
export function linkOlderVersions(versions: readonly DeployVersion[]): readonly DeployVersion[] {
  if (versions.every(({ key }) => key)) return versions
  const keys = new Map(versions.map((version) => [version, version.key ?? makeId('dv', 6)]))
  const isBroughtBack = ({ note }: DeployVersion) => note.startsWith('回滚至 ')
  return versions.map((version) => {
    const line = versions.filter(({ targetId }) => targetId === version.targetId).toSorted((a, b) => b.at - a.at)
    const replaced = line[line.indexOf(version) + 1]
    const isSure =
      replaced &&
      !replaced.key &&
      !isBroughtBack(version) &&
      !isBroughtBack(replaced) &&
      !line.some((other) => isBroughtBack(other) && other.id >= replaced.id && other.id <= version.id)
    const replacedKey = version.replacedKey ?? (isSure ? keys.get(replaced) : undefined)
    return { ...version, key: keys.get(version), ...(replacedKey && { replacedKey }) }
  })
}
