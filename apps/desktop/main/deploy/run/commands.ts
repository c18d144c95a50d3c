import { type DeployStep, shellWord, versionStamp } from '@kelvaron/shared'
import { commandsIn, readShellWords } from '@kelvaron/shared/command-line'
import { RUNS_LINES, runsBeside } from '../remote/command-rules.ts'

/** Behind these programs, the words that bring a service up. */
const STARTS = new Map([
  ['systemctl', /^(?:re)?start$/],
  ['supervisorctl', /^(?:re)?start$/],
  ['pm2', /^(?:start|restart|reload)$/],
  ['docker', /^(?:up|restart)$/],
])
const START_SCRIPT = /start[\w.-]*\.sh$/
/** In other cards than those for services these do a job, whose end the next command has to wait for. */
const RUN_SCRIPT = /run[\w.-]*\.sh$/
const WITHOUT_SERVICES: readonly DeployStep['kind'][] = ['backup', 'health', 'gc']

/** Does it bring a service up? That may never give the prompt back, so others look whether it is ready. */
export function isStartCommand(command: string, kind: DeployStep['kind']): boolean {
  if (WITHOUT_SERVICES.includes(kind)) return false
  return commandsIn(command).some((part) => {
    const { program, args, manner } = part
    const words = args.map(({ text }) => text)
    if (/^(?:stop|status)$/.test(words.at(-1) ?? '')) return false
    if (/\bnohup\b/.test(manner) || START_SCRIPT.test(program)) return true
    // what stays running there is the service
    if (kind === 'restart' && (runsBeside(part) || RUN_SCRIPT.test(program))) return true
    return words.some(
      (word) => STARTS.get(program)?.test(word) || (RUNS_LINES.test(program) && isStartCommand(word, kind)),
    )
  })
}

const DEFAULT_WAIT_SECONDS = 600
const SHORTEST_WAIT_SECONDS = 30
const LONGEST_WAIT_SECONDS = 1800

/** How long the step's service may take to come up. */
export function stepWaitMs({ waitSec = 0 }: Pick<DeployStep, 'waitSec'>): number {
  if (!(waitSec > 0)) return DEFAULT_WAIT_SECONDS * 1000
  return Math.min(LONGEST_WAIT_SECONDS, Math.max(SHORTEST_WAIT_SECONDS, waitSec)) * 1000
}

/** Of the file itself: a folder above it was named on purpose. */
const OLD_STAMPS = /(?:-v\d{8}-\d{4}(?:-\d{1,3})?)+(?=[^/]*$)/

/** With `\` or its path, `cp` is meant without its alias. */
const BEHIND_OTHERS =
  /^((?:(?:sudo\s+)?(?:cd|mkdir)\s[^|;&<>]*&&\s*)*(?:sudo\s+(?:-n\s+)?)?(?:\\|\/(?:usr\/)?bin\/)?)(cp\s.*)$/s
const KEEPS_RIGHTS = /\s-(?:[a-zA-Z]*[ap]|-archive|-preserve)/

/**
 * The command in a form that also works the second time: folders may exist, and each backup has a name of its own. A copy
 * keeps owner and rights, or the web server could not read the site that comes back.
 */
export function hardenCommand(command: string, kind: DeployStep['kind'], stamp: string): string {
  const cmd = commandsIn(command)
    .filter(({ program }) => program === 'mkdir')
    .reduce((line, { text }) => line.replace(text, () => text.replace(/^(\S+)\s+(?=[^\s-])/, '$1 -p ')), command.trim())
  const [, before = '', typed = ''] = BEHIND_OTHERS.exec(cmd) ?? []
  // a stamp behind a redirection or a further command would hit the wrong word
  if (kind !== 'backup' || !typed || /[|;&<>]/.test(typed)) return cmd
  const copy = KEEPS_RIGHTS.test(typed) ? typed : typed.replace(/^cp\s+/, /^cp\s+-/.test(typed) ? 'cp -p ' : 'cp -pf ')
  const target = /\S+$/.exec(copy)?.[0] ?? ''
  const operands = copy.split(/\s+/).filter((word, place) => place > 0 && !word.startsWith('-'))
  // into a folder: that one has its time in its own name, and several files need it to be there
  if (target.endsWith('/') || operands.length !== 2) return before + copy
  return before + copy.slice(0, -target.length) + stamped(target.replace(OLD_STAMPS, ''), stamp)
}

/** `app.jar` → `app-v20261020-1103.jar` */
function stamped(path: string, stamp: string): string {
  const extension = /\.[^./\\]+$/.exec(path)?.[0] ?? ''
  return `${path.slice(0, path.length - extension.length)}-${stamp}${extension}`
}

/** The command with the folder made before it, where only that was missing. */
export function suggestMkdirFix(command: string, output: string): string | undefined {
  const words = readShellWords(command)?.map(({ text }) => text) ?? []
  const mayLack =
    output.includes('No such file or directory') && /^(?:cp|mv|rsync|tar|unzip|install)$/.test(words[0] ?? '')
  const [, folder = '.'] = /^(.+)\/[^/]*$/.exec(words.at(-1) ?? '') ?? []
  return mayLack && folder !== '.' ? `mkdir -p ${shellWord(folder)} && ${command}` : undefined
}

const SAMPLE_WORDS = /示例|示意|当前时间|当天|动态|自动生成|每次生成/
const DATE = /(?<!\d)20\d\d(?:0[1-9]|1[0-2])(?:0[1-9]|[12]\d|3[01])(?:-\d+)?(?!\d)/g

interface StampedCommands {
  readonly cmds: readonly string[]
  /** The date that was only an example. */
  readonly from: string
}

/** The step's commands with this run's time, where its notes say that the date in them is an example. */
export function stampFromNotes(
  { notes }: Pick<DeployStep, 'notes'>,
  commands: readonly string[],
  stamp: string,
): StampedCommands | undefined {
  const wishes = notes.join('\n')
  const dates = SAMPLE_WORDS.test(wishes) ? (commands.join('\n').match(DATE) ?? []) : []
  // a folder's real name may hold a date as well
  const from = dates.find((date) => wishes.includes(date)) ?? dates[0]
  const now = stamp.replace(/^v/, '')
  if (!from || from === now) return undefined
  return { cmds: commands.map((command) => command.replaceAll(from, now)), from }
}

/** Zsh looks for `site/*` itself. */
const MISSING =
  /^\S+: (?:(?:cannot (?:stat|access)|can't (?:stat|rename)|无法.*stat).*: (?:No such file or directory|没有那个文件或目录)|no matches found: .*)$/

/** There was nothing to back up, as before the first publish. What nobody may read is there. */
export function hasNoSource(output: string): boolean {
  const errors = output.split('\n').filter((line) => /^\S+: /.test(line))
  return errors.length > 0 && errors.every((line) => MISSING.test(line.trim()))
}

/** In the name of a backup. */
export const TIME = /20\d{6}(?:[-_]\d{2,6})*/g

/**
 * May a model's version of these commands run unseen? Only where nothing but a date or a time is another one, and that is
 * this run's: any other may be the name of a backup that somebody still needs.
 */
export function isSameButForTime(commands: readonly string[], own: readonly string[], stamp: string): boolean {
  const text = commands.join('\n')
  const ownText = own.map((command) => command.trim()).join('\n')
  const ownTimes = ownText.match(TIME) ?? []
  const isNow = (time: string) => stamp.slice(1).startsWith(time.replaceAll('_', '-'))
  const mayStand = (text.match(TIME) ?? []).every((time, place) => time === ownTimes[place] || isNow(time))
  return mayStand && text.replace(TIME, '#') === ownText.replace(TIME, '#')
}

const SCRIPT = /^[\w./~-]+\.(?:sh|py|js|mjs|jar)$/

/** The file that the user has meant, where a slip in its name alone makes the difference between the commands. */
export function otherScript(
  command: string,
  own: string,
): { readonly script: string; readonly ownScript: string } | undefined {
  const [theirs, ours] = [command.trim().split(/\s+/), own.trim().split(/\s+/)]
  const place = theirs.findIndex((word, at) => word !== ours[at])
  const [script = '', ownScript = ''] = [theirs[place], ours[place]]
  const isOnlyThat = theirs.length === ours.length && theirs.with(place, ownScript).join(' ') === ours.join(' ')
  const isMeant = SCRIPT.test(script) && SCRIPT.test(ownScript) && isSlip(ownScript, script)
  return place >= 0 && isOnlyThat && isMeant ? { script, ownScript } : undefined
}

/** Scripts such as `start1.sh` and `start-b.sh` have others beside them. */
const NUMBERS = /\d|(?<![a-z])[a-z](?![a-z])/gi

/** One letter too many, one missing, a wrong one, or two in the wrong order. Any other name is another script. */
function isSlip(written: string, meant: string): boolean {
  if (written.match(NUMBERS)?.join() !== meant.match(NUMBERS)?.join()) return false
  const place = Array.from(written).findIndex((letter, at) => letter !== meant[at])
  const [own, other] = place < 0 ? ['', meant.slice(written.length)] : [written.slice(place), meant.slice(place)]
  const isSwapped = own[0] === other[1] && own[1] === other[0] && own.slice(2) === other.slice(2)
  return isSwapped || own.slice(1) === other || own === other.slice(1) || own.slice(1) === other.slice(1)
}

/** Names the version and the backups of each run. */
export class RunStamps {
  #last = 0

  /**
   * `v20261020-1103-07`. No two runs share one, also of different targets or of the program's last life: they may keep
   * their backups in one folder, and the second would move its files over those of the first.
   */
  next(now: number): string {
    this.#last = Math.max(Math.floor(now / 1000), this.#last + 1)
    const seconds = String(this.#last % 60).padStart(2, '0')
    return `${versionStamp(this.#last * 1000)}-${seconds}`
  }
}
