import { createHash } from 'node:crypto'
import { lstatSync, readdirSync, readFileSync, readlinkSync } from 'node:fs'
import { join } from 'node:path'

/** What each path in a folder holds: a checksum, or where a link leads. */
export type Snapshot = ReadonlyMap<string, string>

export function snapshot(folder: string): Snapshot {
  const paths = readdirSync(folder, { recursive: true, encoding: 'utf8' })
  return new Map(
    paths.flatMap((path) => {
      const stats = lstatSync(join(folder, path))
      if (stats.isSymbolicLink()) return [[path, `-> ${readlinkSync(join(folder, path))}`]]
      // a shell writes its history anew at its end
      if (!stats.isFile() || path.endsWith('_history')) return []
      return [
        [
          path,
          createHash('sha256')
            .update(readFileSync(join(folder, path)))
            .digest('hex'),
        ],
      ]
    }),
  )
}

/** The paths whose content is nowhere in the folder any more, under no name. */
export function lostSince(before: Snapshot, folder: string): string[] {
  const left = new Set(snapshot(folder).values())
  return [...before].flatMap(([path, content]) => (left.has(content) ? [] : [path]))
}
