import { type DeployBackup, type DeployStep, nameInPath, shellWord } from '@kelvaron/shared'
import type { StepVerdict } from '../advice/llm.ts'
import { notesLookInstructive } from '../advice/step-notes.ts'
import type { ArtifactLocation } from '../project/artifact.ts'
import { uploadedNames } from '../remote/kept-names.ts'
import { isBlankProbe } from '../remote/readiness.ts'
import { CMD_ERR_RE, endOfCommand, lastLines, suggestMkdirFix } from '../remote/text.ts'
import type { CommandResult, MainSession } from '../remote/transport.ts'
import {
  backupRestoreOf,
  bringBackLiving,
  completeBackup,
  discardOfCopy,
  dropCutOff,
  filledIn,
  fillIn,
  findUnsaved,
  intoOwnFolder,
  lookAround,
  placeFor,
  restoreOfHalfMove,
  saveAroundItself,
  savedFolder,
  savesPage,
  sharesFolder,
  sourceOf,
} from './backup-command.ts'
import {
  hardenCommand,
  hasNoSource,
  isSameButForTime,
  isStartCommand,
  otherScript,
  stampFromNotes,
  stepWaitMs,
} from './commands.ts'
import { COPY_ERROR_RE, lacksOnlyForbidden } from './copy-command.ts'
import { refusalOf } from './refusal.ts'
import { endIfStopped, filesInCopy, inPlainShell, RunEnd, type RunTools, runAgainIfLost } from './run-tools.ts'
import { claimCopies, renewCopies, withOwnList } from './version-cleanup.ts'
import { enter } from './work-folder.ts'

interface StepCommands {
  readonly commands: readonly string[]
  readonly notes: readonly string[]
  /** They hold for this run only and never go back into the configuration. */
  readonly isDerived: boolean
}

type Attempt =
  | { readonly state: 'passed' }
  /** It failed, but the run doesn't depend on it. */
  | { readonly state: 'left' }
  | { readonly state: 'repaired'; readonly command: string }
  | {
      readonly state: 'asks'
      readonly text: string
      readonly detail: string
      /** What a model proposes in place of the command. */
      readonly draft?: string
      /** What the run is told to leave out. */
      readonly skipped: string
      readonly isRunning: boolean
      /** Not everything is in the backup, but what is there is whole. */
      readonly isPartOf?: boolean
      /** Removes what helps nobody once the run has ended. */
      readonly discard?: string | undefined
    }

/** Runs cards on the server, one command after the other. */
export class StepLoop {
  /** All that the health cards have printed. */
  healthOutput = ''
  /** What a publish uploads, once it is known. */
  artifact: ArtifactLocation | undefined
  /** Something was copied, if only into an archive, or the user goes on without that. */
  mayOverwrite = false
  /** By the commands that have saved something. */
  readonly #restores = new Map<string, { readonly restore: string; readonly files: number }>()
  /** They bring back what a running service needs of the files that were moved away. */
  #owed: readonly string[] = []
  /** The user has been asked about backups there. */
  readonly #openSites = new Set<string>()
  readonly #tools: RunTools
  readonly #session: MainSession
  readonly #stamp: string

  constructor(tools: RunTools, session: MainSession, stamp: string) {
    this.#tools = tools
    this.#session = session
    this.#stamp = stamp
  }

  /** How to undo what was backed up. */
  get restores(): readonly string[] {
    return this.backup.restores
  }

  get backup(): DeployBackup {
    const made = [...this.#restores.values()]
    return { restores: made.map(({ restore }) => restore), files: made.map(({ files }) => files) }
  }

  async addRestore(restore: string): Promise<void> {
    this.#noteRestore(restore, restore, '', await filesInCopy(this.#session, restore))
  }

  async runStep(step: DeployStep): Promise<void> {
    const { report } = this.#tools
    endIfStopped(this.#tools)
    report.running(step.id)
    await this.#bringBackLiving(step)
    if (step.kind === 'gc') {
      await claimCopies(this.#tools, this.#session, this.restores)
      await renewCopies(this.#tools, this.#session, this.restores)
    }
    const prepared = await this.#prepare(step)
    for (const [place, command] of prepared.commands.entries()) {
      endIfStopped(this.#tools)
      if (!command.trim() || (step.kind === 'health' && isBlankProbe(command))) continue
      const refusal = refusalOf(this.#tools, step, command)
      if (refusal) {
        this.#warn(step, `${refusal}：${command}`)
        continue
      }
      const hasPassed = await this.#runCommand(step, prepared, place)
      const isLast = place === prepared.commands.length - 1
      if (!hasPassed && !isLast && (step.kind === 'gc' || /^\s*cd\b[^;&|]*$/.test(command))) {
        // the others were meant for that folder, not for whichever the shell is in
        this.#warn(step, `「${step.name}」没能进入目录，或清理没有完成，其余命令已跳过`)
        break
      }
    }
    report.ok(step.id)
  }

  async #prepare(step: DeployStep): Promise<StepCommands> {
    const { report, llm } = this.#tools
    const stamp = this.#stamp
    const say = (line: string) => report.line(step.id, line)
    if (notesLookInstructive(step.notes) && !isPlainCard(step)) {
      say('（注释里有执行要求——按注释整理命令…）')
      const compiled = await llm.compileStepByNotes(step, factsOf(this.#tools, stamp, this.artifact))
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
    const { folder } = this.#session
    const typed = withOwnList(commands[place] ?? '', this.#tools.target)
    const hardened = hardenCommand(await this.#spellOut(step, typed), step.kind, this.#stamp)
    const saves = this.#tools.target.steps.filter(({ kind }) => kind === 'backup').flatMap((card) => card.commands)
    const isShared = step.kind === 'backup' && sharesFolder(commands[place] ?? '', saves)
    const own = await this.#inOwnPlace(step, isShared ? intoOwnFolder(hardened, this.#restores.size + 1) : hardened)
    let command = own
    let mayRepair = true
    let mayHaveRun = false
    for (;;) {
      endIfStopped(this.#tools)
      if (notes[place]) say(`# ${notes[place]}`)
      say(`$ ${command}`)
      const isStart = isStartCommand(command, step.kind)
      const attempt = isStart ? await this.#startService(step, command) : await this.#execute(step, command, mayRepair)
      endIfStopped(this.#tools)

      if (attempt.state === 'left') {
        // an attempt that was cut off may have moved everything, so that the next one found nothing
        if (step.kind === 'backup' && mayHaveRun) await this.#finishBackup(step, command, folder)
        else this.#forgetRestore(command, folder)
        return false
      }
      if (attempt.state === 'passed') {
        this.mayOverwrite ||= step.kind === 'backup' && !ONLY_PREPARES.test(command)
        if (step.kind === 'backup') await this.#finishBackup(step, command, folder)
        if (isDerived) say('（这条命令是按注释整理的，只影响本次；配置里保留你的原命令与注释）')
        else if (command !== own) {
          run.emit({ type: 'experience', stepId: step.id, index: place, newCmd: command })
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
      const { text, detail, draft = command } = attempt
      const answer = await run.askUser({ text, detail, draft, canSkip: true })
      if (answer.action === 'abort') {
        if (attempt.discard) await runAgainIfLost(this.#session, attempt.discard)
        throw new RunEnd(`用户中止：步骤「${step.name}」失败`)
      }
      report.running(step.id)
      if (answer.action === 'skip') {
        this.mayOverwrite ||= step.kind === 'backup'
        if (attempt.isPartOf && (attempt.isRunning || (await this.#isWholeInItsParts(command)))) {
          await this.#finishBackup(step, command, folder)
        }
        report.warn(step.id, `${attempt.skipped}：${command}`, attempt.skipped)
        return false
      }
      mayHaveRun ||= attempt.isRunning
      if (attempt.isRunning) await this.#session.interrupt()
      command = await this.#inOwnPlace(step, answer.input?.trim() || command)
    }
  }

  /** Looks where a backup will really lie before it is made. True: inside the folder that it saves. */
  async #looksInside(step: DeployStep, command: string): Promise<boolean> {
    const { run, report } = this.#tools
    const look = lookAround(command)
    while (look) {
      const { output } = await runAgainIfLost(this.#session, look)
      endIfStopped(this.#tools)
      const isInside = /^inside$/m.test(output)
      const [site = ''] = /^\/.*/m.exec(output) ?? []
      if (!site || savesPage(command) || this.#openSites.has(site)) return isInside
      report.fail(step.id)
      const answer = await run.askUser({
        text: '备份会放在网站目录里',
        detail: `$ ${command}\n备份实际会放进网站目录 ${site}：访客能下载到它，连同里面的配置和密钥\n请中止，把「${step.name}」的备份目录换到网站外面再发布，并移走那里已有的备份。跳过就照旧放在那里`,
        canSkip: true,
        reply: 'choice',
      })
      if (answer.action === 'abort') throw new RunEnd('用户中止：备份会放在网站目录里')
      report.running(step.id)
      if (answer.action !== 'skip') continue
      this.#openSites.add(site)
      report.warn(step.id, `访客能下载 ${site} 里的备份`, '访客能下载备份')
      return isInside
    }
    return false
  }

  /** With the names that the server fills in, or the way back would not find them. */
  async #spellOut(step: DeployStep, command: string): Promise<string> {
    const names = step.kind === 'backup' ? filledIn(command) : []
    if (names.length === 0) return command
    const { output } = await this.#session.sshExec(`printf '%s\\n' ${names.map((name) => `"${name}"`).join(' ')}`)
    const values = output.split('\n')
    const isPlain =
      values.length === names.length &&
      values.every((value) => /^[\p{L}\p{N}_./:+-]+(?: [\p{L}\p{N}_./:+-]+)*$/u.test(value))
    return isPlain ? fillIn(command, values) : command
  }

  async #inOwnPlace(step: DeployStep, command: string): Promise<string> {
    const place = step.kind === 'backup' ? placeFor(command, this.#stamp.slice(1), this.#restores.size) : undefined
    return place ? place.commandFor((await this.#session.sshExec(inPlainShell(place.test))).output.trim()) : command
  }

  async #startService(step: DeployStep, command: string): Promise<Attempt> {
    const { report, target } = this.#tools
    const { artifact } = this
    const ready = await this.#session.startService({
      ...{ target, command, folder: target.remoteDir.trim(), limitMs: stepWaitMs(step) },
      ...(artifact && { artifact: { kind: artifact.kind, name: nameInPath(artifact.path) } }),
      onLine: (line) => report.line(step.id, line),
    })
    endIfStopped(this.#tools)
    if (ready.ok) {
      report.line(step.id, `（${ready.how}）`)
      return { state: 'passed' }
    }
    return {
      state: 'asks',
      text: `步骤「${step.name}」：${ready.how}`,
      detail: `$ ${command}\n${endOfCommand({ output: ready.output })}\n服务可能没起来或探测手段不适用——确认已启动可跳过，或输入修正命令${this.wayBack}`,
      skipped: `「${step.name}」没有确认服务已启动`,
      // half started, it would be in the way of the next try
      isRunning: true,
    }
  }

  async #execute(step: DeployStep, command: string, mayRepair: boolean): Promise<Attempt> {
    const { run, report } = this.#tools
    const say = (line: string) => report.line(step.id, line)
    const { folder } = this.#session
    const isBackup = step.kind === 'backup'
    const around = isBackup && (await this.#looksInside(step, command)) ? saveAroundItself(command) : undefined
    if (around) say('（备份目录就在要备份的目录里：它留在原处，只备份其余内容）')
    let putBack = isBackup ? restoreOfHalfMove(command) : undefined
    // before it begins: nobody may be there to hear how it ends
    if (putBack) this.#noteRestore(command, putBack, folder)
    const result = around
      ? await runAgainIfLost(this.#session, around)
      : await this.#session.sshExec(command, { onLine: say, kind: step.kind })
    if (run.signal.aborted && putBack) {
      if (result.ok) await this.#finishBackup(step, command, folder)
      else say('⚠ 移动文件时被停止：已移走的文件在上面命令的备份目录里，点「还原」就能放回原处')
    }
    endIfStopped(this.#tools)
    const { output, note, isRunning } = result
    if (step.kind === 'health') this.healthOutput += `${output}\n`
    // a clean-up card names what it deletes
    if (step.kind === 'gc') report.removed.push(...[...output.matchAll(/^删除 (.+)$/gm)].map(([, name = '']) => name))
    if (note) say(`（${note}）`)

    const hasFailed = !result.ok || (isBackup && COPY_ERROR_RE.test(output))
    // a command that still runs has no result yet, whatever it has printed
    const isOpen = !result.ok && isRunning
    if (isBackup && hasFailed && !isOpen && hasNoSource(output)) {
      const source = sourceOf(command)
      report.warn(step.id, `跳过：源文件不存在（${source ?? ''}）`, `没有可备份的内容：${source || '文件'} 不存在`)
      return { state: 'left' }
    }
    if (isBackup && hasFailed && !isOpen && (await this.#hasSavedAllThatGoes(command, output))) {
      say('（没能备份的内容属于别的用户：它留在原处，这次上传也不会动它）')
      return { state: 'passed' }
    }
    if (putBack && hasFailed && !isOpen && (await filesInCopy(this.#session, enter(folder) + putBack)) === 0) {
      // it could not even begin
      this.#forgetRestore(command, folder)
      putBack = undefined
    }
    const verdict = await this.#judge(step, command, result, hasFailed)
    // a model may read words better than a list does, but no status
    const mayBeFine = !hasFailed || (!note && !isBackup)
    if (!isOpen && (verdict && mayBeFine ? verdict.ok : !hasFailed)) return { state: 'passed' }

    const repair = mayRepair && !isRunning ? await this.#repair(step, command, output, verdict) : undefined
    if (repair) return { state: 'repaired', command: repair }
    if (step.kind === 'health') {
      say('（健康结果由「健康与汇总」统一判读，本步不阻断主线）')
      return { state: 'left' }
    }
    if (isBackup) {
      const discard = isRunning ? undefined : discardOfCopy(command, this.#stamp.slice(1))
      const hint = putBack
        ? '\n已移走的文件在备份目录里：中止之后点「还原」就能放回原处'
        : discard
          ? '\n中止会删掉这份不完整的备份，原来的文件都还在原处'
          : ''
      return {
        state: 'asks',
        text: `步骤「${step.name}」没有备份完整`,
        detail: `$ ${command}\n${endOfCommand(result)}${hint}\n跳过会在没有完整备份的情况下继续覆盖旧文件`,
        skipped: '没有完整的备份',
        isRunning,
        isPartOf: putBack !== undefined || lacksOnlyForbidden(output),
        discard,
      }
    }
    const advice = verdict?.fixedCmd ? `\nAI 建议命令（已填在下面的框里，看清楚再发送）：${verdict.fixedCmd}` : ''
    const diagnosis = verdict ? `AI 诊断：${verdict.reason}${advice}\n\n` : ''
    // a lost connection says nothing of the command
    const hint = isRunning
      ? ''
      : '\n常见情形：命令把服务拉起后日志持续输出（如 nohup 未重定向）——服务若已正常运行，选「跳过继续」；也可输入修正命令重试（成功后自动更新配置）'
    return {
      state: 'asks',
      text: `步骤「${step.name}」的命令失败或超时`,
      detail: `$ ${command}\n${diagnosis}${endOfCommand(result)}${hint}${this.wayBack}`,
      ...(verdict?.fixedCmd && { draft: verdict.fixedCmd }),
      skipped: `「${step.name}」有命令失败后被跳过`,
      isRunning,
    }
  }

  /** What belongs to somebody else, such as the uploads of a web server, needs no copy where the new version spares it. */
  async #hasSavedAllThatGoes(command: string, output: string): Promise<boolean> {
    const { target } = this.#tools
    const { artifact } = this
    const folder = savedFolder(command)
    if (!folder || artifact?.kind !== 'dir' || !lacksOnlyForbidden(output)) return false
    const places = target.steps
      .filter(({ kind }) => kind === 'upload')
      .map((step) => step.uploadPath || target.uploadPath)
    if (places.some((place) => place?.trim().replace(/\/+$/, '') !== folder)) return false
    const paths = uploadedNames(artifact.path).map((name) => `${folder}/${name}`)
    const unsaved = await runAgainIfLost(this.#session, findUnsaved(command, paths))
    endIfStopped(this.#tools)
    return unsaved.ok && unsaved.output.trim() === ''
  }

  /** Plain successes are not worth the seconds that a model takes. */
  async #judge(
    step: DeployStep,
    command: string,
    { output }: CommandResult,
    hasFailed: boolean,
  ): Promise<StepVerdict | undefined> {
    if (!hasFailed && !CMD_ERR_RE.test(output) && step.kind !== 'health') return undefined
    const { report, llm, target, server } = this.#tools
    if (!llm.isConfigured) return undefined
    const folder = target.remoteDir ? ` 目录 ${target.remoteDir}` : ''
    const context = `项目「${target.name}」@ ${server.host}${folder}，当前步骤「${step.name}」(${step.kind})`
    report.line(step.id, '（AI 分析输出…）')
    const verdict = await llm.analyzeStepByLLM(command, output, context)
    endIfStopped(this.#tools)
    if (verdict) report.line(step.id, `AI 判定：${verdict.ok ? '✓' : '✗'} ${verdict.reason}`)
    return verdict
  }

  /** All that may run without the user having seen it: the user's own command again, with what it lacked. */
  async #repair(
    step: DeployStep,
    command: string,
    output: string,
    verdict: StepVerdict | undefined,
  ): Promise<string | undefined> {
    const { report } = this.#tools
    const other = step.kind === 'restart' && verdict?.fixedCmd && otherScript(verdict.fixedCmd, command)
    if (other && (await this.#hasOnly(other.script, other.ownScript))) {
      report.line(step.id, `# AI 修正文件名：${verdict.fixedCmd}`)
      return verdict.fixedCmd
    }
    const withFolder = suggestMkdirFix(command, output)
    if (withFolder) report.line(step.id, '# 自动修复：目标目录不存在，补建目录后重试')
    return withFolder
  }

  /** A name is mistaken only where there is no such file: another script than the user's does who knows what. */
  async #hasOnly(file: string, missing: string): Promise<boolean> {
    const look = `test -f ${shellWord(file)} && ! test -e ${shellWord(missing)} && echo there`
    return (await this.#session.sshExec(look)).output.trim() === 'there'
  }

  /** Whoever stands before a service that is down wants to know it first. */
  get wayBack(): string {
    return this.#restores.size > 0 ? '\n中止之后点「还原」，就能回到发布前的内容' : ''
  }

  async #isWholeInItsParts(command: string): Promise<boolean> {
    const drop = dropCutOff(command)
    return !drop || (await runAgainIfLost(this.#session, drop)).ok
  }

  /** Remembers how to undo it. */
  async #finishBackup(step: DeployStep, command: string, folder: string): Promise<void> {
    const restore = backupRestoreOf(command)
    if (!restore) {
      if (!ONLY_PREPARES.test(command)) {
        this.#tools.report.line(step.id, '（这条备份不能自动还原，回滚时要手动换回去；能自动还原的是 cp 和 mv）')
      }
      return
    }
    this.#noteRestore(command, restore, folder)
    this.#tools.report.line(step.id, `（已记录还原命令，回滚时用：${restore}）`)
    const { artifact } = this
    const replaced = artifact?.kind === 'dir' ? uploadedNames(artifact.path) : undefined
    const rest = completeBackup(command, replaced)
    if (rest) await this.#saveRest(step, rest)
    this.#noteRestore(command, restore, folder, await filesInCopy(this.#session, enter(folder) + restore))
    const living = bringBackLiving(command)
    if (living) this.#owed = [...this.#owed, `(cd ~ && ${enter(folder)}${living})`]
    await this.#bringBackLiving(step)
  }

  async #bringBackLiving(step: DeployStep): Promise<void> {
    const later: string[] = []
    for (const command of this.#owed) {
      const { output } = await runAgainIfLost(this.#session, command)
      endIfStopped(this.#tools)
      if (output === 'later') later.push(command)
      else if (output) {
        const names = output.replace(/^\.\//gm, '').replaceAll('\n', '、')
        this.#tools.report.line(step.id, `（服务还在运行，它的进程文件留在原处：${names}）`)
      }
    }
    this.#owed = later
  }

  async #saveRest(step: DeployStep, command: string): Promise<void> {
    const { run, report } = this.#tools
    for (;;) {
      const { ok, output, note = '' } = await runAgainIfLost(this.#session, command)
      endIfStopped(this.#tools)
      // the rest of it only gives the backup its date
      if ((ok && !COPY_ERROR_RE.test(output)) || !command.startsWith('find')) return
      report.fail(step.id)
      const detail = `${lastLines(output) || note}\n跳过会在没有完整备份的情况下继续覆盖旧文件`
      const answer = await run.askUser({ text: '隐藏文件没有备份完整', detail, canSkip: true, reply: 'choice' })
      if (answer.action === 'abort') throw new RunEnd(`用户中止：步骤「${step.name}」失败`)
      report.running(step.id)
      if (answer.action === 'skip') return this.#warn(step, '隐藏文件没有备份完整')
    }
  }

  #noteRestore(command: string, restore: string, folder: string, files = 0): void {
    this.#restores.set(enter(folder) + command, { restore: enter(folder) + restore, files })
    this.#tellRestores()
  }

  #forgetRestore(command: string, folder: string): void {
    if (this.#restores.delete(enter(folder) + command)) this.#tellRestores()
  }

  #tellRestores(): void {
    this.#tools.run.emit({ type: 'backup', backup: this.backup })
  }

  #warn(step: DeployStep, warning: string): void {
    this.#tools.report.warn(step.id, warning)
  }
}

/** What a model may put into the commands. */
function factsOf({ target, server }: RunTools, stamp: string, artifact: ArtifactLocation | undefined): string {
  const [, year, month, day, hour, minute] = /^v(\d{4})(\d\d)(\d\d)-(\d\d)(\d\d)/.exec(stamp) ?? []
  return [
    `本次执行：时间戳 ${stamp}（格式 vYYYYMMDD-HHmm-ss）、日期 ${year}-${month}-${day}、当前时间 ${hour}:${minute}`,
    `项目「${target.name}」@ ${server.host}${target.remoteDir && `，上架目录 ${target.remoteDir}`}`,
    artifact && `本地制品：${artifact.path}${artifact.kind === 'dir' ? '（目录）' : '（文件）'}`,
    target.uploadPath && `上传目标：${target.uploadPath}`,
  ]
    .filter(Boolean)
    .join('\n')
}

/** It saves nothing itself. */
const ONLY_PREPARES = /^\s*(?:(?:sudo\s+)?(?:mkdir|cd|ls|df|du|rm|echo|export)\s|\w+=)[^;&|]*$/

/** A form without wishes of its own: the sample date is all that has to change, and that needs no model. */
function isPlainCard({ params }: DeployStep): boolean {
  return params !== undefined && /^(?:[^：]*备份前缀：[^，]*，其它备注：\s*)?$/.test(params.note ?? '')
}
