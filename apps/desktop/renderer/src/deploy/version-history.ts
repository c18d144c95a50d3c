import { type DeployBackup, type DeployVersion, makeId } from '@kelvaron/shared'

/**
 * A publish saves what it replaces, so the way back to a version is kept by the publish that came after it. Versions
 * have keys for that, since their ids repeat within a minute and their order changes when one is brought back.
 */

function newVersionKey(): string {
  return makeId('dv', 6)
}

/** Newest first; the first is the one on the server. */
export function versionsOf(versions: readonly DeployVersion[], targetId: string): DeployVersion[] {
  return versions.filter((version) => version.targetId === targetId).toSorted((a, b) => b.at - a.at)
}

/** The commands that bring a version back. None: nobody knows how. */
export function restoresOf(versions: readonly DeployVersion[], version: DeployVersion): readonly string[] {
  if (version.overrun?.restores.length) return version.overrun.restores
  const [newest] = versions
    .filter(({ targetId, replacedKey }) => targetId === version.targetId && replacedKey && replacedKey === version.key)
    .toSorted((a, b) => b.id.localeCompare(a.id) || b.at - a.at)
  return newest?.backup?.restores ?? []
}

export function hasRestoreMapping(versions: readonly DeployVersion[], version: DeployVersion): boolean {
  return restoresOf(versions, version).length > 0
}

/** Which version "back to the last one" means: the newest itself when something else has been put in its place. */
export function previousVersion([newest, second]: readonly DeployVersion[]): DeployVersion | undefined {
  return newest?.overrun?.restores.length ? newest : second
}

export function withPublished(versions: readonly DeployVersion[], published: DeployVersion): DeployVersion[] {
  const [replaced] = versionsOf(versions, published.targetId)
  const replacedKey = replaced?.overrun ? undefined : replaced?.key
  return [{ ...published, key: newVersionKey(), ...(replacedKey && { replacedKey }) }, ...versions]
}

/** The version that was brought back becomes the current one. */
export function withBroughtBack(
  versions: readonly DeployVersion[],
  version: DeployVersion,
  now: number,
): DeployVersion[] {
  const { overrun: _, ...rest } = version
  const others = versions.filter((other) => other !== version && !(version.key && other.key === version.key))
  return [{ ...rest, at: now, note: `回滚至 ${version.id}` }, ...others]
}

/** A run has changed the server without leaving a version. What it saved first is the way back; later ones save less. */
export function withOverrun(
  versions: readonly DeployVersion[],
  targetId: string,
  backup: DeployBackup = { restores: [] },
): readonly DeployVersion[] {
  const [newest] = versionsOf(versions, targetId)
  if (!newest || newest.overrun) return versions
  return versions.map((version) => (version === newest ? { ...version, overrun: backup } : version))
}

/** What the newest version was said to have been through is not so. */
export function withoutOverrun(versions: readonly DeployVersion[], targetId: string): readonly DeployVersion[] {
  const [newest] = versionsOf(versions, targetId)
  if (!newest?.overrun) return versions
  const { overrun: _, ...rest } = newest
  return versions.map((version) => (version === newest ? rest : version))
}

/**
 * Versions from before there were keys: each was replaced by the next newer one. That can't be said where a version has
 * been brought back in between, since it has left its place.
 */
export function linkOlderVersions(versions: readonly DeployVersion[]): readonly DeployVersion[] {
  if (versions.every(({ key }) => key)) return versions
  const keys = new Map(versions.map((version) => [version, version.key ?? newVersionKey()]))
  const isBroughtBack = ({ note }: DeployVersion) => note.startsWith('回滚至 ')
  return versions.map((version) => {
    const line = versionsOf(versions, version.targetId)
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
