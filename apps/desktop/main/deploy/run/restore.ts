import {
  COPY,
  IF_LIVING,
  isWholeFolder,
  NUMBERS,
  nameOf,
  SUDO,
  saveNamed,
  script,
  takeRights,
  UNPACK,
  unpackInto,
  WORD,
  withoutEndSlashes,
} from './copy-command.ts'

/** Reads how a backup comes back, as a version has recorded it, and does that so that nothing is lost on the way. */

/** Where it is typed and with whose rights, then the command itself. */
const RESTORE = new RegExp(`^((?:cd\\s+${WORD}\\s+&&\\s+)*${SUDO})(.*)$`, 's')

/** `copy` is empty where it is no plain copy. Of the paths, each is as typed. */
function partsOf(restore: string) {
  const [, begin = '', command = ''] = RESTORE.exec(restore.trim()) ?? []
  const [, copy = '', backup = '', live = ''] = COPY.exec(command) ?? []
  return { begin, command, copy, backup, live }
}

const rightsIn = (begin: string) => new RegExp(`${SUDO}$`).exec(begin)?.[0] ?? ''

/**
 * How a recorded command is really run. Turned round literally, a move stops at each folder that the new version has as
 * well, and a copy of a folder lands inside it. A copy in place of a move also leaves the backup for another time.
 */
export function safeRestore(recorded: string): string {
  const { begin: place, command, copy, backup, live } = partsOf(recorded)
  // a command without a folder was typed in the home folder, and the one before it may have left that
  const begin = place.startsWith('cd') ? place : `cd ~ && ${place}`
  if (!copy || copy.startsWith('cp -an')) return begin + command
  if (isWholeFolder(backup)) return `${begin}cp -af ${backup.slice(0, -1)}. ${withoutEndSlashes(live)}/`
  if (!backup.endsWith('/')) return `${begin}cp -af -T ${backup} ${live}`
  const name = nameOf(live)
  // the shell would look for such names among those of the new version
  if (/[*?[]/.test(name)) return `${begin}cp -af ${backup}${name} ${live.slice(0, live.lastIndexOf(name)) || './'}`
  return `${begin}cp -af -T ${backup}${name} ${live}`
}

/** A restore that writes over what is there: from the copy to what it stands for. */
interface Replacing {
  /** `cd app && sudo ` */
  readonly begin: string
  /** `sudo ` */
  readonly rights: string
  readonly from: string
  readonly to: string
  /** Both are the same thing, and not folders with something in them. */
  readonly isPair: boolean
  /** Only this of the copy comes back: `bak/*.jar`. */
  readonly part: string | undefined
}

function readReplacing(restore: string): Replacing | undefined {
  const { begin, copy, backup, live } = partsOf(restore)
  if (!copy.startsWith('cp -af ')) return undefined
  const isPair = copy.includes(' -T ')
  const part = isPair || isWholeFolder(backup) ? undefined : backup
  const from = part ? part.slice(0, part.lastIndexOf(nameOf(part)) - 1) : backup.replace(/\/\.$/, '')
  return { begin, rights: rightsIn(begin), from, to: withoutEndSlashes(live), isPair, part }
}

/** Where a restore takes its files from, as a word for the shell in that folder. */
export function copyIn(restore: string): { readonly folder: string; readonly path: string } | undefined {
  const { begin, command, copy, backup } = partsOf(restore)
  const [, archive] = UNPACK.exec(command) ?? []
  if (archive) return { folder: begin.slice(0, begin.length - rightsIn(begin).length), path: archive }
  return copy ? { folder: begin, path: backup.replace(/\/\.$/, '') } : undefined
}

/** What a recorded command brings back, from where, as words for the shell in that folder. */
export function pathsIn(recorded: string) {
  const { begin, copy, backup, live } = partsOf(recorded)
  const folder = begin.slice(0, begin.length - rightsIn(begin).length)
  return copy ? { folder, copy: backup, live, isSingle: !isWholeFolder(backup) } : undefined
}

/** Prints how many files a copy holds. What tells which process runs may leave it: the service can still need that. */
export function countCopy(recorded: string): string | undefined {
  const { folder, path } = copyIn(safeRestore(recorded)) ?? {}
  return path && `(${folder}find ${path} \\( -type f -o -type l \\) ! \\( ${NUMBERS} \\) 2>/dev/null | wc -l)`
}

// What it replaces is kept first

/**
 * Is it there? Is it a folder of its own? Is the second in the way of the first? `cp` puts no file in the place of a
 * folder, and where the new version has a link it would write into whatever that leads to.
 */
const TESTS = `
  h() { [ -e "$1" ] || [ -L "$1" ]; }
  d() { [ -d "$1" ] && [ ! -L "$1" ]; }
  w() { if d "$1"; then ! d "$2"; else d "$2" || { [ -L "$2" ] && [ ! -L "$1" ]; }; fi; }`

/**
 * Copies what lies in the place of the saved files beside the backup, under its name: all of it, since by then another version
 * may be there than the one that is going back now. A program for each of many thousand files would take minutes, while the
 * service is down. What lies behind a link belongs to others, and what is in the way will be moved there.
 */
const KEEP_ALL = `
  export LC_ALL=C
  b=$1 s=$2 n=$3
  ${TESTS}
  d "$b" && [ -d "$s" ] || exit 0
  c() { [ $# = 0 ] || { mkdir -p "$n" && m=$(cd "$n" && pwd) && (cd "$s" && cp -a --parents "$@" "$m/"); }; }
  (cd "$b" && find . | cut -c2-) | {
    set --
    while IFS= read -r f; do
      h "$b$f" && h "$s$f" || continue
      d "$b$f" && d "$s$f" && continue
      p=\${f%/*}
      while [ "$p" ] && [ ! -L "$s$p" ]; do p=\${p%/*}; done
      [ "$p" ] && continue
      if w "$b$f" "$s$f"; then mkdir -p "$n\${f%/*}"; continue; fi
      if [ $# = 300 ]; then c "$@"; set --; fi
      set -- "$@" ".$f"
    done
    c "$@"
  }`

/** For each saved path: those of a pattern, and those whose names can't stand in a list. */
const KEEP_EACH = `
  b=$1 s=$2 n=$3
  shift 3
  for f; do
    r=\${f#"$b"}
    t=$s$r k=$n$r
    [ -f "$t" ] && [ "$(cd "\${t%/*}" && pwd -P)" = "$(cd "$s" && pwd -P)\${r%/*}" ] || continue
    mkdir -p "\${k%/*}" && cp -a "$t" "$k"
  done`
const ODD_PATH = String.raw`"*[[:cntrl:]\\\\]*"`

const KEEP_FILE = `
  ${TESTS}
  if ! h "$2" || { d "$1" && d "$2"; }; then exit; fi
  mkdir -p "$(dirname "$3")"
  if w "$1" "$2"; then echo kept; else cp -a "$2" "$3"; fi`

/**
 * For each saved file such as `app.pid`: does the process run that the one in its place names? The old file names one that
 * has long ended, and a start script would leave the running service alone, or end somebody else's. The copy stays whole: it
 * may consist of that file.
 */
const RENEW_NUMBERS = `
  b=$1 s=$2
  shift 2
  for o; do
    f=$s\${o#"$b"}
    [ -f "$f" ] || continue
    ${IF_LIVING}
    cp -af "$f" "$o"
  done
  :`

/** Where that keeps what a restore replaces: `…/shop-20261020-1103` → `…/shop-20261021-0900`, which ages with the others. */
function besides(backup: string, stamp: string): string {
  const [, before, after] = /^(.*)(?<!\d)20\d{6}-\d{4}(?:-\d{1,3})?(?!\d)(.*)$/s.exec(backup) ?? []
  const renamed = before === undefined ? `${backup}-${stamp}` : before + stamp + after
  return renamed === backup ? `${backup}-2` : renamed
}

export interface Keep {
  /** The last one says `kept` where there was anything to keep. */
  readonly commands: readonly string[]
  readonly restore: string
  /** For a copy that could not be finished and is not needed. */
  readonly discard: string
  /** Run before the restore, which may be cut off: what tells which process runs now stays as it is. */
  readonly processes: string
}

function keepUnpacked(restore: string, stamp: string): Keep | undefined {
  const { begin, command } = partsOf(restore)
  const [, archive = '', folder = ''] = UNPACK.exec(command) ?? []
  if (!archive) return undefined
  const kept = besides(archive, stamp)
  const rights = rightsIn(begin)
  const place = begin.slice(0, begin.length - rights.length)
  return {
    commands: [
      `${place}mkdir -p "$(dirname ${kept})" && ${rights}${saveNamed('tar -tf "$1"', true, folder, kept, archive)}`,
      `if ${place}test -e ${kept}; then echo kept; fi`,
    ],
    restore: begin + unpackInto(folder, kept),
    discard: `${place}rm -f -- ${kept}`,
    processes: ':',
  }
}

/** Run before a restore: a copy of all that it will write over. With it one can go forward again. */
export function keepReplaced(restore: string, stamp: string): Keep | undefined {
  const replacing = readReplacing(restore)
  if (!replacing) return keepUnpacked(restore, stamp)
  const { begin, rights, from, to, isPair, part } = replacing
  const kept = besides(from, stamp)
  const scripts = part ? [] : [KEEP_ALL, KEEP_FILE]
  const each = part ? `${part} -type f` : `${from} -type f -path ${ODD_PATH}`
  return {
    commands: [
      ...scripts.map((code) => begin + script(code, from, to, kept)),
      `${begin}find ${each} -exec ${script(KEEP_EACH, from, to, kept, '{} +')}`,
      // it may be a link that leads nowhere from there
      `if ${begin}ls -d ${kept} >/dev/null 2>&1; then ${rights}${takeRights(kept, to)}; echo kept; fi`,
    ],
    restore: isPair ? `${begin}cp -af -T ${kept} ${to}` : `${begin}cp -af ${kept}/. ${to}/`,
    discard: `${begin}rm -rf -- ${kept}`,
    processes: `${begin}find ${part ?? from} ${NUMBERS} -exec ${script(RENEW_NUMBERS, from, to, '{} +')}`,
  }
}

/** For each saved path: is something in its way? It goes to the other files that are replaced, and is named. */
const CLEAR_WAY = `
  b=$1 s=$2 n=$3
  shift 3
  ${TESTS}
  for f; do
    r=\${f#"$b"}
    t=$s$r k=$n$r
    h "$t" && w "$f" "$t" || continue
    mkdir -p "\${k%/*}" && mv "$t" "$k" && printf "%s\\n" "$t"
  done`

/** Run before a restore, when everything else that it replaces has been kept. Nobody answers behind the copy of a socket. */
export function clearWayFor(restore: string, stamp: string): string | undefined {
  const replacing = readReplacing(restore)
  if (!replacing) return undefined
  const { begin, from, to, isPair, part } = replacing
  const clear = script(CLEAR_WAY, from, to, besides(from, stamp), '{} +')
  const all = part ?? (isPair ? from : `${from} -mindepth 1`)
  // where it begins with `cd app`, that leads there only once
  return `(${begin}find ${part ?? from} -type s -exec rm -f {} +); ${begin}find ${all} -exec ${clear}`
}

// How it is run

/** For each saved path: is anything in its place? A folder that is missing comes back whole. */
const FILL = `
  b=$1 s=$2
  shift 2
  for f; do
    t=$s\${f#"$b"}
    [ -e "$t" ] || [ -L "$t" ] || [ ! -d "$(dirname "$t")" ] || cp -a "$f" "$t" || exit 1
  done`

/** The form in which a restore is typed. `cp -n` fails or complains on some systems when it leaves a file alone. */
export function typedRestore(restore: string): string {
  const { begin, copy, backup, live } = partsOf(restore)
  if (!copy.startsWith('cp -an')) return restore
  const from = backup.replace(/\/\.$/, '')
  const below = from === backup ? '' : '-mindepth 1 '
  return `${begin}find ${from} ${below}-exec ${script(FILL, from, withoutEndSlashes(live), '{} +')}`
}

/** For a full disk. `mv` would stop at each folder that is in both places; links need no room, and leave no copy behind. */
export function restoreByMoving(restore: string): string | undefined {
  const { begin, rights, from, part } = readReplacing(restore) ?? {}
  return from && !part
    ? `${restore.replace(`${begin}cp -af `, `${begin}cp -afl `)} && ${rights}rm -rf ${from}`
    : undefined
}

/** For what only root may write. It keeps its owner: the copy may belong to whoever has made it. */
export function withSudo(command: string): string | undefined {
  const raised = command.replace('&& cp -af ', '&& sudo cp -af --no-preserve=ownership ')
  return raised === command ? undefined : raised
}

/**
 * Copies all but what belongs to others and is the same. `cp` puts a new file in the place of one that it may not write
 * into, and the web server could no longer change its own uploads.
 */
const SPARE_OTHERS = `
  export LC_ALL=C
  p=${ODD_PATH} u=$(id -un)
  t=$(cd "$2" && pwd) && cd "$1" || exit
  s() { (cd "$t" && find . -type f ! -user "$u" ! -path "$p" -exec md5sum {} +) 2>/dev/null | md5sum -c 2>/dev/null | sed -n "s/: OK$//p"; }
  { s; s; find . ! -path "$p" ! -type d; find . ! -path "$p" -type d -empty; } | sort | uniq -u | tr "\\n" "\\0" | xargs -0 -r cp -af --parents -t "$t"
  find . -path "$p" ! -type d -exec cp -af --parents -t "$t" {} +`

/** The same restore for a site where others have files of their own, and a command that tells whether it is one. */
export function sparingRestore(restore: string): { readonly test: string; readonly command: string } | undefined {
  const { begin, rights, from, to, part } = readReplacing(restore) ?? {}
  // root gives each file back to its owner
  if (!from || !to || part || rights) return undefined
  const others = `find ${to} -type f ! -user "$(id -un)" 2>/dev/null | grep -q . && echo others`
  return {
    test: `${begin}test "$(id -u)" != 0 && test -d ${from} && ${others}`,
    command: begin + script(SPARE_OTHERS, from, to),
  }
}

// What has come of it

/**
 * For each saved file: is another one in its place, or none? A copy has kept the time of its original, but so may another
 * version that somebody else has unpacked.
 */
const DIFFER = `
  b=$1 s=$2
  shift 2
  for f; do
    t=$s\${f#"$b"}
    [ -w "$t" ] && ! [ "$f" -nt "$t" ] && ! [ "$t" -nt "$f" ] || cmp -s "$f" "$t" || echo "$f"
  done`

/** Prints what a restore has not brought back, after it has met files of somebody else. */
export function findNotRestored(restore: string): string | undefined {
  const { begin, from, to, part } = readReplacing(restore) ?? {}
  return from && to && `${begin}find ${part ?? from} -type f -exec ${script(DIFFER, from, to, '{} +')}`
}

const ADDED = `
  s=$1 b=$2
  shift 2
  for f; do [ -e "$b\${f#"$s"}" ] || echo "$f"; done`

/** Prints the first files that the copy doesn't have: they stay. It takes some seconds at most, as the service is down. */
export function findAdded(restore: string): string | undefined {
  const { begin, rights, from, to, part } = readReplacing(restore) ?? {}
  if (!from || !to || part) return undefined
  const find = `find ${to} -type f -exec ${script(ADDED, to, from, '{} +')}`
  return `${begin}test -e ${from} && ${rights}timeout 5 ${find} 2>/dev/null | head -n 4`
}
