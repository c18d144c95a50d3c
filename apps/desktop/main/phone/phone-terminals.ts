import {
  commandWithoutKeys,
  cutMiddle,
  nameInPath,
  type Outcome,
  type PhoneHandlers,
  type PhoneRequest,
  sameFolder,
  type TerminalSessionInfo,
  type TerminalSpawnAnswer,
  type TerminalSpawnOptions,
} from '@kelvaron/shared'
import type { Host, HostWindow } from '../host/host.ts'
import { sendToAll } from '../host/send.ts'
import { statsSoon } from '../kit/folder-look.ts'
import { logOf } from '../kit/log.ts'
import { typedFolder } from '../kit/typed-folder.ts'
import type { Sensing } from '../sensing/sensing.ts'
import type { TaskQueue } from '../tasks/task-queue.ts'
import { listDirsForPicker } from '../terminals/dir-browse.ts'
import type { EndedTerminal, Terminals } from '../terminals/terminals.ts'
import { AGENT_SHELL, type CommandShells } from './command-shells.ts'

const log = logOf('BridgeClient')

/** Larger screens than any, and small enough to be kept in memory. */
const LARGEST_SIZE = 1000
/** What a message to the phone has room for, whatever letters it is made of. */
const LONGEST_OUTPUT = 100_000
/** How Windows says that a folder can't be worked in. */
const UNUSABLE_FOLDER = /error code:\s*267/

export interface PhoneTerminalsDeps {
  readonly host: Host
  readonly terminals: Terminals
  readonly shells: CommandShells
  readonly queue: Pick<TaskQueue, 'taskQueueRunCommand'>
  readonly sensing: Pick<Sensing, 'agent'>
  readonly window: () => HostWindow | undefined
  /** Sends the phones what stands in a terminal now. */
  readonly redraw: (sessionId: string) => void
  /** What still waits for an answer. */
  readonly tellQuestions: () => void
  /** Opens a terminal as the pages do. */
  readonly spawn: (
    cwd: string,
    options: TerminalSpawnOptions,
    from: HostWindow,
  ) => TerminalSpawnAnswer | Promise<TerminalSpawnAnswer>
}

export function phoneTerminalHandlers(deps: PhoneTerminalsDeps): PhoneHandlers<'terminals'> {
  const { host, terminals, shells } = deps
  return {
    'term:list': () => {
      // a phone reads it when it comes, and has heard nothing that was asked before; the answer goes first
      setImmediate(deps.tellQuestions)
      return { sessions: listForPhone(terminals, shells) }
    },
    'term:create': (request) => createTerminal(deps, request),
    'term:exec': async ({ sessionId, command }) => {
      const answer = await runCommand(deps, sessionId, command)
      return { ...answer, output: forPhone(answer.output) }
    },
    'term:input': ({ sessionId, data }) => ({ ok: terminals.shellStreamUserInput(sessionId, data) }),
    'term:rename': ({ sessionId, label }) => ({ ok: terminals.shellStreamRename(sessionId, label) }),
    'term:resize': ({ sessionId, cols, rows }) => {
      const isSize = [cols, rows].every((count) => count >= 1 && count <= LARGEST_SIZE)
      if (!isSize) return { ok: false, error: 'invalid size' }
      const ok = terminals.shellStreamResize(sessionId, Math.floor(cols), Math.floor(rows))
      // a phone gives its size when it opens a terminal, and nothing else tells that it has seen none of the output
      if (ok) deps.redraw(sessionId)
      return { ok }
    },
    'term:kill': ({ sessionId }) => {
      // also dismisses the card of a terminal that has ended
      if (!terminals.shellStreamKill(sessionId)) shells.kill(sessionId)
      return { ok: true }
    },
    'term:set-perm-mode': ({ sessionId, mode }) => {
      // nobody can switch off the questions from afar
      const permMode = mode === 'auto' ? 'auto' : 'confirm'
      const ok = terminals.shellStreamSetPermMode(sessionId, permMode)
      if (ok) sendToAll(host, 'onShellPermChanged', { sessionId, permMode })
      return { ok }
    },
    'term:set-idle-timeout': ({ sessionId, idleTimeoutMs }) => ({
      ok: terminals.shellStreamSetIdleTimeout(sessionId, idleTimeoutMs),
    }),
    'fs:dirs': ({ path }) => listDirsForPicker(path),
    'agent:exec': async ({ command }) => {
      const { success: ok, output, error } = await shells.run(AGENT_SHELL, command)
      return { ok, output: forPhone(output), error }
    },
    'agent:chat': () => ({ ok: false, error: '手机对话功能已下线，请在电脑端操作' }),
  }
}

function forPhone(output: string): string {
  return cutMiddle(output, LONGEST_OUTPUT, (hidden) => `\n…（省略 ${hidden} 字）…\n`)
}

interface CommandOutcome extends Outcome {
  readonly sessionId: string
  readonly output: string
}

/** In a terminal, or else in the shell of that name. */
export async function runCommand(
  deps: Pick<PhoneTerminalsDeps, 'terminals' | 'queue' | 'sensing' | 'shells'>,
  sessionId: string,
  command: string,
): Promise<CommandOutcome> {
  const { terminals, queue, shells } = deps
  const { kind } = terminals.terminal(sessionId)
  if (kind === undefined) {
    const { success: ok, output, error } = await shells.run(sessionId, command)
    return { ok, sessionId, output, ...(error !== undefined && { error }) }
  }
  // a line must neither join what its user has begun nor answer an agent's question
  const outcome =
    kind === 'cli' ? await queue.taskQueueRunCommand(sessionId, command) : runLine(deps, sessionId, command)
  return { ...outcome, sessionId, output: outcome.ok ? '命令已发送到桌面终端' : '' }
}

function runLine(
  { terminals, sensing }: Pick<PhoneTerminalsDeps, 'terminals' | 'sensing'>,
  sessionId: string,
  command: string,
): Outcome {
  const terminal = terminals.terminal(sessionId)
  const agent = terminal.agentInFront()
  // Windows names none, but its question can be seen
  const isOpen = agent === 'unknown' ? sensing.agent(sessionId).hasPrompt : agent !== 'no'
  if (isOpen) return { ok: false, error: '终端里开着 CLI，请直接在终端里输入' }
  if (terminal.typedLine.isBegun) {
    return { ok: false, error: '终端里有一行还没发出，请先发出或清掉它' }
  }
  return { ok: terminals.shellStreamRunCommand(sessionId, command) }
}

async function createTerminal(
  { terminals, window: findWindow, spawn }: PhoneTerminalsDeps,
  request: PhoneRequest<'terminals', 'term:create'>,
): Promise<object> {
  const { cwd: given, label, ...options } = request
  const cwd = given.trim()
  const { kind, group } = options
  // not the command, which may hold a password
  const shown = Object.entries({ label, kind, group, cwd })
  log.info(`term:create ${shown.map(([name, value]) => `${name}=${value || '-'}`).join(' ')}`)
  if (cwd && !(await statsSoon(typedFolder(cwd)))) {
    return { ok: false, error: `目录不存在：${cwd}（该预设的目录在这台电脑上不存在）` }
  }
  const window = findWindow()
  if (!window) return { ok: false, error: 'no desktop window available' }
  const closed = closedTerminal(terminals, request)
  const wanted = { ...(kind && options), ...(label && { label }), ...(closed && { replaces: closed, continues: true }) }
  const { error, ...created } = await spawn(cwd, wanted, window)
  if (!created.sessionId) {
    const isUnusable = UNUSABLE_FOLDER.test(error ?? '')
    return { ok: false, error: isUnusable ? `目录不存在或不可用：${cwd || '（未指定）'}` : error || '终端创建失败' }
  }
  const { projectId } = terminals.terminal(created.sessionId)
  return { sessionId: created.sessionId, cwd: created.cwd, label: created.label, ...(projectId && { projectId }) }
}

/**
 * The same agent, which was closed for idleness while its user was away. It goes on with its conversation, as when it is
 * opened again at the desk: the phone has no other way to say so. Whoever has dismissed its card begins anew.
 */
function closedTerminal(
  terminals: Pick<Terminals, 'shellStreamEndedList'>,
  { kind, cwd, label, meta }: PhoneRequest<'terminals', 'term:create'>,
): string | undefined {
  const command = commandWithoutKeys(meta?.cmd ?? '')
  const isSame = (ended: EndedTerminal) =>
    ended.kind === 'cli' &&
    !ended.hidden &&
    ended.label === label &&
    commandWithoutKeys(ended.meta?.cmd ?? '') === command &&
    sameFolder(ended.cwd, typedFolder(cwd.trim()))
  return kind === 'cli' ? terminals.shellStreamEndedList().find(isSame)?.sessionId : undefined
}

/** Live terminals in the order of their tabs, those that were closed for idleness, then the shells without a screen. */
function listForPhone(
  terminals: Pick<Terminals, 'shellStreamList' | 'shellStreamEndedList'>,
  shells: Pick<CommandShells, 'list'>,
): object[] {
  const live = terminals.shellStreamList()
  const ended = terminals.shellStreamEndedList()
  return [
    ...live.filter(({ hidden }) => !hidden).map(liveEntry),
    ...ended.filter(({ hidden }) => !hidden).map(endedEntry),
    ...shellEntries(shells, live),
  ]
}

/** The shells without a screen; one that has a terminal as well is listed as that. */
export function shellEntries(
  shells: Pick<CommandShells, 'list'>,
  terminals: readonly Pick<TerminalSessionInfo, 'sessionId'>[],
): object[] {
  return shells
    .list()
    .filter(({ id }) => !terminals.some(({ sessionId }) => sessionId === id))
    .map(({ id, cwd }) => ({
      ...{ sessionId: id, cwd, label: nameInPath(cwd) || 'mobile', trusted: true, kind: 'mobile' },
    }))
}

function liveEntry(terminal: TerminalSessionInfo): object {
  const { permMode, cols, rows, idleTimeoutMs, cliState, busy } = terminal
  return { ...sharedEntry(terminal), trusted: permMode === 'auto', permMode, cols, rows, idleTimeoutMs, cliState, busy }
}

function endedEntry(terminal: EndedTerminal): object {
  const { reason: endReason, endedAt } = terminal
  return { ...sharedEntry(terminal), trusted: false, ended: true, endReason, endedAt, cliState: 'timeout' }
}

/** JSON leaves out what has no value. */
function sharedEntry(terminal: TerminalSessionInfo | EndedTerminal): object {
  const { sessionId, cwd, kind, meta, createdAt } = terminal
  return {
    ...{ sessionId, cwd, kind, createdAt, label: labelOf(terminal) },
    cliCmd: meta?.cmd ? commandWithoutKeys(meta.cmd) : undefined,
    group: terminal.group || undefined,
    projectId: terminal.projectId || undefined,
    taskSummary: terminal.lastTaskSummary || undefined,
  }
}

export function labelOf({ label, cwd }: { readonly label: string; readonly cwd: string }): string {
  return label || nameInPath(cwd) || 'terminal'
}
