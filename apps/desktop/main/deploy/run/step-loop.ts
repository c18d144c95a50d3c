import { type DeployStep, nameInPath } from '@kelvaron/shared'
import { pause } from '../../kit/pause.ts'
import { notesLookInstructive } from '../advice/step-notes.ts'
import type { ArtifactLocation } from '../project/artifact.ts'
import { conditionOf, entersOnly, leavesPort, withoutAsking } from '../remote/command-rules.ts'
import { healthCommandOf, isBlankProbe, listeningPort } from '../remote/readiness.ts'
import { endOfCommand } from '../remote/text.ts'
import type { MainSession } from '../remote/transport.ts'
import { type Attempt, judge, repair } from './attempt.ts'
import { hardenCommand, isSameButForTime, isStartCommand, stampFromNotes, stepWaitMs } from './commands.ts'
import { saveOtherPlaces } from './other-places.ts'
import { refusalOf } from './refusal.ts'
import { RunBackups } from './run-backups.ts'
import { endIfStopped, RunEnd, type RunTools } from './run-tools.ts'
import { prepareCleanup, withOwnList } from './version-cleanup.ts'

/** A service that was told to end keeps its port for a moment. By hand, nobody types the next line sooner. */
const FAREWELL_MS = 2000

interface StepCommands {
  readonly commands: readonly string[]
  readonly notes: readonly string[]
  /** They hold for this run only and never go back into the configuration. */
  readonly isDerived: boolean
}

/** Runs cards on the server, one command after the other. */
export class StepLoop {
  /** All that the health cards have printed. */
  healthOutput = ''
  /** One was started that nobody here can see, as those of service managers and other users. */
  hasUnseenService = false
  /** What a publish uploads, once it is known. */
  artifact: ArtifactLocation | undefined
  readonly backups: RunBackups
  readonly #tools: RunTools
  readonly #session: MainSession

  constructor(tools: RunTools, session: MainSession) {
    this.#tools = tools
    this.#session = session
    this.backups = new RunBackups(tools, session, this)
  }

  async runStep(step: DeployStep): Promise<void> {
    const { report } = this.#tools
    endIfStopped(this.#tools)
    report.running(step.id)
    await this.backups.bringBackLiving(step)
    if (step.kind === 'gc') {
      const { steps } = this.#tools.target
      // what follows may be meant for the user or the container that the run is in
      const rest = steps.slice(steps.indexOf(step))
      if (rest.every(({ kind }) => kind === 'gc' || kind === 'health')) await this.#session.leaveTo(this.backups.depth)
      await prepareCleanup(this.#tools, this.#session, this.backups.restores)
    }
    const prepared = await this.#prepare(step)
    for (const [place, command] of prepared.commands.entries()) {
      endIfStopped(this.#tools)
      // zsh would look for a program called `#`
      if (/^\s*(?:#|$)/.test(command) || (step.kind === 'health' && isBlankProbe(command))) continue
      const refusal = refusalOf(this.#tools, step, command)
      if (refusal) {
        report.warn(step.id, `${refusal}：${command}`)
        continue
      }
      const hasPassed = await this.#runCommand(step, prepared, place)
      const isLast = place === prepared.commands.length - 1
      if (!hasPassed && (step.kind === 'gc' || (!isLast && entersOnly(command)))) {
        // the others were meant for that folder, not for whichever the shell is in
        report.warn(step.id, `「${step.name}」没能进入目录，或清理没有完成，其余命令已跳过`)
        break
      }
      if (hasPassed && !isLast && leavesPort(command)) await pause(this.#tools.run, FAREWELL_MS)
    }
    report.ok(step.id)
  }

  async #prepare(step: DeployStep): Promise<StepCommands> {
    const { report, llm } = this.#tools
    const { stamp } = report
    const say = (line: string) => report.line(step.id, line)
    if (notesLookInstructive(step.notes) && !isPlainCard(step)) {
      say('（注释里有执行要求——按注释整理命令…）')
      const compiled = await llm.compileStepByNotes(step, factsOf(this.#tools, this.artifact))
      endIfStopped(this.#tools)
      // whatever else a model makes of the notes, nobody has seen it yet
      if (compiled && isSameButForTime(compiled.commands, step.commands, stamp)) {
        say(`（按注释整理：${compiled.reason}）`)
        return { ...compiled, isDerived: true }
      }
      say('（只会自动换上当前时间；其它要求请写成命令——按原命令执行）')
    }
    const { commands, notes } = step
    const stamped = stampFromNotes(step, commands, stamp)
    if (!stamped) return { commands, notes, isDerived: false }
    say(`（注释要求按当前时间：${stamped.from} → ${stamp.slice(1)}，本组命令已统一替换）`)
    return { commands: stamped.cmds, notes, isDerived: true }
  }

  /** False: it was skipped, or failed without harm. */
  async #runCommand(step: DeployStep, { commands, notes, isDerived }: StepCommands, place: number): Promise<boolean> {
    const { run, report } = this.#tools
    const say = (line: string) => report.line(step.id, line)
    const isBackup = step.kind === 'backup'
    const typed = withOwnList(commands[place] ?? '', this.#tools.target)
    const own = isBackup ? await this.backups.prepare(typed) : hardenCommand(typed, step.kind, report.stamp)
    let command = own
    let mayRepair = true
    let mayHaveRun = false
    for (;;) {
      endIfStopped(this.#tools)
      if (notes[place]) say(`# ${notes[place]}`)
      say(`$ ${command}`)
      if (/^(?:update|custom)$/.test(step.kind)) {
        await saveOtherPlaces(this.#tools, this.#session, this.backups, step, [command, ...commands.slice(place + 1)])
      }
      const attempt: Attempt = isBackup
        ? await this.backups.execute(step, command, mayRepair, mayHaveRun)
        : isStartCommand(command, step.kind)
          ? await this.#startService(step, command, this.#startsAnother(step, commands.slice(place + 1)))
          : await this.#execute(step, command, mayRepair, place === commands.length - 1)
      endIfStopped(this.#tools)

      if (attempt.state === 'left') return false
      if (attempt.state === 'passed') {
        if (isDerived) say('（这条命令是按注释整理的，只影响本次；配置里保留你的原命令与注释）')
        else if (command !== own) {
          const oldCmd = commands[place] ?? ''
          run.emit({ type: 'experience', stepId: step.id, index: place, oldCmd, newCmd: command })
        }
        return true
      }
      if (attempt.state === 'repaired') {
        mayRepair = false
        command = attempt.command
        report.running(step.id)
        continue
      }
      report.fail(step.id)
      const { text, detail, draft = command, skipped } = attempt
      const answer = await run.askUser({ text, detail, draft, canSkip: true })
      if (answer.action === 'abort') {
        await attempt.beforeAbort?.()
        throw new RunEnd(`用户中止：步骤「${step.name}」失败`)
      }
      report.running(step.id)
      if (answer.action === 'skip') {
        await attempt.beforeSkip?.()
        report.warn(step.id, `${skipped}：${command}`, skipped)
        return false
      }
      mayHaveRun ||= attempt.isRunning
      if (attempt.isRunning) await this.#session.interrupt()
      command = answer.input?.trim() || command
      if (isBackup) command = await this.backups.inOwnPlace(command)
    }
  }

  /** `rest`: what comes behind it in the same card. */
  #startsAnother({ id, kind }: DeployStep, rest: readonly string[]): boolean {
    const { steps } = this.#tools.target
    const later = steps.slice(steps.findIndex((step) => step.id === id) + 1)
    return [{ kind, commands: rest }, ...later].some(({ kind, commands }) =>
      commands.some((command) => isStartCommand(command, kind)),
    )
  }

  async #startService(step: DeployStep, command: string, isFollowed: boolean): Promise<Attempt> {
    const { report, target: whole } = this.#tools
    // a site may be healthy only with all of its services: of the others it counts that they run
    const target = isFollowed ? { ...whole, steps: [], uploadPath: '' } : whole
    const artifact = isFollowed ? undefined : this.artifact
    const ready = await this.#session.startService({
      ...{ target, command, folder: target.remoteDir.trim(), limitMs: stepWaitMs(step) },
      ...(artifact && { artifact: { kind: artifact.kind, name: nameInPath(artifact.path) } }),
      onLine: (line) => report.line(step.id, line),
    })
    endIfStopped(this.#tools)
    if (ready.ok) {
      report.line(step.id, `（${ready.how}）`)
      this.hasUnseenService ||= ready.isUnseen === true
      return { state: 'passed' }
    }
    return {
      state: 'asks',
      text: `步骤「${step.name}」：${ready.how}`,
      detail: `$ ${command}\n${endOfCommand({ output: ready.output })}\n服务可能没起来或探测手段不适用——确认已启动可跳过，或输入修正命令${this.backups.wayBack}`,
      skipped: `「${step.name}」没有确认服务已启动`,
      // half started, it would be in the way of the next try
      isRunning: true,
    }
  }

  async #execute(step: DeployStep, command: string, mayRepair: boolean, isLast: boolean): Promise<Attempt> {
    const { report } = this.#tools
    const say = (line: string) => report.line(step.id, line)
    const condition = conditionOf(command)
    if (condition && (await this.#session.sshExec(`${condition} || echo no`)).output.trim() === 'no') {
      say('（条件不成立，后面的不用执行）')
      return { state: 'passed' }
    }
    const port = listeningPort(healthCommandOf(this.#tools.target.steps)) ?? (isLast ? '' : undefined)
    const servicePort = step.kind === 'restart' ? port : undefined
    const result = await this.#session.sshExec(command, { onLine: say, kind: step.kind, servicePort })
    endIfStopped(this.#tools)
    const { ok, output, note, isRunning } = result
    if (step.kind === 'health') this.healthOutput += `${output}\n`
    // a clean-up card names what it deletes
    if (step.kind === 'gc') report.removed.push(...[...output.matchAll(/^删除 (.+)$/gm)].map(([, name = '']) => name))
    if (note) say(`（${note}）`)

    const verdict = await judge(this.#tools, step, command, result, !ok)
    // a model may read words better than a list does, but no status
    const isFine = verdict && (ok || !note) ? verdict.ok : ok
    // a command that still runs has no result yet, whatever it has printed
    if (isFine && (ok || !isRunning)) return { state: 'passed' }

    const repaired =
      mayRepair && !isRunning && (await repair(this.#tools, this.#session, step, command, output, verdict))
    if (repaired) return { state: 'repaired', command: repaired }
    if (step.kind === 'health') {
      say('（健康结果由「健康与汇总」统一判读，本步不阻断主线）')
      return { state: 'left' }
    }
    // more old copies than needed are in nobody's way
    if (step.kind === 'gc') return { state: 'left' }
    // in the field, Enter would run it: who wants to try again may not have read it
    const advice = verdict?.fixedCmd ? `\nAI 建议命令（看清楚，要用就复制到下面的框里）：${verdict.fixedCmd}` : ''
    const diagnosis = verdict ? `AI 诊断：${verdict.reason}${advice}\n\n` : ''
    const draft = withoutAsking(command, output)
    // a lost connection says nothing of the command
    const hint =
      isRunning || draft
        ? ''
        : '\n常见情形：命令把服务拉起后日志持续输出（如 nohup 未重定向）——服务若已正常运行，选「跳过继续」；也可输入修正命令重试（成功后自动更新配置）'
    return {
      state: 'asks',
      text: `步骤「${step.name}」的命令失败或超时`,
      detail: `$ ${command}\n${diagnosis}${endOfCommand(result)}${hint}${this.backups.wayBack}`,
      ...(draft && { draft }),
      skipped: `「${step.name}」有命令失败后被跳过`,
      isRunning,
    }
  }
}

/** What a model may put into the commands. */
function factsOf({ report, target, server }: RunTools, artifact: ArtifactLocation | undefined): string {
  const [, year, month, day, hour, minute] = /^v(\d{4})(\d\d)(\d\d)-(\d\d)(\d\d)/.exec(report.stamp) ?? []
  return [
    `本次执行：时间戳 ${report.stamp}（格式 vYYYYMMDD-HHmm-ss）、日期 ${year}-${month}-${day}、当前时间 ${hour}:${minute}`,
    `项目「${target.name}」@ ${server.host}${target.remoteDir && `，上架目录 ${target.remoteDir}`}`,
    artifact && `本地制品：${artifact.path}${artifact.kind === 'dir' ? '（目录）' : '（文件）'}`,
    target.uploadPath && `上传目标：${target.uploadPath}`,
  ]
    .filter(Boolean)
    .join('\n')
}

/** A form without wishes of its own: the sample date is all that has to change, and that needs no model. */
function isPlainCard({ params }: DeployStep): boolean {
  return params !== undefined && /^(?:[^：]*备份前缀：[^，]*，其它备注：\s*)?$/.test(params.note ?? '')
}
