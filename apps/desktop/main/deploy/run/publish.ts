import { type DeployBackup, type DeployStep, homeOf, isInside, messageOf, type ProjectProfile } from '@kelvaron/shared'
import { detectProjectProfile, profileSummary } from '../project/project.ts'
import { healthCommandOf } from '../remote/readiness.ts'
import { endOfCommand } from '../remote/text.ts'
import type { MainSession } from '../remote/transport.ts'
import { collectArtifact, type FinishedBuild } from './collect-artifact.ts'
import { extractHealthExpectation } from './health-expectation.ts'
import { concludeRun } from './health-verdict.ts'
import { markVersion, waitForOthers } from './other-runs.ts'
import { safeRestore } from './restore.ts'
import type { RunBackups } from './run-backups.ts'
import { endIfStopped, leaveServer, RunEnd, type RunTools } from './run-tools.ts'
import { StepLoop } from './step-loop.ts'
import { type Upload, uploadArtifact } from './upload-artifact.ts'
import { cleanUpVersions, cleanupLabel } from './version-cleanup.ts'

/** Enough to tell where a build has put its result. */
const BUILD_TAIL = 4000

const hasContent = ({ kind, commands }: DeployStep) => kind === 'upload' || commands.length > 0
const isUpload = ({ kind }: DeployStep) => kind === 'upload'
const isBackup = (step: DeployStep) => step.kind === 'backup' && hasContent(step)

/** From the project on this computer to the running service. Answers how to go back. */
export async function publish(tools: RunTools): Promise<DeployBackup> {
  const { report, target, transport } = tools
  const { steps, source, localBuildCmd = '', localArtifactDir = '', uploadPath = '' } = target
  const uploadsInStep = steps.some(isUpload)
  const hasLocalStage = source === 'local' && (uploadsInStep || localBuildCmd.trim() !== '' || localArtifactDir !== '')
  const uploadsFirst = hasLocalStage && !uploadsInStep && uploadPath.trim() !== ''
  const cleanup = cleanupLabel(target)
  report.plan([
    ...(hasLocalStage && localBuildCmd.trim() ? [{ key: 'build', label: '本地构建' }] : []),
    ...(hasLocalStage ? [{ key: 'collect', label: '定位制品' }] : []),
    ...(uploadsFirst
      ? [{ key: 'upload', label: `上传 → ${uploadPath.split('/').findLast(Boolean) ?? uploadPath}` }]
      : []),
    ...steps.filter(hasContent).map(({ id, name }) => ({ key: id, label: name })),
    ...(cleanup ? [{ key: 'gc', label: cleanup }] : []),
    { key: 'verify', label: '健康与汇总' },
  ])

  const profile = detectProjectProfile(localArtifactDir)
  if (hasLocalStage && profile.isMissing) {
    throw new RunEnd(
      `这台电脑上没有项目目录 ${localArtifactDir}：它可能移动、改名或删除了。请在「本地编译」卡片里重新选择。没有做任何改动`,
    )
  }
  const session = transport.openMainSession()
  const backup = (): DeployBackup => {
    const root = target.backupRoot?.trim()
    return { ...(root && { root }), ...loop.backups.all }
  }
  const loop = new StepLoop(tools, session)
  try {
    try {
      if (hasLocalStage) {
        // a build takes its time, and a login that fails is better known before it
        await session.open()
        endIfStopped(tools)
        const summary = profileSummary(profile)
        if (summary) report.line('collect', `（${summary}）`)
        const finished = localBuildCmd.trim() ? await build(tools) : undefined
        loop.artifact = await collectArtifact(tools, profile, finished)
      }
      await waitForOthers(tools, session, uploadsFirst ? 'upload' : (steps.find(hasContent)?.id ?? 'verify'))
      if (uploadsFirst && loop.artifact) {
        report.line(
          'upload',
          '（这条配置还没有「上传文件」卡片：本次仍在步骤流之前上传——建议在「发布流程」里加一张，之后就能拖动调整顺序）',
        )
        await markVersion(tools, session)
        const { artifact, backups } = loop
        const upload = { session, key: 'upload', artifact, destination: uploadPath, copy: 'none', backups } as const
        if (!(await uploadArtifact(tools, upload))) throw new RunEnd('用户中止：上传失败')
        report.ok('upload')
      }
      for (const step of steps.filter(hasContent)) {
        if (!/^(?:backup|health|gc)$/.test(step.kind)) await markVersion(tools, session)
        if (isUpload(step)) await runUploadStep(tools, session, step, loop, profile)
        else await loop.runStep(step)
      }
      if (cleanup) {
        await session.leaveTo(loop.backups.depth)
        await cleanUpVersions(tools, session, loop.backups.restores)
      }
    } finally {
      await leaveServer(tools, session)
    }

    const health = tools.llm.isConfigured ? healthCommandOf(steps) : ''
    await concludeRun(tools, loop, { source: await extractHealthExpectation(target, health) })
    return backup()
  } catch (error) {
    if (loop.backups.restores.length === 0) throw error
    // nothing goes back by itself, but nobody should have to look for the old version
    for (const restore of loop.backups.restores)
      report.line('verify', `（本次已备份，需要时可用以下命令还原：${safeRestore(restore)}）`)
    const end = error instanceof RunEnd ? error : new RunEnd(messageOf(error), { cause: error })
    end.backup = backup()
    throw end
  }
}

async function build(tools: RunTools): Promise<FinishedBuild> {
  const { run, report, target, transport } = tools
  const own = target.localBuildCmd ?? ''
  let command = own
  for (;;) {
    let tail = ''
    report.running('build')
    // some file systems keep whole seconds
    const startedAt = Math.floor(Date.now() / 1000) * 1000
    const built = await transport.runLocal(target.localArtifactDir ?? '', command, (line) => {
      report.line('build', line)
      tail = `${tail}${line}\n`.slice(-BUILD_TAIL)
    })
    endIfStopped(tools)
    if (built.ok) {
      if (command !== own) run.emit({ type: 'experience', stepId: 'build', index: -1, newCmd: command })
      report.ok('build')
      return { tail, startedAt }
    }
    report.fail('build')
    const detail = `命令：${command}（退出码 ${built.code}）\n${endOfCommand({ output: tail })}\n可在下面输入修正后的构建命令后重试`
    const answer = await run.askUser({ text: '本地构建失败', detail, draft: command, canSkip: false })
    if (answer.action === 'abort') throw new RunEnd('用户中止：本地构建失败')
    command = answer.input?.trim() || command
  }
}

/** At its place among the steps, so that a backup above it saves the old version and not the new one. */
async function runUploadStep(
  tools: RunTools,
  session: MainSession,
  step: DeployStep,
  loop: StepLoop,
  profile: ProjectProfile,
): Promise<void> {
  const { report, target } = tools
  endIfStopped(tools)
  report.running(step.id)
  if (target.source !== 'local') {
    report.line(step.id, '（这条配置不是「本地构建上传」来源：制品由服务器侧拉取/构建，本步跳过）')
    report.ok(step.id)
    return
  }
  loop.artifact ??= await collectArtifact(tools, profile, undefined)
  const destination = step.uploadPath?.trim() || target.uploadPath
  const isSent = await uploadArtifact(tools, {
    session,
    key: step.id,
    artifact: loop.artifact,
    destination,
    copy: copyMade(tools, destination, loop.backups),
    backups: loop.backups,
  })
  if (!isSent) throw new RunEnd(`用户中止：步骤「${step.name}」上传失败`)
  report.ok(step.id)
}

function copyMade(
  { target: { steps }, server }: RunTools,
  destination = '',
  { restores, mayOverwrite, depth }: RunBackups,
): Upload['copy'] {
  const isMeant = ({ kind, params }: DeployStep) =>
    kind === 'backup' && isInside(destination, params?.srcDir, homeOf(server))
  if (!steps.some(isBackup)) return 'none'
  // behind `su` and the like they are copies of another user's files
  const isOfOthers = depth > 1 && steps.some(isMeant)
  return (restores.length > 0 || mayOverwrite) && !isOfOthers ? 'made' : 'elsewhere'
}
