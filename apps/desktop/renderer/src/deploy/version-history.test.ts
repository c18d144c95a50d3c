import { expect, test } from 'vitest'
import { versionOf } from './records.test-support.ts'
import { linkOlderVersions, restoresOf } from './version-history.ts'

/** Each entry's backup is named after it. A note means that it has been brought back. */
function older(...entries: readonly (readonly [id: string, note?: string])[]) {
  const count = entries.length
  return linkOlderVersions(
    entries.map(([id, note = ''], place) => versionOf(id, count - place, { note, backup: { restores: [`of ${id}`] } })),
  )
}

test.each([
  ['each by what the next one saved', older(['v3'], ['v2'], ['v1']), { v3: [], v2: ['of v3'], v1: ['of v2'] }],
  [
    'none that was replaced by a version brought back',
    older(['v4'], ['v2', '回滚至 v2'], ['v3'], ['v1']),
    { v4: [], v2: [], v3: [], v1: [] },
  ],
])('brings back versions from before there were keys: %s', (_, versions, wanted) => {
  const ways = versions.map((version) => [version.id, restoresOf(versions, version)])
  expect(Object.fromEntries(ways)).toEqual(wanted)
})
