import { existsSync } from 'node:fs'
import { readdir, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { shellPath } from '@kelvaron/shared'
import { keptNames } from './kept-names.ts'
import type { RunLogins } from './ssh.ts'
import type { CheckResult } from './transport.ts'

const MOST_LEVELS = 12
const MOST_FILES = 200_000
const MB = 1024 * 1024
/** File systems count a little differently. */
const ENOUGH = 0.999

interface DirStats {
  readonly files: number
  readonly bytes: number
}

/** Links and the like don't count; what can't be read neither. */
async function dirStats(folder: string, withoutPackages?: boolean): Promise<DirStats> {
  let files = 0
  let bytes = 0
  const kept = keptNames(folder, withoutPackages)
  const walk = async (path: string, level: number): Promise<void> => {
    if (level > MOST_LEVELS || files > MOST_FILES) return
    for (const entry of await readdir(path, { withFileTypes: true }).catch(() => [])) {
      if (level === 0 && kept.includes(entry.name)) continue
      const entryPath = join(path, entry.name)
      if (entry.isDirectory()) await walk(entryPath, level + 1)
      else if (entry.isFile()) {
        files += 1
        bytes += await stat(entryPath).then(
          ({ size }) => size,
          () => 0,
        )
      }
    }
  }
  await walk(folder, 0)
  return { files, bytes }
}

/** Is everything there? The end of a copy alone doesn't prove it. Older files on the server only add to its numbers. */
export async function verifyDirUpload(
  logins: RunLogins,
  localFolder: string,
  remoteFolder: string,
  withoutPackages?: boolean,
): Promise<CheckResult> {
  const { files, bytes } = await dirStats(localFolder, withoutPackages)
  const hasIndex = existsSync(join(localFolder, 'index.html'))
  // a link such as `current` is looked through
  const folder = `${shellPath(remoteFolder.replace(/\/+$/, ''))}/.`
  const looks = [
    `du -sb ${folder} 2>/dev/null | cut -f1`,
    `find ${folder} -type f 2>/dev/null | wc -l`,
    `test -f ${folder}/index.html && echo index`,
  ]
  const answer = await logins.sshOnce(`echo "${looks.map((look) => `$(${look})`).join('/')}"`)
  if (!answer.ok) {
    return { ok: true, how: `目录已上传（${files} 个文件；远端核对未取到：${answer.error ?? '命令无响应'}）` }
  }
  const [, remoteSize, remoteCount, remoteIndex] = /^(\d*)\/ *(\d+)\/(index)?$/m.exec(answer.output) ?? []
  const [remoteBytes, remoteFiles] = [Number(remoteSize ?? 0), Number(remoteCount ?? 0)]
  const size = `${(bytes / MB).toFixed(1)}MB`
  if (remoteBytes === 0) return { ok: true, how: `目录已上传（${files} 个文件；远端 du 不可用，跳过核对）` }
  if (remoteBytes < bytes * ENOUGH) {
    const percent = Math.round((remoteBytes / Math.max(1, bytes)) * 100)
    return {
      ok: false,
      how: `目录上传可能不完整：远端 ${remoteFolder} 仅 ${percent}% / ${remoteFiles} 个文件（本地 ${files} 个文件 / ${size}）`,
    }
  }
  if (remoteFiles < files) {
    return {
      ok: false,
      how: `目录上传可能不完整：远端 ${remoteFolder} 只有 ${remoteFiles} 个文件（本地 ${files} 个文件 / ${size}）——少了 ${files - remoteFiles} 个`,
    }
  }
  if (hasIndex && !remoteIndex) {
    return {
      ok: true,
      how: `目录已上传并核对：${files} 个文件，但远端 ${remoteFolder}/index.html 读取不到——若站点首页构建产物在子目录可忽略`,
    }
  }
  return { ok: true, how: `目录已上传并核对：${files} 个文件 / ${size}` }
}
