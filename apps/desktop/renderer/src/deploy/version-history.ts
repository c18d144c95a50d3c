import { type DeployBackup, type DeployVersion, makeId, OLD_FILES_LOST, versionMark } from '@kelvaron/shared'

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

/** The change that has replaced a version, and saved it before. */
function changeBehind(versions: readonly DeployVersion[], version: DeployVersion): DeployVersion | undefined {
  const [next] = versions
    .filter(({ targetId, key, replacedKey }) => {
      if (targetId !== version.targetId || !version.key) return false
      return replacedKey === version.key || (key !== undefined && beforeKey(key) === version.key)
    })
    .toSorted((a, b) => b.at - a.at)
  return next
}

/** The copy that brings a version back. None: nobody has made one. */
export function copyOf(versions: readonly DeployVersion[], version: DeployVersion): DeployBackup | undefined {
  return changeBehind(versions, version)?.backup
}

/** What replaced it has overwritten files that are in no copy: those don't come back with it. */
export function lacksFiles(versions: readonly DeployVersion[], version: DeployVersion): boolean {
  return changeBehind(versions, version)?.warnings?.includes(OLD_FILES_LOST) ?? false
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

/**
 * Puts a change that has ended before the others. `found`: the mark of what it has replaced. Where another computer has
 * published that, the copy brings back none of these versions.
 */
export function withChange(versions: readonly DeployVersion[], change: DeployVersion, found?: string): DeployVersion[] {
  const [replaced] = versions.filter(({ targetId }) => targetId === change.targetId).toSorted((a, b) => b.at - a.at)
  const isOwn = !found || versions.some(({ targetId, id }) => versionMark(targetId, id) === found)
  const link = isOwn && replaced?.key && { replacedKey: replaced.key }
  return [{ key: makeId('dv', 6), ...change, ...link }, ...versions]
}

/** Somebody has made room on the server. */
export function withoutCopy(versions: readonly DeployVersion[], version: DeployVersion): readonly DeployVersion[] {
  const copy = copyOf(versions, version)
  return withGone(versions, ({ backup }) => backup === copy)
}

/** A run has cleaned up what older ones had copied, under these names. */
export function withoutRemoved(
  versions: readonly DeployVersion[],
  targetId: string,
  names: readonly string[],
): readonly DeployVersion[] {
  const isIn = (restore: string) => names.some((name) => restore.includes(`/${name}`))
  return withGone(versions, ({ backup, ...version }) => version.targetId === targetId && backup!.restores.some(isIn))
}

/** A newer backup lies where these had theirs. */
export function withoutOverwritten(
  versions: readonly DeployVersion[],
  targetId: string,
  restores: readonly string[],
): readonly DeployVersion[] {
  const isIn = (restore: string) => restores.includes(restore)
  return withGone(versions, ({ backup, ...version }) => version.targetId === targetId && backup!.restores.some(isIn))
}

function withGone(
  versions: readonly DeployVersion[],
  isGone: (version: DeployVersion) => boolean,
): readonly DeployVersion[] {
  return versions.map((version) =>
    version.backup && isGone(version) ? { ...version, backup: { ...version.backup, gone: true } } : version,
  )
}

/** Why the version before the live one can't be brought back; empty when it can. */
export function whyNoWayBack(versions: readonly DeployVersion[], targetId: string): string {
  const before = previousVersion(versions, targetId)
  if (!before) {
    return versionsOf(versions, targetId).length > 1
      ? '再往前没有记录了；要换到别的版本，在下面的列表里选'
      : '还没有可回滚的版本'
  }
  if (copyOf(versions, before)?.gone) return `${before.id} 的备份已被清理或覆盖`
  return restoresOf(versions, before).length > 0 ? '' : `${before.id} 被替换时没有留下能自动还原的备份`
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
