import { posix } from 'node:path'
import { readShellWords, shellPath, shellWord, shq } from '@kelvaron/shared'

/** A word as it is typed, quotes included. An option is none. */
const WORD = `(?!-)(?:[^\\s'"\\\\]|\\\\.|'[^']*'|"[^"]*")+`
const COPY = new RegExp(`^((?:cp|mv)\\s+(?:-[a-zA-Z]+\\s+)*)(${WORD})\\s+(${WORD})$`)
const SUDO = '(?:sudo\\s+(?:-n\\s+)?)?'
/** Where it is typed and with whose rights, then the command itself. */
const RESTORE = new RegExp(`^((?:cd\\s+${WORD}\\s+&&\\s+)*${SUDO})(.*)$`, 's')

/** Only a plain copy or move can be turned round, also behind `cd`, `mkdir` and `sudo`. */
interface Backup {
  /** `cd app && `, where the command itself goes there. */
  readonly place: string
  /** `sudo `: whatever is done with the copy later needs it as well. */
  readonly rights: string
  /** `cp -a ` */
  readonly copy: string
  readonly source: string
  readonly target: string
}

const PREPARES = new RegExp(`^(?:cd|${SUDO}mkdir)\\s`)

/** A new folder may be made before a copy, and behind a move in the place of what has gone. */
function splitAtCopy(command: string) {
  const parts = command.trim().split(/\s*&&\s*/)
  const at = parts.findIndex((part) => !PREPARES.test(part))
  return { before: parts.slice(0, at), copying: parts[at] ?? '', behind: parts.slice(at + 1) }
}

function readBackup(command: string): Backup | undefined {
  const { before, copying, behind } = splitAtCopy(command)
  // with `\` or its path, a command is meant without its alias
  const [, rights = '', text = ''] = new RegExp(`^(${SUDO})(?:\\\\|/(?:usr/)?bin/)?(.*)$`, 's').exec(copying) ?? []
  const words = readShellWords(text)
  // another login has no such variable
  const isSpelledOut = words?.every((word) => word.isLiteral || !/[$`]/.test(word.text))
  const [, copy, source = '', target = ''] = (isSpelledOut && COPY.exec(text)) || []
  if (!copy || ![...before, ...behind].every((part) => PREPARES.test(part) && readShellWords(part))) return undefined
  const place = before.filter((part) => part.startsWith('cd')).map((part) => `${part} && `)
  return { place: place.join(''), rights, copy, source, target }
}

/** What it copies, as it is typed. */
export const sourceOf = (command: string) => readBackup(command)?.source

const LOOK_AROUND = [
  'p=$(dirname "$1"); until [ -d "$p" ]; do p=$(dirname "$p"); done; p=$(cd "$p" && pwd -P)',
  'case $p/ in "$(cd "$2" 2>/dev/null && pwd -P || echo none)"/*) echo inside;; esac',
  // in a home folder, `wget` has left such a page
  'h=$(cd && pwd -P); s=; until [ "$p" = / ] || [ "$p" = "$h" ]',
  // pages in a copy are no site
  'do case $(basename "$p") in *-20[0-9][0-9][0-9][0-9][0-9][0-9]*) s=;; *) for i in index.html index.htm index.php',
  'do [ "$s" ] || [ ! -f "$p/$i" ] || s=$p; done;; esac; p=$(dirname "$p"); done; echo "$s"',
].join('; ')

/**
 * Tells where a backup will really lie, also behind links: `inside` the folder that it saves, and in which site, where
 * visitors could download it.
 */
export function lookAround(command: string): string | undefined {
  const { place = '', from, to } = placesOf(command) ?? {}
  return from && `${place}sh -c '${LOOK_AROUND}' sh ${from} ${to}`
}

/** Pages are for everybody anyway. */
export const savesPage = (command: string) => /\.html?['"]?$/.test(sourceOf(command) ?? '')

const ONLY_COPIES = /^(?:(?:sudo\s+)?\\?(?:cd|mkdir|cp|mv)\s(?:\$\(date[^()`|;&<>]*\)|[^|;&<>'])*(?:&&\s*|$))+$/
const FILLED_IN = /\$\(date[^()`]*\)|`date[^`]*`|\$\w+|\$\{\w+\}/g

/** What the shell would fill into a backup's names, such as `$(date +%F)`: later it would be something else. */
export function filledIn(command: string): readonly string[] {
  return (ONLY_COPIES.test(command.trim()) && command.match(FILLED_IN)) || []
}

export function fillIn(command: string, values: readonly string[]): string {
  let place = 0
  return command.replace(FILLED_IN, (typed) => values[place++] ?? typed)
}

/** The command that undoes a backup, for the version's record. */
export function backupRestoreOf(command: string): string | undefined {
  const made = readBackup(command)
  if (!made) return undefined
  const { source, target } = made
  const begin = made.place + made.rights + made.copy
  const backup = target.replace(/\/+$/, '')
  if (source === '*') return `${begin}${backup}/* .`
  if (source.endsWith('/*')) return `${begin}${backup}/* ${source.slice(0, -2)}`
  if (source.endsWith('/.')) return `${begin}${backup}/. ${source.slice(0, -2)}/`
  return `${begin}${target} ${source}`
}

const STAMPS = /20\d{6}(?:[-_]\d{2,6})*/g

/** Where a command saves to, in whichever run. */
const savesTo = (command: string) =>
  COPY.exec(splitAtCopy(command).copying.replace(/^sudo\s+/, ''))?.[3]
    ?.replace(/\/+$/, '')
    .replace(STAMPS, '#')

/** Two cards may save into one folder: a site and its service. On the way back each would get the files of both. */
export function sharesFolder(command: string, all: readonly string[]): boolean {
  const folder = savesTo(command)
  return folder !== undefined && all.filter((other) => `${savesTo(other)}/`.startsWith(`${folder}/`)).length > 1
}

/** The same backup, in a folder of its own below the one that is shared. */
export function intoOwnFolder(command: string, number: number): string {
  const { rights = '', source = '', target = '' } = readBackup(command) ?? {}
  if (!target) return command
  const to = target.replace(/\/+$/, '')
  const own = isWholeFolder(source) ? `${to}/${number}` : to
  return withTarget(command, `${own}/`, `${rights}mkdir -p ${own}`)
}

const isWholeFolder = (source: string) => /(?:^|\/)[*.]$/.test(source)

function withTarget(command: string, target: string, ...before: readonly string[]): string {
  const parts = splitAtCopy(command)
  const copying = parts.copying.slice(0, -(readBackup(command)?.target.length ?? 0)) + target
  return [...parts.before, ...before, copying, ...parts.behind].join(' && ')
}

/**
 * Where a backup goes depends on what is there: `mv app.jar bak` puts the file into `bak` if that is a folder. A copy of an
 * earlier run must neither be written over nor joined, so then this one gets a name of its own. Answers a command that
 * tells what is there, and the backup's form for that. `count`: how much this run has saved before.
 */
export function placeFor(
  command: string,
  stamp: string,
  count: number,
): { readonly test: string; readonly commandFor: (found: string) => string } | undefined {
  const { place = '', rights = '', copy = '', source = '', target = '' } = readBackup(command) ?? {}
  const isWhole = isWholeFolder(source)
  const to = target.replace(/\/+$/, '')
  const isNamed = target.includes(stamp)
  const isFolder = target.endsWith('/')
  if (!to || /-\w*T/.test(copy) || (isNamed && (isWhole || (!isFolder && copy.startsWith('cp'))))) return undefined
  // one run may save two files of one name
  const ending = count > 0 ? `${stamp}-${count + 1}` : stamp
  const own = `${to}-${ending}`
  if (isWhole) {
    const test = `(${place}test -d ${to} && ls -A ${to} | grep -q . && echo taken)`
    const commandFor = (found: string) => (found ? withTarget(command, `${own}/`, `${rights}mkdir -p ${own}`) : command)
    return { test, commandFor }
  }
  const name = nameOf(source)
  // a folder that holds the same names is an earlier copy, and no place for copies
  const isCopy = `{ ls -A ${source}; ls -A ${to}; } | sort | uniq -d | grep -q .`
  const look = `if ${isCopy}; then echo taken; elif test -e ${to}/${name}; then echo inside; else echo folder; fi`
  const inFolder = (isNamed && !isFolder) || /[*?[]/.test(name) ? 'echo folder' : look
  const otherwise = isFolder ? `test -d ${source} && echo missing` : `test -e ${to} && echo taken`
  return {
    test: `(${place}if test -d ${to}; then ${inFolder}; else ${otherwise}; fi) 2>/dev/null`,
    commandFor(found) {
      if (found === 'missing') return withTarget(command, target, `${rights}mkdir -p ${to}`)
      if (found === 'taken') return withTarget(command, own)
      if (found === 'inside') return withTarget(command, `${to}/${name}-${ending}`)
      return found ? withTarget(command, `${to}/`) : command
    },
  }
}

/**
 * Puts back what a move has brought away, should nobody hear how it ends. What still lies in the old place is whole,
 * whatever has come of it in the backup, so `-n` stands for: only what is missing.
 */
export function restoreOfHalfMove(command: string): string | undefined {
  const made = readBackup(command)
  if (!made?.copy.startsWith('mv')) return undefined
  const { source, target } = made
  const begin = `${made.place}${made.rights}cp -an `
  if (source === '*' || source.endsWith('/*')) {
    return `${begin}${target.replace(/\/+$/, '')}/. ${source.slice(0, -1) || './'}`
  }
  if (/[*?[]/.test(source)) return undefined
  return `${begin}${target.endsWith('/') ? target + nameOf(source) : target} ${source}`
}

/** In a service's folder these belong to the process that runs now, and not to a version: its number, and where it is reached. */
const NUMBERS = String.raw`-type f -size -20c \( -iname "*pid*" -o -iname "*lock*" \)`
const IF_LIVING = 'p=; read -r p <"$f"; case $p in ""|*[!0-9]*) continue;; esac; [ -d "/proc/$p" ] || continue'

const BRING_BACK_LIVING = [
  's=$(cd "$2" 2>/dev/null && pwd) || { echo later; exit; }',
  `cd "$1" && find . -type s -o -type p -o ${NUMBERS} | while IFS= read -r f; do if [ -f "$f" ]; then ${IF_LIVING}; fi`,
  '[ -e "$s/$f" ] || { cp -a --parents "$f" "$s/" && mv -f "$f" "$s/$f" && echo "$f"; }; done',
].join('; ')

/**
 * Run behind a move: without its number, the next start would leave the old process running. Prints what is back in its
 * place, or `later` as long as the folder itself is gone.
 */
export function bringBackLiving(command: string): string | undefined {
  const { place = '', rights = '', from, to } = placesOfMove(command) ?? {}
  return from && `${place}test -d ${from} && ${rights}sh -c '${BRING_BACK_LIVING}' sh ${from} ${to}`
}

const DROP_CUT_OFF = [
  `n=$1 s=$2; shift 2; for f; do o=$s\${f#"$n"}; [ -e "$o" ] || continue`,
  'cmp -s "$f" "$o"; [ $? = 1 ] && rm -f "$f"; done; :',
].join('; ')

/**
 * Run behind a move that has failed, as on a full disk. What still lies in its old place may be cut off in the backup, and
 * must not come back over it. Fails where that can't be told.
 */
export function dropCutOff(command: string): string | undefined {
  const { place = '', rights = '', from, to } = placesOfMove(command) ?? {}
  return (
    from &&
    `${place}command -v cmp >/dev/null && ${rights}find ${from} -type f -exec sh -c '${DROP_CUT_OFF}' sh ${from} ${to} {} +`
  )
}

const placesOfMove = (command: string) => (readBackup(command)?.copy.startsWith('mv') ? placesOf(command) : undefined)

/** `from` the copy, `to` the live folder. */
function placesOf(command: string) {
  const made = readBackup(command)
  if (!made) return undefined
  const { place, rights, source, target } = made
  const isWhole = isWholeFolder(source)
  return {
    ...{ place, rights },
    from: isWhole || !target.endsWith('/') ? target : target + nameOf(source),
    to: isWhole ? source.slice(0, -1) || '.' : source,
  }
}

/** As it has to be typed. The shell fills in patterns, so they stay as they are. */
function nameOf(path: string): string {
  const [word] = readShellWords(path) ?? []
  return word?.isLiteral ? shellWord(posix.basename(word.text)) : (/[^/]*(?=\/*$)/.exec(path)?.[0] ?? '')
}

/** Of the account and its tools, should the service live in a home folder: going back must not bring old keys back. */
const NOT_OF_THE_SERVICE = ['.git', '.ssh', '.cache', '.config', '.profile', '.bash*', '.zsh*']

/** Folders that were made for a copy get the rights of their originals, or a restore would close those to the web server. */
const takeRights = (copy: string, original: string) => `sh -c '${TAKE_RIGHTS}' sh ${copy} ${original}`
const TAKE_RIGHTS = [
  // the rights in the second place that are not those in the first
  'l() { (cd "$1" && LC_ALL=C find . -type d ! -path "*[[:cntrl:]]*" -print0) | (cd "$2" && xargs -0 stat -c "%a %u:%g %n"); }; { l "$1" "$1"; l "$1" "$1"; l "$1" "$2"; } 2>/dev/null | sort | uniq -u',
  'while read -r m o f; do chmod "$m" "$1/$f"; chown "$o" "$1/$f"; done 2>/dev/null; :',
].join(' | ')

/**
 * What a backup still lacks, run right behind it in the same folder. `*` passes over hidden files, which the new version
 * may replace as well: those in `replaced`, or any when that isn't known. What is locked against changes can't be
 * replaced, nor put back. And a copy that has kept the time of its original looks old, so that a clean-up would take the
 * newest backup first. A folder that was made for the backup gets the rights of the one that it stands for.
 */
export function completeBackup(command: string, replaced: readonly string[] | undefined): string | undefined {
  const { rights = '', source = '', target = '' } = readBackup(command) ?? {}
  const backup = target.replace(/\/+$/, '')
  if (!backup) return undefined
  const folder = source === '*' ? '.' : /^(.+)\/\*$/.exec(source)?.[1]
  const dated = `${rights}touch -c ${backup}${folder ? ` && ${rights}${takeRights(backup, folder)}` : ''}`
  const hidden = replaced?.filter((name) => name.startsWith('.'))
  if (!folder || hidden?.length === 0) return dated
  const names = hidden
    ? `\\( ${hidden.map((name) => `-name ${shq(name.replace(/[\\*?[]/g, '\\$&'))}`).join(' -o ')} \\)`
    : `-name '.*' ${NOT_OF_THE_SERVICE.map((name) => `! -name ${shq(name)}`).join(' ')}`
  const verb = `-exec test -w {} \\; -exec cp -af {} ${backup}/ \\;`
  return `${rights}find ${folder}/ -mindepth 1 -maxdepth 1 ${names} ${verb} && ${dated}`
}

/**
 * How a recorded command is really run. Turned round literally, a move stops at each folder that the new version has as
 * well, and a copy of a folder lands inside it. A copy in place of a move also leaves the backup for another time.
 */
export function safeRestore(recorded: string): string {
  // a command without a folder was typed in the home folder, and the one before it may have left that
  const [, place = '', command = ''] = RESTORE.exec(recorded.trim()) ?? []
  const folder = place.startsWith('cd') ? place : `cd ~ && ${place}`
  const [, copy, backup = '', live = ''] = COPY.exec(command) ?? []
  if (!copy || copy.startsWith('cp -an')) return folder + command
  if (/\/[*.]$/.test(backup)) return `${folder}cp -af ${backup.slice(0, -1)}. ${live.replace(/\/+$/, '')}/`
  if (!backup.endsWith('/')) return `${folder}cp -af -T ${backup} ${live}`
  const name = nameOf(live)
  const parent = live.slice(0, live.lastIndexOf(name))
  // the shell would look for such names among those of the new version
  if (/[*?[]/.test(name)) return `${folder}cp -af ${backup}${name} ${parent || './'}`
  return `${folder}cp -af -T ${backup}${name} ${live}`
}

/** For each saved path: is anything in its place? A folder that is missing comes back whole. */
const FILL = [
  `b=$1 s=$2; shift 2; for f; do t=$s\${f#"$b"}`,
  '[ -e "$t" ] || [ -L "$t" ] || [ ! -d "$(dirname "$t")" ] || cp -a "$f" "$t" || exit 1; done',
].join('; ')

/** The form in which a restore is typed. `cp -n` fails or complains on some systems when it leaves a file alone. */
export function typedRestore(restore: string): string {
  const [, folder = '', command = ''] = RESTORE.exec(restore) ?? []
  const [, copy, backup = '', live = ''] = COPY.exec(command) ?? []
  if (!copy?.startsWith('cp -an')) return restore
  const [from, to] = [backup.replace(/\/\.$/, ''), live.replace(/\/+$/, '')]
  return `${folder}find ${from} ${from === backup ? '' : '-mindepth 1 '}-exec sh -c '${FILL}' sh ${from} ${to} {} +`
}

/** For a full disk. `mv` would stop at each folder that is in both places; links need no room, and leave no copy behind. */
export function restoreByMoving(restore: string): string | undefined {
  const { path, folder = '' } = copyIn(restore) ?? {}
  const linked = restore.replace(`${folder}cp -af `, `${folder}cp -afl `)
  return path && linked !== restore ? `${linked} && ${rightsIn(folder)}rm -rf ${path}` : undefined
}

/** For what only root may write. It keeps its owner: the copy may belong to whoever has made it. */
export function withSudo(command: string): string | undefined {
  const raised = command.replace('&& cp -af ', '&& sudo cp -af --no-preserve=ownership ')
  return raised === command ? undefined : raised
}

const rightsIn = (folder: string) => new RegExp(`${SUDO}$`).exec(folder)?.[0] ?? ''

/** Where a restore takes its files from, as a word for the shell. */
export function copyIn(restore: string): { readonly folder: string; readonly path: string } | undefined {
  const [, folder = '', command = ''] = RESTORE.exec(restore) ?? []
  const [, copy, path = ''] = COPY.exec(command) ?? []
  // what the shell fills in can't be tested as one path
  return copy && !/[*?[]/.test(path) ? { folder, path: path.replace(/\/\.$/, '') } : undefined
}

/**
 * Prints how many files a copy holds. What tells which process runs may leave it: the service can still need that.
 */
export function countCopy(recorded: string): string | undefined {
  const { folder, path } = copyIn(safeRestore(recorded)) ?? {}
  return path && `(${folder}find ${path} \\( -type f -o -type l \\) ! \\( ${NUMBERS} \\) 2>/dev/null | wc -l)`
}

/** What a recorded command brings back, from where, as words for the shell in that folder. */
export function pathsIn(recorded: string) {
  const [, place = '', command = ''] = RESTORE.exec(recorded) ?? []
  const [, , copy, live = ''] = COPY.exec(command) ?? []
  const folder = place.slice(0, place.length - rightsIn(place).length)
  return copy ? { folder, copy, live, isSingle: !isWholeFolder(copy) } : undefined
}

/**
 * Is it there? Is it a folder of its own? Is the second in the way of the first? `cp` puts no file in the place of a
 * folder, and where the new version has a link it would write into whatever that leads to.
 */
const TESTS = [
  'h() { [ -e "$1" ] || [ -L "$1" ]; }; d() { [ -d "$1" ] && [ ! -L "$1" ]; };',
  'w() { if d "$1"; then ! d "$2"; else d "$2" || { [ -L "$2" ] && [ ! -L "$1" ]; }; fi; };',
].join(' ')

/**
 * Copies what lies in the place of the listed files beside the backup, under its name. A program for each of many thousand
 * files would take minutes, while the service is down. What lies behind a link belongs to others, and what is in the way
 * will be moved there.
 */
const keepListed = (list: string) =>
  [
    `export LC_ALL=C; b=$1 s=$2 n=$3; ${TESTS} [ -d "$b" ] && [ -d "$s" ] || exit 0;`,
    'c() { [ $# = 0 ] || { mkdir -p "$n" && m=$(cd "$n" && pwd) && (cd "$s" && cp -a --parents "$@" "$m/"); }; };',
    `{ ${list}; } | sort -u | { set --; while IFS= read -r f; do`,
    'h "$b$f" && h "$s$f" || continue; d "$b$f" && d "$s$f" && continue;',
    `p=\${f%/*}; while [ "$p" ] && [ ! -L "$s$p" ]; do p=\${p%/*}; done; [ "$p" ] && continue;`,
    `if w "$b$f" "$s$f"; then mkdir -p "$n\${f%/*}"; continue; fi;`,
    'if [ $# = 300 ]; then c "$@"; set --; fi; set -- "$@" ".$f"; done; c "$@"; }',
  ].join(' ')

/** One program compares them all. */
const OF_OTHER_CONTENT =
  '(cd "$b" && find . -type f -exec md5sum {} +) | (cd "$s" && md5sum -c 2>/dev/null) | sed -n "s/^.\\(.*\\): FAILED.*/\\1/p"'
const OF_OTHER_KIND = 'l() { (cd "$1" && find . -type $2 | cut -c2-); }; l "$b" l; l "$s" l; l "$b" d'
/** With the same content, one may be a program and the other none. */
const PROGRAMS = 'l() { (cd "$1" && find . -type f -perm -100); }; { l "$b"; l "$s"; } | sort | uniq -u | cut -c2-'

/** For each saved path whose name can't stand in a list. */
const KEEP_ODD = [
  `b=$1 s=$2 n=$3; shift 3; for f; do r=\${f#"$b"}; t=$s$r k=$n$r`,
  `[ -f "$t" ] && [ "$(cd "\${t%/*}" && pwd -P)" = "$(cd "$s" && pwd -P)\${r%/*}" ] || continue`,
  `mkdir -p "\${k%/*}" && cp -a "$t" "$k"; done`,
].join('; ')
const ODD_PATH = String.raw`"*[[:cntrl:]\\\\]*"`

const KEEP_FILE = [
  `${TESTS} if ! h "$2" || { d "$1" && d "$2"; }; then exit; fi; mkdir -p "$(dirname "$3")"`,
  'if w "$1" "$2"; then echo kept; elif [ -L "$2" ] || ! cmp -s "$1" "$2"; then cp -a "$2" "$3"; fi',
].join('; ')

/** `…/shop-20261020-1103` → `…/shop-20261021-0900`: a backup like the others, which ages with them. */
function withStamp(path: string, stamp: string): string {
  const [, before, after] = /^(.*)(?<!\d)20\d{6}-\d{4}(?:-\d{1,3})?(?!\d)(.*)$/s.exec(path) ?? []
  return before === undefined ? `${path}-${stamp}` : before + stamp + after
}

/** Where that keeps what a restore replaces. */
function besides(backup: string, stamp: string): string {
  const renamed = withStamp(backup, stamp)
  return renamed === backup ? `${backup}-2` : renamed
}

export interface Keep {
  /** The last one says `kept` where there was anything to keep. */
  readonly commands: readonly string[]
  readonly restore: string
  /** For a copy that could not be finished and is not needed. */
  readonly discard: string
  /** Run behind the restore: what tells which process runs now is right again. */
  readonly processes: string
}

/**
 * For each kept file such as `app.pid`: does the process run that it names? The old file names one that has long ended, and a
 * start script would leave the running service alone, or end somebody else's.
 */
const KEEP_PROCESSES = `n=$1 s=$2; shift 2; for f; do ${IF_LIVING}; cp -af "$f" "$s\${f#"$n"}"; done; :`

/** Run before a restore: a copy of all that it will write over. With it one can go forward again. */
export function keepReplaced(restore: string, stamp: string): Keep | undefined {
  const [, folder, isPair, backup = '', live = ''] = SAFE.exec(restore) ?? []
  if (folder === undefined) return undefined
  const [from, to] = [backup.replace(/\/\.$/, ''), live.replace(/\/+$/, '')]
  const kept = besides(from, stamp)
  const paths = `${from} ${to} ${kept}`
  const scripts = [...[OF_OTHER_CONTENT, OF_OTHER_KIND, PROGRAMS].map(keepListed), KEEP_FILE]
  return {
    commands: [
      ...scripts.map((script) => `${folder}sh -c '${script}' sh ${paths}`),
      `${folder}find ${from} -type f -path ${ODD_PATH} -exec sh -c '${KEEP_ODD}' sh ${paths} {} +`,
      `if ${folder}test -e ${kept}; then ${rightsIn(folder)}${takeRights(kept, to)}; echo kept; fi`,
    ],
    restore: isPair ? `${folder}cp -af -T ${kept} ${to}` : `${folder}cp -af ${kept}/. ${to}/`,
    discard: `${folder}rm -rf -- ${kept}`,
    processes: `${folder}test -e ${kept} && ${rightsIn(folder)}find ${kept} ${NUMBERS} -exec sh -c '${KEEP_PROCESSES}' sh ${kept} ${to} {} +`,
  }
}

const SAFE = new RegExp(`^((?:cd\\s+${WORD}\\s+&&\\s+)+${SUDO})cp -af (-T )?(${WORD}) (${WORD})$`)
/** For each saved path: is something in its way? It goes to the other files that are replaced, and is named. */
const CLEAR_WAY = [
  `b=$1 s=$2 n=$3; shift 3; ${TESTS} for f; do r=\${f#"$b"}; t=$s$r k=$n$r; h "$t" && w "$f" "$t" || continue`,
  `mkdir -p "\${k%/*}" && mv "$t" "$k" && printf "%s\\n" "$t"; done`,
].join('; ')

/** Run before a restore, when everything else that it replaces has been kept. Nobody answers behind the copy of a socket. */
export function clearWayFor(restore: string, stamp: string): string | undefined {
  const [, folder, isPair, backup = '', live = ''] = SAFE.exec(restore) ?? []
  if (folder === undefined) return undefined
  const [from, to] = [backup.replace(/\/\.$/, ''), live.replace(/\/+$/, '')]
  const all = isPair ? '' : '-mindepth 1 '
  const dead = `${folder}find ${from} -type s -exec rm -f {} +`
  return `${dead}; ${folder}find ${from} ${all}-exec sh -c '${CLEAR_WAY}' sh ${from} ${to} ${besides(from, stamp)} {} +`
}

/**
 * Copies all but what belongs to others and is the same. `cp` puts a new file in the place of one that it may not write
 * into, and the web server could no longer change its own uploads.
 */
const SPARE_OTHERS = [
  `export LC_ALL=C; p=${ODD_PATH} u=$(id -un); t=$(cd "$2" && pwd) && cd "$1" || exit`,
  's() { (cd "$t" && find . -type f ! -user "$u" ! -path "$p" -exec md5sum {} +) 2>/dev/null | md5sum -c 2>/dev/null | sed -n "s/: OK$//p"; }',
  '{ s; s; find . ! -path "$p" ! -type d; find . ! -path "$p" -type d -empty; } | sort | uniq -u | tr "\\n" "\\0" | xargs -0 -r cp -af --parents -t "$t"',
  'find . -path "$p" ! -type d -exec cp -af --parents -t "$t" {} +',
].join('; ')

/** The same restore for a site where others have files of their own, and a command that tells whether it is one. */
export function sparingRestore(restore: string): { readonly test: string; readonly command: string } | undefined {
  const [, folder = '', , backup = '', live = ''] = SAFE.exec(restore) ?? []
  // root gives each file back to its owner
  if (!folder || rightsIn(folder)) return undefined
  const [from, to] = [backup.replace(/\/\.$/, ''), live.replace(/\/+$/, '')]
  const others = `find ${to} -type f ! -user "$(id -un)" 2>/dev/null | grep -q . && echo others`
  return {
    test: `${folder}test "$(id -u)" != 0 && test -d ${from} && ${others}`,
    command: `${folder}sh -c '${SPARE_OTHERS}' sh ${from} ${to}`,
  }
}

/** For each saved file: is another one in its place, or none? A copy has kept the time of its original. */
const DIFFER = [
  `b=$1 s=$2; shift 2; for f; do t=$s\${f#"$b"}`,
  '[ -e "$t" ] && ! [ "$f" -nt "$t" ] && ! [ "$t" -nt "$f" ] || echo "$f"; done',
].join('; ')

/** Prints what a restore has not brought back, after it has met files of somebody else. */
export function findNotRestored(restore: string): string | undefined {
  const [, folder, , backup = '', live = ''] = SAFE.exec(restore) ?? []
  if (folder === undefined) return undefined
  const [from, to] = [backup.replace(/\/\.$/, ''), live.replace(/\/+$/, '')]
  return `${folder}find ${from} -type f -exec sh -c '${DIFFER}' sh ${from} ${to} {} +`
}

const ADDED = `s=$1 b=$2; shift 2; for f; do [ -e "$b\${f#"$s"}" ] || echo "$f"; done`

/** Prints the first files that the copy doesn't have: they stay. It takes some seconds at most, as the service is down. */
export function findAdded(restore: string): string | undefined {
  const [, folder, , backup = '', live = ''] = SAFE.exec(restore) ?? []
  if (folder === undefined) return undefined
  const [from, to] = [backup.replace(/\/\.$/, ''), live.replace(/\/+$/, '')]
  return `${folder}test -e ${from} && ${rightsIn(folder)}timeout 5 find ${to} -type f -exec sh -c '${ADDED}' sh ${to} ${from} {} + 2>/dev/null | head -n 4`
}

const DAY = '-20[0-9][0-9][0-9][0-9][0-9][0-9]-'
/** Passes over the backups, those of earlier runs too. At the top, `*` passes over hidden files as well. */
const AROUND_ITSELF = [
  's=$(cd "$1" && pwd -P) && mkdir -p "$2" && b=$(cd "$2" && pwd -P) || exit;',
  `e=$b; while [ "$e" != "$s" ]; do case $(basename "$e") in *${DAY}*) break;; esac; e=$(dirname "$e"); done;`,
  '[ "$e" != "$s" ] || e=$b; r=$(dirname "$e");',
  'c() { for f in "$1"/* "$1"/.[!.]*; do [ -e "$f" ] || [ -L "$f" ] || continue; n=$(basename "$f");',
  `case $4$n in visible.*) continue;; esac; case $f in "$e"|"$r"|"\${e%${DAY}*}"${DAY}*) continue;; esac;`,
  'case $b/ in "$f"/*) mkdir -p "$2/$n"; (c "$f" "$2/$n" "$3");; *) $3 "$f" "$2/";; esac; done; }; c "$s" "$b" "$3" "$4"',
].join(' ')

/** The same backup where it lies inside the folder that it saves: each copy would hold all earlier ones. */
export function saveAroundItself(command: string): string | undefined {
  const { place = '', rights = '', from, to } = placesOf(command) ?? {}
  const verb = placesOfMove(command) ? 'mv' : '"cp -af"'
  const names = /(?:^|\/)\*$/.test(sourceOf(command) ?? '') ? 'visible' : ''
  return from && `${place}${rights}sh -c '${AROUND_ITSELF}' sh ${to} ${from} ${verb} ${names}`
}

const REFUSED = /Permission denied|Operation not permitted|权限不够|不允许的操作/

/** A copy that lacks only files which its user may not read is whole otherwise. On a full disk one would be cut off. */
export function lacksOnlyForbidden(output: string): boolean {
  const errors = output.split('\n').filter((line) => COPY_ERROR_RE.test(line))
  return errors.length > 0 && errors.every((line) => REFUSED.test(line))
}

/** The folder of which a plain command saves all. */
export function savedFolder(command: string): string | undefined {
  const [source] = readShellWords(readBackup(command)?.source ?? '') ?? []
  return source && !/[$`]/.test(source.text) ? /^(.+)\/[*.]$/.exec(source.text)?.[1] : undefined
}

/** Prints which of these paths a backup has left out, after it has met what belongs to somebody else. */
export function findUnsaved(command: string, paths: readonly string[]): string {
  const places = paths.map(shellPath).join(' ')
  if (readBackup(command)?.copy.startsWith('mv')) return `ls -d ${places} 2>/dev/null; true`
  return `find ${places} ! -type l -exec sh -c 'for f; do [ -r "$f" ] || echo "$f"; done' sh {} + 2>/dev/null; true`
}

/** Half a copy helps nobody, and may have filled the disk. Only a folder that was made for this run may go. */
export function discardOfCopy(command: string, stamp: string): string | undefined {
  const { rights = '', copy = '', target = '' } = readBackup(command) ?? {}
  return copy.startsWith('cp') && new RegExp(`-${stamp}['"]?/*$`).test(target) ? `${rights}rm -rf ${target}` : undefined
}

/** `cp` and `mv` say what they left out, and in many more words than the usual ones. */
export const COPY_ERROR_RE = /^(?:cp|mv): /m
