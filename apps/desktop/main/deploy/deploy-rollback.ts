import type { DeployStep } from '@kelvaron/shared'
import { isStartCommand, stepWaitMs } from './deploy-command-utils.ts'
import { isBlankProbe, isHealthy } from './deploy-readiness.ts'
import { COPY_ERROR_RE, clearWayFor, safeRestore } from './deploy-restore.ts'
import type { RollbackVersion } from './deploy-runs.ts'
import { CMD_ERR_RE, lastLines } from './deploy-text.ts'
import { endIfStopped, RunEnd, type RunTools } from './run-tools.ts'
import type { MainSession } from './transport.ts'

/** Puts back what a publish has backed up, then starts the service again. */
export async function rollback(tools: RunTools, version: RollbackVersion): Promise<undefined> {
  const { run, report, target, server, transport, llm } = tools
  const label = version.note || version.id
  const steps = target.steps.filter(({ kind, commands }) => /^(?:restart|health)$/.test(kind) && commands.length > 0)
  report.plan([
    { key: 'restore', label: `还原备份（${label}）` },
    ...steps.map(({ id, name }) => ({ key: id, label: name })),
    { key: 'verify', label: '健康与汇总' },
  ])
  if (version.restores.length === 0) {
    throw new RunEnd(
      '这一版没有可用的还原映射：发布时没有备份步骤成功执行，或备份命令形态认不出来（只认 cp/mv 两操作数）。可以手动改文件后点「发布」重来',
    )
  }

  const session = transport.openMainSession(run, server)
  let healthOutput = ''
  try {
    await restoreBackups(tools, session, version.restores)
    for (const step of steps) {
      endIfStopped(tools)
      report.running(step.id)
      for (const [place, command] of step.commands.entries()) {
        if (!command.trim() || (step.kind === 'health' && isBlankProbe(command))) continue
        const output = await runCommand(tools, session, step, place)
        if (step.kind === 'health') healthOutput += `${output}\n`
      }
      report.ok(step.id)
    }
  } finally {
    session.dispose()
  }

  report.running('verify')
  const say = (line: string) => report.line('verify', line)
  if (isHealthy(healthOutput)) say('健康检查通过 ✓')
  else if (healthOutput.trim()) {
    const context = `项目「${target.name}」@ ${server.host} 回滚到 ${label} 后的健康检查`
    const verdict = await llm.analyzeStepByLLM('health check', healthOutput, context)
    endIfStopped(tools)
    say(verdict ? `AI 判定：${verdict.ok ? '✓' : '✗'} ${verdict.reason}` : '（健康检查未确认，请稍后手动复核）')
  } else if (!steps.some(({ kind }) => kind === 'health')) {
    say('（没有健康检查步骤，已还原并重启，请手动确认服务）')
  }
  report.ok('verify')
}

async function restoreBackups(tools: RunTools, session: MainSession, restores: readonly string[]): Promise<void> {
  const { run, report } = tools
  const say = (line: string) => report.line('restore', line)
  report.running('restore')
  for (const restore of restores) {
    let command = safeRestore(restore)
    await clearWay(tools, session, command)
    for (;;) {
      endIfStopped(tools)
      say(`$ ${command}`)
      // it may take as long as the backup did
      const result = await session.sshExec(command, { onLine: say, kind: 'backup' })
      endIfStopped(tools)
      const hasErrors = COPY_ERROR_RE.test(result.output) || CMD_ERR_RE.test(result.output)
      if (result.ok && !hasErrors) break
      report.fail('restore')
      const errors = hasErrors ? `\n检测到错误文本：${lastLines(result.output, 2)}` : ''
      const detail = `$ ${command}\n${lastLines(result.output)}${errors}\n可输入修正后的命令重试（如备份路径不同），或中止`
      const answer = await run.askUser({ text: '还原命令执行失败', detail, canSkip: false })
      if (answer.action === 'abort') throw new RunEnd('用户中止：还原失败')
      if (result.isRunning) await session.interrupt()
      command = answer.input?.trim() || command
      report.running('restore')
    }
  }
  say(`✓ 已还原 ${restores.length} 条备份操作`)
  report.ok('restore')
}

async function clearWay(tools: RunTools, session: MainSession, restore: string): Promise<void> {
  const command = clearWayFor(restore)
  if (!command) return
  const { ok, output } = await session.sshExec(command, { kind: 'backup' })
  endIfStopped(tools)
  // where it can't be done, the restore itself says so
  if (!ok || !output) return
  tools.report.line('restore', '（新版本里挡住旧文件的链接或目录，已移到备份旁边的 .replaced 目录：）')
  for (const path of output.split('\n')) tools.report.line('restore', path)
}

/** As stored, without any help: after a rollback the user wants to know of everything. Answers the output. */
async function runCommand(tools: RunTools, session: MainSession, step: DeployStep, place: number): Promise<string> {
  const { run, report, target, server, transport } = tools
  const onLine = (line: string) => report.line(step.id, line)
  let command = step.commands[place] ?? ''
  for (;;) {
    endIfStopped(tools)
    if (step.notes[place]) onLine(`# ${step.notes[place]}`)
    onLine(`$ ${command}`)
    const limitMs = stepWaitMs(step)
    const isStart = isStartCommand(command, step.kind)
    const result = isStart
      ? await transport.startService(run, {
          ...{ server, target, command, limitMs, onLine },
          folder: session.folder || target.remoteDir.trim(),
        })
      : await session.sshExec(command, { onLine, kind: step.kind })
    endIfStopped(tools)
    if (result.ok && (isStart || !CMD_ERR_RE.test(result.output))) return result.output

    report.fail(step.id)
    const text = 'how' in result ? `步骤「${step.name}」：${result.how}` : `步骤「${step.name}」的命令失败`
    const detail = `$ ${command}\n${lastLines(result.output)}\n服务已正常起来就选「已启动，跳过继续」，或输入修正命令重试`
    const answer = await run.askUser({ text, detail, canSkip: true })
    if (answer.action === 'abort') throw new RunEnd(`用户中止：步骤「${step.name}」失败`)
    report.running(step.id)
    if (answer.action === 'skip') return result.output
    if ('isRunning' in result && result.isRunning) await session.interrupt()
    command = answer.input?.trim() || command
  }
}
