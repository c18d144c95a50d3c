import { readShellWords, shellPath } from '@kelvaron/shared'
import type { CommandEnd } from './remote-shell.ts'
import { mayOpenShell } from './remote-shell-text.ts'
import type { SshSession } from './ssh.ts'
import { lastLines } from './text.ts'
import type { OtherRun } from './transport.ts'

/** Slow servers take their time, and a dead line ends by itself. */
const LIMIT_MS = 5 * 60_000

/** The login's own shell, or one that `su` and the like have put in front of it. */
interface Level {
  /** What was typed to get into it. */
  readonly opener: string | undefined
  processId: string
  readonly kind: Kind
  /** Where the server keeps its state. */
  readonly store: string
  folder: string
  /** Of the last state that the server has kept; 0 when it could keep none. */
  serial: number
  /** May have defined functions that the shell can't list. */
  definer?: string
}

/** Variables that belong to one login, or are different each time, as those of many prompts: `__…`. */
const OWN = [
  '__.*|SSH_.*|XDG_SESSION_ID|TTY|PS[0-2]|RPS1|R?PROMPT|PROMPT_COMMAND|OLDPWD|_|pl.*|LINENO|S?RANDOM|SECONDS|EPOCH.*',
  'PPID|E?UID|BASH.*|SHELLOPTS|FUNCNAME|GROUPS|DIRSTACK|PIPESTATUS|HISTCMD|HISTCONTROL|SHLVL|COLUMNS|LINES',
].join('|')
/** Options that can't be set in a running shell, and one that would write what follows it into the user's history. */
const FIXED = 'errexit|history|interactive|monitor|zle|stdin|restricted|privileged|login|single'

const ZSH_VARIABLES =
  `for pl in \${(ko)parameters}; do [[ $parameters[$pl] = *(readonly|hideval)* || ( $parameters[$pl] = *special* && ` +
  '$parameters[$pl] != *export* ) ]] || print -r -- $pl; done | grep -vE $pl_own | while read -r pl; do typeset -p $pl; done'

/** A simple shell stops reading where it can't set a variable again, and `TMOUT` is often such a one. */
const READ_ONLY = `$(readonly -p | sed 's/^readonly //; s/=.*//' | tr '\\n' '|')`

/** Commands that print the state as commands. Aliases come last, or they would change the functions. */
const LISTS = {
  bash: 'declare -f && declare -p $(compgen -v | grep -vE "$pl_own") && shopt -p && alias -p',
  zsh: `functions | grep -v '^.# undefined$' && eval '${ZSH_VARIABLES}' && alias -L`,
  other:
    `(unset $(set | sed -n 's/=.*//p' | grep -E "$pl_own") && set && export -p) | ` +
    `sed -E "/^(export )?(${READ_ONLY}-)=/d" && alias | sed 's/^/alias /'`,
}
type Kind = keyof typeof LISTS

/** Nobody can write there. */
const NO_STORE = '/proc/none'

/** When a process began. Its number may be another's by now. */
const startOf = (processId: string) => `cut -d ' ' -f 22 /proc/${processId}/stat`

const isStill = (processId: string, store: string) =>
  `[ "$(${startOf(processId)})" = "$(cat ${store}/${processId}.start)" ]`

const field = (processId: string, number: number) => `$(cut -d ' ' -f ${number} /proc/${processId}/stat)`

/**
 * A line that is dead here may come back to life there, with all that was typed into it: so it is ended there as well,
 * unless it carries this login too, or is all that a container has. Whatever still runs goes on.
 */
const endLine = ({ processId, store }: Level) =>
  ` { ${isStill(processId, store)} && pl_line=${field(processId, 4)} && [ "$pl_line" -gt 1 ] && [ "$pl_line" != "$PPID" ] && ` +
  'case $(cat "/proc/$pl_line/comm") in sshd*|dropbear) kill "$pl_line";; esac; } 2>/dev/null'

/** Waits until nothing runs in a lost login any more, and prints what its shell has noted last. */
const awaitEnd = ({ processId, store }: Level) =>
  [
    ` (pl_file=${store}/${processId}; pl_time=0; while ${isStill(processId, store)} && ` +
      `{ [ "${field(processId, 5)}" != "${field(processId, 8)}" ] || [ "$pl_time" -lt 3 ]; }`,
    'do sleep 1; pl_time=$((pl_time+1)); done',
    'head -n 1 "$pl_file.late" || head -n 1 "$pl_file") 2>/dev/null',
  ].join('; ')

/**
 * Takes over the state that a lost shell has kept. Tells how that went, its number,
 * and what is different all the same: the names only, values may be secret. All in one line, since the user's own prompt
 * may change variables, and with no word of a `cd` that lists the folder as well.
 */
const takeOver = (file: string, mayBeLate: boolean) =>
  [
    // `set -x` may come with it
    ` { pl_from=${file}; ${mayBeLate ? '[ -f "$pl_from.late" ] && pl_from=$pl_from.late; ' : ''}pl_end=0`,
    '. "$pl_from" >/dev/null || pl_end=$?; echo "$(echo "$pl_end $pl_at"',
    'pl_list $- >|"$pl_dir/new"',
    'cmp -s "$pl_from" "$pl_dir/new" || { diff "$pl_from" "$pl_dir/new" | ' +
      String.raw`sed -nE 's/^[-+<>] ?((declare|typeset|export|alias) [^=]*)=.*/\1/p' | sort -u | grep . || echo -; })"; } 2>/dev/null`,
  ].join('; ')

/**
 * Answers which kind of shell it is, and where it can keep its state. What was kept on another machine that shares the
 * folder, or before a restart, is nothing to go on with, and after one its numbers come again.
 */
const openStore = (store = '') =>
  ` pl_own='^(${OWN})$'; pl_tmp=\${TMPDIR:-/tmp}; pl_dir=${store}; pl_boot=$(cat /proc/sys/kernel/random/boot_id 2>/dev/null); ` +
  `{ [ "$(cat "$pl_dir/boot")" = "$pl_boot" ] && [ ! -e "$pl_dir/$$" ] || rm -rf "$pl_dir"; } 2>/dev/null; [ -O "$pl_dir" ] || ` +
  `mkdir -m 700 "$pl_dir" 2>/dev/null || pl_dir=$(umask 077; mktemp -d "$pl_tmp/pelora-shell.XXXXXX") || pl_dir=${NO_STORE}; ` +
  `find "$pl_tmp" -maxdepth 1 -name "pelora-shell.*" -user "$(id -un)" -mtime +0 -exec rm -rf {} + 2>/dev/null; ` +
  `{ echo "$pl_boot" >|"$pl_dir/boot"; ${startOf('$$')} >|"$pl_dir/$$.start"; } 2>/dev/null; ` +
  `echo "\${BASH_VERSION:+bash}\${ZSH_VERSION:+zsh}:$pl_dir"`

/** Zsh may draw a prompt anew though no command has ended, such as one with a clock. */
const COUNT = { zsh: 'pl_at=$pl_turn', other: `read -r pl_at pl_x <"$pl_file"; pl_at=$((\${pl_at#*=}+1))` }

/**
 * `pl_save` keeps the state in a file before each prompt, and tells where the shell stands. What a full disk has cut off
 * never replaces what is complete. Without its terminal only bash goes on to the end of a line.
 */
const noteWith = (kind: Kind) =>
  [
    // `$( )` has no `set -e` of its own
    ` pl_list() { echo "pl_at=$pl_at pl_was=$pl_was # $(id -un)" && echo 'unalias -a' && ${LISTS[kind]} && ` +
      `set +o | grep -vE '${FIXED}' && case $1 in *e*) echo 'set -e';; esac && echo "umask $(umask)" && ` +
      `echo 'cd "$PWD" && [ "$(stat -c %i .)" = '"'$(stat -c %i .)' ]"; }`,
    `pl_save() { pl_was=$?; pl_file=$pl_dir/$$; ${COUNT[kind === 'zsh' ? kind : 'other']}`,
    `[ -t 0 ] || ${kind === 'bash' ? 'pl_file=$pl_file.late' : 'return'}`,
    'pl_list "$1" >|"$pl_file.new" && mv -f "$pl_file.new" "$pl_file" || pl_at=0',
    `printf '\\033]pl;%s %s %s\\007' "$pl_at" "$$" "$PWD" >&3; return $pl_was; }`,
    'pl_at=0 pl_note=pl_save',
  ].join('; ')

/** Its name says all: whose state, which folder, which shell. A run is over when its state or its shell is gone. */
const claimOf = (folder: string, oldMark: string) =>
  [
    ` rm -f ${oldMark}; pl_site=$(cd ${shellPath(folder)} >/dev/null 2>&1 && pwd -P | cksum | cut -d ' ' -f 1); pl_mark=$pl_dir.$pl_site.$$`,
    '[ -d "$pl_dir" ] && [ "$pl_site" ] && : >|"$pl_mark" && echo "$pl_mark" && for pl_f in "$pl_tmp"/pelora-shell.*."$pl_site".*',
    `do [ "$pl_f" = "$pl_mark" ] || [ ! -d "/proc/\${pl_f##*.}" ] || [ ! -d "\${pl_f%.*.*}" ] || stat -c "%U %Y" "$pl_f"`,
    'done',
  ].join('; ')
/** Left for good, and not because the connection is gone: then the next login still needs the state. */
const FORGET_ON_EXIT = ` trap '[ -t 0 ] && rm -rf "$pl_dir"' EXIT`

/** Simple shells can't list their functions. */
const MAY_DEFINE = /\(\s*\)|(?:^|[;&|({]|\b(?:then|do|else))\s*(?:\.|source|eval)\s/

/** A service may keep its shell for good. `ours` prepare nothing for those that follow. */
export type Role = 'ours' | 'service' | 'step'

interface Open {
  readonly command: string
  readonly role: Role
}

/** Types what leads into another shell, and sees to what that asks. */
export type Enter = (session: SshSession, opener: string) => Promise<CommandEnd>

/**
 * Where a run stands: folder, user, variables, functions, aliases, options. The server's own shell writes it down
 * before each prompt, so that another login can stand there too, exactly or not at all.
 */
export class ShellState {
  #levels: Level[] = []
  #hasMoved = false
  /** Typed, and its end isn't known. */
  #open: Open | undefined
  /** The folder that the run works in, and what says so on the server. */
  #site = ''
  #mark = ''

  /** Empty until a command has led away from the home folder. */
  get folder(): string {
    return (this.#hasMoved && this.#levels.at(-1)?.folder) || ''
  }

  /** The end of the last command isn't known. */
  get isOpen(): boolean {
    return this.#open !== undefined
  }

  /** For the end of the run: what was kept holds all that the shells held, secrets too. */
  get lastLines(): readonly string[] {
    const [login, ...inner] = this.#levels
    return login ? [...inner.map(() => ' exit'), this.#forget(login)] : []
  }

  /** The same for another login, which can do it only for its own user. */
  get forgetting(): string | undefined {
    return this.#levels[0] && this.#forget(this.#levels[0])
  }

  /** For another login: what became of the command that was open when the connection was lost? It may take its time. */
  get awaitEnd(): readonly string[] {
    const [login, inner] = this.#levels
    return login && !inner ? [endLine(login), awaitEnd(login)] : []
  }

  /** Reads its exit status in the answer to that. Nothing: the server doesn't know. */
  endIn(answer: string): number | undefined {
    const [, serial, status] = /^pl_at=(\d+) pl_was=(\d+)/.exec(answer) ?? []
    const known = this.#levels[0]?.serial
    return known && Number(serial) > known ? Number(status) : undefined
  }

  /** For another login: ends what runs in front in the terminal of this one, also where that has no ear for its keys. */
  get endOfForeground(): string {
    const { processId = '', store = NO_STORE } = this.#levels[0] ?? {}
    const shell = processId || 'none'
    return `${isStill(shell, store)} && pl_group=$(cut -d ' ' -f 8 /proc/${shell}/stat) && [ "$pl_group" -gt 1 ] && kill -TERM "-$pl_group"`
  }

  #forget({ store }: Level): string {
    return ` rm -rf ${store} ${this.#mark}`.trimEnd()
  }

  /** Leaves a mark for the folder, and answers those of others who still are at work there. */
  async claim(session: SshSession, folder: string): Promise<readonly OtherRun[]> {
    this.#site = folder
    const { output = '' } = (await ask(session, claimOf(folder, this.#mark))) ?? {}
    const [mark = '', ...others] = output.split('\n')
    if (/^\/[\w./-]+$/.test(mark)) this.#mark = mark
    return others.flatMap((line) => {
      const [, user, seconds] = /^(\S+) (\d+)$/.exec(line) ?? []
      return user ? [{ user, startedAt: Number(seconds) * 1000 }] : []
    })
  }

  /** Is this still the shell that the last command has left in front? An inner one may end by itself, idle for too long. */
  isIn({ note }: SshSession): boolean {
    return (note?.processId ?? '') === this.#levels.at(-1)?.processId
  }

  /** Right before a command is typed. */
  begins({ note }: SshSession, command: string, role: Role): void {
    this.#open = { command, role }
    const level = this.#levels.at(-1)
    // lines of our own may have come since the last one
    if (level && note) Object.assign(level, note)
    if (level?.kind === 'other' && role !== 'ours' && MAY_DEFINE.test(command)) level.definer = command
  }

  /** It was not typed, or the next one is another try at the same and begins where it began. */
  drop(): void {
    this.#open = undefined
  }

  /** After a command has ended. */
  async keep(session: SshSession, command: string): Promise<void> {
    // a shell that knows nothing of all this was opened
    const inner = session.note ? undefined : await define(session, command)
    if (!session.isIdle) return
    this.#open = undefined
    if (inner) {
      this.#levels.push(inner)
      this.#hasMoved = true
      return
    }
    const { note } = session
    // an inner shell was left
    while (note && this.#levels.length > 1 && this.#levels.at(-1)?.processId !== note.processId) this.#levels.pop()
    const level = this.#levels.at(-1)
    if (!level || !note) return
    this.#hasMoved ||= note.folder !== level.folder
    Object.assign(level, note)
  }

  /**
   * Brings a fresh login to where the run stands. Answers why that can't be: then nothing may be typed there. `isBusy`: the
   * old shell still runs its last command.
   */
  async bring(session: SshSession, isBusy: boolean, enter: Enter): Promise<string | undefined> {
    if (this.#levels.length === 0) {
      const login = await define(session, undefined)
      // nothing has run yet, so the next login needs nothing of one that was cut off
      if (session.isIdle) this.#levels = [login]
      return undefined
    }
    // whoever looks after a service that keeps its shell opens a second one, where that needn't be the same in all
    const isBeside = isBusy && this.#open?.role === 'service'
    const levels: Level[] = []
    for (const old of this.#levels) {
      const { depth } = session
      const isLast = old === this.#levels.at(-1)
      if (!old.opener && !isBusy) await ask(session, endLine(old))
      if (old.opener) {
        const end = await enter(session, old.opener)
        if (end.state !== 'free' || session.depth <= depth) {
          const why = end.output && `（${lastLines(end.output, 1)}）`
          return `没能再次进入「${old.opener}」里的用户或容器${why}`
        }
      }
      const level = await define(session, old.opener, old)
      // for everybody else the run was over with its shell
      const [other] = this.#site && !old.opener ? await this.claim(session, this.#site) : []
      const taken = await ask(session, takeOver(`"$pl_dir/${old.processId}"`, isLast))
      if (!taken) return undefined
      const [place = '', ...different] = taken.output.split('\n')
      const [, failure, serial] = /^(\d+) (\d+)$/.exec(place) ?? []
      // it has ended, and the connection was lost before the server could say so
      const isNews = isLast && Number(serial) > old.serial
      if (!old.serial || (Number(serial) !== old.serial && !isNews)) {
        return '服务器没有留下原来会话的状态（可能重启过，或磁盘满了）'
      }
      if (failure !== '0') return `进不了原来的目录 ${old.folder}`
      if (isNews) this.#open = undefined
      levels.push({ ...level, ...session.note })
      if (isBeside) continue
      if (other) return `${other.user} 也在往 ${this.#site} 发布，两边的文件会混在一起`
      if (old.definer) return `「${old.definer}」定义的函数带不到新的会话里`
      const names = different.filter((name) => name !== '-').join('、') || '选项或函数'
      if (different.length > 0) return `新的会话和原来的不同：${names}`
    }
    const open = this.#open
    if (open && !(await this.#isBehind(open, session, isBeside))) {
      return `当时在执行「${open.command}」，它可能没有执行完，也可能还在服务器上继续`
    }
    this.#hasMoved ||= levels.at(-1)?.folder !== this.#levels.at(-1)?.folder
    this.#levels = levels
    // that may have led on
    if (open) await this.keep(session, open.command)
    return undefined
  }

  /** Can the login stand where the open command has led, or will lead? */
  async #isBehind({ command, role }: Open, session: SshSession, isBeside: boolean): Promise<boolean> {
    if (role === 'ours') return true
    if (isBeside) {
      // `cd app && ./run.sh` has led on, and on Linux it can be seen where to
      const shell = this.#levels.at(-1)?.processId
      const end = await ask(session, ` cd "$(readlink /proc/${shell}/cwd)" >/dev/null 2>&1`)
      if (end?.status === 0) return true
    }
    // each card begins with one, and it leads to the same place again
    const [program, folder, ...more] = readShellWords(command) ?? []
    if (program?.text === 'cd' && folder?.isLiteral && folder.text !== '-' && more.length === 0) {
      return (await ask(session, ` ${command}`))?.status === 0
    }
    return (role === 'service' || !mayOpenShell(command)) && (await isProgram(session, command))
  }
}

/** A line of our own. Nothing: the connection is lost, or far too slow. */
async function ask(session: SshSession, line: string) {
  const end = session.isIdle ? await session.run(line, LIMIT_MS) : undefined
  return end?.state === 'free' ? end : undefined
}

/** One program in a file of its own can't change the shell that starts it. */
async function isProgram(session: SshSession, command: string): Promise<boolean> {
  const [program] = readShellWords(command) ?? []
  if (!program?.isLiteral || /\$[({]/.test(command)) return false
  const end = await ask(session, ` { command -v ${shellPath(program.text)}; } 2>/dev/null`)
  return end?.status === 0 && /^[/.~]/.test(end.output)
}

/** Teaches a shell to keep its state, in the place of the one that it follows. */
async function define(session: SshSession, opener: string | undefined, old?: Level): Promise<Level> {
  const { output = '' } = (await ask(session, openStore(old?.store))) ?? {}
  const [, kind = '', store = NO_STORE] = /^(\w*):(\/[\w./-]+)$/.exec(output) ?? []
  if (opener) await ask(session, FORGET_ON_EXIT)
  await ask(session, noteWith((kind || 'other') as Kind))
  return { opener, kind: (kind || 'other') as Kind, store, processId: '', folder: '', serial: 0, ...session.note }
}
