import {
  amount,
  anything,
  type DeployServer,
  type DeployStep,
  type DeployStepKind,
  type DeployTarget,
  type DeployVersion,
  deployBackup,
  deployServer,
  deployTarget,
  deployVersion,
  maybe,
  openRecord,
  type ReadBy,
  type Reader,
  read,
  text,
} from '@kelvaron/shared'
import { readPageValue, writePageValue } from '../base/page-storage.ts'
import { backupPrefix, effectiveBackupParams, ownPrefix } from './backup-card.ts'
import { gcStepCommands } from './cards.ts'
import { DEPLOY_STEP_CATALOGUE, hasUploadStep, insertUploadStep, newDeployStepId } from './deploy-model.ts'
import { autoNoteForCommand } from './step-text.ts'
import { linkOlderVersions } from './version-history.ts'

const STORE_KEY = 'kelvaron-deploy-v1'
const UNREADABLE_KEY = `${STORE_KEY}.corrupt-backup`

/** Of the five million letters that the page may store. The rest is for drafts and all else that it remembers. */
const MOST_WITH_LOGS = 4_000_000

/** The whole configuration. Only the page of the main window has it. */
export interface DeployStore {
  readonly servers: readonly DeployServer[]
  readonly targets: readonly DeployTarget[]
  /** Of all targets. */
  readonly versions: readonly DeployVersion[]
  /** When servers or targets were changed last. */
  readonly savedAt?: number | undefined
  /** What of each list this version can't read. It is stored along, for one that can. */
  readonly unread?: Readonly<Record<'servers' | 'targets' | 'versions', readonly unknown[]>>
}

export const emptyDeployStore: DeployStore = { servers: [], targets: [], versions: [] }

const storedStore = openRecord({
  servers: maybe(anything),
  targets: maybe(anything),
  versions: maybe(anything),
  savedAt: maybe(amount),
})
/** Targets once had one command before and one after the upload instead of cards. */
const olderTarget = openRecord({ preCmd: maybe(text), postCmd: maybe(text), healthUrl: maybe(text) })

/** A run that left no version was once noted on the one before it. */
const olderVersion = openRecord({ ...deployVersion.entries, overrun: maybe(deployBackup) })

/** A store of which nothing can be read is kept under a key of its own. */
export function loadDeployStore(): DeployStore {
  const stored = readPageValue(STORE_KEY)
  if (!stored) return emptyDeployStore
  try {
    const { savedAt, ...lists } = mustRead(storedStore, JSON.parse(stored))
    const servers = readEach(lists.servers, (server) => mustRead(deployServer, server))
    const targets = readEach(lists.targets, readTarget)
    const versions = readEach(lists.versions, readVersion)
    const unread = { servers: servers.unread, targets: targets.unread, versions: versions.unread }
    return {
      servers: servers.entries,
      targets: targets.entries.map(withOwnCleanUp),
      versions: linkOlderVersions(versions.entries.flat()),
      ...(savedAt !== undefined && { savedAt }),
      ...(Object.values(unread).flat().length > 0 && { unread }),
    }
  } catch (error) {
    console.warn('the deployment configuration is unreadable:', error)
    writePageValue(UNREADABLE_KEY, stored)
    return emptyDeployStore
  }
}

/**
 * When the storage is full, the oldest versions lose their logs, then their steps. Servers, targets and the ways back
 * stay. Answers the versions as they were kept, nothing when not even that had room.
 */
export function saveDeployStore(store: DeployStore): readonly DeployVersion[] | undefined {
  if (writeStore(store, MOST_WITH_LOGS)) return store.versions
  let { versions } = store
  for (const [isSlim, slim] of [[hasNoLogs, withoutLogs] as const, [hasNoSteps, withoutSteps] as const]) {
    // what is slim already makes no room: counted along, it would take the newest logs with it in the end
    const oldestFirst = versions.filter((version) => !isSlim(version)).toSorted((a, b) => a.at - b.at)
    for (let count = 1; count < oldestFirst.length * 2; count *= 2) {
      const oldest = new Set(oldestFirst.slice(0, count))
      const kept = versions.map((version) => (oldest.has(version) ? slim(version) : version))
      if (writeStore({ ...store, versions: kept }, MOST_WITH_LOGS)) return kept
    }
    versions = versions.map(slim)
  }
  return writeStore({ ...store, versions }) ? versions : undefined
}

function migrateLegacySteps(target: DeployTarget): readonly DeployStep[] {
  const { preCmd, postCmd, healthUrl } = mustRead(olderTarget, target)
  const step = (kind: DeployStepKind, name: string, command?: string): DeployStep => ({
    id: newDeployStepId(),
    kind,
    name,
    commands: command ? [command] : [],
    notes: command ? [autoNoteForCommand(command) ?? ''] : [],
  })
  const commands: Partial<Record<DeployStepKind, string>> = {
    restart: postCmd,
    health: healthUrl && `curl ${healthUrl}`,
  }
  return [
    ...(preCmd ? [step('custom', '发布前（旧）', preCmd)] : []),
    ...DEPLOY_STEP_CATALOGUE.filter(({ kind }) => kind !== 'upload' || target.source === 'local').map(
      ({ kind, name }) => step(kind, name, commands[kind]),
    ),
  ]
}

function normalizeDeployTarget(target: DeployTarget): DeployTarget {
  const steps = target.steps.map((step) =>
    step.kind === 'upload' && /^上传(?:制品|目标)$/.test(step.name) ? { ...step, name: '上传文件' } : step,
  )
  const uploads = target.source === 'local' && (target.uploadPath || target.localBuildCmd || target.localArtifactDir)
  return { ...target, steps: uploads && !hasUploadStep(steps) ? insertUploadStep(steps) : steps }
}

function readTarget(stored: unknown): DeployTarget {
  const target = mustRead(deployTarget, stored)
  const hasSteps = Array.isArray(mustRead(openRecord({ steps: maybe(anything) }), stored).steps)
  return normalizeDeployTarget(hasSteps ? target : { ...target, steps: migrateLegacySteps(target) })
}

/** Clean-up cards once deleted all that was old in their folder. */
function withOwnCleanUp(target: DeployTarget): DeployTarget {
  const backup = target.steps.find(({ kind, params }) => kind === 'backup' && params)?.params
  const own = backup && backupPrefix(effectiveBackupParams(backup).prefix)
  const steps = target.steps.map((step): DeployStep => {
    if (step.kind !== 'gc' || !step.params) return step
    const params = { ...step.params, prefix: own || step.params.prefix || ownPrefix(target.name) }
    return { ...step, params, ...gcStepCommands(params) }
  })
  return { ...target, steps }
}

/** A page that was closed during a run left its last steps open. */
function readVersion(stored: unknown): DeployVersion[] {
  const { overrun, ...version } = mustRead(olderVersion, stored)
  const steps = version.steps.map((step) => {
    if (step.status === 'running') return { ...step, status: version.ok ? 'ok' : 'fail' } as const
    return step.status === 'pending' && version.ok ? ({ ...step, status: 'ok' } as const) : step
  })
  const read = { ...version, note: version.note === '真实发布' ? '' : version.note, steps }
  if (!overrun || !version.key) return [read]
  const { id, key, targetId, at } = version
  const after = {
    id,
    key: `${key}+`,
    replacedKey: key,
    targetId,
    at: at + 1,
    via: 'manual',
    note: '之后有改动',
  } as const
  return [{ ...after, ok: false, steps: [], backup: overrun }, read]
}

function writeStore({ savedAt, unread, ...store }: DeployStore, most = Number.POSITIVE_INFINITY): boolean {
  const { servers, targets, versions } = {
    servers: [...store.servers, ...(unread?.servers ?? [])],
    targets: [...store.targets, ...(unread?.targets ?? [])],
    versions: [...store.versions, ...(unread?.versions ?? [])],
  }
  // half a character, cut off in a log, can't be stored
  const whole = (_key: string, value: unknown) => (typeof value === 'string' ? value.toWellFormed() : value)
  const text = JSON.stringify({ servers, targets, versions, savedAt }, whole)
  return text.length <= most && writePageValue(STORE_KEY, text)
}

const hasNoLogs = ({ steps }: DeployVersion) => steps.every(({ lines }) => lines.length === 0)
const hasNoSteps = ({ steps }: DeployVersion) => steps.length === 0

function withoutLogs(version: DeployVersion): DeployVersion {
  return { ...version, steps: version.steps.map((step) => ({ ...step, lines: [] })) }
}

function withoutSteps(version: DeployVersion): DeployVersion {
  return { ...version, steps: [] }
}

/** One damaged entry must not hide the others. */
function readEach<Entry>(stored: unknown, readEntry: (value: unknown) => Entry) {
  const entries: Entry[] = []
  const unread: unknown[] = []
  for (const value of Array.isArray(stored) ? stored : []) {
    try {
      entries.push(readEntry(value))
    } catch {
      unread.push(value)
    }
  }
  return { entries, unread }
}

function mustRead<Some extends Reader>(reader: Some, value: unknown): ReadBy<Some> {
  const record = read(reader, value)
  if (!record) throw new Error('a record is damaged')
  return record
}
