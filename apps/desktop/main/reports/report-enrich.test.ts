/*
 * Checks how a record without a model gets one from the transcripts on the disk, and how the model
 * then leads to a provider. Each test writes transcripts into a temporary home, and enriched sends
 * a single record through enrichReportRecords and keeps the three fields that matter. Times are
 * minutes from NOON, and the session lasts from 0 to 60 unless a test says otherwise.
 */
import { closeSync, ftruncateSync, mkdirSync, mkdtempSync, openSync, rmSync, writeFileSync, writeSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { MINUTE_MS, type ReportFigures } from '@kelvaron/shared'
import { afterEach, beforeEach, expect, test } from 'vitest'
import type { ProviderEntry } from '../providers/cli-provider-store.ts'
import { enrichReportRecords } from './report-enrich.ts'
import { TranscriptFolders } from './transcript-folders.ts'

const NOON = Date.parse('2026-03-09T12:00:00Z')

let home: string
let folder: string
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'enrich-'))
  // The folder's name is made from the record's cwd: in /code/my.shop both slashes and the dot
  // become dashes.
  folder = join(home, '.claude', 'projects', '-code-my-shop')
  mkdirSync(folder, { recursive: true })
})
afterEach(() => rmSync(home, { recursive: true }))

/**
 * One line of a transcript, at a minute before or after NOON; the model is left out when it is
 * empty.
 */
const line = (minute: number, model = '') =>
  `${JSON.stringify({ timestamp: new Date(NOON + minute * MINUTE_MS).toISOString(), ...(model && { model }) })}\n`

const provider = (name: string, more: Partial<ProviderEntry> = {}) =>
  ({ id: name, name, cli: 'claude', model: '', ...more }) as ProviderEntry

async function enriched(more: Partial<ReportFigures>, providers: readonly ProviderEntry[] = []) {
  const record = { cwd: '/code/my.shop', cliCmd: 'claude', startedAt: NOON, endedAt: NOON + 60 * MINUTE_MS, ...more }
  const transcripts = new TranscriptFolders({ home, environment: {} })
  const [found] = await enrichReportRecords([record as ReportFigures], { providers, transcripts })
  const { providerId, providerName, model } = found!
  return { providerId, providerName, model }
}

test('the conversation that lasted longest within the session tells its model', async () => {
  // Shares only the minutes 0 to 10 with the session, though it lasts 40 itself.
  writeFileSync(join(folder, 'a.jsonl'), line(-30, 'glm-5') + line(10))
  // From 15 to 55 it shares 40 minutes and wins. Its first model, <synthetic>, is passed over for
  // the next one.
  writeFileSync(join(folder, 'b.jsonl'), line(15, '<synthetic>') + line(20, 'opus-5[1M]') + line(55))
  writeFileSync(join(folder, 'c.jsonl'), line(61, 'haiku') + line(600))
  const own = provider('own', { model: 'Opus-5' })
  // Opus-5 and opus-5[1M] are taken for the same model: neither case nor the bracket counts, but
  // the record keeps the transcript's spelling.
  expect(await enriched({}, [own])).toEqual({ providerId: 'own', providerName: 'own', model: 'opus-5[1M]' })
  // A model that the record already has stays, whatever the transcripts say.
  expect(await enriched({ model: 'known' }, [own])).toEqual({ model: 'known' })
  expect(await enriched({ endedAt: NOON - 1 }, [own])).toEqual({})
  expect(await enriched({ startedAt: NOON + 700 * MINUTE_MS, endedAt: 0 }, [own])).toEqual({})
})

test('a conversation of gigabytes is read at its ends', async () => {
  const file = openSync(join(folder, 'long.jsonl'), 'w')
  // The model stands only in the last lines, behind gigabytes of zeros, so it can't come from the
  // first line.
  writeSync(file, line(0))
  const size = 8 * 2 ** 30
  ftruncateSync(file, size) // takes no room on the disk
  const end = line(50, 'kimi-k3') + line(55)
  writeSync(file, end, size - end.length)
  closeSync(file)
  expect(await enriched({})).toEqual({ model: 'kimi-k3' })
})

// The provider is named only as far as the model proves it: one match gives its id, two of one
// vendor give just the name before the dot, two vendors give nothing.
test.each<[string, readonly ProviderEntry[], object]>([
  ['one account', [provider('a', { model: 'm[1M]' }), provider('b', { model: 'other' })], { providerId: 'a' }],
  [
    'its own model before an alias',
    [provider('a', { aliasModels: { opus: 'm' } }), provider('b', { model: 'M' })],
    { providerId: 'b' },
  ],
  [
    'two accounts of one vendor',
    [provider('V · 1', { model: 'm' }), provider('V·2', { model: 'm' })],
    { providerName: 'V' },
  ],
  ['two vendors', [provider('V', { model: 'm' }), provider('W', { model: 'm' })], {}],
  ['another agent', [provider('a', { model: 'm', cli: 'codex' })], {}],
])('a model may be of %s', async (_name, providers, expected) => {
  writeFileSync(join(folder, 'a.jsonl'), line(0, 'm') + line(30))
  const found = await enriched({}, providers)
  expect(found).toMatchObject(expected)
  // toMatchObject lets additional fields pass, so these two lines make sure that no id or name
  // turns up where none is expected.
  expect(Boolean(found.providerId)).toBe('providerId' in expected)
  expect(Boolean(found.providerName)).toBe(Object.keys(expected).length > 0)
})

test('another agent’s provider is known where there is only one', async () => {
  const kimi = provider('k', { cli: 'kimi', model: 'kimi-k3[256K]' })
  const codex = [provider('x', { cli: 'codex' }), provider('y', { cli: 'codex' })]
  // The command's first word tells the agent, whatever its case. Without a transcript the model
  // comes from the only kimi provider, and its [256K] is dropped.
  expect(await enriched({ cliCmd: 'Kimi --yolo' }, [kimi, ...codex])).toMatchObject({
    providerId: 'k',
    model: 'kimi-k3',
  })
  // Two codex providers leave it open which one was used, so nothing is filled in.
  expect(await enriched({ cliCmd: 'codex' }, [kimi, ...codex])).toEqual({})
})
