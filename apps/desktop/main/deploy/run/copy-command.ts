import { posix } from 'node:path'
import { shellWord } from '@kelvaron/shared'
import { readShellWords } from '@kelvaron/shared/command-line'
import { typedAtOnce } from '../remote/shell-code.ts'

/** What backups and ways back have in common: plain `cp` and `mv`, as they are typed. */

/** A word as it is typed, quotes included. An option is none, nor is `!(logs)`: back there it would name other files. */
export const WORD = `(?!-)(?:[^\\s'"\\\\()]|\\\\.|'[^']*'|"[^"]*")+`
export const SUDO = '(?:sudo\\s+(?:-n\\s+)?)?'
/** `cp -a `, from where, and to where. */
export const COPY = new RegExp(`^((?:cp|mv)\\s+(?:-[a-zA-Z]+\\s+)*)(${WORD})\\s+(${WORD})$`)

/** `site/*` or `site/.`: not the folder, but what is in it. */
export const isWholeFolder = (path: string) => /(?:^|\/)[*.]$/.test(path)

export const withoutEndSlashes = (path: string) => path.replace(/\/+$/, '')

/** As it has to be typed. The shell fills in patterns, so they stay as they are. */
export function nameOf(path: string): string {
  const [word] = readShellWords(path) ?? []
  return word?.isLiteral ? shellWord(posix.basename(word.text)) : (/[^/]*(?=\/*$)/.exec(path)?.[0] ?? '')
}

/** A script of our own in a command. Its `$1` and so on are `words`, which the shell around it reads first. */
export const script = (code: string, ...words: readonly string[]) =>
  `sh -c '${typedAtOnce(code).trim()}' sh ${words.join(' ')}`

const TAKE_RIGHTS = `
  l() { (cd "$1" && LC_ALL=C find . -type d ! -path "*[[:cntrl:]]*" -print0) | (cd "$2" && xargs -0 stat -c "%a %u:%g %n"); }
  # the rights in the second place that are not those in the first
  { l "$1" "$1"; l "$1" "$1"; l "$1" "$2"; } 2>/dev/null | sort | uniq -u | while read -r m o f; do
    chmod "$m" "$1/$f"
    chown "$o" "$1/$f"
  done 2>/dev/null
  :`

/** Folders that were made for a copy get the rights of their originals, or a restore would close those to the web server. */
export const takeRights = (copy: string, original: string) => script(TAKE_RIGHTS, copy, original)

/** `cp` and `mv` say what they left out, and in many more words than the usual ones. */
export const COPY_ERROR_RE = /^(?:cp|mv): /m

const REFUSED = /Permission denied|Operation not permitted|权限不够|不允许的操作/

/** A copy that lacks only files which its user may not read is whole otherwise. On a full disk one would be cut off. */
export function lacksOnlyForbidden(output: string): boolean {
  const errors = output.split('\n').filter((line) => COPY_ERROR_RE.test(line))
  return errors.length > 0 && errors.every((line) => REFUSED.test(line))
}

/** In a service's folder these belong to the process that runs now, and not to a version: its number, and where it is reached. */
export const NUMBERS = String.raw`-type f -size -20c \( -iname "*pid*" -o -iname "*lock*" \)`
/** In a loop over such files: goes on to the next one unless the process runs that `f` names. */
export const IF_LIVING = 'p=; read -r p <"$f"; case $p in ""|*[!0-9]*) continue;; esac; [ -d "/proc/$p" ] || continue'

/**
 * Saves those of the named files that are there. What lies behind a link belongs to others, and nobody has asked for a copy of
 * gigabytes, such as of a database. Of what only root may write it makes an archive: that keeps each owner, and can still be
 * deleted by whoever has the backups.
 */
const saveThose = (names: string, isRoot: boolean) => `
  umask 077
  # a server without a language would list Chinese names as numbers
  export TAR_OPTIONS=--quoting-style=literal
  ulimit -f 4000000
  t=$1 k=$2
  shift 2
  l=$(${names}) || exit
  cd "$t" || exit
  l=$(printf "%s\\n" "$l" | while IFS= read -r f; do
    f=\${f#deleting }
    f=./\${f#./}
    f=\${f%/}
    [ -e "$f" ] || [ -L "$f" ] || continue
    ${isRoot ? '' : '[ ! -d "$f" ] || [ -L "$f" ] || continue'}
    p=\${f%/*}
    while [ "$p" != . ] && [ ! -L "$p" ]; do p=\${p%/*}; done
    [ "$p" != . ] || printf "%s\\n" "$f"
  done | sort -u)
  [ "\${l#./.}" ] || exit 0
  ${isRoot ? '' : 'mkdir -p "$k"'}
  printf "%s\\n" "$l" | tr "\\n" "\\0" | ${isRoot ? 'tar --no-recursion --null -T - -cf "$k"' : 'xargs -0 cp -a --parents -t "$k"'}`

/** `names`: prints them, from `words`. */
export const saveNamed = (names: string, isRoot: boolean, folder: string, copy: string, ...words: readonly string[]) =>
  script(saveThose(names, isRoot), folder, copy, ...words)

export const unpackInto = (folder: string, archive: string) => `tar -xpf ${archive} -C ${folder}`
/** From where, and to where. */
export const UNPACK = new RegExp(`^tar -xpf (${WORD}) -C (${WORD})$`)
