import { readShellWords, shellPath } from '@kelvaron/shared'
import type { CommandEnd } from './remote-shell.ts'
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
  /** What was typed that others may need, but for moves to another folder, each with the number of its state. */
  prepared: readonly { readonly command: string; readonly serial: number }[]
  folder: string
  /** The last command whose state the server was told to keep, and its number. */
  command: string
  serial: number
}

/** Variables that belong to one login, or are different each time. */
const OWN = [
  'SSH_.*|XDG_SESSION_ID|TTY|PS[12]|RPS1|R?PROMPT|PROMPT_COMMAND|OLDPWD|_|pl.*|LINENO|S?RANDOM|SECONDS|EPOCH.*',
  'PPID|E?UID|BASH.*|SHELLOPTS|FUNCNAME|GROUPS|DIRSTACK|PIPESTATUS|HISTCMD|HISTCONTROL|SHLVL|COLUMNS|LINES',
].join('|')
/** Options that can't be set in a running shell, and one that would write what follows it into the user's history. */
const FIXED = 'history|interactive|monitor|zle|stdin|restricted|privileged|login|single'

const ZSH_VARIABLES =
  `for pl in \${(ko)parameters}; do [[ $parameters[$pl] = *(readonly|hideval)* || ( $parameters[$pl] = *special* && ` +
  '$parameters[$pl] != *export* ) ]] || print -r -- $pl; done | grep -vE $pl_own | while read -r pl; do typeset -p $pl; done'

/** Commands that print the state as commands. Aliases come last, or they would change the functions. */
const LISTS = {
  bash: 'declare -f && declare -p $(compgen -v | grep -vE "$pl_own") && shopt -p && alias -p',
  zsh: `functions | grep -v '^.# undefined$' && eval '${ZSH_VARIABLES}' && alias -L`,
  other: `(unset $(set | sed -n 's/=.*//p' | grep -E "$pl_own") && set && export -p) && alias | sed 's/^/alias /'`,
}
type Kind = keyof typeof LISTS

/** Nobody can write there. */
const NO_STORE = '/proc/none'

const ASK_KIND = ` echo "\${BASH_VERSION:+bash}\${ZSH_VERSION:+zsh}"`

/** Tells whether the state that was read is what the shell has now: of what differs the names only, values may be secret. */
const COMPARE = [
  ` ( pl_mask=$(umask); umask 077; pl_list "$pl_at" >|"$pl_dir/new"; echo "$$ $PWD"; cd "$pl_dir"; cmp -s state new`,
  String.raw` || { diff state new | sed -nE 's/^[-+<>] ?((declare|typeset|export|alias) [^=]*)=.*/\1/p' | sort -u | grep . || echo -; } )`,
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

const DEFINES = /^\s*(?:function\s+[\w-]+|[\w-]+\s*\(\s*\))/
const READS_FILE = /(?:^|[;&|]\s*)(?:\.|source|eval)\s/
/** Commands that prepare the shell for the next ones. Of one that was cut off nobody knows how far it has got. */
const PREPARES =
  /(?:^|[;&|({\s])(?:(?:cd|pushd|popd|source|\.|eval|export|declare|read|set|unset|alias|nvm|conda|su|exec)(?:\s|$)|\w+\+?=)/
/** `MODE=test ./start.sh` sets it for that program only. */
const FOR_ONE_PROGRAM = /^(?:\w+=(?:'[^']*'|"[^"]*"|[^\s'"`;&|(\\])*\s+)+(?=[\w./~-]+(?:\s|$))/

/** A command that can be done again without asking. */
const ONLY_MOVES = /^\s*cd\s[^;&|`$()]*$/
const MOVES = /(^|[;&|]\s*)cd\s[^;&|]*/g
/** These do the same each time, the first ones in the same folder. */
const REPEATABLE = /^(?:(?:cd|\.|source|nvm|conda|export|unset|alias)\s|\w+=)/
const REPEATABLE_ANYWHERE = /^(?:(?:(?:\.|source)\s+[~/]|(?:export|unset|alias)\s)|\w+=)/

/** What prepares the shell in these commands, to be typed again. Undefined: only the user can tell how. */
function preparationsIn(commands: readonly string[], repeatable: RegExp): readonly string[] | undefined {
  const parts = commands.flatMap((command) => command.split(/&&|;/))
  const preparing = parts.map((part) => part.trim().replace(FOR_ONE_PROGRAM, '')).filter((part) => PREPARES.test(part))
  const isPlain = (part: string) => readShellWords(part)?.every(({ isLiteral }) => isLiteral)
  return preparing.every((part) => repeatable.test(part) && isPlain(part)) ? preparing : undefined
}

/** Why a fresh login isn't where the run stands. */
export interface Gap {
  readonly problems: readonly string[]
  /** The run's own user or folder can't be entered, so that no command may be typed. */
  readonly isElsewhere?: boolean
  /** What the next command may need is missing: without it, that could hit other files. */
  readonly isOpen?: boolean
  /** Closes it. */
  readonly draft?: string
}

/** Types what leads into another shell, and sees to what that asks. */
export type Enter = (session: SshSession, opener: string) => Promise<CommandEnd>

/**
 * Where a run stands: folder, user, variables, functions, aliases, options. The server's own shell writes it down after
 * each command, and any other login can take it over.
 */
export class ShellState {
  #levels: Level[] = []
  #hasMoved = false
  /** Each state has a number. This is of the last one that a shell was told to write. */
  #serial = 0
  /** Typed, and its state isn't known to be kept. */
  #open: string | undefined
  #isOurs = false
  /** It has ended, so that it can be typed again. */
  #lost: string | undefined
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
    const { output } = await session.run(claimOf(folder, this.#mark), LIMIT_MS)
    const [mark = '', ...others] = output.split('\n')
    if (/^\/[\w./-]+$/.test(mark)) this.#mark = mark
    return others.flatMap((line) => {
      const [, user, seconds] = /^(\S+) (\d+)$/.exec(line) ?? []
      return user ? [{ user, startedAt: Number(seconds) * 1000 }] : []
    })
  }

  /** Before a command is typed. One of `ours` prepares nothing for those that follow. */
  begins(command: string, isOurs: boolean): void {
    this.#open = command
    this.#isOurs = isOurs
    this.#lost = undefined
  }

  /** After a command has ended. */
  async keep(session: SshSession, command: string): Promise<void> {
    this.#serial += 1
    const serial = this.#serial
    const isOurs = this.#isOurs && this.#open === command
    this.#lost = command
    const end = await session.run(` pl_save ${serial}`, LIMIT_MS)
    if (end.state !== 'free') return
    this.#open = this.#lost = undefined
    if (end.status === 127) {
      this.#levels.push(await define(session, command))
      this.#hasMoved = true
      return
    }
    const { processId, folder } = placeIn(end)
    // an inner shell was left
    while (processId && this.#levels.length > 1 && this.#levels.at(-1)?.processId !== processId) this.#levels.pop()
    const level = this.#levels.at(-1)
    if (!level) return
    this.#hasMoved ||= folder !== '' && folder !== level.folder
    Object.assign(level, { command, serial, folder: folder || level.folder })
    const rest = command.replace(MOVES, '$1')
    const isPlain = isOurs || preparationsIn([rest], REPEATABLE_ANYWHERE)?.length === 0
    if (DEFINES.test(rest) || READS_FILE.test(rest) || !isPlain)
      level.prepared = [...level.prepared, { command: rest, serial }]
  }

  /**
   * Brings a fresh login to where the run stands. Answers why it isn't quite there: then nothing may be typed before the
   * user has agreed. `next` is what will be typed. `isBusy`: the old shell still runs its last command.
   */
  async bring(session: SshSession, next: string, isBusy: boolean, enter: Enter): Promise<Gap | undefined> {
    if (this.#levels.length === 0) {
      const login = await define(session, undefined)
      // nothing has run yet, so the next login needs nothing of one that was cut off
      if (!session.isGone) this.#levels = [login]
      return undefined
    }
    const levels: Level[] = []
    const problems: string[] = []
    let missing: readonly string[] = []
    for (const old of this.#levels) {
      const { depth } = session
      if (old.opener) {
        const end = await enter(session, old.opener)
        if (end.state !== 'free' || session.depth <= depth) {
          const why = end.output && `：${lastLines(end.output, 1)}`
          return { isElsewhere: true, problems: [`没能再次进入「${old.opener}」里的用户或容器${why}`] }
        }
      }
      const level = await define(session, old.opener, old)
      // for everybody else the run was over with its shell
      const others = this.#site && !old.opener ? await this.claim(session, this.#site) : []
      problems.push(...others.map(({ user }) => `${user} 也在往 ${this.#site} 发布，两边的文件可能混在一起`))
      const restored = await restore(session, old, level)
      if (!restored) return { isElsewhere: true, problems: [`进不了原来的目录 ${old.folder}`] }
      const { at, place } = restored
      problems.push(...restored.problems)
      missing = restored.missing
      // only the innermost shell can still be told
      if (missing.length > 0 && old !== this.#levels.at(-1)) return { isElsewhere: true, problems }
      // the server has kept it, and the connection was lost before it could say so
      if (at === this.#serial && at > old.serial) this.#open = this.#lost = undefined
      const { kind, store } = level
      const serial = Math.max(at, old.serial)
      levels.push({ ...old, kind, store, serial, ...place, folder: place.folder || old.folder })
    }
    // what the lost shell may still write down must not be taken for a state of the new one
    this.#serial += 1
    const last = levels.at(-1)
    const folder = isBusy && last ? await folderOf(session, this.#levels.at(-1)) : ''
    if (last && folder) {
      this.#hasMoved ||= folder !== last.folder
      last.folder = folder
    }
    this.#levels = levels
    if (this.#lost && ONLY_MOVES.test(this.#lost) && problems.length === 0) {
      const end = await session.run(this.#lost, LIMIT_MS)
      if (end.state === 'free' && end.status === 0) await this.keep(session, this.#lost)
    }
    const open = (!this.#isOurs && this.#open !== next && this.#open) || ''
    const cut = preparationsIn([folder ? open.replace(MOVES, '$1') : open], REPEATABLE)
    if (cut?.length !== 0) {
      const how = this.#lost ? '执行完时连接断了' : '没有执行完'
      problems.push(`「${open}」${how}：它要改变的目录、变量或用户不在新会话里`)
    }
    if (problems.length === 0) return undefined
    const again = preparationsIn(missing, REPEATABLE_ANYWHERE)
    const draft = cut && again && [...again, ...cut].join(' && ')
    return { problems, isOpen: missing.length > 0 || cut?.length !== 0, ...(draft && { draft }) }
  }
}

const placeIn = ({ output }: CommandEnd) => {
  const [, processId = '', folder = ''] = /^(\d+) (.*)$/m.exec(output) ?? []
  return { processId, folder }
}

/** Teaches a shell to keep its state, in the place of the one that it follows. */
async function define(session: SshSession, opener: string | undefined, old?: Level): Promise<Level> {
  const kind = ((await session.run(ASK_KIND, LIMIT_MS)).output || 'other') as Kind
  const [makeStore, defineSave] = definitionsOf(kind, old?.store)
  const { output } = await session.run(makeStore, LIMIT_MS)
  const store = /^\/[\w./-]+$/.test(output) ? output : NO_STORE
  await session.run(defineSave, LIMIT_MS)
  if (opener) await session.run(FORGET_ON_EXIT, LIMIT_MS)
  const place = old ? { processId: '', folder: '' } : placeIn(await session.run(' pl_save 0', LIMIT_MS))
  return { opener, kind, store, ...place, prepared: [], command: opener ?? '', serial: 0 }
}

/** `cd app && ./run.sh` has led on, and on Linux it can be seen where to. */
async function folderOf(session: SshSession, old: Level | undefined): Promise<string> {
  const end = await session.run(` cd "$(readlink /proc/${old?.processId}/cwd)" 2>/dev/null && pwd`, LIMIT_MS)
  return end.state === 'free' && end.status === 0 && end.output.startsWith('/') ? end.output : ''
}

/** A variable that is gone is not an empty one. What draws the user's own prompt may fail at that, before ours is there. */
const STRICT =
  ` pl_hook=; [ "\${ZSH_VERSION-}" ] && eval 'precmd() { :; }; preexec() { :; }; precmd_functions=(pl_ps) preexec_functions=()'; ` +
  'set -u'

/** Answers nothing when the old folder can't be entered. */
async function restore(session: SshSession, old: Level, { kind, store }: Level) {
  const read = await session.run(
    ` . ${store}/state 2>/dev/null; echo "$? \${pl_at--1}"; case $- in *u*) pl_hook=;; esac`,
    LIMIT_MS,
  )
  const [, status = 0, at = -1] = (/^(\d+) (\d+)$/m.exec(read.output) ?? []).map(Number)
  const isKept = at >= old.serial
  const back = isKept ? { status } : await session.run(`${STRICT}; cd ${shellPath(old.folder || '~')}`, LIMIT_MS)
  if (!('status' in back) || back.status !== 0) return undefined
  const isLost = ({ serial }: Level['prepared'][number]) => serial > at
  const functions = old.prepared.filter((line) => DEFINES.test(line.command) && (kind === 'other' || isLost(line)))
  for (const { command } of functions) await session.run(command, LIMIT_MS)
  const missing = old.prepared
    .filter((line) => isLost(line) && !DEFINES.test(line.command))
    .map(({ command }) => command)
  const problems = missing.map((command) => `服务器没有留下「${command}」准备的变量和环境（可能重启过，或磁盘满了）`)
  if (!isKept) return { at, place: placeIn(await session.run(' echo "$$ $PWD"', LIMIT_MS)), problems, missing }
  // dash and busybox can't list their functions
  const files = kind === 'other' ? old.prepared.filter(({ command }) => READS_FILE.test(command)) : []
  problems.push(...files.map(({ command }) => `「${command}」定义的函数不在新会话里`))
  const compared = await session.run(COMPARE, LIMIT_MS)
  const [, ...different] = compared.output.split('\n').filter(Boolean)
  if (different.length > 0) {
    const names = different.filter((name) => name !== '-').join('、') || '选项、函数或目录'
    problems.push(`和原来的会话不同：${names}`)
  }
  return { at, place: placeIn(compared), problems, missing }
}
