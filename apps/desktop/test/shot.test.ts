import { mkdtempSync, readdirSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { Photographer, takeTurns } from '../../../scripts/shot.ts'

test('every window and view can still be photographed', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'shot-'))
  const photographer = new Photographer(folder, [{ name: 'dark', theme: 'dark' }], [{ width: 1260, height: 720 }])
  await takeTurns(photographer.series())
  // the last picture of each series
  const last = ['login', 'popup', 'model-restore', 'plans-time', 'report-dialog', 'deploy-failed', 'releases-uploading']
  const names = readdirSync(folder).map((name) => name.replace(/-dark.*/, ''))
  expect(names).toEqual(expect.arrayContaining(last))
  rmSync(folder, { recursive: true })
})
