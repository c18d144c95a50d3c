import { type DeployBackup, type DeployStep, homeOf, isInside, shellWord } from '@kelvaron/shared'
import type { ArtifactLocation } from '../project/artifact.ts'
import { cdTargetOf, onlyPrepares } from '../remote/command-rules.ts'
import { uploadedNames } from '../remote/kept-names.ts'
import { endOfCommand, lastLines } from '../remote/text.ts'
import type { MainSession } from '../remote/transport.ts'
import { type Attempt, judge, repair } from './attempt.ts'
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
  ownFolderOf,
  placeFor,
  restoreOfHalfMove,
  saveAroundItself,
  savedFolder,
  savesPage,
  sharesFolder,
  sourceOf,
} from './backup-command.ts'
import { hardenCommand, hasNoSource } from './commands.ts'
import { COPY_ERROR_RE, lacksOnlyForbidden } from './copy-command.ts'
import { bringsElsewhere } from './other-places.ts'
import { pathsIn } from './restore.ts'
import { askAgainIfLost, endIfStopped, filesInCopy, RunEnd, type RunTools, runAgainIfLost } from './run-tools.ts'

/** What stands before a command so that it runs there from anywhere. */
const enter = (folder: string) => folder && `cd ${shellWord(folder)} && `

/** Runs the commands of backup cards, and knows how all that a run has put aside comes back. */
export class RunBackups {
  /** Something was copied, if only into an archive, or the user goes on without that. */
  mayOverwrite = false
  /** Of the shells in each other, the one that has made the copies: another user and a container have homes of their own. */
  depth = 1
  /** Where this run alone keeps its copies. */
  ownFolder: string | undefined
  /** Commands whose work no copy brings back. */
  readonly #left = new Set<string>()
  /** By the commands that have saved something. */
  readonly #made = new Map<string, { readonly restore: string; readonly files: number }>()
  /** They bring back what a running service needs of the files that were moved away. */
  #owed: readonly string[] = []
  /** The user has been asked about backups there. */
  readonly #openSites = new Set<string>()
  readonly #tools: RunTools
  readonly #session: MainSession
  readonly #upload: { readonly artifact: ArtifactLocation | undefined }

  /** `upload`: what it will bring, once that is known. */
  constructor(tools: RunTools, session: MainSession, upload: { readonly artifact: ArtifactLocation | undefined }) {
    this.#tools = tools
    this.#session = session
    this.#upload = upload
  }

  /** What was saved last comes back first: the same file may have been replaced twice. */
  get all(): DeployBackup {
    const made = [...this.#made.values()].toReversed()
    const left = [...this.#left].join('\n')
    return {
      ...{ restores: made.map(({ restore }) => restore), files: made.map(({ files }) => files) },
      ...(left && { left }),
    }
  }

  /** What backup cards have copied. */
  get saved(): readonly string[] {
    const cards = [...this.#made].filter(([command, { restore }]) => command !== restore)
    return cards.flatMap(([, { restore }]) => {
      const { folder, live } = pathsIn(restore) ?? {}
      if (!live) return []
      return /^[/~]/.test(live) ? live : `${cdTargetOf(folder ?? '') ?? '~'}/${live}`
    })
  }

  /** How to undo what was backed up. */
  get restores(): readonly string[] {
    return this.all.restores
  }

  /** Whoever stands before a service that is down wants to know it first. */
  get wayBack(): string {
    return this.#made.size > 0 ? '\n中止之后点「还原」，就能回到发布前的内容' : ''
  }

  noteLeft(command: string): void {
    this.#left.add(command)
    this.#tell()
  }

  async addRestore(restore: string): Promise<void> {
    this.#note(restore, restore, '', await filesInCopy(this.#session, restore))
  }

  /** The command with a place of its own for what it saves. */
  async prepare(command: string): Promise<string> {
    const cards = this.#tools.target.steps.filter(({ kind }) => kind === 'backup')
    const { stamp } = this.#tools.report
    const hardened = hardenCommand(await this.#spellOut(command), 'backup', stamp)
    const needsFolder =
      sharesFolder(
        command,
        cards.flatMap(({ commands }) => commands),
      ) ||
      (!/\bsudo\s/.test(hardened) && !ownFolderOf(hardened, stamp.slice(1)) && this.#savesMore(hardened))
    return this.inOwnPlace(needsFolder ? intoOwnFolder(hardened, this.#made.size + 1) : hardened)
  }

  async inOwnPlace(command: string): Promise<string> {
    const place = placeFor(command, this.#tools.report.stamp.slice(1), this.#made.size)
    if (!place) return command
    const { output, isRunning } = await runAgainIfLost(this.#session, place.test)
    // without an answer, an earlier copy may lie there
    return place.commandFor(isRunning ? 'taken' : output.trim())
  }

  /** `mayHaveRun`: an attempt that was cut off may have moved everything, so that this one finds nothing. */
  async execute(step: DeployStep, command: string, mayRepair: boolean, mayHaveRun: boolean): Promise<Attempt> {
    const { run, report } = this.#tools
    const say = (line: string) => report.line(step.id, line)
    const { folder, depth } = this.#session
    this.depth = depth
    this.ownFolder ??= ownFolderOf(command, this.#tools.report.stamp.slice(1))
    const finish = () => this.#finish(step, command, folder)
    const around = (await this.#looksInside(step, command)) ? saveAroundItself(command) : undefined
    if (around) say('（备份目录就在要备份的目录里：它留在原处，只备份其余内容）')
    let putBack = restoreOfHalfMove(command)
    // before it begins: nobody may be there to hear how it ends
    if (putBack) this.#note(command, putBack, folder)
    const result = around
      ? await runAgainIfLost(this.#session, around)
      : await this.#session.sshExec(command, { onLine: say, kind: 'backup' })
    if (run.signal.aborted && putBack) {
      if (result.ok) await finish()
      else say('⚠ 移动文件时被停止：已移走的文件在上面命令的备份目录里，点「还原」就能放回原处')
    }
    endIfStopped(this.#tools)
    const { output, note, isRunning } = result
    if (note) say(`（${note}）`)

    const hasFailed = !result.ok || COPY_ERROR_RE.test(output)
    // a command that still runs has no result yet, whatever it has printed
    const isOpen = !result.ok && isRunning
    if (hasFailed && !isOpen && hasNoSource(output)) {
      const source = sourceOf(command)
      // the upload itself looks at what it replaces there
      if (this.#uploadsInto(source?.replace(/\/[*.]$/, ''))) say(`（${source} 里还没有要备份的内容）`)
      else report.warn(step.id, `跳过：源文件不存在（${source ?? ''}）`, `没有可备份的内容：${source || '文件'} 不存在`)
      if (mayHaveRun) await finish()
      else this.#forget(command, folder)
      // a script before it may have stopped the service, and saved nothing
      this.mayOverwrite = false
      return { state: 'left' }
    }
    const isSaved = hasFailed && !isOpen && (await this.#hasSavedAllThatGoes(command, output))
    if (isSaved) say('（没能备份的内容属于别的用户：它留在原处，这次上传也不会动它）')
    const verdict = isSaved ? undefined : await judge(this.#tools, step, command, result, hasFailed)
    if (isSaved || (!hasFailed && (verdict?.ok ?? true))) {
      this.mayOverwrite ||= !onlyPrepares(command)
      await finish()
      return { state: 'passed' }
    }
    if (putBack && hasFailed && !isOpen && (await filesInCopy(this.#session, enter(folder) + putBack)) === 0) {
      // it could not even begin
      this.#forget(command, folder)
      putBack = undefined
    }
    const repaired =
      mayRepair && !isRunning && (await repair(this.#tools, this.#session, step, command, output, verdict))
    if (repaired) return { state: 'repaired', command: repaired }

    const discard = isRunning ? undefined : discardOfCopy(command, this.#tools.report.stamp.slice(1))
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
      beforeSkip: async () => {
        this.mayOverwrite = true
        // not everything is in the backup, but what is there is whole
        const isPartOf = putBack !== undefined || lacksOnlyForbidden(output)
        if (isPartOf && (isRunning || (await this.#isWholeInItsParts(command)))) await finish()
      },
      // it helps nobody once the run has ended
      beforeAbort: async () => {
        if (discard) await runAgainIfLost(this.#session, discard)
      },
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
  async #spellOut(typed: string): Promise<string> {
    // another user's home is not that of the login, which uploads and goes back
    const command = this.#session.depth > 1 ? typed.replace(/(?<!\S)~(?=\/|\s|$)/g, '$HOME') : typed
    const names = filledIn(command)
    if (names.length === 0) return command
    const tell = `printf '%s\\n' ${names.map((name) => `"${name}"`).join(' ')}`
    const { output } = await askAgainIfLost(this.#session, tell)
    const values = output.split('\n')
    const isPlain =
      values.length === names.length &&
      values.every((value) => /^[\p{L}\p{N}_./:+-]+(?: [\p{L}\p{N}_./:+-]+)*$/u.test(value))
    return isPlain ? fillIn(command, values) : command
  }

  /** What cards will replace elsewhere is kept beside it. */
  #savesMore(command: string): boolean {
    const { target, server } = this.#tools
    const { live } = pathsIn(backupRestoreOf(command) ?? '') ?? {}
    return target.steps.some((step) => bringsElsewhere(step, live, homeOf(server)))
  }

  get #uploadPlaces(): readonly (string | undefined)[] {
    const { steps, uploadPath } = this.#tools.target
    return steps.filter(({ kind }) => kind === 'upload').map((step) => step.uploadPath || uploadPath)
  }

  #uploadsInto(folder: string | undefined): boolean {
    return this.#uploadPlaces.some((place) => isInside(place, folder, homeOf(this.#tools.server)))
  }

  /** What belongs to somebody else, such as the uploads of a web server, needs no copy where the new version spares it. */
  async #hasSavedAllThatGoes(command: string, output: string): Promise<boolean> {
    const { artifact } = this.#upload
    const folder = savedFolder(command)
    if (!folder || artifact?.kind !== 'dir' || !lacksOnlyForbidden(output)) return false
    if (this.#uploadPlaces.some((place) => place?.trim().replace(/\/+$/, '') !== folder)) return false
    const paths = uploadedNames(artifact.path, artifact.withoutPackages).map((name) => `${folder}/${name}`)
    const unsaved = await runAgainIfLost(this.#session, findUnsaved(command, paths))
    endIfStopped(this.#tools)
    return unsaved.ok && unsaved.output.trim() === ''
  }

  async #isWholeInItsParts(command: string): Promise<boolean> {
    const drop = dropCutOff(command)
    return !drop || (await runAgainIfLost(this.#session, drop)).ok
  }

  /** Remembers how to undo it. */
  async #finish(step: DeployStep, command: string, folder: string): Promise<void> {
    const restore = backupRestoreOf(command)
    if (!restore) {
      if (!onlyPrepares(command)) {
        this.#tools.report.line(step.id, '（这条备份不能自动还原，回滚时要手动换回去；能自动还原的是 cp 和 mv）')
      }
      return
    }
    this.#note(command, restore, folder)
    this.#tools.report.line(step.id, `（已记录还原命令，回滚时用：${restore}）`)
    const { artifact } = this.#upload
    const replaced = artifact?.kind === 'dir' ? uploadedNames(artifact.path, artifact.withoutPackages) : undefined
    const rest = completeBackup(command, replaced)
    if (rest) await this.#saveRest(step, rest)
    this.#note(command, restore, folder, await filesInCopy(this.#session, enter(folder) + restore))
    const living = bringBackLiving(command)
    if (living) this.#owed = [...this.#owed, `(cd ~ && ${enter(folder)}${living})`]
    await this.bringBackLiving(step)
  }

  async bringBackLiving(step: DeployStep): Promise<void> {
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
      if (answer.action === 'skip') return report.warn(step.id, '隐藏文件没有备份完整')
    }
  }

  #note(command: string, restore: string, folder: string, files = 0): void {
    this.#made.set(enter(folder) + command, { restore: enter(folder) + restore, files })
    this.#tell()
  }

  #forget(command: string, folder: string): void {
    if (this.#made.delete(enter(folder) + command)) this.#tell()
  }

  #tell(): void {
    this.#tools.run.emit({ type: 'backup', backup: this.all })
  }
}
