import { cliKeyFromCommand, folderKey, type TaskQueueState, type TerminalSessionInfo } from '@kelvaron/shared'
import { logOf } from '../kit/log.ts'
import type { Terminals } from '../terminals/terminals.ts'
import { recoverFromCliEvents, sanitizeOnResume } from './task-queue-evidence.ts'
import { hold, sortByOrder } from './task-queue-rules.ts'
import type { QueueTable } from './task-queue-table.ts'

const log = logOf('TaskQueue')

/**
 * Names the same terminal across restarts: by its preset, its project or its folder. Terminals that no pane shows belong
 * to the application's own work.
 */
function ownerKeyOf(terminal: TerminalSessionInfo): string | undefined {
  if (terminal.hidden) return undefined
  if (terminal.presetId) return `preset:${terminal.presetId}`
  const command = (terminal.meta?.cmd ?? '').trim().toLowerCase()
  // several agents may work on one project, and none may get the tasks of another
  if (terminal.projectId) return `project:${terminal.projectId}:${cliKeyFromCommand(command) ?? command}`
  const folder = folderKey(terminal.cwd)
  return folder ? `cwd:${terminal.kind}:${command}:${folder}` : undefined
}

/** The name that it had before its user saved it as a preset. Earlier versions named a project without its agent. */
function formerKeyOf(terminal: TerminalSessionInfo): string | undefined {
  if (terminal.kind !== 'cli' || !terminal.projectId) return undefined
  return terminal.presetId ? ownerKeyOf({ ...terminal, presetId: undefined }) : `project:${terminal.projectId}`
}

/**
 * Before the name of a terminal that the application has opened for its own work. Its user may have gone on there: his
 * tasks come back to him, and no others.
 */
const LENT = 'lent:'

/** Every start gives a terminal a new id. This finds the queue that the same terminal left behind. */
export class QueueIdentity {
  readonly #table: QueueTable
  readonly #terminals: Pick<Terminals, 'shellStreamList'>
  readonly #adopting = new Set<string>()
  #hasPresetBinds = false

  constructor(table: QueueTable, terminals: Pick<Terminals, 'shellStreamList'>) {
    this.#table = table
    this.#terminals = terminals
  }

  /** Whether the session has taken over an earlier queue. `replaced`: the terminal that was only started anew. */
  adopt(sessionId: string, { beforeOwnTasks = false, replaced = '' } = {}): boolean {
    if (!sessionId || this.#adopting.has(sessionId)) return false
    this.#adopting.add(sessionId)
    try {
      return this.#adopt(sessionId, beforeOwnTasks, replaced)
    } finally {
      this.#adopting.delete(sessionId)
    }
  }

  #adopt(sessionId: string, beforeOwnTasks: boolean, replaced: string): boolean {
    const live = this.#terminals.shellStreamList()
    const terminal = live.find((info) => info.sessionId === sessionId)
    // it stays what it was, and so does its queue, also that of a plan at work
    if (this.#table.machines.has(replaced)) this.#table.machines.add(sessionId)
    const key = terminal && this.#nameOwner(terminal)
    if (!key) return false
    if (this.#table.peek(sessionId)?.items.length && !beforeOwnTasks) return false

    const liveIds = new Set(live.map((info) => info.sessionId))
    const own = this.#table.peek(replaced)
    const earlier = own?.items.length ? own : this.#leftBehind(terminal, key, liveIds)
    if (!earlier) return false
    this.#takeOver(sessionId, earlier)
    return true
  }

  #nameOwner(terminal: TerminalSessionInfo): string | undefined {
    const { sessionId } = terminal
    const key = ownerKeyOf(terminal)
    if (key) this.#table.setOwner(sessionId, this.#table.machines.has(sessionId) ? LENT + key : key)
    return key
  }

  #leftBehind(terminal: TerminalSessionInfo, key: string, live: ReadonlySet<string>): TaskQueueState | undefined {
    if (this.#table.machines.has(terminal.sessionId)) return undefined
    const newest = (owner: string | undefined) =>
      this.#table
        .states()
        .filter(({ sessionId }) => owner && !live.has(sessionId) && this.#table.owners.get(sessionId) === owner)
        .map((state) => this.#comingBack(state))
        .filter(({ items }) => items.length > 0)
        .toSorted((a, b) => b.updatedAt - a.updatedAt)[0]
    return newest(key) ?? newest(LENT + key) ?? heldBack(newest(formerKeyOf(terminal)))
  }

  /** Without a plan's own tasks, and the notes of what its user typed into that agent. */
  #comingBack(state: TaskQueueState): TaskQueueState {
    if (!this.#table.owners.get(state.sessionId)?.startsWith(LENT)) return state
    return { ...state, items: state.items.filter(({ origin, status }) => origin !== 'plan' && status !== 'logged') }
  }

  #takeOver(sessionId: string, earlier: TaskQueueState): void {
    const now = Date.now()
    const own = this.#table.getQueue(sessionId)
    const taken = { ...own, items: sortByOrder(earlier.items), status: earlier.status }
    const resumed = sanitizeOnResume(recoverFromCliEvents(taken, this.#table.spoolFolder, earlier.sessionId, now), now)
    const state = own.items.length ? putBefore(resumed, own) : resumed
    this.#table.drop(earlier.sessionId)
    this.#table.emit(state)
    const key = this.#table.owners.get(sessionId)
    log.info(
      `会话 ${sessionId} 认领清单（${key}）：${state.items.length} 项，状态 ${state.status}（原 ${earlier.sessionId}）`,
    )
  }

  /** The page remembers the presets of terminals that were closed before queues had owners. */
  applyPresetBinds(binds: Readonly<Record<string, string>>): void {
    this.#hasPresetBinds = true
    const live = new Set(this.#terminals.shellStreamList().map((info) => info.sessionId))
    for (const [sessionId, presetId] of Object.entries(binds)) {
      const needsKey =
        !live.has(sessionId) &&
        !this.#table.owners.has(sessionId) &&
        !this.#table.machines.has(sessionId) &&
        this.#table.peek(sessionId)?.items.length
      if (!needsKey) continue
      this.#table.setOwner(sessionId, `preset:${presetId}`)
      log.info(`旧存档补身份（渲染端绑定表）：${sessionId} → preset:${presetId}`)
    }
  }

  /** Live terminals get their keys, and what nobody can ever ask for again goes. */
  tidyUp(): void {
    const live = new Set<string>()
    for (const terminal of this.#terminals.shellStreamList()) {
      live.add(terminal.sessionId)
      if (!this.#table.owners.has(terminal.sessionId)) this.#nameOwner(terminal)
    }
    for (const state of this.#table.states()) {
      if (!live.has(state.sessionId) && !this.#isWanted(state)) this.#table.drop(state.sessionId)
    }
    for (const sessionId of this.#table.owners.keys()) {
      if (!live.has(sessionId) && !this.#table.peek(sessionId)) this.#table.dropOwner(sessionId)
    }
  }

  #isWanted(state: TaskQueueState): boolean {
    if (!this.#comingBack(state).items.length) return false
    if (this.#table.owners.has(state.sessionId)) return true
    // an old queue may still get its key from the page's table
    return this.#table.stored.has(state.sessionId) && !this.#hasPresetBinds
  }

  /** Queues that could only be read late find the terminals that were opened, and given tasks, meanwhile. */
  adoptForOpenTerminals(): void {
    for (const { sessionId } of this.#terminals.shellStreamList()) this.adopt(sessionId, { beforeOwnTasks: true })
  }
}

/** Another agent of the project may have left it behind, so the user decides whether it goes on here. */
function heldBack(state: TaskQueueState | undefined): TaskQueueState | undefined {
  return state?.status === 'running' ? { ...state, status: 'paused' } : state
}

/** A queue that is at work goes on, but starts nothing that the user had held back. */
function putBefore(earlier: TaskQueueState, own: TaskQueueState): TaskQueueState {
  const isAtWork = own.status !== 'idle'
  const holdsBack = isAtWork && earlier.status !== 'running'
  const earlierItems = holdsBack ? earlier.items.map(hold) : earlier.items
  const items = [...earlierItems, ...sortByOrder(own.items)].map((task, order) => ({ ...task, order }))
  return { ...(isAtWork ? own : earlier), items }
}
