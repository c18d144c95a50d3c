import { shellPath } from '@kelvaron/shared'
import { readShellWords } from '@kelvaron/shared/command-line'
import { leavesShell, mayDefineFunction, mayOpenShell } from './command-rules.ts'
import type { CommandEnd } from './remote-shell.ts'
import { ours } from './remote-shell-text.ts'
import {
  awaitEnd,
  claim,
  endForeground,
  endLine,
  endTails,
  isMachine,
  type Keeper,
  type Kind,
  keepState,
  listensInFront,
  NO_STORE,
  openStore,
  takeOver,
} from './shell-code.ts'
import type { SshSession } from './ssh.ts'
import { lastLines } from './text.ts'
import type { OtherRun } from './transport.ts'

const NOTHING_KEPT = '服务器没有留下原来会话的状态：可能重启过、磁盘满了，或别人在这期间发布过'

/** Slow servers take their time, and a dead line ends by itself. */
const LIMIT_MS = 5 * 60_000

/** The login's own shell, or one that `su` and the like have put in front of it. */
interface Level extends Keeper {
  /** What was typed to get into it. */
  readonly opener: string | undefined
  readonly kind: Kind
  /** Names the machine until it restarts. */
  readonly boot: string
  folder: string
  /** Of the last state that the server has kept; 0 when it could keep none. */
  serial: number
  /** May have defined functions that the shell can't list. */
  definer?: string
}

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
 *
 * Each command `begins`, and is done with `keep`. Where its connection is lost before that, another login asks with
 * `awaitEnd` what became of it, and `bring` leads the next one to where the run stood.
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

  /** 1 in the login's own shell. */
  get depth(): number {
    return Math.max(1, this.#levels.length)
  }

  /** The end of the last command isn't known. */
  get isOpen(): boolean {
    return this.#open !== undefined
  }

  /** For the end of the run: what was kept holds all that the shells held, secrets too. */
  get lastLines(): readonly string[] {
    const [login, ...inner] = this.#levels
    return login ? [...inner.map(() => ' exit'), this.#forget([login])] : []
  }

  /** The same for another login, which can do it only for its own user. */
  get forgetting(): string | undefined {
    return this.#levels.length > 0 ? this.#forget(this.#levels) : undefined
  }

  /** For another login: is it on the machine on which the run works? Nothing where the server doesn't name it. */
  get isSameMachine(): string | undefined {
    const boot = this.#levels[0]?.boot
    return boot ? isMachine(boot) : undefined
  }

  /** Only the login's own shell can be seen from another one. */
  get canAwaitEnd(): boolean {
    return this.#levels.length === 1
  }

  /**
   * From another login: sees the command to its end that was open when the connection was lost, and answers its exit status,
   * or why no login can go on behind it. Nothing: the server doesn't know, or not in time.
   */
  async awaitEnd(session: SshSession, limitMs: number): Promise<number | string | undefined> {
    const [login] = this.#levels
    if (!login) return undefined
    await ask(session, endLine(login))
    const { state, output } = await session.run(awaitEnd(login), limitMs)
    if (state === 'free' && output === '') return NOTHING_KEPT
    const [, serial, status] = /^pl_at=(\d+) pl_was=(\d+)/.exec(output) ?? []
    return login.serial && Number(serial) > login.serial ? Number(status) : undefined
  }

  /** For another login: ends what runs in this one, with the rest of its line. It fails where that does. */
  endForeground(isInterrupted: boolean): string | undefined {
    return this.#levels.length > 0 ? endForeground(this.#levels, isInterrupted) : undefined
  }

  /** For another login: says so where what runs in front keeps the port open. */
  listensInFront(port: string): string | undefined {
    const level = this.#levels.at(-1)
    return level && listensInFront(level, port)
  }

  /** For another login: ends what only shows a log in this one. */
  get endTails(): string | undefined {
    const [login] = this.#levels
    return login && endTails(login)
  }

  #forget(levels: readonly Level[]): string {
    return ` rm -rf ${levels.map(({ store }) => store).join(' ')} ${this.#mark}`.trimEnd()
  }

  /** Leaves a mark for the folder, or answers who else is at work there. */
  async claim(session: SshSession, folder: string, lostAreOver: boolean): Promise<readonly OtherRun[]> {
    const { output = '' } = (await ask(session, claim(folder, this.#mark, lostAreOver))) ?? {}
    const [mark = '', ...others] = output.split('\n')
    if (/^\/[\w./-]+$/.test(mark)) this.#mark = mark
    const runs = others.flatMap((line) => {
      const [, user, seconds, terminal] = /^(\S+) (\d+)(?: (\d+))?$/.exec(line) ?? []
      return user ? [{ user, startedAt: Number(seconds) * 1000, isLeft: terminal === '0' }] : []
    })
    if (runs.length === 0) this.#site = folder
    return runs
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
    if (level?.kind === 'other' && role !== 'ours' && mayDefineFunction(command)) level.definer = command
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
    const isOutside = () => note !== undefined && this.#levels.at(-1)?.processId !== note.processId
    // an inner shell was left, and not one that has ended by itself: what follows is meant for that
    if (leavesShell(command)) while (this.#levels.length > 1 && isOutside()) this.#levels.pop()
    const level = this.#levels.at(-1)
    if (!level || !note || isOutside()) return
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
      const isLast = old === this.#levels.at(-1)
      const problem = old.opener && (await enterAgain(session, old.opener, enter))
      if (problem) return problem
      if (!old.opener && !isBusy) await ask(session, endLine(old))
      const level = await define(session, old.opener, old)
      // for everybody else the run was over with its shell
      const [other] = this.#site && !old.opener ? await this.claim(session, this.#site, false) : []
      const taken = await ask(session, takeOver(old.processId, isLast))
      if (!taken) return undefined
      const { serial, isInFolder, different } = readTaken(taken.output)
      if (other && !isBeside) return `${other.user} 也在往 ${this.#site} 发布，两边的文件会混在一起`
      // the last command has ended, and the connection was lost before the server could say so
      const isNews = isLast && serial > old.serial
      if (!old.serial || (serial !== old.serial && !isNews)) {
        return NOTHING_KEPT
      }
      if (!isInFolder) return `进不了原来的目录 ${old.folder}`
      if (isNews) this.#open = undefined
      levels.push({ ...level, ...session.note })
      if (isBeside) continue
      if (old.definer) return `「${old.definer}」定义的函数带不到新的会话里`
      if (different) return `新的会话和原来的不同：${different}`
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
  const end = session.isIdle ? await session.run(ours(line), LIMIT_MS) : undefined
  return end?.state === 'free' ? end : undefined
}

/** Answers why it isn't possible. */
async function enterAgain(session: SshSession, opener: string, enter: Enter): Promise<string | undefined> {
  const { depth } = session
  const end = await enter(session, opener)
  if (end.state === 'free' && session.depth > depth) return undefined
  return `没能再次进入「${opener}」里的用户或容器${end.output && `（${lastLines(end.output, 1)}）`}`
}

/** What a login has said of the state that it took over (`takeOver`). */
function readTaken(output: string) {
  const [place = '', ...names] = output.split('\n')
  const [, failure, serial] = /^(\d+) (\d+)$/.exec(place) ?? []
  const named = names.filter((name) => name !== '-').join('、') || '选项或函数'
  return { serial: Number(serial), isInFolder: failure === '0', different: names.length > 0 ? named : '' }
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
  const { output = '' } = (await ask(session, openStore(old?.store, opener !== undefined))) ?? {}
  const [, name = '', store = NO_STORE, boot = ''] = /^(\w*):(\/[\w./-]+):([\w-]*)$/.exec(output) ?? []
  const kind = (name || 'other') as Kind
  for (const line of keepState(kind)) await ask(session, line)
  return { opener, kind, store, boot, processId: '', folder: '', serial: 0, ...session.note }
}
