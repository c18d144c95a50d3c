import { shellPath, shq } from '@kelvaron/shared'
import { readShellWords } from '@kelvaron/shared/command-line'
import { TIME } from './commands.ts'
import {
  COPY,
  IF_LIVING,
  isWholeFolder,
  NUMBERS,
  nameOf,
  SUDO,
  script,
  takeRights,
  withoutEndSlashes,
} from './copy-command.ts'

/** Reads what a backup card types, and shapes it so that each run has a whole copy of its own, with a way back. */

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
  readonly isMove: boolean
  /** All that is in the source, and not the folder itself. */
  readonly isWhole: boolean
  /** What is saved, and where its copy then lies. */
  readonly live: string
  readonly saved: string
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
  const isWhole = isWholeFolder(source)
  return {
    ...{ place: place.join(''), rights, copy, source, target, isWhole },
    isMove: copy.startsWith('mv'),
    live: isWhole ? source.slice(0, -1) || '.' : source,
    saved: isWhole || !target.endsWith('/') ? target : target + nameOf(source),
  }
}

/** What it copies, as it is typed. */
export const sourceOf = (command: string) => readBackup(command)?.source

/** The command that undoes a backup, for the version's record. */
export function backupRestoreOf(command: string): string | undefined {
  const made = readBackup(command)
  if (!made) return undefined
  const { source, target } = made
  const begin = made.place + made.rights + made.copy
  const backup = withoutEndSlashes(target)
  if (source === '*') return `${begin}${backup}/* .`
  if (source.endsWith('/*')) return `${begin}${backup}/* ${source.slice(0, -2)}`
  if (source.endsWith('/.')) return `${begin}${backup}/. ${source.slice(0, -2)}/`
  return `${begin}${target} ${source}`
}

/** The folder that a run has for its copies alone: whatever lies there as well goes together with them. */
export function ownFolderOf(command: string, stamp: string): string | undefined {
  const { rights, saved = '' } = readBackup(command) ?? {}
  const [word] = (!rights && readShellWords(saved)) || []
  return new RegExp(`^[/~].*${stamp}[^/]*(?=/[^/])`).exec(word?.text ?? '')?.[0]
}

// Before it runs: where it will lie

const LOOK_AROUND = `
  p=$(dirname "$1")
  until [ -d "$p" ]; do p=$(dirname "$p"); done
  p=$(cd "$p" && pwd -P)
  case $p/ in "$(cd "$2" 2>/dev/null && pwd -P || echo none)"/*) echo inside;; esac
  # in a home folder, a download has left such a page
  h=$(cd && pwd -P); s=
  until [ "$p" = / ] || [ "$p" = "$h" ]; do
    case $(basename "$p") in
      # pages in a copy are no site
      *-20[0-9][0-9][0-9][0-9][0-9][0-9]*) s=;;
      *) for i in index.html index.htm index.php; do [ "$s" ] || [ ! -f "$p/$i" ] || s=$p; done;;
    esac
    p=$(dirname "$p")
  done
  echo "$s"`

/**
 * Tells where a backup will really lie, also behind links: `inside` the folder that it saves, and in which site, where
 * visitors could download it.
 */
export function lookAround(command: string): string | undefined {
  const made = readBackup(command)
  return made && made.place + script(LOOK_AROUND, made.saved, made.live)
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

/** Where a command saves to, in whichever run. */
function savesTo(command: string): string | undefined {
  const [, , , target] = COPY.exec(splitAtCopy(command).copying.replace(/^sudo\s+/, '')) ?? []
  return target && withoutEndSlashes(target).replace(TIME, '#')
}

/** Two cards may save into one folder: a site and its service. On the way back each would get the files of both. */
export function sharesFolder(command: string, all: readonly string[]): boolean {
  const folder = savesTo(command)
  return folder !== undefined && all.filter((other) => `${savesTo(other)}/`.startsWith(`${folder}/`)).length > 1
}

/** The same backup, in a folder of its own below the one that is shared. */
export function intoOwnFolder(command: string, number: number): string {
  const { rights = '', isWhole, target = '' } = readBackup(command) ?? {}
  if (!target) return command
  const to = withoutEndSlashes(target)
  const own = isWhole ? `${to}/${number}` : to
  return withTarget(command, `${own}/`, `${rights}mkdir -p ${own}`)
}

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
  const { place = '', rights = '', copy = '', source = '', target = '', isWhole } = readBackup(command) ?? {}
  const to = withoutEndSlashes(target)
  const isNamed = target.includes(stamp)
  const isFolder = target.endsWith('/')
  if (!to || /-\w*T/.test(copy) || (isNamed && !isWhole && !isFolder && copy.startsWith('cp'))) return undefined
  // one run may save two files of one name
  const ending = count > 0 ? `${stamp}-${count + 1}` : stamp
  const own = `${to}-${ending}`
  if (isWhole) {
    const test = `(${place}test -d ${to} && ls -A ${to} | grep -q . && echo taken)`
    const commandFor = (found: string) => (found ? withTarget(command, `${own}/`, `${rights}mkdir -p ${own}`) : command)
    return { test, commandFor }
  }
  const name = nameOf(source)
  const isPattern = /[*?[]/.test(name)
  // a folder that holds the same names is an earlier copy, and no place for copies
  const isCopy = isPattern
    ? `ls -d ${to}/${name} >/dev/null`
    : `{ ls -A ${source}; ls -A ${to}; } | sort | uniq -d | grep -q .`
  const look = `if ${isCopy}; then echo taken; elif test -e ${to}/${name}; then echo inside; else echo folder; fi`
  const inFolder = isNamed && !isFolder ? 'echo folder' : look
  const otherwise = isFolder ? `test -d ${source} && echo missing` : `test -e ${to} && echo taken`
  return {
    test: `(${place}if test -d ${to}; then ${inFolder}; else ${otherwise}; fi) 2>/dev/null`,
    commandFor(found) {
      if (found === 'missing') return withTarget(command, target, `${rights}mkdir -p ${to}`)
      if (found === 'taken' && isPattern) return withTarget(command, `${own}/`, `${rights}mkdir -p ${own}`)
      if (found === 'taken') return withTarget(command, own)
      if (found === 'inside') return withTarget(command, `${to}/${name}-${ending}`)
      return found ? withTarget(command, `${to}/`) : command
    },
  }
}

const DAY = '-20[0-9][0-9][0-9][0-9][0-9][0-9]-'
/** Passes over the backups, those of earlier runs too. At the top, `*` passes over hidden files as well. */
const AROUND_ITSELF = `
  s=$(cd "$1" && pwd -P) && mkdir -p "$2" && b=$(cd "$2" && pwd -P) || exit
  e=$b
  while [ "$e" != "$s" ]; do
    case $(basename "$e") in *${DAY}*) break;; esac
    e=$(dirname "$e")
  done
  [ "$e" != "$s" ] || e=$b
  r=$(dirname "$e")
  c() {
    for f in "$1"/* "$1"/.[!.]*; do
      [ -e "$f" ] || [ -L "$f" ] || continue
      n=$(basename "$f")
      case $4$n in visible.*) continue;; esac
      case $f in "$e"|"$r"|"\${e%${DAY}*}"${DAY}*) continue;; esac
      case $b/ in
        "$f"/*) mkdir -p "$2/$n"; (c "$f" "$2/$n" "$3");;
        *) $3 "$f" "$2/";;
      esac
    done
  }
  c "$s" "$b" "$3" "$4"`

/** The same backup where it lies inside the folder that it saves: each copy would hold all earlier ones. */
export function saveAroundItself(command: string): string | undefined {
  const made = readBackup(command)
  if (!made) return undefined
  const names = /(?:^|\/)\*$/.test(made.source) ? 'visible' : ''
  const verb = made.isMove ? 'mv' : '"cp -af"'
  return made.place + made.rights + script(AROUND_ITSELF, made.live, made.saved, verb, names)
}

// Behind it: what it lacks

/** Of the account and its tools, should the service live in a home folder: going back must not bring old keys back. */
const NOT_OF_THE_SERVICE = ['.git', '.ssh', '.cache', '.config', '.profile', '.bash*', '.zsh*']

/**
 * What a backup still lacks, run right behind it in the same folder. `*` passes over hidden files, which the new version
 * may replace as well: those in `replaced`, or any when that isn't known. What is locked against changes can't be
 * replaced, nor put back. And a copy that has kept the time of its original looks old, so that a clean-up would take the
 * newest backup first. A folder that was made for the backup gets the rights of the one that it stands for.
 */
export function completeBackup(command: string, replaced: readonly string[] | undefined): string | undefined {
  const { rights = '', source = '', target = '' } = readBackup(command) ?? {}
  const backup = withoutEndSlashes(target)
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

const BRING_BACK_LIVING = `
  s=$(cd "$2" 2>/dev/null && pwd) || { echo later; exit; }
  cd "$1" && find . -type s -o -type p -o ${NUMBERS} | while IFS= read -r f; do
    if [ -f "$f" ]; then ${IF_LIVING}; fi
    [ -e "$s/$f" ] || { cp -a --parents "$f" "$s/" && mv -f "$f" "$s/$f" && echo "$f"; }
  done`

/**
 * Run behind a move: without its number, the next start would leave the old process running. Prints what is back in its
 * place, or `later` as long as the folder itself is gone.
 */
export function bringBackLiving(command: string): string | undefined {
  const made = readBackup(command)
  if (!made?.isMove) return undefined
  return `${made.place}test -d ${made.saved} && ${made.rights}${script(BRING_BACK_LIVING, made.saved, made.live)}`
}

// When it has failed

/**
 * Puts back what a move has brought away, should nobody hear how it ends. What still lies in the old place is whole,
 * whatever has come of it in the backup, so `-n` stands for: only what is missing.
 */
export function restoreOfHalfMove(command: string): string | undefined {
  const made = readBackup(command)
  if (!made?.isMove) return undefined
  const { source, target } = made
  const begin = `${made.place}${made.rights}cp -an `
  if (source === '*' || source.endsWith('/*')) {
    return `${begin}${withoutEndSlashes(target)}/. ${source.slice(0, -1) || './'}`
  }
  return /[*?[]/.test(source) ? undefined : `${begin}${made.saved} ${source}`
}

const DROP_CUT_OFF = `
  n=$1 s=$2
  shift 2
  for f; do
    o=$s\${f#"$n"}
    [ -e "$o" ] || continue
    cmp -s "$f" "$o"
    [ $? = 1 ] && rm -f "$f"
  done
  :`

/**
 * Run behind a move that has failed, as on a full disk. What still lies in its old place may be cut off in the backup, and
 * must not come back over it. Fails where that can't be told.
 */
export function dropCutOff(command: string): string | undefined {
  const made = readBackup(command)
  if (!made?.isMove) return undefined
  const { place, rights, saved, live } = made
  const drop = script(DROP_CUT_OFF, saved, live, '{} +')
  return `${place}command -v cmp >/dev/null && ${rights}find ${saved} -type f -exec ${drop}`
}

/** The folder of which a plain command saves all. */
export function savedFolder(command: string): string | undefined {
  const [source] = readShellWords(sourceOf(command) ?? '') ?? []
  return source && !/[$`]/.test(source.text) ? /^(.+)\/[*.]$/.exec(source.text)?.[1] : undefined
}

/** Prints which of these paths a backup has left out, after it has met what belongs to somebody else. */
export function findUnsaved(command: string, paths: readonly string[]): string {
  const places = paths.map(shellPath).join(' ')
  if (readBackup(command)?.isMove) return `ls -d ${places} 2>/dev/null; true`
  return `find ${places} ! -type l -exec sh -c 'for f; do [ -r "$f" ] || echo "$f"; done' sh {} + 2>/dev/null; true`
}

/** Half a copy helps nobody, and may have filled the disk. Only a folder that was made for this run may go. */
export function discardOfCopy(command: string, stamp: string): string | undefined {
  const { rights = '', copy = '', target = '' } = readBackup(command) ?? {}
  return copy.startsWith('cp') && new RegExp(`-${stamp}['"]?/*$`).test(target) ? `${rights}rm -rf ${target}` : undefined
}
