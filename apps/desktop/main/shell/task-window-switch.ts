import type { PaneInfo, TaskWindowSessions } from '@kelvaron/shared'
import type { HostWindow } from '../host/host.ts'
import { sendTo } from '../host/send.ts'
import { isShown } from '../host/window-common.ts'
import { logOf } from '../kit/log.ts'
import type { TaskQueue } from '../tasks/task-queue.ts'
import type { Terminals } from '../terminals/terminals.ts'
import type { TaskWindow } from './task-window.ts'

const log = logOf('TaskWindow')

interface TaskWindowSwitchDeps {
  readonly taskWindow: TaskWindow
  readonly mainWindow: () => HostWindow | undefined
  readonly terminals: Pick<Terminals, 'terminal' | 'shellStreamList' | 'shellStreamEndedList' | 'sessionIdentity'>
  readonly queue: Pick<TaskQueue, 'taskQueuePeek'>
}

/** Which agent terminal the task window shows: it follows the main window's selection and steers it in turn. */
export class TaskWindowSwitch {
  readonly #deps: TaskWindowSwitchDeps
  #lastActiveTerminalSid = ''
  /** Picked here, and not yet followed by the main window. */
  #picks: readonly string[] = []

  constructor(deps: TaskWindowSwitchDeps) {
    this.#deps = deps
  }

  sessions(): TaskWindowSessions {
    const current = this.#deps.taskWindow.sessionId
    try {
      const sessions = this.#agentTerminals().map(({ sessionId, meta }) => ({
        sessionId,
        ...this.#deps.terminals.sessionIdentity(sessionId),
        cliCmd: meta?.cmd,
        running: this.#isRunning(sessionId),
      }))
      // one that was closed as idle still stands in front, and whoever opens the panel there means it
      const tabs = [...sessions, ...this.#deps.terminals.shellStreamEndedList()]
      const hasTab = tabs.some((tab) => tab.sessionId === this.#lastActiveTerminalSid)
      return { current, active: hasTab ? this.#lastActiveTerminalSid : '', sessions }
    } catch (error) {
      log.warn('list sessions failed:', error)
      return { current, active: '', sessions: [] }
    }
  }

  /** The user picked a terminal in the task window. */
  select(sessionId: string): { ok: boolean } {
    if (!sessionId) return { ok: false }
    this.#picks = [...this.#picks, sessionId]
    this.#switchTaskqSession(sessionId)
    sendTo(this.#deps.mainWindow(), 'onTermFocusSession', { sessionId })
    return { ok: true }
  }

  /** The user selected an agent's terminal in the main window; telling it back would make the windows chase each other. */
  mainWindowSelected(sessionId: string): void {
    const followed = this.#picks.indexOf(sessionId)
    this.#picks = followed < 0 ? [] : this.#picks.slice(followed + 1)
    // a late answer to an earlier pick: it is about to follow the newer one
    if (this.#picks.length > 0) return
    this.#lastActiveTerminalSid = sessionId
    const { taskWindow } = this.#deps
    if (sessionId !== taskWindow.sessionId && isShown(taskWindow.window)) this.#switchTaskqSession(sessionId)
  }

  #switchTaskqSession(sessionId: string): void {
    const { kind, cwd, meta } = this.#deps.terminals.terminal(sessionId)
    const paneInfo: PaneInfo | undefined = kind && { cwd, cliCmd: meta?.cmd }
    this.#deps.taskWindow.showSession(sessionId, paneInfo)
  }

  #agentTerminals() {
    return this.#deps.terminals.shellStreamList().filter((terminal) => terminal.kind === 'cli')
  }

  #isRunning(sessionId: string): boolean {
    try {
      const queue = this.#deps.queue.taskQueuePeek(sessionId)
      return queue?.status === 'running' || queue?.items.some((item) => item.status === 'executing') === true
    } catch {
      return false // a queue that can't be read is not running, as far as the list is concerned
    }
  }
}
