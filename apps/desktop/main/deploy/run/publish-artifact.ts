import { homedir } from 'node:os'
import { basename, isAbsolute, join, relative } from 'node:path'
import { clockText, dayKeyOf, type ProjectProfile, shellPath, shq } from '@kelvaron/shared'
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
import { bringBackRights, noteRights } from '../remote/folder-rights.ts'
import { CODE_HISTORY, exposedSettings, isPythonEnvironment, keptNames, PACKAGES } from '../remote/kept-names.ts'
import { lastLines } from '../remote/text.ts'
import type { MainSession } from '../remote/transport.ts'
import { type Overwriting, readyToOverwrite } from './overwritten.ts'
import { endIfStopped, RunEnd, type RunTools } from './run-tools.ts'

const KEY = 'collect'
/** On a line that breaks each time, an upload never comes to its end. */
const MOST_CUTS = 3
const NO_ARTIFACT = '用户中止：未找到制品'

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

/** What this run's build has made: at the usual places, where the build said, where a model looks, or from the user. */
export async function collectArtifact(
  tools: RunTools,
  profile: ProjectProfile,
  build: FinishedBuild | undefined,
): Promise<ArtifactLocation> {
  const { run, report, target } = tools
  const buildTail = build?.tail ?? ''
  const projectDir = target.localArtifactDir ?? ''
  const say = (line: string) => report.line(KEY, line)
  report.running(KEY)
  const told = target.artifactPath?.trim() ?? ''
  let found = unlessHome(told ? artifactAt(projectDir, told) : findArtifact(projectDir, profile))
  const isOld = found !== undefined && build !== undefined && changedAt(found.path) < build.startedAt
  if (!told && (!found || isOld)) {
    const named = findArtifactFromBuildLog(projectDir, buildTail)
    if (named && (!found || changedAt(named.path) > changedAt(found.path))) {
      found = named
      say(`（按本次构建日志定位到 ${basename(found.path)}${found.kind === 'dir' ? '/' : ''}）`)
    }
  }
  const written = told || !build ? [] : findWritten(projectDir, profile, build.startedAt)
  if (build && !told && !isFrom(build, found, projectDir)) {
    if (written.length > 0) found = written.length === 1 ? written[0] : undefined
    // nothing says that this is more than the template of what was built
    else if (found?.path === projectDir) found = undefined
    else found ??= justWritten(projectDir, build.startedAt)
  }
  // who wants the whole project knows that not all of it was built
  if (found && build && found.path !== projectDir && changedAt(found.path) < build.startedAt) {
    const at = changedAt(found.path)
    // builds that found nothing to do are fine, those that write elsewhere are not
    report.warn(
      KEY,
      `${basename(found.path)} 不是这次编译写出的（修改于 ${dayKeyOf(at)} ${clockText(at)}）：如果代码改过，请检查编译输出到了哪里`,
      '上传的不是这次编译写出的文件',
    )
  }
  const analysis = !found && !told && projectDir && written.length < 2 ? await analyze(tools, profile, buildTail) : {}
  found ??= analysis.found
  const mustBuild = profile.artifactKind === 'dir' && profile.artifactPath !== '.'
  const isHome = projectDir !== '' && holdsHome(projectDir)
  const hasPages = written.length === 0 && !isHome && mayBeSite(projectDir, profile)
  while (!found) {
    report.fail(KEY)
    const detail = [
      isHome && `${projectDir} 里有你的密钥和个人文件，不能整个上传：请选项目自己的目录。`,
      told && `配置里的产物位置 ${told} 不存在。`,
      written.length > 1
        ? `这次编译写出了几份，请选一份：${written.map(({ path }) => relative(projectDir, path)).join('、')}`
        : !hasPages && `${projectDir} 的 target/dist/build 下既没有 jar/war/zip，也没有含 index.html 的静态产物目录。`,
      !hasPages && profileSummary(profile),
      analysis.note,
      hasPages
        ? `${projectDir} 里的 index.html 是原来就有的：如果它就是要发布的网页，填 . 发布整个目录。`
        : mustBuild
          ? `这个项目要先编译，只上传编译写出的目录（如 ${profile.artifactPath}/）：在终端里编译好，再点「补充并重试」。想在发布时自动编译，请中止，在「本地编译」卡片里填好「编译操作」`
          : '纯静态站点（无需编译）请把「本地项目目录」直接指到含 index.html 的目录：引擎会把该目录整个上传。',
      `可直接给产物的路径，文件或目录都行：完整的，或从项目目录算起（${mustBuild ? '填 . 会上传全部源代码，只适合在服务器上编译' : '填 . 就是整个项目目录'}）。以后都用它，也可以在「本地编译」卡片里改`,
    ]
    const text = hasPages && build && !told ? '这次编译没有写出网页' : '没找到构建制品'
    const question = { text, detail: detail.filter(Boolean).join('\n'), canSkip: false }
    const askedAt = Date.now()
    const answer = await run.askUser(question)
    if (answer.action === 'abort') throw new RunEnd(NO_ARTIFACT)
    const typed = answer.input?.trim() ?? ''
    // the user may have built it meanwhile
    const [built, ...others] = typed || told ? [] : findWritten(projectDir, profile, askedAt)
    found = unlessHome(built && others.length === 0 ? built : artifactAt(projectDir, typed || told))
    if (!found) continue
    if (typed) run.emit({ type: 'experience', stepId: KEY, index: -1, newCmd: typed })
    report.running(KEY)
    if (found.kind === 'dir') say('（按目录制品上传：整目录内容传到服务器）')
  }

  for (let isAsked = true; isAsked && found.kind === 'dir'; ) {
    const links = linksOut(found, projectDir)
    if (links.length === 0) break
    report.fail(KEY)
    const names = links.slice(0, 3).map(({ path, to }) => `${path} → ${to}`)
    const detail = `${names.join('\n')}\n上传会把链接指向的内容整个传到服务器。把链接删掉或换成真正的文件，再点「补充并重试」；跳过就一起上传`
    const answer = await run.askUser({ text: '产物里有指向项目外面的链接', detail, canSkip: true, reply: 'choice' })
    if (answer.action === 'abort') throw new RunEnd('用户中止：产物里有指向项目外面的链接。没有做任何改动')
    isAsked = answer.action !== 'skip'
    report.running(KEY)
  }
  say(found.kind === 'dir' ? `${found.path}/` : found.path)
  const entries = found.kind === 'dir' ? entriesOf(found.path) : []
  const withoutPackages = installsPackages(target)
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
  report.ok(KEY)
  return { ...found, withoutPackages }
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
  buildTail: string,
): Promise<{ readonly found?: ArtifactLocation; readonly note?: string }> {
  const { report, llm, target } = tools
  const projectDir = target.localArtifactDir ?? ''
  const buildCmd = target.localBuildCmd ?? ''
  const say = (line: string) => report.line(KEY, line)
  say('（常规位置没找到产物——正在按项目、构建脚本与本次构建日志分析…）')
  const script = readBuildScript(projectDir, buildCmd)
  if (script) say(`（已读取构建脚本 ${script.name}，${script.text.length} 字符）`)
  const guess = await llm.analyzeArtifactByLLM({
    ...{ projectDir, buildCmd, buildTail },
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
  say(
    found
      ? `（按分析定位到 ${guess.pattern}）`
      : `（分析给出的 ${guess.pattern} 在项目里没找到——可能这次构建没成功，或有别的命名）`,
  )
  return { found, note: `分析：${guess.reason}（产物 ${guess.pattern}）` }
}

export interface Upload extends Overwriting {
  readonly session: Pick<MainSession, 'open'>
  readonly destination: string | undefined
}

/** Brings the artefact to the server, and makes sure of it. False: the user has given up. */
export async function uploadArtifact(tools: RunTools, upload: Upload): Promise<boolean> {
  const { session, key, artifact, destination, backups } = upload
  const { run, report, server, transport } = tools
  const say = (line: string) => report.line(key, line)
  const ask = (text: string, detail: string, { canSkip = false, takesPath = true } = {}) => {
    report.fail(key)
    return run.askUser({ text, detail, canSkip, ...(!takesPath && { reply: 'choice' }) })
  }
  let remotePath = destination?.trim() ?? ''
  while (!remotePath) {
    const answer = await ask(
      '没配「上传目标」',
      '这条发布配置还没选定「上传目标」——制品要覆盖服务器上的哪个文件/目录。\n可在下面直接给出路径（本次生效），或在发布配置的「上传文件」卡片里填好「上传目标」（以后都用它）',
    )
    if (answer.action === 'abort') return false
    remotePath = answer.input?.trim() ?? ''
    if (remotePath) say(`（本次使用上传目标 ${remotePath}——记得补进配置）`)
  }

  const isFolder = artifact.kind === 'dir'
  const { path: localPath, withoutPackages } = artifact
  if (!(await readyToOverwrite(tools, upload, remotePath, remotePath !== destination?.trim()))) return false
  let mayRepeat = true
  let cuts = 0
  const refusedFiles = new Set<string>()
  for (;;) {
    report.running(key)
    // while nobody was connected, somebody else may have published
    await session.open()
    endIfStopped(tools)
    let note = ''
    if (isFolder) {
      say(`（目录制品：${localPath.replaceAll('\\', '/')}/ 的内容 → ${remotePath}（不保留本地目录名））`)
      const made = await transport.sshOnce(run, server, noteRights(remotePath))
      // after a stop nothing more is sent, but that file has to go
      if (/^\/\S+$/.test(made.output)) note = made.output
      else endIfStopped(tools)
      if (!made.ok) say(`（远端目录准备失败：${made.error ?? lastLines(made.output, 1)}）`)
    }
    const sent = await transport.runScp(run, server, { localPath, remotePath, isFolder, withoutPackages }, say)
    if (note) await transport.tidyUp(run, server, bringBackRights(remotePath, note))
    endIfStopped(tools)
    if (sent.ok && !isFolder) return true
    if (sent.ok) {
      const check = await transport.verifyDirUpload(run, server, localPath, remotePath, withoutPackages)
      endIfStopped(tools)
      say(`（${check.how}）`)
      if (check.ok) return true
      if (mayRepeat) {
        mayRepeat = false
        say('（自动重传一次：上传是覆盖式操作，重传即修复）')
        continue
      }
      const answer = await ask(
        '目录上传可能不完整',
        `${check.how}\n重传了一次仍是这个结果。点「补充并重试」会再整目录覆盖传一次；确认服务器上产物其实是完整的，点「跳过继续」；也可直接中止`,
        { canSkip: true, takesPath: false },
      )
      if (answer.action === 'abort') return false
      if (answer.action === 'skip') {
        report.warn(key, '按已传完跳过', '上传没有核对成功')
        return true
      }
      continue
    }
    const { error = '' } = sent
    if (sent.isCut && ++cuts <= MOST_CUTS) {
      say('（上传途中连接断开：连上后重传）')
      continue
    }
    const named = [...error.matchAll(/dest open "(.+)": (?:Failure|Permission denied)/g)].map(([, file = '']) => file)
    const unopened = named.filter((file) => !refusedFiles.has(file))
    for (const file of unopened) refusedFiles.add(file)
    const { output } = named.length > 0 ? await transport.sshOnce(run, server, freeRunning(named)) : { output: '' }
    endIfStopped(tools)
    if (unopened.length > 0 && /^freed$/m.test(output)) {
      say('（正在运行的程序不能直接覆盖：已在原处换成它的副本，旧进程不受影响，现在重传）')
      continue
    }
    const [, locked] = /^locked (.+)$/m.exec(output) ?? []
    // there may be more than the client has named
    const unlock = isFolder ? `chmod -R u+w ${shellPath(remotePath)}` : `chmod u+w ${shellPath(remotePath)}`
    const advice = locked
      ? `\n${locked} 属于这个账号，但设成了只读。要换成新的，先在服务器上执行 ${unlock}，再重试`
      : adviceOn(error, server.user)
    const answer = await ask(
      '上传失败',
      `${await fullDisk(tools, remotePath)}${error}${advice}\n点「补充并重试」即可重传（改了服务器配置，请中止后重新发布），也可直接给出修正后的上传目标路径；跳过就接受服务器上现在的样子${backups.wayBack}`,
      { canSkip: true },
    )
    if (answer.action === 'abort') return false
    if (answer.action === 'skip') {
      report.warn(key, '上传没有完整结束，已按你的选择继续', '上传不完整')
      return true
    }
    const corrected = answer.input?.trim() ?? ''
    if (/^[/~]/.test(corrected) && corrected !== remotePath) {
      remotePath = corrected
      say(`（改用上传目标 ${remotePath}）`)
      if (!(await readyToOverwrite(tools, upload, remotePath, true))) return false
    }
  }
}

/**
 * Nobody can write into a program that runs, but into its copy in the same place. What its owner has locked stays so: that
 * is said. The client names both from the home folder on.
 */
const freeRunning = (files: readonly string[]) =>
  [
    `cd; for f in ${files.map(shq).join(' ')}; do f=$(readlink -f "$f"); [ -O "$f" ] && [ ! -w "$f" ] && echo "locked $f"; [ -f "$f" ] && [ -w "$f" ] && ! (: >>"$f") 2>/dev/null`,
    '{ cp -p "$f" "$f.$$" && mv -f "$f.$$" "$f" && echo freed || rm -f "$f.$$"; }; done',
  ].join(' && ')

function adviceOn(error: string, user: string | undefined): string {
  if (/message too long/.test(error)) {
    return `\n账号 ${user} 的登录脚本（如 ~/.bashrc）会输出文字，文件因此传不过去：在它的第一行加上 case $- in *i*) ;; *) return;; esac，再重试`
  }
  return /Permission denied/.test(error)
    ? `\n账号 ${user} 不能写入这里：可以传到它自己的目录（如 ~/new），再在「更新部署」卡片里用 sudo cp 放过去`
    : ''
}

/** The client says only `Failure` of it. */
async function fullDisk({ run, server, transport }: RunTools, remotePath: string): Promise<string> {
  const { output } = await transport.sshOnce(run, server, `df -P ${shellPath(remotePath)} 2>/dev/null | tail -n 1`)
  const [, used, place] = /\s(\d+)%\s+(\S.*)$/.exec(output.trim()) ?? []
  return Number(used) >= 99 ? `服务器的磁盘满了（${place}，已用 ${used}%），先在那里腾出空间\n` : ''
}
