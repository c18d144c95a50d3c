import { commandsIn, type ShellCommand } from '@kelvaron/shared/command-line'
import { CMD_ERR_RE } from './text.ts'

/** What a command means for the shell that runs it, and for the run behind it. A new program goes into one of these lists. */

/** They run what they are given as lines of a shell, or are one themselves. */
export const RUNS_LINES =
  /^(?:su|runuser|sudo|doas|ssh|docker|docker-compose|podman|kubectl|nsenter|chroot|newgrp|machinectl|lxc|script|busybox|eval|source|\.|(?:ba|da|a|z|k|fi)?sh)$/

/** What these start is theirs and no child of the shell, and has its log elsewhere. */
export const KEEPS_SERVICES = /^(?:systemctl|service|docker|docker-compose|podman|kubectl|pm2|supervisorctl)$/

/** With status 1 and nothing to say these have found nothing, as has what fills a variable: `PID=$(pgrep java)`. */
const LOOKS =
  /^(?:|\[\[?|cat|cmp|command|diff|[efz]?grep|fuser|head|journalctl|kill|killall|less|lsof|more|pgrep|pidof|pkill|ps|tail|test|top|type|watch|which)$/
/** These never fail without a word, so behind a search that has found nothing they have not run at all. */
const PREPARES =
  /^(?::|awk|cd|chmod|chown|date|df|du|echo|exit|export|ls|mkdir|printf|pwd|rm|screen|sed|set|sleep|tmux|touch|true|wait)$/
/** Nor do these, which bring files or save them. */
const BRINGS = /^(?:cp|curl|find|git|ln|mv|rsync|scp|tar|unzip|wget|zip)$/

/** Nothing of it stays there. */
export const isJob = (program: string) => [LOOKS, PREPARES, BRINGS].some((jobs) => jobs.test(program))

/** `cat` does, into a file. */
const savesNothing = ({ program, writes }: ShellCommand) =>
  PREPARES.test(program) || (LOOKS.test(program) && writes.length === 0)

/** May it leave another shell in front? The next commands are meant for that one. Root may get there in many a way. */
export const mayOpenShell = (command: string) =>
  commandsIn(command).some(({ program, manner }) => RUNS_LINES.test(program) || /\b(?:sudo|doas)\b/.test(manner))

/** The client obeys Ctrl-C, and what it has started elsewhere goes on where that has no terminal. */
export const runsElsewhere = (command: string) =>
  commandsIn(command).some(({ text }) => /^(?:(?:docker|podman|kubectl)\s+exec|ssh)\s+(?!-\w*t)/.test(text))

/** About a file that the command names itself, such as `cp: overwrite 'a.jar'?`, and not one that a script comes to. */
export function isAboutOwnFile(line: string, command: string): boolean {
  const [, asking] = /^(cp|mv|rm): .*[?？]\s*$/.exec(line) ?? []
  return asking !== undefined && commandsIn(command).some(({ program }) => program === asking)
}

/** `unzip` asks about each file that is there already, at each publish but the first: the command with which it doesn't. */
export function withoutAsking(command: string, output: string): string | undefined {
  const unzip = /\[A\]ll, \[N\]one/.test(output) && commandsIn(command).find(({ program }) => program === 'unzip')
  if (!unzip) return undefined
  const end = unzip.at + unzip.text.search(/\s|$/)
  return `${command.slice(0, end)} -o${command.slice(end)}`
}

export const leavesShell = (command: string) =>
  commandsIn(command).some(({ program }) => /^(?:exit|logout)$/.test(program))

/** Simple shells can't list their functions. */
export const mayDefineFunction = (command: string) =>
  /\(\s*\)/.test(command) || commandsIn(command).some(({ program }) => /^(?:\.|source|eval)$/.test(program))

/** Another terminal with nothing but a shell in it: what should run there is sent to it later. */
const ONLY_TERMINAL = /^(?:screen|tmux\s+new\S*)(?:\s+-(?:\w*[ceFhnSstTxy]\s+\S+|\w+))+$/

/** What it starts goes on beside the shell. */
export const runsBeside = ({ runs, manner, text }: ShellCommand) =>
  runs === 'in background' ||
  /\bsetsid\b/.test(manner) ||
  (/^(?:screen|tmux\s+new)\b.*\s-\w*d/.test(text) && !ONLY_TERMINAL.test(text))

/** The folder that a command enters first. */
export function cdTargetOf(command: string): string | undefined {
  const [first] = commandsIn(command)
  return first?.program === 'cd' ? first.args.at(-1)?.text : undefined
}

/** All that it does besides walking about. */
const doingsOf = (command: string) => commandsIn(command).filter(({ program }) => program !== 'cd')

export const entersOnly = (command: string) => doingsOf(command).length === 0

/** These show what comes, for ever, and change nothing. */
export const SHOWS_ON =
  /^(?:tail\s.*(?:-\w*[fF]|--follow)|journalctl\s.*-\w*f|(?:docker|docker-compose|kubectl|podman)\s.*\blogs\s.*-\w*f|pm2\s+logs?|less\s|more\s|watch\s|top\b)/

/** Behind a pipe, a script waits there for a word of its service. */
export const shownLogOf = (commands: readonly ShellCommand[]) =>
  commands.find(({ text }, at) => SHOWS_ON.test(text) && commands[at + 1]?.joint !== '|')

export function onlyReads(command: string): boolean {
  const [first, ...others] = doingsOf(command)
  return first !== undefined && SHOWS_ON.test(first.text) && others.every(({ joint }) => joint === '|')
}

/**
 * Behind a program that takes Ctrl-C and ends by itself, the shell goes on with the rest of the line, and so does a script:
 * what is started by its path may be one.
 */
export function mayGoOn(command: string): boolean {
  const [first, ...others] = doingsOf(command)
  if (!first) return false
  return first.runs !== 'in turn' || others.length > 0 || /[./]/.test(first.program) || RUNS_LINES.test(first.program)
}

/** Nothing but its status can be meant by it. */
const ONLY_TESTS = /^(?:test|\[\[?)$/

/**
 * The condition of `[ -f .env ] && source .env`: where it doesn't hold, the line does nothing and ends with 1, as if it had
 * failed.
 */
export function conditionOf(command: string): string | undefined {
  const [first, ...others] = commandsIn(command)
  if (first?.runs !== 'in turn' || !ONLY_TESTS.test(first.program)) return undefined
  // `[ "$(git pull)" = new ]` does something itself, and would not do it twice
  if (!command.trim().startsWith(first.text) || /[`(]/.test(first.text)) return undefined
  const dependsOnIt = others.every(({ joint }) => joint === '&&' || joint === '|')
  return dependsOnIt && others.some(({ program }) => !ONLY_TESTS.test(program)) ? first.text : undefined
}

/**
 * Was it a search that has found nothing? A script that fails silently is none, whatever its arguments are called, nor is
 * `test -f app.jar`: nothing may follow it where that fails.
 */
function mayHaveFoundNothing(command: string): boolean {
  const all = commandsIn(command)
  const begin = all.findLastIndex(({ joint }) => /^(?:;|\|\||)$/.test(joint))
  const last = all.slice(begin)
  // a pipe ends as its last program does
  const programs = last.filter((_, at) => last[at + 1]?.joint !== '|').map(({ program }) => program)
  return (
    programs.some((program) => LOOKS.test(program)) &&
    programs.every(isJob) &&
    !programs.every((program) => ONLY_TESTS.test(program))
  )
}

/** Folders are made ready, and services stopped. In a container, something may be saved. */
export const onlyPrepares = (command: string) =>
  commandsIn(command).every(
    (part) => savesNothing(part) || (KEEPS_SERVICES.test(part.program) && !RUNS_LINES.test(part.program)),
  )

/** Its last program tells a service to end, and doesn't wait for that. */
export const leavesPort = (command: string) =>
  /^(?:fuser|kill|killall|pkill)$/.test(commandsIn(command).at(-1)?.program ?? '')

/** They end a service. */
const ENDS =
  /^(?:kill(?:all)?|(?:pm2|forever)\s+(?:stop|delete)|docker\s+(?:stop|kill|rm)|screen\s.*\bquit|tmux\s+kill-session|supervisorctl\s+stop|(?:\w*sh\s+)?\S*(?:stop|shutdown)\S*\.sh)\b/
/** What they say where nothing runs, such as before the first publish. */
const NOBODY_THERE =
  /(?:usage|用法)\W*(?:kill|docker)|not enough arguments|whom to kill|no such (?:process|container)|no process (?:found|killed)|未找到进程|没有那个进程|(?:namespace|process) .*not found|cannot find process|no screen session|can't find session|no server running|error connecting to|not (?:be )?running/i
/** Then there is no file with its number either. */
const NO_PID_FILE = /^(?:cat|rm): .*\bpid\b.*(?:No such file or directory|没有那个文件或目录)$/gim

/** `systemctl status` shows the end of a log as well, and where it fails itself, its exit status says so. */
const SHOWS_LOG = /^(?:systemctl|(?:docker|docker-compose|kubectl|podman|pm2)\s.*\blogs?)\b/

/** A log may tell of failures without `tail` having failed. Of one of its own a program says who it is. */
function hasOnlyShown(command: string, output: string): boolean {
  const failures = [...output.matchAll(/^-?(\S+?): (.*)/gm)].filter(([, , words = '']) => CMD_ERR_RE.test(words))
  const isOwn = failures.some(([, program = '']) => isJob(program) || RUNS_LINES.test(program))
  return !isOwn && commandsIn(command).every((part) => savesNothing(part) || SHOWS_LOG.test(part.text))
}

interface Ended {
  readonly status: number
  readonly output: string
}

/** Programs tell of a failure by their status or, in the middle of a line of commands, only in words. */
export function isFine({ status, output: said }: Ended, command: string): boolean {
  const output = said.replace(NO_PID_FILE, '')
  if (status === 0) return !CMD_ERR_RE.test(output) || hasOnlyShown(command, said)
  if (status === 1 && said === '') return mayHaveFoundNothing(command)
  // what is behind it may only tidy up
  const last = commandsIn(command).findLast(({ program }) => program !== 'rm')
  const isMissing = status === 126 || status === 127
  return !isMissing && ENDS.test(last?.text ?? '') && NOBODY_THERE.test(output) && !/Permission denied/i.test(output)
}

/** What a shell answers of a program that `kill` has ended, and `timeout` of one that took too long. */
const TERMINATED = 143
const TIMED_OUT = 124

/** A script ends as its `tail` did. What that says of a log, which may not be there yet, is no word of the service. */
export function withoutLog<End extends Ended>(end: End, commands: readonly ShellCommand[]): End {
  const log = shownLogOf(commands)
  if (!log) return end
  const output = end.output.replace(/^tail: .*\n?/gm, '')
  const isEndOfLog =
    end.status === TERMINATED ||
    (end.status === TIMED_OUT && /\btimeout\b/.test(log.manner)) ||
    (end.status === 1 && output !== end.output)
  return { ...end, output, status: isEndOfLog ? 0 : end.status }
}
