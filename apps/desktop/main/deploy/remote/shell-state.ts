import { readShellWords, shellPath } from '@kelvaron/shared'
import type { CommandEnd } from './remote-shell.ts'
import { mayOpenShell } from './remote-shell-text.ts'
import type { SshSession } from './ssh.ts'
import { lastLines } from './text.ts'
import type { OtherRun } from './transport.ts'

const LIMIT_MS = 30_000

/** The login's own shell, or one that `su` and the like have put in front of it. */
interface Level {
  /** What was typed to get into it. */
  readonly opener: string | undefined
  readonly processId: string
  readonly kind: Kind
  /** Where the server keeps its state. */
  readonly store: string
  folder: string
  /** Of the last state that the server has kept. */
  serial: number
  /** May have defined functions that the shell can't list. */
  definer?: string
}

/** Variables that belong to one login, or are different each time, as those of many prompts: `__…`. */
const OWN = [
  '__.*|SSH_.*|XDG_SESSION_ID|TTY|PS[12]|RPS1|R?PROMPT|PROMPT_COMMAND|OLDPWD|_|pl.*|LINENO|S?RANDOM|SECONDS|EPOCH.*',
  'PPID|E?UID|BASH.*|SHELLOPTS|FUNCNAME|GROUPS|DIRSTACK|PIPESTATUS|HISTCMD|HISTCONTROL|SHLVL|COLUMNS|LINES',
].join('|')
/** Options that can't be set in a running shell, and one that would write what follows it into the user's history. */
const FIXED = 'history|interactive|monitor|zle|stdin|restricted|privileged|login|single'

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

const ASK_KIND = ` echo "\${BASH_VERSION:+bash}\${ZSH_VERSION:+zsh}"`

/**
 * Takes over the state that was kept. Tells its number, where the shell now stands, and what is different all the same: the
 * names only, values may be secret. All in one line, since the user's own prompt may change variables, and with no word of
 * a `cd` that lists the folder as well.
 */
const TAKE_OVER = [
  ' . "$pl_dir/state" >/dev/null 2>&1; pl_end=$?; ( pl_mask=$(umask); umask 077; pl_list "$pl_at" >|"$pl_dir/new"; ',
  'echo "$pl_end $pl_at $$ $PWD"; cmp -s "$pl_dir/state" "$pl_dir/new" || { diff "$pl_dir/state" "$pl_dir/new" | ',
  String.raw`sed -nE 's/^[-+<>] ?((declare|typeset|export|alias) [^=]*)=.*/\1/p' | sort -u | grep . || echo -; } )`,
].join('')

/** When a process began. Its number may be another's by now. */
const startOf = (processId: string) => `cut -d ' ' -f 22 /proc/${processId}/stat`

/**
 * Two lines: busybox takes none of more than 1,000 bytes. `pl_save` keeps the state in a file and prints the shell's
 * process and folder. What a full disk has cut off never replaces what is complete.
 */
const definitionsOf = (kind: Kind, store = '') =>
  [
    ` pl_own='^(${OWN})$'; pl_tmp=\${TMPDIR:-/tmp}; pl_dir=${store}; [ -O "$pl_dir" ] || ` +
      `mkdir -m 700 "$pl_dir" 2>/dev/null || pl_dir=$(umask 077; mktemp -d "$pl_tmp/pelora-shell.XXXXXX") || pl_dir=${NO_STORE}; find "$pl_tmp" -maxdepth 1 -name "pelora-shell.*" ` +
      `-user "$(id -un)" -mtime +0 -exec rm -rf {} + 2>/dev/null; { ${startOf('$$')} >|"$pl_dir/start"; } 2>/dev/null; echo "$pl_dir"`,
    ` pl_list() { echo "pl_at=$1 # $(id -un)" && echo 'unalias -a' && ${LISTS[kind]} && set +o | grep -vE '${FIXED}' && ` +
      `echo "umask $pl_mask" && echo 'cd "$PWD"'; }; pl_save() ( pl_mask=$(umask); umask 077; pl_list "$1" ` +
      '>|"$pl_dir/new" && mv -f "$pl_dir/new" "$pl_dir/state"; pl_ok=$?; echo "$$ $PWD"; exit $pl_ok )',
  ] as const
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
 * Where a run stands: folder, user, variables, functions, aliases, options. The server's own shell writes it down after
 * each command, so that another login can stand there too, exactly or not at all.
 */
export class ShellState {
  #levels: Level[] = []
  #hasMoved = false
  /** Each state has a number. This is of the last one that a shell was told to write. */
  #serial = 0
  /** Typed, and its state isn't known to be kept. */
  #open: Open | undefined
  /** The folder that the run works in, and what says so on the server. */
  #site = ''
  #mark = ''

  /** Empty until a command has led away from the home folder. */
  get folder(): string {
    return (this.#hasMoved && this.#levels.at(-1)?.folder) || ''
  }

  /** The end of the last command hasn't been taken note of. */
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

  /** For another login: ends what runs in front in the terminal of this one, also where that has no ear for its keys. */
  get endOfForeground(): string {
    const { processId = '', store = NO_STORE } = this.#levels[0] ?? {}
    const shell = processId || 'none'
    const isOurs = `[ "$(${startOf(shell)})" = "$(cat ${store}/start)" ]`
    return `${isOurs} && pl_group=$(cut -d ' ' -f 8 /proc/${shell}/stat) && [ "$pl_group" -gt 1 ] && kill -TERM "-$pl_group"`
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

  /** Before a command is typed. */
  begins(command: string, role: Role): void {
    this.#open = { command, role }
    const level = this.#levels.at(-1)
    if (level?.kind === 'other' && role !== 'ours' && MAY_DEFINE.test(command)) level.definer = command
  }

  /** It was not typed, or the next one is another try at the same and begins where it began. */
  drop(): void {
    this.#open = undefined
  }

  /** After a command has ended. */
  async keep(session: SshSession, command: string): Promise<void> {
    this.#serial += 1
    const end = await ask(session, ` pl_save ${this.#serial}`)
    const inner = end?.status === 127 ? await define(session, command) : undefined
    if (!end || !session.isIdle) return
    this.#open = undefined
    if (inner) {
      this.#levels.push(inner)
      this.#hasMoved = true
      return
    }
    const [, processId, folder = ''] = /^(\d+) (.*)$/m.exec(end.output) ?? []
    // an inner shell was left
    while (processId && this.#levels.length > 1 && this.#levels.at(-1)?.processId !== processId) this.#levels.pop()
    const level = this.#levels.at(-1)
    if (!level) return
    this.#hasMoved ||= folder !== '' && folder !== level.folder
    Object.assign(level, { serial: this.#serial, folder: folder || level.folder })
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
      const taken = await ask(session, TAKE_OVER)
      if (!taken) return undefined
      const [place = '', ...different] = taken.output.split('\n')
      const [, status, at, processId = '', folder = ''] = /^(\d+) (\d+) (\d+) (.*)$/.exec(place) ?? []
      const serial = Number(at)
      // the server has kept it, and the connection was lost before it could say so
      const isNews = serial === this.#serial && serial > old.serial && old === this.#levels.at(-1)
      if (serial !== old.serial && !isNews) return '服务器没有留下原来会话的状态（可能重启过，或磁盘满了）'
      if (status !== '0') return `进不了原来的目录 ${old.folder}`
      if (isNews) this.#open = undefined
      levels.push({ ...level, serial, processId, folder })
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
    // what the lost shell may still write down must not be taken for a state of the new one
    this.#serial += 1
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
  const end = await ask(session, ` command -v ${shellPath(program.text)}`)
  return end?.status === 0 && /^[/.~]/.test(end.output)
}

/** Teaches a shell to keep its state, in the place of the one that it follows. */
async function define(session: SshSession, opener: string | undefined, old?: Level): Promise<Level> {
  const kind = ((await ask(session, ASK_KIND))?.output || 'other') as Kind
  const [makeStore, defineSave] = definitionsOf(kind, old?.store)
  const { output = '' } = (await ask(session, makeStore)) ?? {}
  const store = /^\/[\w./-]+$/.test(output) ? output : NO_STORE
  await ask(session, defineSave)
  if (opener) await ask(session, FORGET_ON_EXIT)
  const kept = old ? undefined : await ask(session, ' pl_save 0')
  const [, processId = '', folder = ''] = /^(\d+) (.*)$/m.exec(kept?.output ?? '') ?? []
  return { opener, kind, store, processId, folder, serial: 0 }
}
