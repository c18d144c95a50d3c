import { posix } from 'node:path'
import { type DeployTarget, homeOf, isInside, readShellWords, shellPath, shq } from '@kelvaron/shared'
import { CMD_ERR_RE, clamp, lastLines } from '../remote/text.ts'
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

/** Tells the names that the target's backup cards give from all others in that folder. */
function ownBackups({ steps }: Pick<DeployTarget, 'steps'>): (name: string) => boolean {
  const commands = steps.filter(({ kind }) => kind === 'backup').flatMap((step) => step.commands)
  const named = commands.flatMap((command) =>
    [...command.matchAll(/([^\s/'"]+)-20\d{6}-\d{4}/g)].map(([, name]) => name),
  )
  return (name) =>
    named.some(
      (prefix) => name.startsWith(`${prefix}-`) && /^-20\d{6}-\d{4}(?:-\d+)*$/.test(name.slice(prefix?.length)),
    )
}

const FROM_TOMORROW = `-mindepth 1 -maxdepth 1 -name '*-20[0-9][0-9][0-9][0-9][0-9][0-9]-[0-9][0-9][0-9][0-9]*' -mmin -0`

/**
 * A clean-up keeps the newest copies. While the server's clock was ahead it may have made some that look newer than those
 * of this run. And after some failed runs the newest are copies of ruins, so the one of the last whole version is made the
 * newest of all.
 */
export async function renewCopies(
  { lastWhole }: RunTools,
  session: MainSession,
  own: readonly string[],
): Promise<void> {
  for (const restore of [...own, ...lastWhole]) {
    const copy = copyIn(safeRestore(restore))
    const [path] = readShellWords(copy?.path ?? '') ?? []
    if (!copy || !path) continue
    const entry = /^.*-20\d{6}-\d{4}(?:-\d+)*(?=\/|$)/.exec(path.text)?.[0] ?? path.text
    const folder = shellPath(posix.dirname(entry))
    await runAgainIfLost(
      session,
      `${copy.folder}find ${folder} ${FROM_TOMORROW} -exec touch -c {} +; ${copy.folder}touch -c ${shellPath(entry)}`,
    )
  }
}

/** Deletes old entries of the backup folder by the names that the server has listed. */
export async function cleanUpVersions(tools: RunTools, session: MainSession, own: readonly string[]): Promise<void> {
  const { report, target } = tools
  const { backupRoot = '', keepVersions = 0, keepDays = 0 } = target
  const root = backupRoot.trim()
  const say = (line: string) => report.line(KEY, line)
  report.running(KEY)
  await renewCopies(tools, session, own)
  if (holdsLiveFolder(tools, root)) {
    report.warn(KEY, `备份目录 ${root} 包含部署目录，已跳过版本清理`)
    report.ok(KEY)
    return
  }

  const isOwn = ownBackups(target)
  const purge = async (list: string, kept: number, none: string, title: string) => {
    endIfStopped(tools)
    const listed = await session.sshExec(`cd ${shellPath(root)} 2>/dev/null && ${list}`, {
      onLine: say,
      limitMs: LIST_MS,
    })
    endIfStopped(tools)
    const lines = listed.ok ? listed.output.split(/\r?\n/).map((line) => line.trim()) : []
    const victims = lines.filter((line) => isOwn(line.slice(2))).slice(kept)
    if (victims.length === 0) return say(`（${root} 下没有${none}的旧版本）`)
    say(`${title}，删除 ${victims.length} 个旧版本：${victims.join('、')}`)
    // as the clean-up card does it: half a backup must not look like a whole one
    const remove = 'do mv -- "$old" ./.deleted-backup && rm -rf ./.deleted-backup; done'
    const command = `cd ${shellPath(root)} && for old in ${victims.map(shq).join(' ')}; ${remove}`
    const deleted = await session.sshExec(command, { onLine: say, limitMs: DELETE_MS })
    endIfStopped(tools)
    report.removed.push(...victims.map((name) => name.slice(2)))
    if (deleted.ok && !CMD_ERR_RE.test(deleted.output)) return say(`✓ 已清理 ${victims.length} 个旧版本`)
    report.warn(KEY, `版本清理未完成：${clamp(lastLines(deleted.output, 1), 60)}`, '旧版本没有清理完')
  }
  if (keepVersions > 0) {
    const keep = Math.max(1, Math.trunc(keepVersions))
    await purge('ls -1dt ./* 2>/dev/null', keep, `超出 ${keep} 个`, `保留最近 ${keep} 个`)
  }
  if (keepDays > 0) {
    const days = Math.max(1, Math.trunc(keepDays))
    const list = `find . -maxdepth 1 -mindepth 1 -mtime +${days} -print 2>/dev/null`
    await purge(list, 0, ` ${days} 天前`, `清理 ${days} 天前`)
  }
  report.ok(KEY)
}
