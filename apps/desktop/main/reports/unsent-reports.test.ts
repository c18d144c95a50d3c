import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { OwnedRecord } from './report-records.ts'
import { UnsentReports } from './unsent-reports.ts'

test('whoever works on without the cloud throws away nothing that waits for another user', () => {
  const folder = mkdtempSync(join(tmpdir(), 'unsent-'))
  const unsent = new UnsentReports(join(folder, 'unsent.json'))
  const recordOf = (userId: string, sessionId: string) => ({ userId, record: { sessionId } }) as OwnedRecord
  unsent.put([recordOf('ming', 'tsh_first')])
  for (let at = 0; at < 150; at++) unsent.put([recordOf('hong', `tsh_${at}`)])
  const idsOf = (userId: string) =>
    unsent.list().flatMap((owned) => (owned.userId === userId ? [owned.record.sessionId] : []))
  expect(idsOf('ming')).toEqual(['tsh_first'])
  expect([idsOf('hong').length, idsOf('hong').at(-1)]).toEqual([100, 'tsh_149'])
  unsent.flush()
  rmSync(folder, { recursive: true })
})
