import { homedir } from 'node:os'
import { basename, isAbsolute, join, relative } from 'node:path'
import { clockText, dayKeyOf, type ProjectProfile } from '@kelvaron/shared'
import { commandsIn } from '@kelvaron/shared/command-line'
import { entriesOf, isFolder, statsOf } from '../../kit/folder-look.ts'
import {
  type ArtifactLocation,
  artifactAt,
  findArtifact,
  findArtifactFromBuildLog,
  findWritten,
  linksOut,
  mayBeSite,
  projectListing,
  readBuildScript,
  resolveArtifactPattern,
} from '../project/artifact.ts'
import { profileSummary } from '../project/project.ts'
import { CODE_HISTORY, exposedSettings, isPythonEnvironment, keptNames, PACKAGES } from '../remote/kept-names.ts'
import { endIfStopped, RunEnd, type RunTools } from './run-tools.ts'

const KEY = 'collect'

export interface FinishedBuild {
  /** The end of what it printed. */
  readonly tail: string
  readonly startedAt: number
}

/** A folder keeps its time while the files in it are written anew. */
function changedAt(path: string): number {
  const files = isFolder(path) ? entriesOf(path).map(({ name }) => join(path, name)) : []
  return Math.max(...[path, ...files].map((file) => statsOf(file)?.mtimeMs ?? 0))
}

/** What a service was built into has no sign such as a start page: that this very build has written there is sign enough. */
function justWritten(projectDir: string, since: number): ArtifactLocation | undefined {
  const folders = projectDir ? ['dist', 'build', 'out'].map((name) => join(projectDir, name)) : []
  const path = folders.find((folder) => isFolder(folder) && changedAt(folder) >= since)
  return path ? { path, kind: 'dir' } : undefined
}

/** In the project's own folder only the start page tells: a build may leave anything else there. */
function isFrom({ startedAt }: FinishedBuild, found: ArtifactLocation | undefined, projectDir: string): boolean {
  if (!found) return false
  return changedAt(found.path === projectDir ? join(projectDir, 'index.html') : found.path) >= startedAt
}

/** The home folder or one above it, picked in a hurry: it would be published with all its keys. */
function holdsHome(folder: string): boolean {
  const way = relative(folder, homedir())
  // on another drive there is no way
  return !way.startsWith('..') && !isAbsolute(way)
}

const unlessHome = (found: ArtifactLocation | undefined) =>
  found?.kind === 'dir' && holdsHome(found.path) ? undefined : found

/** What this run's build has made, as it will be uploaded. */
export async function collectArtifact(
  tools: RunTools,
  profile: ProjectProfile,
  build: FinishedBuild | undefined,
): Promise<ArtifactLocation> {
  const { report, target } = tools
  report.running(KEY)
  const search = await searchArtifact(tools, profile, build)
  const found = search.found ?? (await askForArtifact(tools, profile, build, search))
  await askAboutLinks(tools, found)
  const withoutPackages = installsPackages(target)
  tellContents(tools, found, withoutPackages)
  report.ok(KEY)
  return { ...found, withoutPackages }
}

interface Search {
  readonly found?: ArtifactLocation | undefined
  /** Where the configuration says that it is; empty where it says nothing. */
  readonly told: string
  /** All that the build has written and that could be meant. */
  readonly written: readonly ArtifactLocation[]
  /** What a model thinks of it. */
  readonly note?: string | undefined
}

/** Where the user has said, or else at the usual places, where the build said, and where a model looks. */
async function searchArtifact(
  tools: RunTools,
  profile: ProjectProfile,
  build: FinishedBuild | undefined,
): Promise<Search> {
  const { localArtifactDir: projectDir = '', artifactPath = '' } = tools.target
  const told = artifactPath.trim()
  if (told) {
    const found = unlessHome(artifactAt(projectDir, told))
    warnIfOlder(tools, found, build)
    return { found, told, written: [] }
  }
  const written = build ? await findWritten(projectDir, profile, build.startedAt) : []
  const found = findBuilt(tools, profile, build, written)
  warnIfOlder(tools, found, build)
  if (found || !projectDir || written.length > 1) return { found, told, written }
  return { told, written, ...(await analyze(tools, profile, build)) }
}

const isOlder = ({ path }: ArtifactLocation, build: FinishedBuild | undefined) =>
  build !== undefined && changedAt(path) < build.startedAt

function findBuilt(
  { report, target }: RunTools,
  profile: ProjectProfile,
  build: FinishedBuild | undefined,
  written: readonly ArtifactLocation[],
): ArtifactLocation | undefined {
  const projectDir = target.localArtifactDir ?? ''
  let found = unlessHome(findArtifact(projectDir, profile))
  if (!found || isOlder(found, build)) {
    const named = findArtifactFromBuildLog(projectDir, build?.tail ?? '')
    if (named && (!found || changedAt(named.path) > changedAt(found.path))) {
      found = named
      report.line(KEY, `（按本次构建日志定位到 ${basename(found.path)}${found.kind === 'dir' ? '/' : ''}）`)
    }
  }
  if (!build || isFrom(build, found, projectDir)) return found
  if (written.length > 0) return written.length === 1 ? written[0] : undefined
  // nothing says that this is more than the template of what was built
  if (found?.path === projectDir) return undefined
  return found ?? justWritten(projectDir, build.startedAt)
}

/** Builds that found nothing to do are fine, those that write elsewhere are not. */
function warnIfOlder(
  { report, target }: RunTools,
  found: ArtifactLocation | undefined,
  build: FinishedBuild | undefined,
): void {
  // who wants the whole project knows that not all of it was built
  if (!found || found.path === (target.localArtifactDir ?? '') || !isOlder(found, build)) return
  const at = changedAt(found.path)
  report.warn(
    KEY,
    `${basename(found.path)} 不是这次编译写出的（修改于 ${dayKeyOf(at)} ${clockText(at)}）：如果代码改过，请检查编译输出到了哪里`,
    '上传的不是这次编译写出的文件',
  )
}

/** Until there is one. */
async function askForArtifact(
  { run, report, target }: RunTools,
  profile: ProjectProfile,
  build: FinishedBuild | undefined,
  { told, written, note }: Search,
): Promise<ArtifactLocation> {
  const projectDir = target.localArtifactDir ?? ''
  const mustBuild = profile.artifactKind === 'dir' && profile.artifactPath !== '.'
  const isHome = projectDir !== '' && holdsHome(projectDir)
  const hasPages = written.length === 0 && !isHome && mayBeSite(projectDir, profile)
  const detail = [
    isHome && `${projectDir} 里有你的密钥和个人文件，不能整个上传：请选项目自己的目录。`,
    told && `配置里的产物位置 ${told} 不存在。`,
    written.length > 1
      ? `这次编译写出了几份，请选一份：${written.map(({ path }) => relative(projectDir, path)).join('、')}`
      : !hasPages && `${projectDir} 的 target/dist/build 下既没有 jar/war/zip，也没有含 index.html 的静态产物目录。`,
    !hasPages && profileSummary(profile),
    note,
    hasPages
      ? `${projectDir} 里的 index.html 是原来就有的：如果它就是要发布的网页，填 . 发布整个目录。`
      : mustBuild
        ? `这个项目要先编译，只上传编译写出的目录（如 ${profile.artifactPath}/）：在终端里编译好，再点「补充并重试」。想在发布时自动编译，请中止，在「本地编译」卡片里填好「编译操作」`
        : '纯静态站点（无需编译）请把「本地项目目录」直接指到含 index.html 的目录：引擎会把该目录整个上传。',
    `可直接给产物的路径，文件或目录都行：完整的，或从项目目录算起（${mustBuild ? '填 . 会上传全部源代码，只适合在服务器上编译' : '填 . 就是整个项目目录'}）。以后都用它，也可以在「本地编译」卡片里改`,
  ]
  const text = hasPages && build && !told ? '这次编译没有写出网页' : '没找到构建制品'
  const question = { text, detail: detail.filter(Boolean).join('\n'), canSkip: false }
  for (;;) {
    report.fail(KEY)
    const askedAt = Date.now()
    const answer = await run.askUser(question)
    if (answer.action === 'abort') throw new RunEnd('用户中止：未找到制品')
    const typed = answer.input?.trim() ?? ''
    // the user may have built it meanwhile
    const [built, ...others] = typed || told ? [] : await findWritten(projectDir, profile, askedAt)
    const found = unlessHome(built && others.length === 0 ? built : artifactAt(projectDir, typed || told))
    if (!found) continue
    if (typed) run.emit({ type: 'experience', stepId: KEY, index: -1, newCmd: typed })
    report.running(KEY)
    if (found.kind === 'dir') report.line(KEY, '（按目录制品上传：整目录内容传到服务器）')
    return found
  }
}

async function askAboutLinks({ run, report, target }: RunTools, found: ArtifactLocation): Promise<void> {
  for (;;) {
    const links = found.kind === 'dir' ? linksOut(found, target.localArtifactDir ?? '') : []
    if (links.length === 0) return
    report.fail(KEY)
    const names = links.slice(0, 3).map(({ path, to }) => `${path} → ${to}`)
    const detail = `${names.join('\n')}\n上传会把链接指向的内容整个传到服务器。把链接删掉或换成真正的文件，再点「补充并重试」；跳过就一起上传`
    const answer = await run.askUser({ text: '产物里有指向项目外面的链接', detail, canSkip: true, reply: 'choice' })
    if (answer.action === 'abort') throw new RunEnd('用户中止：产物里有指向项目外面的链接。没有做任何改动')
    report.running(KEY)
    if (answer.action === 'skip') return
  }
}

/** What of it stays on this computer, and what had better stay here too. */
function tellContents({ report }: RunTools, found: ArtifactLocation, withoutPackages: boolean): void {
  const say = (line: string) => report.line(KEY, line)
  say(found.kind === 'dir' ? `${found.path}/` : found.path)
  const entries = found.kind === 'dir' ? entriesOf(found.path) : []
  const kept = found.kind === 'dir' ? keptNames(found.path, withoutPackages) : []
  const environments = kept.filter((name) => isPythonEnvironment(join(found.path, name)))
  const settings = kept.filter((name) => ![CODE_HISTORY, PACKAGES, ...environments].includes(name))
  if (kept.includes(CODE_HISTORY)) say('（目录里的 .git 是代码历史，不上传）')
  if (kept.includes(PACKAGES)) {
    const why = withoutPackages ? '由服务器按配置里的命令自己安装' : '只用来开发，网页没有引用它'
    say(`（目录里的 node_modules ${why}，不上传）`)
  }
  if (environments.length > 0) {
    say(`（${environments.join('、')} 是这台电脑的 Python 环境，不上传；服务器上的保持原样，没有就要在那里建一个）`)
  }
  if (settings.length > 0) {
    say(`（${settings.join('、')} 里是这台电脑的设置和密钥，不上传；服务器上的保持原样，没有就要在那里放一份）`)
  }
  const exposed = entries.some(({ name }) => name === 'index.html') ? exposedSettings(found.path) : []
  if (exposed.length > 0) {
    const names = exposed.slice(0, 3).join('、')
    report.warn(
      KEY,
      `${names} 会传到网站的目录里，别人可能下载到其中的密钥：请把它移出这个目录`,
      `上传了密钥文件 ${names}`,
    )
  }
  const [only, ...others] = entries
  if (only?.isFolder && others.length === 0) {
    say(
      `（提示：该目录下只有子目录 ${only.name}/，上传会把它原样放进目标目录。若产物是 ${only.name}/ 本身，请在构建日志里把「成果物/产物目录」写成完整路径）`,
    )
  }
}

/** What a `package.json` asks for, beside it. */
const INSTALLS =
  /^(?:npm (?:i|install|ci)|pnpm (?:i|install)|yarn(?: install)?)(?: (?:(?!-+(?:g|global|prefix)\b)-\S+|https?:\S+))*$/

/** Of packages from another system, `npm install` says that they are up to date, and the service doesn't start with them. */
function installsPackages({ steps, uploadPath }: RunTools['target']): boolean {
  const plain = (path = '') => path.trim().replace(/\/+$/, '')
  const places = steps.filter(({ kind }) => kind === 'upload').map((step) => plain(step.uploadPath || uploadPath))
  const last = steps.findLastIndex(({ kind }) => kind === 'upload')
  let folder = ''
  const installed = steps.slice(last + 1).flatMap(({ commands }) =>
    commands.flatMap(commandsIn).flatMap(({ program, args, text }) => {
      if (program === 'cd') folder = plain(args.at(-1)?.text)
      return INSTALLS.test(text) ? [folder] : []
    }),
  )
  return places.length > 0 && places.every((place) => installed.includes(place))
}

async function analyze(
  tools: RunTools,
  profile: ProjectProfile,
  build: FinishedBuild | undefined,
): Promise<{ readonly found?: ArtifactLocation; readonly note?: string }> {
  const { report, llm, target } = tools
  const projectDir = target.localArtifactDir ?? ''
  const buildCmd = target.localBuildCmd ?? ''
  const say = (line: string) => report.line(KEY, line)
  say('（常规位置没找到产物——正在按项目、构建脚本与本次构建日志分析…）')
  const script = readBuildScript(projectDir, buildCmd)
  if (script) say(`（已读取构建脚本 ${script.name}，${script.text.length} 字符）`)
  const guess = await llm.analyzeArtifactByLLM({
    ...{ projectDir, buildCmd, buildTail: build?.tail ?? '' },
    profileSummary: profileSummary(profile),
    scriptName: script?.name,
    scriptText: script?.text,
    listing: projectListing(projectDir),
  })
  endIfStopped(tools)
  if (!guess) {
    say('（大模型没给出明确结论，或不可用）')
    return {}
  }
  say(`（分析结论：${guess.reason}）`)
  const found = resolveArtifactPattern(projectDir, guess.pattern)
  const note = `分析：${guess.reason}（产物 ${guess.pattern}）`
  if (!found) {
    say(`（分析给出的 ${guess.pattern} 在项目里没找到——可能这次构建没成功，或有别的命名）`)
    return { note }
  }
  // the sources, a template, an old build: nobody but the user can say that this is to go online
  if (!build || isOlder(found, build) || relative(projectDir, found.path) === '') {
    say(`（分析给出的 ${guess.pattern} 不是这次编译写出的，不能直接上传）`)
    return { note }
  }
  say(`（按分析定位到 ${guess.pattern}）`)
  return { found, note }
}
