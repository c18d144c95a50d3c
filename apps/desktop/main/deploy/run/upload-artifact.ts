import { homeOf, isInside, shellPath, shq } from '@kelvaron/shared'
import { cdTargetOf } from '../remote/command-rules.ts'
import { bringBackRights, noteRights } from '../remote/folder-rights.ts'
import { lastLines } from '../remote/text.ts'
import type { MainSession } from '../remote/transport.ts'
import { type Overwriting, readyToOverwrite } from './overwritten.ts'
import { endIfStopped, type RunTools } from './run-tools.ts'

/** On a line that breaks each time, an upload never comes to its end. */
const MOST_CUTS = 3

export interface Upload extends Overwriting {
  readonly session: Pick<MainSession, 'open'>
  readonly destination: string | undefined
}

/**
 * The folder for a file. Before the first publish there is none, and the client would give its name to the file: where
 * other cards enter that very path, a folder is meant.
 */
function folderOf(remotePath: string, { server, target }: RunTools): string {
  const isEntered = target.steps.some(({ commands }) =>
    commands.some((command) => isInside(cdTargetOf(command), remotePath, homeOf(server))),
  )
  return isEntered ? remotePath : remotePath.replace(/[^/]*$/, '') || '.'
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
    if (isFolder) say(`（目录制品：${localPath.replaceAll('\\', '/')}/ 的内容 → ${remotePath}（不保留本地目录名））`)
    const prepare = isFolder ? noteRights(remotePath) : `mkdir -p ${shellPath(folderOf(remotePath, tools))}`
    const made = await transport.sshOnce(prepare)
    // after a stop nothing more is sent, but that file has to go
    if (/^\/\S+$/.test(made.output)) note = made.output
    else endIfStopped(tools)
    if (!made.ok) say(`（远端目录准备失败：${made.error ?? lastLines(made.output, 1)}）`)
    const sent = await transport.runScp({ localPath, remotePath, isFolder, withoutPackages }, say)
    const isCut = !sent.ok && sent.isCut && ++cuts <= MOST_CUTS
    if (isCut) say('（上传途中连接断开：连上后重传）')
    if (note) await transport.tidyUp(bringBackRights(remotePath, note))
    endIfStopped(tools)
    if (sent.ok && !isFolder) return true
    if (sent.ok) {
      const check = await transport.verifyDirUpload(localPath, remotePath, withoutPackages)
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
    if (isCut) continue
    const { error = '' } = sent
    const named = [...error.matchAll(/dest open "(.+)": (?:Failure|Permission denied)/g)].map(([, file = '']) => file)
    const unopened = named.filter((file) => !refusedFiles.has(file))
    for (const file of unopened) refusedFiles.add(file)
    const { output } = named.length > 0 ? await transport.sshOnce(freeRunning(named)) : { output: '' }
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
  if (/local ".+" is not a regular file/.test(error)) {
    return '\nscp 传不了下层目录里指向文件夹的链接：把它们换成真正的文件夹，再重试。如果是 pnpm 等装在 node_modules 里的，在「更新部署」卡片里让服务器自己安装（如 pnpm install），就不用上传'
  }
  // containers leave files of other users in a project
  if (/(?:open local|local opendir) .*: Permission denied/.test(error)) {
    return '\n这台电脑上的这些文件，你自己的账号没有权限读取（容器写出的文件常常这样）：改好它们的权限，或把它们移出这个目录，再重试'
  }
  return /Permission denied/.test(error)
    ? `\n账号 ${user} 不能写入这里：可以传到它自己的目录（如 ~/new），再在「更新部署」卡片里用 sudo cp 放过去`
    : ''
}

/** The client says only `Failure` of it. */
async function fullDisk({ transport }: RunTools, remotePath: string): Promise<string> {
  const { output } = await transport.sshOnce(`df -P ${shellPath(remotePath)} 2>/dev/null | tail -n 1`)
  const [, used, place] = /\s(\d+)%\s+(\S.*)$/.exec(output.trim()) ?? []
  return Number(used) >= 99 ? `服务器的磁盘满了（${place}，已用 ${used}%），先在那里腾出空间\n` : ''
}
