import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { setTimeout as sleep } from 'node:timers/promises'
import {
  type CcSwitchImportResult,
  type CcSwitchRefusal,
  type CcSwitchScan,
  messageOf,
  oneOf,
  read,
  record,
  textOrEmpty,
} from '@kelvaron/shared'
import { type CcSwitchFound, type CcSwitchRow, displayName, readRow } from './cc-switch-rows.ts'
import type { CliProviderStore } from './cli-provider-store.ts'

/** The other tool writes for moments only. */
const BUSY_MS = 2000
const BUSY_RETRY_MS = 100

interface FoundEntries {
  readonly available: boolean
  readonly code?: CcSwitchScan['code'] & string
  readonly reason?: string
  readonly candidates: readonly CcSwitchFound[]
  readonly skipped: readonly CcSwitchRefusal[]
}

/**
 * Entries of another program that switches providers. Its database is only read; entries are only made, never switched
 * on.
 */
export class CcSwitchImport {
  readonly #store: CliProviderStore
  readonly #file: string

  constructor(store: CliProviderStore, home: string) {
    this.#store = store
    this.#file = join(home, '.cc-switch', 'cc-switch.db')
  }

  /** Holds plain keys: `redactScan` is for pages. */
  async scanCcSwitch(): Promise<FoundEntries> {
    if (!existsSync(this.#file))
      return unavailable('no-db', '未检测到 cc-switch 数据（~/.cc-switch/cc-switch.db 不存在）')
    // SQLite's own waiting would keep every terminal waiting too
    for (const end = performance.now() + BUSY_MS; ; await sleep(BUSY_RETRY_MS)) {
      const scan = this.#scanOnce()
      if (scan.code !== 'busy' || performance.now() >= end) return scan
    }
  }

  #scanOnce(): FoundEntries {
    try {
      const rows = readRows(this.#file)
      return { available: true, ...sortOut(rows) }
    } catch (error) {
      const message = messageOf(error)
      if (/busy|locked/i.test(message)) return unavailable('busy', 'cc-switch 正在写入数据，稍后再试')
      if (/no such table|no such column/i.test(message)) {
        return unavailable('schema', `cc-switch 数据结构不认识（可能升级过）：${message}`)
      }
      return unavailable('error', `读取 cc-switch 数据失败：${message}`)
    }
  }

  redactScan({ candidates, ...scan }: FoundEntries): CcSwitchScan {
    return {
      ...scan,
      dismissed: this.#store.getCcSwitchDismissed(),
      candidates: candidates.map(({ apiKeyPlain, aliasModels = {}, ...candidate }) => ({
        ...candidate,
        hasKey: apiKeyPlain !== '',
        aliasCount: Object.keys(aliasModels).length,
        imported: this.#isImported(candidate),
      })),
    }
  }

  /** `auto` is the one time on first use; after that only the user brings entries along. */
  async importFromCcSwitch(mode: 'auto' | 'sync', ids: readonly string[] = []): Promise<CcSwitchImportResult> {
    const { available, reason = '', candidates, skipped } = await this.scanCcSwitch()
    const nothing = { created: 0, kept: 0, skipped, failed: [] }
    if (!available) return { ok: false, error: reason, ...nothing }
    if (mode === 'auto') {
      if (this.#store.getCcSwitchAutoImportAt()) return { ok: true, reason: 'already-imported', ...nothing }
      if (this.#store.providerList().length > 0) return { ok: true, reason: 'store-not-empty', ...nothing }
      if (candidates.length === 0) return { ok: true, reason: 'no-candidates', ...nothing }
    }

    const wanted = candidates.filter(({ source }) => ids.length === 0 || ids.includes(source.id))
    return this.#store.together(() => {
      const taken = this.#take(wanted)
      if (mode === 'auto' && taken.created > 0) {
        this.#store.markCcSwitchAutoImported(new Date().toISOString())
      }
      return { ok: true, ...taken, skipped }
    })
  }

  #take(candidates: readonly CcSwitchFound[]): Pick<CcSwitchImportResult, 'created' | 'kept' | 'failed'> {
    const failed: CcSwitchRefusal[] = []
    let created = 0
    let kept = 0
    for (const candidate of candidates) {
      // the user may have changed it since
      if (this.#isImported(candidate)) {
        kept++
        continue
      }
      const { ccSwitchCurrent: _current, notes: _notes, ...input } = candidate
      const result = this.#store.providerUpsert(input)
      if (result.ok) created++
      else failed.push({ name: candidate.name, appType: candidate.source.appType, why: result.error })
    }
    return { created, kept, failed }
  }

  #isImported({ source, cli }: Pick<CcSwitchFound, 'source' | 'cli'>): boolean {
    return this.#store
      .providerList()
      .some((entry) => entry.cli === cli && entry.source?.tool === 'cc-switch' && entry.source.id === source.id)
  }
}

function unavailable(code: NonNullable<FoundEntries['code']>, reason: string): FoundEntries {
  return { available: false, code, reason, candidates: [], skipped: [] }
}

const storedRow = record({
  app_type: oneOf('claude', 'codex'),
  name: textOrEmpty,
  notes: textOrEmpty,
  settings_config: textOrEmpty,
})

function readRows(file: string): CcSwitchRow[] {
  const database = new DatabaseSync(file, { readOnly: true, timeout: 0 })
  try {
    const query = database.prepare(
      `SELECT * FROM providers WHERE app_type IN ('claude', 'codex')
       ORDER BY app_type, COALESCE(sort_index, 0), created_at, id`,
    )
    // a single number too large for JavaScript, in whatever column, would end the reading
    query.setReadBigInts(true)
    const rows = query.all()
    const endpointsOf = prepareEndpoints(database)
    return rows.flatMap((row) => {
      const known = read(storedRow, row)
      if (!known) return []
      const { app_type: appType, settings_config: settings, ...texts } = known
      const id = String(row.id)
      return [
        { ...texts, id, appType, settings, isCurrent: Boolean(row.is_current), endpoints: endpointsOf(id, appType) },
      ]
    })
  } finally {
    database.close()
  }
}

/** Older versions of the tool have no such table. */
function prepareEndpoints(database: DatabaseSync): (id: string, appType: string) => string[] {
  try {
    const query = database.prepare('SELECT url FROM provider_endpoints WHERE provider_id = ? AND app_type = ?')
    return (id, appType) => query.all(id, appType).map(({ url }) => String(url ?? ''))
  } catch (error) {
    if (/no such (?:table|column)/i.test(messageOf(error))) return () => []
    throw error
  }
}

function sortOut(rows: readonly CcSwitchRow[]): Pick<FoundEntries, 'candidates' | 'skipped'> {
  const candidates: CcSwitchFound[] = []
  const skipped: CcSwitchRefusal[] = []
  const seen = new Map<string, number>()
  for (const row of rows) {
    const found = readRow(row)
    if (typeof found === 'string') {
      skipped.push({ name: displayName(row), appType: row.appType, why: found })
      continue
    }
    const key = `${found.cli} ${found.name}`
    const count = (seen.get(key) ?? 0) + 1
    seen.set(key, count)
    candidates.push(count === 1 ? found : { ...found, name: `${found.name} (${count})` })
  }
  return { candidates, skipped }
}
