import { posix } from 'node:path'
import { type DeployTarget, homeOf, isInside, OWN_BACKUPS, shellPath, shellWord, shorten, shq } from '@kelvaron/shared'
import { readShellWords } from '@kelvaron/shared/command-line'
import { inPlainShell } from '../remote/remote-shell-text.ts'
import { lastLines } from '../remote/text.ts'
import type { MainSession } from '../remote/transport.ts'
import { copyIn, safeRestore } from './restore.ts'
import { endIfStopped, type RunTools, runAgainIfLost } from './run-tools.ts'

const KEY = 'gc'
const LIST_MS = 60_000
const DELETE_MS = 120_000

type Cleanup = Pick<DeployTarget, 'backupRoot' | 'keepVersions' | 'keepDays'>

/** Older configurations keep their backups in order without a card for it. */
export function cleanupLabel({ backupRoot = '', keepVersions = 0, keepDays = 0 }: Cleanup): string | undefined {
  if (!backupRoot.trim() || !(keepVersions > 0 || keepDays > 0)) return undefined
  return keepVersions > 0 ? `版本清理（保留 ${keepVersions} 个）` : `版本清理（清理 ${keepDays} 天前）`
}

/** Cleaning up there would delete what is in use. */
export function holdsLiveFolder({ target, server }: Pick<RunTools, 'target' | 'server'>, root: string): boolean {
  const { remoteDir, uploadPath, steps } = target
  const live = [remoteDir, uploadPath, ...steps.flatMap((step) => [step.uploadPath, step.params?.srcDir])]
  return live.some((folder) => isInside(folder, root, homeOf(server)))
}

/** Tells by a copy's name which of the target's backup cards makes such: each keeps as many as it should. */
function seriesIn({ steps }: Pick<DeployTarget, 'steps'>): (name: string) => string | undefined {
  const commands = steps.filter(({ kind }) => kind === 'backup').flatMap((step) => step.commands)
  const named = commands.flatMap((command) =>
    [...command.matchAll(/([^\s/'"]+)-20\d{6}-\d{4}/g)].map(([, name]) => name),
  )
  return (name) =>
    named.find(
      (prefix) => name.startsWith(`${prefix}-`) && /^-20\d{6}-\d{4}(?:-\d+)*$/.test(name.slice(prefix?.length)),
    )
}

const listOf = ({ id }: Pick<DeployTarget, 'id'>) => shellWord(`.backups-of-${id}`)

/** With the real name of the list that a clean-up card goes by. */
export const withOwnList = (command: string, target: Pick<DeployTarget, 'id'>) =>
  command.replaceAll(OWN_BACKUPS, listOf(target))

export const goesByOwnList = (command: string, target: Pick<DeployTarget, 'id'>) =>
  withOwnList(command, target).includes(listOf(target))

/** So many fit into one line, also with long names. */
const CLAIMED_AT_ONCE = 10

const CLAIM = [
  'l=$1; cd "$2" || exit; shift 2',
  'for n; do [ -e "./$n" ] && ! grep -qxFe "$n" "$l" 2>/dev/null && printf "%s\\n" "$n" >>"$l"; done; :',
].join('; ')

/**
 * Two configurations may keep their backups in one folder and call them alike, also on two computers. So each has a list of
 * its own there, and a clean-up touches only what that names.
 */
async function claimCopies({ target, copies }: RunTools, session: MainSession, own: readonly string[]): Promise<void> {
  const places = new Map<string, Set<string>>()
  for (const restore of [...copies, ...own]) {
    const entry = entryOf(restore)
    if (!entry) continue
    const place = `${entry.folder}sh -c '${CLAIM}' sh ${listOf(target)} ${shellPath(posix.dirname(entry.path))}`
    places.set(place, (places.get(place) ?? new Set()).add(shellWord(posix.basename(entry.path))))
  }
  for (const [place, names] of places) {
    for (let at = 0; at < names.size; at += CLAIMED_AT_ONCE) {
      await runAgainIfLost(session, `${place} ${[...names].slice(at, at + CLAIMED_AT_ONCE).join(' ')}`)
    }
  }
}

/** What of a copy lies in the backup folder: a restore may take only a part of that. */
function entryOf(restore: string): { readonly folder: string; readonly path: string } | undefined {
  const copy = copyIn(safeRestore(restore))
  const [path] = readShellWords(copy?.path ?? '') ?? []
  if (!copy || !path) return undefined
  return { folder: copy.folder, path: /^.*-20\d{6}-\d{4}(?:-\d+)*(?=\/|$)/.exec(path.text)?.[0] ?? path.text }
}

const FROM_TOMORROW = `-mindepth 1 -maxdepth 1 -name '*-20[0-9][0-9][0-9][0-9][0-9][0-9]-[0-9][0-9][0-9][0-9]*' -mmin -0`

/**
 * A clean-up keeps the newest copies. While the server's clock was ahead it may have made some that look newer than those
 * of this run. And after some failed runs the newest are copies of ruins, so the one of the last whole version is made the
 * newest of all.
 */
async function renewCopies({ lastWhole }: RunTools, session: MainSession, own: readonly string[]): Promise<void> {
  const copies = [...own, ...lastWhole].flatMap((restore) => entryOf(restore) ?? [])
  const roots = copies.map(({ folder, path }) => `${folder}find ${shellPath(posix.dirname(path))}`)
  for (const find of new Set(roots)) await runAgainIfLost(session, `(${find} ${FROM_TOMORROW} -exec touch -c {} +)`)
  // in one line with that, both could get the same time
  for (const { folder, path } of copies) await runAgainIfLost(session, `(${folder}touch -c ${shellPath(path)})`)
}

/** Before old copies are deleted, by a card or here: says which are this configuration's, and which are the newest. */
export async function prepareCleanup(tools: RunTools, session: MainSession, own: readonly string[]): Promise<void> {
  await claimCopies(tools, session, own)
  await renewCopies(tools, session, own)
}

/** Deletes old entries of the backup folder by the names that the server has listed. */
export async function cleanUpVersions(tools: RunTools, session: MainSession, own: readonly string[]): Promise<void> {
  const { report, target } = tools
  const { backupRoot = '', keepVersions = 0, keepDays = 0 } = target
  const root = backupRoot.trim()
  const say = (line: string) => report.line(KEY, line)
  report.running(KEY)
  await prepareCleanup(tools, session, own)
  if (holdsLiveFolder(tools, root)) {
    report.warn(KEY, `备份目录 ${root} 包含部署目录，已跳过版本清理`)
    report.ok(KEY)
    return
  }

  const seriesOf = seriesIn(target)
  const purge = async (list: string, kept: number, none: string, title: string) => {
    endIfStopped(tools)
    const listOwn = `${list} | grep -Fxf ${listOf(target)} 2>/dev/null`
    const look = inPlainShell(`cd ${shellPath(root)} 2>/dev/null && ${listOwn}`)
    const listed = await session.sshExec(look, { onLine: say, limitMs: LIST_MS })
    endIfStopped(tools)
    const lines = listed.ok ? listed.output.split(/\r?\n/).map((line) => line.trim()) : []
    const victims = [...Map.groupBy(lines, seriesOf)].flatMap(([series, names]) => (series ? names.slice(kept) : []))
    if (victims.length === 0) return say(`（${root} 下没有${none}的旧版本）`)
    say(`${title}，删除 ${victims.length} 个旧版本：${victims.join('、')}`)
    // as the clean-up card does it: half a backup must not look like a whole one
    const remove = 'do mv -- "$old" ./.deleted-backup && rm -rf ./.deleted-backup; done'
    const command = `cd ${shellPath(root)} && for old in ${victims.map(shq).join(' ')}; ${remove}`
    const deleted = await session.sshExec(command, { onLine: say, limitMs: DELETE_MS })
    endIfStopped(tools)
    report.removed.push(...victims)
    if (deleted.ok) return say(`✓ 已清理 ${victims.length} 个旧版本`)
    report.warn(KEY, `版本清理未完成：${shorten(lastLines(deleted.output, 1), 60)}`, '旧版本没有清理完')
  }
  if (keepVersions > 0) {
    const keep = Math.max(1, Math.trunc(keepVersions))
    await purge('ls -1t', keep, `超出 ${keep} 个`, `保留最近 ${keep} 个`)
  }
  if (keepDays > 0) {
    const days = Math.max(1, Math.trunc(keepDays))
    const list = `find . -maxdepth 1 -mindepth 1 -mtime +${days} | cut -c3-`
    await purge(list, 0, ` ${days} 天前`, `清理 ${days} 天前`)
  }
  report.ok(KEY)
}
