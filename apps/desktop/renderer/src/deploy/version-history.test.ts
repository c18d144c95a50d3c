import { type DeployVersion, OLD_FILES_LOST } from '@kelvaron/shared'
import { expect, test } from 'vitest'
import { versionOf } from './records.test-support.ts'
import {
  lacksFiles,
  linkOlderVersions,
  previousVersion,
  restoresOf,
  versionsOf,
  withChange,
} from './version-history.ts'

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

test('what another computer has published in between comes back as that, and not as the version before it', () => {
  const change = (id: string, at: number) => ({
    ...versionOf(id, at, { targetId: 't', backup: { restores: [`before ${id}`] } }),
    key: id,
  })
  const first = withChange([], change('v1', 1))
  const wanted = { 't/v1': ['v2', 'v1', 'v1 之前'], 'other/v7': ['v2', 'v2 之前', 'v1', 'v1 之前'] }
  for (const [found, line] of Object.entries(wanted)) {
    const versions = withChange(first, change('v2', 3), found)
    expect(versionsOf(versions, 't').map(({ id }) => id)).toEqual(line)
    expect(previousVersion(versions, 't')?.id).toBe(line[1])
  }
})

/** `2!` is a publish that failed half-way, `back` a press of the button. Each saves what it replaces. */
test.each([
  ['1', '发布前的内容'],
  ['1 2', '1'],
  ['1 2 3 back', '1'],
  ['1 2 3 back back', '发布前的内容'],
  ['1 2 3 back 4', '2'],
  ['1 2!', '1'],
  ['1 2! 3! 4', '1'],
  ['1 2 back back', undefined],
])('after %s, the version before is %s', (history, wanted) => {
  let versions: readonly DeployVersion[] = []
  for (const [at, step] of history.split(' ').entries()) {
    const back = step === 'back' ? previousVersion(versions, 't') : undefined
    const { key, ...change } = versionOf(`v${at}`, at, {
      targetId: 't',
      note: back?.note ?? step,
      ok: !step.endsWith('!'),
      backup: { restores: [`what was there before ${step}`] },
      ...(back?.key && { contentKey: back.contentKey ?? back.key }),
    })
    versions = withChange(versions, change)
  }
  expect(previousVersion(versions, 't')?.note).toBe(wanted)
  // all but the live one can be had
  expect(versionsOf(versions, 't').map((version) => restoresOf(versions, version).length)).toEqual([
    0,
    ...versions.map(() => 1),
  ])
})

test('what was overwritten without a copy is missing in the version before, and in no other', () => {
  let versions: readonly DeployVersion[] = []
  for (const [at, warnings] of [[], [OLD_FILES_LOST], []].entries()) {
    const { key, ...change } = versionOf(`v${at}`, at, { targetId: 't', warnings, backup: { restores: ['cp a b'] } })
    versions = withChange(versions, change)
  }
  const lacking = versionsOf(versions, 't').filter((version) => lacksFiles(versions, version))
  expect(lacking.map(({ id }) => id)).toEqual(['v0'])
})
