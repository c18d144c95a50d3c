import { type DeployBackup, type DeployStep, type DeployTarget, messageOf, type ProjectProfile } from '@kelvaron/shared'
import { detectProjectProfile, profileSummary } from '../project/project.ts'
import { healthCommandOf } from '../remote/readiness.ts'
import { cdTargetOf } from './commands.ts'
import { extractHealthExpectation } from './health-expectation.ts'
import { verifyHealth } from './health-verdict.ts'
import { collectArtifact, type FinishedBuild, type Upload, uploadArtifact } from './publish-artifact.ts'
import { safeRestore } from './restore.ts'
import { endIfStopped, RunEnd, type RunTools } from './run-tools.ts'
import { StepLoop } from './step-loop.ts'
import { cleanUpVersions, cleanupLabel, liveFolders } from './version-cleanup.ts'
import { holdsAny } from './work-folder.ts'

/** Enough to tell where a build has put its result. */
const BUILD_TAIL = 4000

const hasContent = ({ kind, commands }: DeployStep) => kind === 'upload' || commands.length > 0
const isUpload = ({ kind }: DeployStep) => kind === 'upload'

/** From the project on this computer to the running service. Answers how to go back. */
export async function publish(tools: RunTools, stamp: string): Promise<DeployBackup> {
  const { report, target, transport, run, server } = tools
  const { steps, source, localBuildCmd = '', localArtifactDir = '', uploadPath = '' } = target
  const uploadsInStep = steps.some(isUpload)
  const hasLocalStage =
    source === 'local' && (uploadsInStep || localBuildCmd.trim() !== '' || localArtifactDir.trim() !== '')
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
  const session = transport.openMainSession(run, server)
  const backup = (): DeployBackup => {
    const root = target.backupRoot?.trim()
    return { ...(root && { root }), restores: [...loop.restores] }
  }
  const loop = new StepLoop(tools, session, {
    stamp,
    facts: () => factsOf(tools, stamp, loop),
    refuse: (step, command) => refusalOf(tools, step, command),
  })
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
      if (uploadsFirst && loop.artifact) {
        report.line(
          'upload',
          '（这条配置还没有「上传文件」卡片：本次仍在步骤流之前上传——建议在「发布流程」里加一张，之后就能拖动调整顺序）',
        )
        const upload = { key: 'upload', artifact: loop.artifact, destination: uploadPath, copy: 'none' } as const
        if (!(await uploadArtifact(tools, upload))) throw new RunEnd('用户中止：上传失败')
        report.ok('upload')
      }
      for (const step of steps.filter(hasContent)) {
        if (isUpload(step)) await runUploadStep(tools, step, loop, profile)
        else await loop.runStep(step)
      }
      if (cleanup) await cleanUpVersions(tools, session)
    } finally {
      session.dispose()
    }

    report.running('verify')
    for (const warning of report.warnings) report.line('verify', `⚠ ${warning}`)
    await verify(tools, loop.healthOutput)
    report.ok('verify')
    return backup()
  } catch (error) {
    if (loop.restores.length === 0) throw error
    // nothing goes back by itself, but nobody should have to look for the old version
    for (const restore of loop.restores)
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
  let tail = ''
  for (;;) {
    report.running('build')
    // some file systems keep whole seconds
    const startedAt = Math.floor(Date.now() / 1000) * 1000
    const built = await transport.runLocal(run, target.localArtifactDir ?? '', command, (line) => {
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
    const detail = `命令：${command}（退出码 ${built.code}）\n可在下面输入修正后的构建命令后重试`
    const answer = await run.askUser({ text: '本地构建失败', detail, draft: command, canSkip: false })
    if (answer.action === 'abort') throw new RunEnd('用户中止：本地构建失败')
    command = answer.input?.trim() || command
  }
}

/** At its place among the steps, so that a backup above it saves the old version and not the new one. */
async function runUploadStep(
  tools: RunTools,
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
  const isSent = await uploadArtifact(tools, {
    key: step.id,
    artifact: loop.artifact,
    destination: step.uploadPath?.trim() || target.uploadPath,
    copy: copyMade(target, loop),
  })
  if (!isSent) throw new RunEnd(`用户中止：步骤「${step.name}」上传失败`)
  report.ok(step.id)
}

function copyMade({ steps }: DeployTarget, { restores, mayOverwrite }: StepLoop): Upload['copy'] {
  if (restores.length > 0 || mayOverwrite) return 'made'
  return steps.some((step) => step.kind === 'backup' && hasContent(step)) ? 'found nothing' : 'none'
}

/** What would leave the service without its files. */
function refusalOf({ target, server }: RunTools, step: DeployStep, command: string): string | undefined {
  if (step.kind === 'backup' && target.source === 'none' && /(?:^|[;&|]\s*)(?:sudo\s+)?mv\s/.test(command.trim())) {
    return '本配置不上传新版本，移走现有文件会清空服务，已跳过'
  }
  if (step.kind !== 'gc') return undefined
  const root = step.params?.root?.trim() || cdTargetOf(step.commands[0]?.trim() ?? '')
  const isLive = root !== undefined && holdsAny(root, liveFolders(target), server.user)
  return isLive ? '要清理的目录包含部署目录，已跳过' : undefined
}

function factsOf({ target, server }: RunTools, stamp: string, { artifact }: StepLoop): string {
  const [, year, month, day, hour, minute] = /^v(\d{4})(\d\d)(\d\d)-(\d\d)(\d\d)/.exec(stamp) ?? []
  return [
    `本次发布：时间戳 ${stamp}（格式 vYYYYMMDD-HHmm-ss）、日期 ${year}-${month}-${day}、当前时间 ${hour}:${minute}`,
    `项目「${target.name}」@ ${server.host}${target.remoteDir && `，上架目录 ${target.remoteDir}`}`,
    artifact && `本地制品：${artifact.path}${artifact.kind === 'dir' ? '（目录）' : '（文件）'}`,
    target.uploadPath && `上传目标：${target.uploadPath}`,
  ]
    .filter(Boolean)
    .join('\n')
}

async function verify(tools: RunTools, output: string): Promise<void> {
  const { report, target } = tools
  const command = healthCommandOf(target.steps)
  if (!command) return
  const expectation = await extractHealthExpectation(target, command)
  if (expectation) report.line('verify', '（已从项目源码提取健康接口实现，作为 AI 判读依据）')
  const source = expectation && `\n项目源码中该接口的实现片段，预期返回结构以此为据：\n${expectation}`
  const context = healthContext(target, tools.server.host, '的健康检查', command) + source
  await verifyHealth(tools, { output, command, context })
}

export function healthContext({ name, steps }: DeployTarget, host: string, what: string, command: string): string {
  const notes = steps.find(({ kind }) => kind === 'health')?.notes.filter(Boolean) ?? []
  const wanted = notes.length > 0 ? `\n用户对该检查的预期：${notes.join('；')}` : ''
  return `项目「${name}」@ ${host} ${what}（命令：${command}）${wanted}`
}
