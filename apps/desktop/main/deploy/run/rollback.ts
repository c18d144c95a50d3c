import type { DeployBackup } from '@kelvaron/shared'
import { inPlainShell } from '../remote/remote-shell-text.ts'
import { CMD_ERR_RE, DISK_FULL, endOfCommand, lastLines } from '../remote/text.ts'
import type { CommandResult, MainSession } from '../remote/transport.ts'
import { COPY_ERROR_RE, lacksOnlyForbidden } from './copy-command.ts'
import { concludeRun } from './health-verdict.ts'
import { askAboutNewer, markVersion, waitForOthers } from './other-runs.ts'
import {
  clearWayFor,
  copyIn,
  findAdded,
  findNotRestored,
  type Keep,
  keepReplaced,
  restoreByMoving,
  safeRestore,
  sparingRestore,
  typedRestore,
  withSudo,
} from './restore.ts'
import type { RollbackVersion } from './run-order.ts'
import {
  becomeRoot,
  endIfStopped,
  filesInCopy,
  leaveServer,
  RunEnd,
  type RunTools,
  runAgainIfLost,
} from './run-tools.ts'
import { StepLoop } from './step-loop.ts'

/** Puts back what a publish has backed up, then starts the service again. Answers how to go forward again. */
export async function rollback(tools: RunTools, version: RollbackVersion): Promise<DeployBackup | undefined> {
  const { run, report, target, transport } = tools
  const steps = target.steps.filter(({ kind, commands }) => /^(?:restart|health)$/.test(kind) && commands.length > 0)
  report.plan([
    { key: 'restore', label: `还原备份（${version.id}）` },
    ...steps.map(({ id, name }) => ({ key: id, label: name })),
    { key: 'verify', label: '健康与汇总' },
  ])
  if (version.restores.length === 0) {
    throw new RunEnd(
      '这一版没有可以还原的备份：发布时没有备份成功，或备份命令认不出来（只认 cp、mv）。需要时请在服务器上手动把备份换回去。',
    )
  }

  const session = transport.openMainSession()
  const loop = new StepLoop(tools, session)
  let backup: DeployBackup | undefined
  try {
    const restores = version.restores.map(safeRestore)
    await waitForOthers(tools, session, 'restore')
    await findCopies(tools, session, restores)
    if (version.known) await askAboutNewer(tools, session, version.known)
    if (restores.some((restore) => / sudo tar /.test(restore))) await becomeRoot(session)
    await askAboutLosses(tools, session, restores, version.files)
    await askAboutMixedCopies(tools, restores)
    const kept = await keepWhatGoes(tools, session, restores)
    if (kept.length > 0) {
      backup = { ...(await backupOf(session, kept)), ...(version.left && { left: version.left }) }
      run.emit({ type: 'backup', backup })
    }
    for (const { processes } of kept) await runAgainIfLost(session, processes)
    await markVersion(tools, session)
    await restoreBackups(tools, session, restores)
    warnOfOthers(tools, version.left)
    for (const step of steps) await loop.runStep(step)
  } catch (error) {
    if (error instanceof RunEnd) error.backup = backup
    throw error
  } finally {
    await leaveServer(tools, session)
  }

  await concludeRun(tools, loop, { moment: `回滚到 ${version.id} 后` })
  return backup
}

/** Nothing may change before it is sure that all copies are there. */
async function findCopies(tools: RunTools, session: MainSession, restores: readonly string[]): Promise<void> {
  const { report, server } = tools
  report.running('restore')
  for (const restore of restores) {
    const copy = copyIn(restore)
    if (!copy) continue
    const look = `export LC_ALL=C; why=$( (${copy.folder}ls -d ${copy.path}) 2>&1 >/dev/null)`
    const { ok, output } = await runAgainIfLost(
      session,
      `${look} || case $why in *"Permission denied"*) echo hidden;; *) echo gone;; esac`,
    )
    endIfStopped(tools)
    if (ok && /^hidden$/m.test(output)) {
      throw new RunEnd(`账号 ${server.user} 看不到这一版的备份（${copy.path}），它属于别的用户。没有做任何改动`)
    }
    // `sudo` may have asked for a password before
    if (!ok || !/^gone$/m.test(output)) continue
    const end = new RunEnd('这一版的备份已不在服务器上（可能被「删除历史」清理了）。没有做任何改动')
    end.isBackupGone = true
    throw end
  }
}

/** Somebody may have made room by hand. What is left would be mixed with the new version, and look like the old one. */
async function askAboutLosses(
  tools: RunTools,
  session: MainSession,
  restores: readonly string[],
  files: readonly number[] = [],
): Promise<void> {
  const { run, report } = tools
  for (const [place, restore] of restores.entries()) {
    const had = files[place] ?? 0
    for (;;) {
      const has = had > 0 ? await filesInCopy(session, restore) : had
      endIfStopped(tools)
      if (has !== undefined && has >= had) break
      report.fail('restore')
      const now = has === undefined ? '现在没能数出来（连接可能断过）' : `现在只有 ${has} 个，可能有人删过`
      const detail = `${copyIn(restore)?.path} 里原来有 ${had} 个文件，${now}\n中止就不做任何改动；把文件放回去之后点「补充并重试」；跳过就只还原剩下的，新旧文件会混在一起`
      const answer = await run.askUser({ text: '这一版的备份可能不完整', detail, canSkip: true, reply: 'choice' })
      if (answer.action === 'abort') throw new RunEnd('用户中止：这一版的备份可能不完整。没有做任何改动')
      report.running('restore')
      if (answer.action === 'retry') continue
      report.warn('restore', '备份可能不完整，新旧文件可能混在一起')
      break
    }
  }
}

/** Earlier versions saved several folders into one: each would get the files of all, and a site the keys of its service. */
async function askAboutMixedCopies({ run, report }: RunTools, restores: readonly string[]): Promise<void> {
  const copies = [...new Set(restores)].flatMap((restore) => copyIn(restore)?.path ?? [])
  const mixed = copies.find((path, place) => copies.indexOf(path) < place)
  if (!mixed) return
  report.fail('restore')
  const detail = `${mixed} 里混着几个目录的文件，分不出哪些属于哪里。照样还原的话，每个目录都会得到全部文件：服务的配置和密钥可能就进了网站目录，别人能下载到\n中止就不做任何改动，可以在服务器上手动把文件放回去；跳过就照样还原`
  const answer = await run.askUser({ text: '这一版的几个目录备份在了一起', detail, canSkip: true, reply: 'choice' })
  if (answer.action !== 'skip') throw new RunEnd('用户中止：这一版的几个目录备份在了一起。没有做任何改动')
  report.running('restore')
  report.warn('restore', '几个目录的文件可能混在一起')
}

/**
 * What the service has written since the publish must not be lost with the version that is left. All is kept before the
 * first restore: of several, one may lie where another will write.
 */
async function keepWhatGoes(
  tools: RunTools,
  session: MainSession,
  restores: readonly string[],
): Promise<readonly Keep[]> {
  const { report } = tools
  const made: Keep[] = []
  report.line('restore', '（先另存将被覆盖的文件…）')
  for (const restore of restores) {
    const keep = keepReplaced(restore, report.stamp.slice(1))
    const answer = keep && (await makeCopy(tools, session, keep))
    if (keep && answer === 'made') made.push(keep)
    if (keep && answer === 'aborted') {
      // the disk may be full, and nothing is lost with them
      for (const { discard } of [...made, keep]) await runAgainIfLost(session, discard)
      throw new RunEnd('用户中止：没能保存将被覆盖的文件。没有做任何改动')
    }
  }
  if (made.length === 0) return made
  report.line('restore', '（已另存一份，之后可以再换回来）')
  return made
}

async function backupOf(session: MainSession, kept: readonly Keep[]): Promise<DeployBackup> {
  const restores = kept.map(({ restore }) => restore)
  const files: number[] = []
  for (const restore of restores) files.push((await filesInCopy(session, restore)) ?? 0)
  return { restores, files }
}

async function makeCopy(tools: RunTools, session: MainSession, keep: Keep): Promise<'made' | 'none' | 'aborted'> {
  const { run, report } = tools
  for (;;) {
    const results: CommandResult[] = []
    for (const command of keep.commands) {
      results.push(await runAgainIfLost(session, command))
      endIfStopped(tools)
    }
    const output = results.flatMap((result) => result.output || []).join('\n')
    const isThere = /^kept$/m.test(output)
    const failed = results.find((result) => !result.ok || !/^(?:kept)?$/.test(result.output.trim()))
    if (!failed) return isThere ? 'made' : 'none'
    report.fail('restore')
    const detail = `${endOfCommand(failed)}\n点「补充并重试」再存一次；跳过就直接还原，现在的内容找不回来（只是没传完的新版本就不要紧）`
    const answer = await run.askUser({ text: '没能保存将被覆盖的文件', detail, canSkip: true, reply: 'choice' })
    endIfStopped(tools)
    if (answer.action === 'abort') return 'aborted'
    report.running('restore')
    if (answer.action === 'skip') {
      report.warn('restore', '有被覆盖的文件没有另存')
      if (isThere && lacksOnlyForbidden(output)) return 'made'
      // a clean-up would take half a copy for the newest version
      await runAgainIfLost(session, keep.discard)
      return 'none'
    }
  }
}

async function restoreBackups(tools: RunTools, session: MainSession, restores: readonly string[]): Promise<void> {
  const { run, report } = tools
  const say = (line: string) => report.line('restore', line)
  let restored = 0
  for (const restore of restores) {
    let command = typedRestore(restore)
    await clearWay(tools, session, restore)
    let sparing = await findOthers(tools, session, restore)
    for (;;) {
      endIfStopped(tools)
      say(`$ ${command}`)
      // it may take as long as the backup did
      const result = await session.sshExec(sparing ?? command, { ...(!sparing && { onLine: say }), kind: 'backup' })
      // after a lost connection the same is right again
      if (!result.isRunning) sparing = undefined
      endIfStopped(tools)
      if (lacksOnlyForbidden(result.output) && (await isAllBack(session, restore))) {
        say('（写不进去的文件属于别的用户，内容和备份里的相同）')
        restored += 1
        break
      }
      endIfStopped(tools)
      const hasErrors = COPY_ERROR_RE.test(result.output) || CMD_ERR_RE.test(result.output)
      const isFull = !result.isRunning && DISK_FULL.test(result.output)
      if ((result.ok && !hasErrors) || (isFull && (await isMovedBack(tools, session, restore)))) {
        restored += 1
        break
      }
      report.fail('restore')
      const errors = hasErrors ? `\n检测到错误文本：${lastLines(result.output, 2)}` : ''
      const raised = lacksOnlyForbidden(result.output) ? withSudo(command) : undefined
      const hint = raised
        ? '这个账号不能写入其中的文件：框里的命令加上了 sudo，文件仍归原来的用户'
        : '可输入修正后的命令重试（如备份路径不同）'
      const rest = isFull
        ? '有的文件只写了一半：跳过或中止之后，腾出空间再还原一次'
        : '跳过就让没能还原的文件保持现在的样子'
      const detail = `$ ${command}\n${endOfCommand(result)}${errors}\n${hint}；${rest}`
      const question = { text: '还原命令执行失败', detail, draft: raised ?? command, canSkip: true }
      const answer = await run.askUser(question)
      if (answer.action === 'abort') throw new RunEnd('用户中止：还原失败')
      if (answer.action === 'skip') {
        // such as what belongs to the web server, and has never been touched
        report.running('restore')
        report.warn('restore', '有文件没有还原')
        break
      }
      if (result.isRunning) await session.interrupt()
      const next = answer.input?.trim() || command
      if (next !== command) sparing = undefined
      command = next
      report.running('restore')
    }
  }
  if (restored > 0) say(`✓ 已还原 ${restored} 条备份操作`)
  await tellWhatStays(tools, session, restores)
  report.ok('restore')
}

/** Only what was saved comes back. */
function warnOfOthers({ report }: RunTools, left = ''): void {
  for (const command of left.split('\n').filter(Boolean)) {
    const text = `发布时放到别处的文件没有备份，那里仍是新版本。要换回来，登录服务器再执行一次：${command}`
    report.warn('restore', text, '别处仍有新版本，日志里有换回它的命令')
  }
}

/** Customers may have sent them since, so nothing is deleted. But an old library beside its successor can stop a service. */
async function tellWhatStays(tools: RunTools, session: MainSession, restores: readonly string[]): Promise<void> {
  for (const restore of restores) {
    const command = findAdded(restore)
    const { ok, output } = command ? await session.sshExec(inPlainShell(command)) : { ok: false, output: '' }
    endIfStopped(tools)
    const files = ok && output ? output.split('\n') : []
    if (files.length === 0) continue
    const names = files.slice(0, 3).join('、') + (files.length > 3 ? ' 等' : '')
    tools.report.line('restore', `（备份里没有的文件留在原处：${names}）`)
  }
}

/** Answers the command that leaves their files alone, where there are any. */
async function findOthers(tools: RunTools, session: MainSession, restore: string): Promise<string | undefined> {
  const { test, command } = sparingRestore(restore) ?? {}
  const isNeeded = test && (await runAgainIfLost(session, test)).output.trim() === 'others'
  endIfStopped(tools)
  if (!isNeeded) return undefined
  tools.report.line('restore', '（属于别的用户、内容又没有变的文件不动它）')
  return command
}

/** Such as the uploads of a web server, which no version has touched. */
async function isAllBack(session: MainSession, restore: string): Promise<boolean> {
  const command = findNotRestored(restore)
  const { ok, output } = command ? await runAgainIfLost(session, command) : { ok: false, output: '' }
  return ok && output.trim() === ''
}

/** On a full disk, half a copy has left half the site. What is moved instead needs no room. */
async function isMovedBack({ run, report }: RunTools, session: MainSession, restore: string): Promise<boolean> {
  const command = restoreByMoving(restore)
  const { ok, output } = command ? await runAgainIfLost(session, command) : { ok: false, output: '' }
  endIfStopped({ run })
  if (!ok || COPY_ERROR_RE.test(output)) return false
  const { path = '' } = copyIn(restore) ?? {}
  report.line('restore', `（磁盘满了，不够复制：已把备份直接移回原处，${path} 随之没有了）`)
  report.removed.push(path.slice(path.indexOf('/') + 1))
  return true
}

async function clearWay(tools: RunTools, session: MainSession, restore: string): Promise<void> {
  const command = clearWayFor(restore, tools.report.stamp.slice(1))
  if (!command) return
  const { ok, output } = await runAgainIfLost(session, command)
  endIfStopped(tools)
  // where it can't be done, the restore itself says so
  if (!ok || !output) return
  tools.report.line('restore', '（新版本里挡住旧文件的链接或目录，已移到刚才另存的那份里：）')
  for (const path of output.split('\n')) tools.report.line('restore', path)
}
