import { basename, posix } from 'node:path'
import { homeOf, OLD_FILES_LOST, shellPath, shellWord, shq } from '@kelvaron/shared'
import type { ArtifactLocation } from '../project/artifact.ts'
import { uploadedNames } from '../remote/kept-names.ts'
import { inPlainShell } from '../remote/remote-shell-text.ts'
import type { OneShotResult } from '../remote/transport.ts'
import { COPY_ERROR_RE } from './copy-command.ts'
import { bringsThere } from './other-places.ts'
import { pathsIn } from './restore.ts'
import type { RunBackups } from './run-backups.ts'
import { endIfStopped, type RunTools } from './run-tools.ts'

const COPY_MS = 15 * 60_000

/** An upload, and what was saved on the server before it. */
export interface Overwriting {
  /** Of the step that uploads. */
  readonly key: string
  readonly artifact: ArtifactLocation
  /** `none`: this run makes no backups, as the user was told before it began. `elsewhere`: they hold nothing of what is here. */
  readonly copy: 'made' | 'elsewhere' | 'none'
  readonly backups: Pick<RunBackups, 'restores' | 'saved' | 'addRestore' | 'wayBack'>
}

const WHY_UNSAVED: Record<Overwriting['copy'], string> = {
  made: '从备份命令看不出备份了什么',
  elsewhere: '这次没有备份到这里的内容（「云端备份」选的是不是别的目录，或者前面的卡片切换过用户或容器？）',
  none: '这次发布不做备份',
}

/**
 * Saves what else the upload will overwrite, or asks. False: the user has given up. `isCorrected`: the path was typed into
 * a question, and nobody has thought of a backup there.
 */
export async function readyToOverwrite(
  tools: RunTools,
  { key, artifact, copy, backups }: Overwriting,
  remotePath: string,
  isCorrected: boolean,
): Promise<boolean> {
  const { run, report } = tools
  for (;;) {
    const { restores } = backups
    // what lies in an archive only its user knows
    if (copy === 'made' && restores.length === 0 && !isCorrected) return true
    const bare = await findBare(tools, restores, artifact, remotePath)
    const { names, error } = bare
    if (names.length === 0) return true
    if (error) {
      report.fail(key)
      const question = {
        text: '查不到要覆盖的文件是否都已备份',
        detail: error,
        canSkip: false,
        reply: 'choice',
      } as const
      if ((await run.askUser(question)).action === 'abort') return false
      continue
    }
    const restore = await saveBare(tools, restores, bare, isCorrected)
    if (restore) {
      await backups.addRestore(restore)
      const named = `${names.slice(0, 3).join('、')}${names.length > 3 ? ' 等' : ''}`
      report.line(key, `（上传还会覆盖 ${named}：也备份好了）`)
      return true
    }
    if (restore === '' || isCorrected || copy === 'elsewhere') {
      report.fail(key)
      const why = restore === '' ? '它们没能备份（磁盘可能满了，或连接断过）' : WHY_UNSAVED[copy]
      const detail = `${remotePath} 里有同名文件，上传会覆盖它们，而${why}\n可以先把它们移走，再点「补充并重试」；跳过就直接覆盖，现在的内容找不回来`
      const question = { text: '要覆盖的文件没有备份', detail, canSkip: true, reply: 'choice' } as const
      const { action } = await run.askUser(question)
      if (action === 'abort') return false
      if (action === 'retry') continue
    }
    // what lies there is the upload before this one: cards bring each on to the service, and that is saved
    const { steps } = tools.target
    const home = homeOf(tools.server)
    if (backups.saved.some((saved) => steps.some((step) => bringsThere(step, saved, home)))) return true
    report.warn(key, `${remotePath} 里的旧文件没有备份，会直接覆盖，找不回来`, OLD_FILES_LOST)
    return true
  }
}

/** What an upload replaces in a folder of the server, and no copy of this run holds. */
interface Bare {
  readonly folder: string
  readonly names: readonly string[]
  /** Why the server could not be asked. */
  readonly error?: string | undefined
}

/** Prints where paths really lie: only the server knows which are one, as behind a link. */
const REAL =
  'r() { for p; do if [ -d "$p" ]; then (cd "$p" && pwd -P); else echo "$(cd "$(dirname "$p")" && pwd -P)/$(basename "$p")"; fi; done; };'

/** So many fit into one line, also where a simple shell takes no longer one than 1000 bytes. */
const PLACES_AT_ONCE = 2

/** A copy counts for what it holds: not for the folder from which single files were taken, nor for what a link leads to. */
async function findBare(
  { run, transport }: RunTools,
  restores: readonly string[],
  { path, kind, withoutPackages }: ArtifactLocation,
  remotePath: string,
): Promise<Bare> {
  const saved = restores.flatMap((restore) => pathsIn(restore) ?? [])
  const places = saved.map(
    ({ folder, copy, live, isSingle }) => `(cd ~; ${folder}${isSingle ? `[ -L ${copy} ] || ` : ''}r ${live})`,
  )
  const place = shellPath(remotePath)
  // half an answer would name no file
  const isTold = ({ output, error }: OneShotResult) => !error && /^(?:folder|file)(?:\n|$)/.test(output)
  let names = kind === 'dir' ? uploadedNames(path, withoutPackages) : [basename(path)]
  for (let at = 0; ; at += PLACES_AT_ONCE) {
    const look = [
      `${REAL} h=$( ${places.slice(at, at + PLACES_AT_ONCE).join('; ') || ':'})`,
      `if [ -d ${place} ]; then echo folder; d=${place}; else echo file; d=$(dirname ${place}); fi`,
      'd=$(cd "$d" 2>/dev/null && pwd -P); echo "$d"; a=$d',
      'while [ "$a" ] && [ "$a" != / ] && ! echo "$a" | grep -qxF -e "$h"; do a=$(dirname "$a"); done',
      '[ "$a" != / ] || find "$d/" -mindepth 1 -maxdepth 1 2>/dev/null | grep -vxF -e "$h"',
    ]
    const ask = () => transport.sshOnce(inPlainShell(look.join('; ')))
    const first = await ask()
    const answer = isTold(first) ? first : await ask()
    endIfStopped({ run })
    // without an answer nothing is known to be saved
    if (!isTold(answer)) return { folder: '', names, error: answer.error }
    const [type, folder = '', ...there] = answer.output.split('\n').map((line) => line.trim())
    if (type === 'file') names = [posix.basename(remotePath)]
    names = names.filter((name) => there.includes(posix.join(folder, name)))
    if (names.length === 0 || at + PLACES_AT_ONCE >= places.length) return { folder, names }
  }
}

/**
 * Adds them to a copy that was made of single files, or the way back would bring a mixture; after a correction to whichever
 * copy there is. Answers how they come back: empty where it has failed, and nothing where there is no such copy.
 */
async function saveBare(
  { run, report, transport }: RunTools,
  restores: readonly string[],
  { folder, names }: Bare,
  isCorrected: boolean,
): Promise<string | undefined> {
  const made = restores.map(pathsIn).find((paths) => paths && (paths.isSingle || isCorrected))
  if (!made) return undefined
  if (!folder) return ''
  const copy = made.copy.replace(/\/[*.]$/, '')
  const stamp = report.stamp.slice(1)
  const beside = copy.endsWith('/') ? copy : `"$(dirname ${copy})"/`
  // a folder of this run goes as a whole when it is cleaned up
  const isOwn = copy.slice(0, copy.lastIndexOf('/') + 1).includes(stamp)
  const own = `${beside}replaced${isOwn ? '' : `-${stamp}`}-${restores.length}`
  const save = [
    `p=$(cd ~; ${made.folder}mkdir -p ${own} && cd ${own} && pwd) && cd ${shq(folder)}`,
    `{ cp -a ${names.map((name) => shellWord(`./${name}`)).join(' ')} "$p/" && echo "$p" || rm -rf "$p"; }`,
  ]
  const { ok, output } = await transport.sshOnce(inPlainShell(save.join(' && ')), { limitMs: COPY_MS })
  endIfStopped({ run })
  if (!ok || COPY_ERROR_RE.test(output) || !output.startsWith('/')) return ''
  return `cp -af ${shellWord(output.trim())}/. ${shellWord(folder)}/`
}
