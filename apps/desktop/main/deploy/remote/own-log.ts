import { shellWord } from '@kelvaron/shared'
import { commandsIn, type ShellCommand } from '@kelvaron/shared/command-line'
import { isJob, KEEPS_SERVICES, runsBeside, SHOWS_ON } from './command-rules.ts'
import { ours } from './remote-shell-text.ts'
import { typedAtOnce } from './shell-code.ts'
import type { SshSession } from './ssh.ts'
import type { LineListener } from './transport.ts'

/**
 * Once the login is over, a service can't write to its terminal any more, and falls over the next line of its log. So it gets
 * a file for that from the beginning, the same as from `nohup`, and the terminal shows what comes there.
 */

const LOOK_MS = 60_000

export interface Start {
  /** As it has to be typed. It ends as the command would. */
  readonly typed: string
  /** All that it does, also in its script. None where no process could be seen later, as elsewhere than on Linux. */
  readonly commands: readonly ShellCommand[]
}

/** What may leave a service behind is looked at before it is typed. */
export async function prepareStart(session: SshSession, command: string, onLine?: LineListener): Promise<Start> {
  const own = commandsIn(command)
  const script = own.flatMap(wordsOf).findLast((word) => word.endsWith('.sh'))
  const look = `[ -d /proc/$$ ] && (${walkOf(own)}cat ${shellWord(script ?? '/dev/null')}; :)`
  const end = await session.run(ours(look), LOOK_MS)
  if (end.state !== 'free' || end.status !== 0) return { typed: command, commands: [] }
  const inner = commandsIn(end.output)
  const doing = inner.length > 0 ? [...own.filter((part) => !wordsOf(part).includes(script!)), ...inner] : own
  const commands = [...own, ...inner]
  if (!losesLog(doing)) return { typed: command, commands }
  await session.run(ours(openLog(walkOf(own))), LOOK_MS)
  const asks = doing.some(({ program }) => program === 'read')
  const input = !asks && doing.some(({ program }) => ENDS_WITH_KEYS.test(program)) ? '</dev/null ' : ''
  // the last lines have to be shown before the prompt; once a service has outlived its terminal, that number may be another's
  const endTail = 'sleep 1; [ -t 0 ] && kill $pl_tail 2>/dev/null || :; pl_tail='
  // a full disk is named only by `echo`
  const typed = followedBy(`echo >>"$pl_log"; { ${closed(command)} } ${input}>>"$pl_log" 2>&1`, endTail)
  if (session.untypeable(typed)) return { typed: command, commands }
  onLine?.('（它的输出也写进 nohup.out，以后的日志都在那里）')
  return { typed, commands }
}

/** For so long a script may have more to do that has started its service beside itself. */
const LAST_WORDS_MS = 60_000

/** Cut off from its terminal, it would take some services along when it ends. In the end it may wait for them itself. */
export function mayEndSoon(commands: Start['commands'], runningMs: number): boolean {
  const staysWithThem = commands.at(-1)?.program === 'wait' || commands.some(({ text }) => SHOWS_ON.test(text))
  return runningMs < LAST_WORDS_MS && !staysWithThem && commands.some(runsBeside)
}

/** Development servers take keys, and end when these can't come any more, as after the login. */
const ENDS_WITH_KEYS = /(?:^|\/)(?:node|npm|npx|pnpm|yarn|bun|vite)$/

/** Leads another shell where they lead. People have a `cd` that lists the folder. */
export const walkOf = (commands: readonly ShellCommand[]) =>
  commands.flatMap(({ program, text }) => (program === 'cd' ? `${text} >&2; ` : [])).join('')

const wordsOf = ({ program, args }: ShellCommand) => [program, ...args.map(({ text }) => text)]

/** They lead into another shell or server, or change this one. */
const ONLY_SHELL = /^(?:\w*sh(?:\s+-\S+)*|(?:su|runuser)\b(?!.*\s-c\b).*|(?:\.|source|ssh|sudo)(?:\s.*)?)$/

/** May something stay there that writes to the terminal? */
export const losesLog = (commands: readonly ShellCommand[]) =>
  commands.some(({ program, text, manner }) => {
    const hasOtherLog = KEEPS_SERVICES.test(program) || /\bnohup\b/.test(manner)
    return !(hasOtherLog || isJob(program) || ONLY_SHELL.test(text))
  })

/**
 * An interrupted command has left the last `tail`, and each line would come twice. Into a file, Python writes only now and
 * then. Once the terminal is gone, `cat` ends at the next line, and `tail` with it, which would go on for ever by itself. It
 * must not name the folder: scripts search the programs for that to see whether the service runs.
 */
const openLog = (walk: string) =>
  typedAtOnce(`
  kill $pl_tail
  export PYTHONUNBUFFERED=1
  pl_log=$(${walk}pwd)/nohup.out; (umask 077; touch "$pl_log") || { pl_log=~/nohup.out; touch "$pl_log"; }
  pl_from=$(($(wc -c <"$pl_log")+1))
  { pl_tail=$( { unset pl_start; { tail -c +$pl_from -f <"$pl_log" 4>&- & echo $! >&4; } | cat >&3 4>&- & } 4>&1 ); } 3>&1`)

/** It ends as the command alone would. */
export const followedBy = (command: string, more: string) => ` ${closed(command)} pl_end=$?; ${more}; (exit $pl_end)`

/** Ready for another command behind it, which a comment would take along. */
function closed(command: string): string {
  const { at, text } = commandsIn(command).at(-1) ?? { at: 0, text: '' }
  const end = at + text.length
  const line = command.slice(0, end) + command.slice(end).replace(/(?:^|\s)#.*/, '')
  return /[;&]\s*$/.test(line) ? line : `${line};`
}
