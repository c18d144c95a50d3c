import { posix } from 'node:path'
import { type DeployStep, homeOf, isInside, normalizeRemotePath, shellWord } from '@kelvaron/shared'
import { commandsIn, type ShellCommand } from '@kelvaron/shared/command-line'
import type { MainSession } from '../remote/transport.ts'
import { saveNamed, takeRights, unpackInto } from './copy-command.ts'
import type { RunBackups } from './run-backups.ts'
import { askAgainIfLost, becomeRoot, endIfStopped, type RunTools, runAgainIfLost } from './run-tools.ts'

/**
 * A card may bring the new version on to a place that no backup holds, such as the web server's folder. What a plain command
 * replaces there is saved before it runs, as it is for an upload. Of what only the command itself knows, the way back says
 * that it stays.
 */

/** What a command replaces or deletes. */
interface Form {
  /** Empty: an image or a container. */
  readonly to: string | undefined
  /** Prints what that is, where `to` is a folder, from these words. Without it, only the command knows. */
  readonly names?: string
  readonly words?: readonly string[]
}

interface Placing extends Form {
  /** Seen from the root or a home folder. */
  readonly to: string
  readonly program: string
  /** `sudo` */
  readonly manner: string
  /** The folders that its line enters before: `cd dist && `. */
  readonly begin: string
}

/** An image is built, or a container gets files. */
const INTO_CONTAINER = /^(?:docker|docker-compose|podman)\s(?:.*\s)?(?:(?:build|--build)\b|cp\s.*\s[\w.-]+:\S+$)/
/** No version is served from there. */
const ASIDE = /(?<![a-z])(?:bak|backups?|old)(?![a-z])|^\/(?:tmp|dev)\//i

const OPERANDS = `
  for o; do
    case $o in */.) d=$o n=.;; *) d=$(dirname "$o") n=./$(basename "$o");; esac
    (cd "$d" && find "$n") || exit
  done`

/** As people usually type them. */
function formOf({ program, args, text }: ShellCommand): Form | undefined {
  const words = args.filter((word) => !word.text.startsWith('-'))
  const typed = words.map((word) => word.typed)
  const to = words.at(-1)?.text
  const behind = (option: string) => {
    const at = args.findIndex((word) => word.text === option)
    return at < 0 ? '.' : args[at + 1]?.text
  }
  switch (program) {
    case 'cp':
    case 'mv':
      return /\s-(?:\w*t|-)/.test(text) ? { to } : { to, names: OPERANDS, words: typed.slice(0, -1) }
    case 'rsync':
      return { to, names: 'rsync "$@" -n8I --out-format=%n', words: args.map((word) => word.typed) }
    case 'rm':
      return to?.endsWith('/*') ? { to: to.slice(0, -2), names: OPERANDS, words: typed } : { to }
    case 'ln':
      return { to }
    case 'unzip':
      return { to: behind('-d'), names: 'unzip -Z1 "$1"', words: typed }
    case 'tar': {
      if (!/^tar\s+(?:-C\s+\S+\s+)?-?\w*x/.test(text)) return undefined
      const isPlain = /^tar(?:\s+-C\s+\S+)?\s+\S*f\s+\S+(?:\s+-C\s+\S+)?$/.test(text)
      const archive = args.find((_, at) => /^-?\w*f$/.test(args[at - 1]?.text ?? ''))
      return { to: behind('-C'), ...(isPlain && { names: 'tar -tf "$1"', words: [archive?.typed ?? ''] }) }
    }
    default:
      return INTO_CONTAINER.test(text) ? { to: '' } : undefined
  }
}

/** What is moved away is gone from its old place, as after `rm`. */
const withSources = (command: ShellCommand): readonly ShellCommand[] =>
  command.program === 'mv' ? [command, { ...command, program: 'rm', args: command.args.slice(0, -1) }] : [command]

/** `folder`: where the line is typed. */
export function placingsIn(line: string, folder: string): readonly Placing[] {
  let here = folder || '~'
  let begin = ''
  let isPlain = true
  const from = (path: string) =>
    path.startsWith('$') ? path : normalizeRemotePath(/^[/~]/.test(path) ? path : `${here}/${path}`)
  const commands = commandsIn(line).flatMap(withSources)
  return commands.flatMap((command): readonly Placing[] => {
    const { program, manner, args, text } = command
    const { to, ...form } = formOf(command) ?? {}
    if (program === 'cd') {
      here = from(args.at(-1)?.text ?? '~')
      begin += `${text} && `
    }
    // what is filled in by a command would do that twice
    const isKnown = isPlain && !/`|\(/.test(text)
    // behind a build it brings more than is there now
    isPlain &&= /^(?:cd|mkdir|rm)$/.test(program)
    // a name that a command makes is a new one, and another server is another matter
    if (to === undefined || /[`(:]/.test(to) || ASIDE.test(to)) return []
    return [{ ...(isKnown && form), to: to && from(to), program, manner, begin }]
  })
}

/** Where a card brings something. */
const placesOf = ({ kind, commands }: DeployStep) =>
  (/^(?:update|custom)$/.test(kind) ? placingsIn(commands.join('\n'), '') : []).flatMap(({ to, program }) =>
    program === 'rm' ? [] : to || [],
  )

/** Does a card bring anything to places outside of the folder that a backup saves? */
export const bringsElsewhere = (step: DeployStep, saved: string | undefined, home: string) =>
  placesOf(step).some((place) => !isInside(place, saved, home))

/** Does it bring anything to where a backup has saved a folder or single files? */
export const bringsThere = (step: DeployStep, saved: string, home: string) =>
  placesOf(step).some((place) => isInside(place, saved, home) || isInside(saved, place, home))

/** `lines`: the one that runs next, and what follows it in its card. */
export async function saveOtherPlaces(
  tools: RunTools,
  session: MainSession,
  backups: RunBackups,
  { id }: DeployStep,
  lines: readonly string[],
): Promise<void> {
  const home = homeOf(tools.server)
  const { folder } = session
  const all = lines.flatMap((line) => placingsIn(line, folder).map((placing) => ({ ...placing, line })))
  const done = [...backups.saved]
  for (const placing of all.filter(({ line }) => line === lines[0])) {
    const { program } = placing
    // what is only deleted belongs to no version
    const later = all.slice(all.indexOf(placing) + 1)
    const bringing = later.find(
      (other) =>
        other.program !== 'rm' && (isInside(other.to, placing.to, home) || isInside(placing.to, other.to, home)),
    )
    const { line } = program === 'rm' ? (bringing ?? {}) : placing
    if (!line) continue
    const to = placing.to.includes('$') ? await filledIn(session, placing.to) : placing.to
    if (done.some((place) => isInside(to, place, home))) continue
    const restore = await savePlace(session, backups, { ...placing, to })
    endIfStopped(tools)
    if (restore) {
      await backups.addRestore(restore)
      if (program === 'rm') done.push(to)
      tools.report.line(id, `（${to} 里要被换掉的旧文件：也备份好了）`)
    }
    if (restore === undefined) backups.noteLeft(folder ? `cd ${shellWord(folder)} && ${line}` : line)
  }
}

/** The path with the values of its variables; empty where they have none yet. */
async function filledIn(session: MainSession, path: string): Promise<string> {
  const { output } = await askAgainIfLost(session, `echo "to=${path}"`)
  return /^to=(.+)$/m.exec(output)?.[1] ?? ''
}

/** Answers how it comes back: empty where nothing goes, and nothing where that can't be told or saved. */
async function savePlace(
  session: MainSession,
  { ownFolder, restores }: RunBackups,
  { to, names, words = [], program, manner, begin }: Placing,
): Promise<string | undefined> {
  const isRoot = manner.startsWith('sudo')
  // in another user's shell, the backups are out of reach
  if (!to || !ownFolder || session.depth > 1 || (manner && !isRoot)) return undefined
  const place = shellWord(to)
  const look = `if [ -d ${place} ]; then [ -L ${place} ] && echo linked || echo folder; elif [ -e ${place} ] || [ -L ${place} ]; then echo file; fi`
  const { output } = await runAgainIfLost(session, `${look}; echo told`)
  const [, kind, isTold] = /^(?:(folder|linked|file)\n)?(told)$/m.exec(output) ?? []
  if (!isTold) return undefined
  if (!kind) return ''
  const isItself = kind === 'file' || (kind === 'linked' && program === 'ln') || (program === 'rm' && !names)
  if (!isItself && !names) return undefined
  if (isRoot && !(await becomeRoot(session, program))) return undefined

  const folder = isItself ? shellWord(posix.dirname(to)) : place
  const copy = shellWord(`${ownFolder}/replaced-${restores.length}`)
  const [list = '', operands] = isItself ? [OPERANDS, [place]] : [`echo .; ${names}`, words]
  const save = `(${begin}${isRoot ? 'sudo ' : ''}${saveNamed(list, isRoot, folder, copy, ...operands)})`
  // in the user's own shell, which may have to fill in words
  const { output: end } = await askAgainIfLost(
    session,
    `if ${save}; then ls -d ${copy} >/dev/null 2>&1 && echo saved || echo none; else rm -rf ${copy}; fi`,
  )
  if (!/^saved$/m.test(end)) return /^none$/m.test(end) ? '' : undefined
  if (isRoot) return `sudo ${unpackInto(folder, copy)}`
  await runAgainIfLost(session, takeRights(copy, folder))
  return isItself ? `cp -af -T ${copy}/${shellWord(posix.basename(to))} ${place}` : `cp -af ${copy}/. ${place}/`
}
