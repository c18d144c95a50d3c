import { basename, posix } from 'node:path'
import { shellPath, shellWord, shq } from '@kelvaron/shared'
import type { ArtifactLocation } from '../project/artifact.ts'
import { uploadedNames } from '../remote/kept-names.ts'
import { COPY_ERROR_RE, pathsIn } from './restore.ts'
import { endIfStopped, type RunTools } from './run-tools.ts'

const COPY_MS = 15 * 60_000

/** What an upload replaces in a folder of the server, and no copy of this run holds. */
export interface Bare {
  readonly folder: string
  readonly names: readonly string[]
}

/** Prints where paths really lie: only the server knows which are one, as behind a link. */
const REAL =
  'r() { for p; do if [ -d "$p" ]; then (cd "$p" && pwd -P); else echo "$(cd "$(dirname "$p")" && pwd -P)/$(basename "$p")"; fi; done; };'

/** A copy counts for what it holds: not for the folder from which single files were taken, nor for what a link leads to. */
export async function findBare(
  { run, server, transport }: RunTools,
  restores: readonly string[],
  { path, kind }: ArtifactLocation,
  remotePath: string,
): Promise<Bare> {
  const saved = restores.flatMap((restore) => pathsIn(restore) ?? [])
  const places = saved.map(
    ({ folder, copy, live, isSingle }) => `(cd ~; ${folder}${isSingle ? `[ -L ${copy} ] || ` : ''}r ${live})`,
  )
  const place = shellPath(remotePath)
  const look = [
    `${REAL} h=$( ${places.join('; ') || ':'})`,
    `if [ -d ${place} ]; then echo folder; d=${place}; else echo file; d=$(dirname ${place}); fi`,
    'd=$(cd "$d" 2>/dev/null && pwd -P); echo "$d"; a=$d',
    'while [ "$a" ] && [ "$a" != / ] && ! echo "$a" | grep -qxF -e "$h"; do a=$(dirname "$a"); done',
    '[ "$a" != / ] || find "$d/" -mindepth 1 -maxdepth 1 2>/dev/null | grep -vxF -e "$h"',
  ]
  const ask = () => transport.sshOnce(run, server, look.join('; '))
  const isTold = ({ output }: { readonly output: string }) => /^(?:folder|file)(?:\n|$)/.test(output)
  const first = await ask()
  const answer = isTold(first) ? first : await ask()
  endIfStopped({ run })
  const [type, folder = '', ...there] = answer.output.split('\n').map((line) => line.trim())
  const intoFolder = kind === 'dir' ? uploadedNames(path) : [basename(path)]
  const names = type === 'file' ? [posix.basename(remotePath)] : intoFolder
  // without an answer nothing is known to be saved
  if (!isTold(answer)) return { folder: '', names }
  return { folder, names: names.filter((name) => there.includes(posix.join(folder, name))) }
}

/**
 * Adds them to a copy that was made of single files, or the way back would bring a mixture. Answers how they come back:
 * empty where it has failed, and nothing where there is no such copy.
 */
export async function saveBare(
  { run, report, server, transport }: RunTools,
  restores: readonly string[],
  { folder, names }: Bare,
): Promise<string | undefined> {
  const single = restores.map((restore) => pathsIn(restore)).find((paths) => paths?.isSingle)
  if (!single) return undefined
  if (!folder) return ''
  const { copy } = single
  const stamp = report.stamp.slice(1)
  const beside = copy.endsWith('/') ? copy : `"$(dirname ${copy})"/`
  // a folder of this run goes as a whole when it is cleaned up
  const isOwn = copy.slice(0, copy.lastIndexOf('/') + 1).includes(stamp)
  const own = `${beside}replaced${isOwn ? '' : `-${stamp}`}-${restores.length}`
  const save = [
    `p=$(cd ~; ${single.folder}mkdir -p ${own} && cd ${own} && pwd) && cd ${shq(folder)}`,
    `{ cp -a ${names.map((name) => shq(`./${name}`)).join(' ')} "$p/" && echo "$p" || rm -rf "$p"; }`,
  ]
  const { ok, output } = await transport.sshOnce(run, server, save.join(' && '), { limitMs: COPY_MS })
  endIfStopped({ run })
  if (!ok || COPY_ERROR_RE.test(output) || !output.startsWith('/')) return ''
  return `cp -af ${shellWord(output.trim())}/. ${shellWord(folder)}/`
}
