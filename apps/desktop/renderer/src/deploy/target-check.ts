import { type DeployStep, isInside, type ProjectProfile } from '@kelvaron/shared'
import { commandsIn } from '@kelvaron/shared/command-line'
import { effectiveBackupParams } from './backup-card.ts'
import { UNPACKS } from './cards.ts'
import { hasUploadStep, stepParamsToCommands } from './deploy-model.ts'
import {
  boundBuild,
  deriveDeployDir,
  type EditorForm,
  isStepComplete,
  isStepFilled,
  uploadDest,
} from './target-editor-state.ts'
import { isShownOnRestart } from './target-flow.ts'

/** `bad` keeps the flow from being marked as checked, `warn` is advice, `note` neither praises nor blames. */
export type CheckTone = 'bad' | 'warn' | 'ok' | 'note'

/** One line of the check's results. */
export interface CheckItem {
  readonly tone: CheckTone
  readonly text: string
  /** From the language model. */
  readonly ai?: boolean
  readonly suggestion?: string
  /** Commands that the user can take over. */
  readonly commands?: readonly string[]
}

interface CheckedWith {
  readonly profile: ProjectProfile | undefined
  /** The folder that the configuration had when it was opened. */
  readonly remoteDir: string | undefined
  /** Where `~` leads on the server. */
  readonly home: string
}

const good = (text: string): CheckItem => ({ tone: 'ok', text })
const note = (text: string): CheckItem => ({ tone: 'note', text })
const faulty =
  (tone: CheckTone) =>
  (text: string, suggestion?: string): CheckItem => ({ tone, text, ...(suggestion && { suggestion }) })
const bad = faulty('bad')
const warn = faulty('warn')

const RANKS: Readonly<Record<CheckTone, number>> = { bad: 0, warn: 1, ok: 2, note: 3 }

export function worstFirst(items: readonly CheckItem[]): CheckItem[] {
  return items.toSorted((one, other) => RANKS[one.tone] - RANKS[other.tone])
}

const namesOf = (cards: readonly { readonly name: string }[]) => cards.map(({ name }) => name).join('、')

/** Looks at the cards alone, without asking anybody. */
export function runStructuralCheck(form: EditorForm, { profile, remoteDir, home }: CheckedWith): CheckItem[] {
  const deployDir = deriveDeployDir(form, profile, remoteDir)
  return [
    ...checkCards(form),
    ...checkBuilds(form, profile),
    ...checkArtifact(form, profile),
    ...checkUploadOrder(form.steps),
    ...checkBackup(form, profile),
    ...form.steps
      .filter((step) => backsUpIntoItself(step, home))
      .map(({ name }) =>
        bad(
          `「${name}」的备份目录在要备份的目录里面——备份会把自己也备份进去`,
          '备份目录换到部署目录外面，例如 /data/backup',
        ),
      ),
    ...checkDockerLines(form.steps),
    ...form.steps
      .filter(startsRelative)
      .map(({ name }) =>
        bad(
          `「${name}」用了相对路径，但没填工作目录——命令会在登录目录执行，找不到脚本/jar`,
          '填上服务所在目录，或在命令前加 cd /实际/目录',
        ),
      ),
    ...form.steps.flatMap(relativeFoldersOf),
    ...checkForeground(form.steps),
    ...checkArchives(form.steps),
    ...(deployDir
      ? [good(`部署目录（从卡片自动取）：${deployDir}`)]
      : form.source === 'local' && !hasUploadStep(form.steps)
        ? [bad('没识别出部署目录——在「更新部署」填工作目录')]
        : []),
    ...checkCleanUps(form, deployDir, home),
    ...checkHealth(form.steps),
  ]
}

/** Nobody has to fill in every card: a site has no service to start. What is left half-way is a fault. */
function checkCards({ source, steps }: EditorForm): CheckItem[] {
  const open = steps.filter((step) => !isStepComplete(step))
  // an upload that lacks its folder has a line of its own
  const others = open.filter(({ kind }) => kind !== 'upload')
  const begun = others.filter(isStepFilled)
  const blank = others.filter((step) => !isStepFilled(step))
  const hidden = source === 'none' ? steps.filter((step) => !isShownOnRestart(step)) : []
  return [
    ...(begun.length > 0 ? [bad(`${begun.length} 张卡片还没填完：${namesOf(begun)}`)] : []),
    ...(open.length === steps.length ? [bad('还没有填好的卡片——发布时什么也不会做')] : []),
    ...(open.length === 0 ? [good(`全部 ${steps.length} 张卡片已填写`)] : []),
    ...(blank.length > 0 ? [note(`没填的卡片会跳过：${namesOf(blank)}`)] : []),
    ...(hidden.length > 0
      ? [note(`另有 ${hidden.length} 张卡片（${namesOf(hidden)}）在本页签不显示，发布时仍会执行——调整请切到对应页签`)]
      : []),
  ]
}

function checkBuilds(form: EditorForm, profile: ProjectProfile | undefined): CheckItem[] {
  if (form.source !== 'local' || !hasUploadStep(form.steps)) return []
  const build = boundBuild(form)
  const count = form.builds.length
  return [
    ...(count > 1 ? [good(`共 ${count} 张本地编译卡——本次发布使用「${build?.name}」（上传文件的下拉里可切换）`)] : []),
    ...(build?.dir.trim() ? [] : [bad('「本地编译」还没选本地项目目录')]),
    ...(profile?.isMissing
      ? [bad(`这台电脑上没有「本地编译」的项目目录 ${build?.dir.trim()}`, '重新选择项目目录')]
      : []),
    ...form.steps
      .filter((step) => step.kind === 'upload' && !isStepComplete(step))
      .map(({ name }) => bad(`「${name}」还没填上传目标（编译成果要放到/覆盖的服务器位置）`)),
  ]
}

/** Better said here than asked in the middle of a publish. */
function checkArtifact(form: EditorForm, profile: ProjectProfile | undefined): CheckItem[] {
  const build = boundBuild(form)
  if (form.source !== 'local' || !build?.dir.trim() || !hasUploadStep(form.steps)) return []
  const known = build.artifact.trim() || profile?.artifactHint
  if (known) return [good(`要上传的产物：${known === '.' ? '整个项目目录' : known}`)]
  if (!profile || profile.isMissing) return []
  const advice = '在「本地编译」里填「产物位置」，填 . 就是整个项目目录'
  return build.cmd.trim()
    ? [warn('看不出编译会产出什么——发布时取它刚写出的 dist、build 或 out，都没有就会停下来问', advice)]
    : [bad('不知道要上传什么——没有编译操作，项目里也没有现成的产物，发布时会停下来问', advice)]
}

function checkUploadOrder(steps: readonly DeployStep[]): CheckItem[] {
  const lastBackup = steps.findLastIndex(({ kind }) => kind === 'backup')
  const firstUpdate = steps.findIndex(({ kind }) => kind === 'update')
  return steps.flatMap(({ kind, name }, at) => {
    if (kind !== 'upload') return []
    return [
      ...(at < lastBackup
        ? [bad(`「${name}」排在「云端备份」之前——备份到的会是新制品，把这张上传卡拖到备份后面`)]
        : []),
      ...(firstUpdate >= 0 && at > firstUpdate
        ? [bad(`「${name}」排在「更新部署」之后——新版本上线之后才传上去，把这张上传卡拖到更新部署前面`)]
        : []),
    ]
  })
}

/** Uploads go over what is there. Beside a service's program lie its data, and beside a site's pages what users have sent. */
function checkBackup({ source, steps }: EditorForm, profile: ProjectProfile | undefined): CheckItem[] {
  const whole = steps.filter(isStepComplete)
  if (source !== 'local' || !hasUploadStep(whole)) return []
  const backups = whole.filter(({ kind }) => kind === 'backup')
  if (backups.length === 0) {
    return [warn('没有备份：上传会直接覆盖服务器上的同名文件，也无法回滚', '填好「云端备份」卡片')]
  }
  const cleanUp = whole.find(({ kind }) => kind === 'gc')
  if (profile?.artifactKind === 'dir' && !cleanUp) return []
  const end = cleanUp ? `，以后「${cleanUp.name}」会把它们一起删掉` : ''
  return backups.flatMap(({ name, params }) =>
    params?.srcDir && effectiveBackupParams(params).mode === 'move'
      ? warn(
          `「${name}」会移走 ${params.srcDir.trim()} 里的全部内容，包括服务自己写的数据（数据库、上传的图片）${end}`,
          '要让数据留在原处，把「备份说明」里的「移动备份」改成「复制备份」',
        )
      : [],
  )
}

function backsUpIntoItself({ kind, params }: DeployStep, home: string): boolean {
  return kind === 'backup' && isInside(params?.backupRoot, params?.srcDir, home)
}

const PLACEHOLDER = /[<〔【]|容器名|container[_-]?name/i

function checkDockerLines(steps: readonly DeployStep[]): CheckItem[] {
  return steps.flatMap(commandLinesOf).flatMap((line) => {
    const handled = commandsIn(line).find(({ text }) => /^docker\s+(?:restart|stop|start|kill|rm)\b/.test(text))
    if (!handled) return []
    if (PLACEHOLDER.test(line)) {
      return bad(
        `重启命令「${line}」里的容器名还是占位符/说明文字——要换成服务器上真实的容器名`,
        'docker ps --format "{{.Names}}" 先确认真实容器名',
      )
    }
    const [, ...words] = handled.args.map(({ text }) => text)
    const isNamed = words.some(
      (word, at) => !word.startsWith('-') && !/^-(?:t|-time|-timeout)$/.test(words[at - 1] ?? ''),
    )
    return isNamed
      ? []
      : bad(`重启命令「${line}」没写容器名——执行时会报 requires at least 1 argument`, 'docker restart <你的容器名>')
  })
}

function commandLinesOf({ kind, params }: DeployStep): string[] {
  if (!params || (kind !== 'restart' && kind !== 'update')) return []
  const lines = (params.cmdsText ?? '').split('\n').map((line) => line.trim())
  return lines.filter((line) => line && !line.startsWith('#'))
}

function startsRelative(step: DeployStep): boolean {
  if (step.params?.dir?.trim()) return false
  const commands = commandLinesOf(step).flatMap(commandsIn)
  const entering = commands.findIndex(({ program }) => program === 'cd')
  return commands.slice(0, entering < 0 ? undefined : entering).some(({ program, args }) => {
    if (!/^(?:sh|bash|java|python3?)$/.test(program)) return program.startsWith('./')
    const file = args.find(({ text }) => /\.(?:sh|jar|py)$/.test(text))
    return file !== undefined && !/^[/~$]/.test(file.text)
  })
}

const IN_FRONT = /^(?:node|python3?|java|npm (?:run )?start|yarn start|pnpm start)\b/

/** A service in the foreground keeps the command line to itself: where nothing else tells, only its user knows it from a job. */
function checkForeground(steps: readonly DeployStep[]): CheckItem[] {
  if (steps.some((step) => step.kind === 'health' && isStepComplete(step))) return []
  return steps.flatMap(({ kind, name, params }) => {
    const line = kind === 'restart' ? params?.cmdsText?.trim().split('\n').at(-1)?.trim() : undefined
    const last = commandsIn(line ?? '').at(-1)
    if (!line || last?.runs !== 'in turn' || /\bnohup\b/.test(last.manner) || !IN_FRONT.test(last.text)) return []
    return warn(
      `「${name}」的 ${line} 会占住命令行——没有健康检查，它又不监听端口的话，每次发布都要等 90 秒，再由你确认它就是服务`,
      `填好「健康检查」，或者放到后台运行：${line.slice(0, last.at)}nohup ${last.text} &`,
    )
  })
}

/** The steps run one after the other in one shell, which is in another folder each time. */
function relativeFoldersOf({ name, params = {} }: DeployStep): CheckItem[] {
  const folders = [params.dest, params.srcDir, params.backupRoot, params.dir, params.root]
  return folders.flatMap((folder) =>
    folder?.trim() && !/^\s*(?:[/~$]|[a-z]:)/i.test(folder)
      ? bad(`「${name}」的目录「${folder.trim()}」不是完整路径——发布时会落到别的目录`, '以 / 或 ~ 开头，例如 /data/app')
      : [],
  )
}

const ARCHIVE = /\.(?:zip|tar|tgz|tar\.gz|7z|rar)$/i

function checkArchives(steps: readonly DeployStep[]): CheckItem[] {
  const commands = steps.flatMap((step) => stepParamsToCommands(step).commands).flatMap(commandsIn)
  if (commands.some(({ text }) => UNPACKS.test(text))) return []
  return steps.flatMap(({ kind, params }) => {
    const dest = params?.dest?.trim() ?? ''
    if (kind !== 'upload' || !ARCHIVE.test(dest)) return []
    const slash = dest.lastIndexOf('/')
    return bad(
      `上传目标是压缩包（${dest}），但流程里没有解压步骤——确认服务器侧是否需要解压后再替换/重启`,
      `解压到部署目录，例如 unzip -o ${dest.slice(slash + 1)} -d ${slash < 0 ? dest : dest.slice(0, slash) || '/'}`,
    )
  })
}

function checkCleanUps(form: EditorForm, deployDir: string, home: string): CheckItem[] {
  const cards = form.steps.filter(({ kind }) => kind === 'gc')
  if (cards.length === 0) return [note('删除历史未启用（需要时可从「添加自定义步骤」再加这张卡片）')]
  return cards.filter(isStepFilled).map((card) => {
    const root = card.params?.root?.trim() ?? ''
    const text = `删除历史「${card.name}」：${root || '（目录未填）'} ${cleanUpOf(card)}`
    if (holdsLiveFolder(form, card, deployDir, home)) {
      return bad(
        `${text}——这个目录包含部署目录，发布时会跳过清理`,
        '改成只放历史版本的目录，例如「云端备份」的备份目录',
      )
    }
    if (!isStepComplete(card)) return bad(text)
    const hasBackups = form.steps.some((step) => step.kind === 'backup' && isStepComplete(step))
    return hasBackups ? good(text) : warn(`${text}——只清理「云端备份」留下的备份，而这里没有填好的「云端备份」`)
  })
}

/** Cleaning up there would delete the running service, so the run passes over such a card. */
export function holdsLiveFolder(form: EditorForm, { params }: DeployStep, deployDir: string, home: string): boolean {
  const live = [deployDir, uploadDest(form), ...form.steps.map((step) => step.params?.srcDir)]
  return live.some((folder) => isInside(folder, params?.root, home))
}

export function cleanUpOf({ params }: DeployStep): string {
  return params?.mode === 'days' ? `按时间清理 ${params.days ?? 30} 天前` : `按数量保留最近 ${params?.count ?? 5} 个`
}

function checkHealth(steps: readonly DeployStep[]): CheckItem[] {
  const card = steps.find(({ kind }) => kind === 'health')
  if (!card || !isStepComplete(card)) return []
  return [good(`健康检查：${card.params?.url?.trim() || card.commands[0]}`)]
}
