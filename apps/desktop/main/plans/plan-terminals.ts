import { existsSync } from 'node:fs'
import { isOver, type ScheduledPlan, sameFolder, type TaskItem } from '@kelvaron/shared'
import { logOf } from '../kit/log.ts'
import { typedFolder } from '../kit/typed-folder.ts'
import type { Sensing } from '../sensing/sensing.ts'
import type { TaskQueue } from '../tasks/task-queue.ts'
import { withoutUpdate } from '../terminals/agent-command.ts'
import type { TerminalOwner, Terminals } from '../terminals/terminals.ts'
import { normPresetCmd, type PresetMatch } from './plan-preset-match.ts'
import { labelOf } from './plan-rules.ts'

const log = logOf('ScheduledPlans')

export interface PlanTerminalsDeps {
  readonly terminals: Pick<
    Terminals,
    'terminal' | 'shellStreamList' | 'shellStreamIsEnded' | 'shellStreamSpawn' | 'shellStreamKill'
  >
  readonly queue: Pick<TaskQueue, 'taskQueuePeek' | 'taskQueueAgentMissing'>
  readonly sensing: Pick<Sensing, 'agent'>
  readonly projectOf: (cwd: string, command: string) => string | undefined
}

/** In which terminal a plan's agent works: one that is open already, or a new one. */
export class PlanTerminals {
  readonly #deps: PlanTerminalsDeps

  constructor(deps: PlanTerminalsDeps) {
    this.#deps = deps
  }

  /** The saved terminal itself, if it is open. One whose agent was not installed is closed: it may be there by now. */
  saved({ preset }: PresetMatch, command: string): string | undefined {
    const { terminals, queue } = this.#deps
    const open = terminals
      .shellStreamList()
      .find(
        (terminal) =>
          terminal.kind === 'cli' &&
          terminal.presetId === preset.id &&
          normPresetCmd(terminal.meta?.cmd) === normPresetCmd(command) &&
          hasFolder(terminal),
      )?.sessionId
    return open && queue.taskQueueAgentMissing(open) && this.closeUnused(open) ? undefined : open
  }

  /** Its pane is there, also where the terminal was closed for idleness: what its agent has said can still be read. */
  isShown(sessionId: string): boolean {
    const { terminals } = this.#deps
    return terminals.terminal(sessionId).kind !== undefined || terminals.shellStreamIsEnded(sessionId)
  }

  /**
   * What the last run has left, as long as nobody else has used it: else each night would leave one more. After a failure
   * it is closed instead: since then its agent may have been installed, logged in or given another provider.
   */
  left(plan: ScheduledPlan): string | undefined {
    const { lastRun, cli, cwd = '' } = plan
    const { terminals, sensing } = this.#deps
    const sessionId = lastRun?.sessionId ?? ''
    const left = terminals.terminal(sessionId)
    if (
      !lastRun ||
      !left.kind ||
      !hasFolder(left) ||
      normPresetCmd(left.meta?.cmd) !== normPresetCmd(cli?.cmd) ||
      (cwd && !sameFolder(left.cwd, typedFolder(cwd))) ||
      !this.#isFree(plan, sessionId)
    )
      return undefined
    if (lastRun.done >= lastRun.total) return sensing.agent(sessionId).state === 'idle' ? sessionId : undefined
    this.closeUnused(sessionId)
    return undefined
  }

  /** Nobody but the plan has used it. */
  #isFree(plan: ScheduledPlan, sessionId: string): boolean {
    const { terminals, queue, sensing } = this.#deps
    const tasks = queue.taskQueuePeek(sessionId)?.items ?? []
    return (
      sensing.agent(sessionId).isAtRest &&
      terminals.terminal(sessionId).lastUserStdinAt === 0 &&
      tasks.every((task) => task.origin === 'plan' && (isOver(task) || isLeftOver(plan, task)))
    )
  }

  /** Throws with a text for the user. */
  open(plan: ScheduledPlan, match: PresetMatch | undefined, window: TerminalOwner): string {
    const { cwd: wanted = '', cli, name, labelPrefix, idleTimeoutMs, permMode } = plan
    const cwd = typedFolder(wanted)
    if (cwd && !existsSync(cwd)) throw new Error(`目录不存在：${cwd}`)
    const cmd = cli?.cmd ?? ''
    log.info(`为「${name}」打开终端 @ ${cwd || '默认目录'}`)
    const { sessionId, error } = this.#deps.terminals.shellStreamSpawn(window, cwd, {
      kind: 'cli',
      meta: { cmd },
      initialCommand: withoutUpdate(cmd),
      label: (match?.isBound && match.preset.name) || labelPrefix || labelOf(name),
      group: match?.isBound ? match.group : undefined,
      presetId: match?.preset.id,
      projectId: this.#deps.projectOf(cwd, cmd),
      idleTimeoutMs,
      permMode,
      replaces: this.#closedAsIdle(plan),
    })
    if (!sessionId) throw new Error(error)
    return sessionId
  }

  /** The pane of a terminal that was closed for idleness stays, and a plan would leave one more each night. */
  #closedAsIdle(plan: ScheduledPlan): string | undefined {
    const last = plan.lastRun?.sessionId ?? ''
    return this.#deps.terminals.shellStreamIsEnded(last) && this.#isFree(plan, last) ? last : undefined
  }

  /** Unless the user has come to help, as with a login that the agent asked for. Answers whether it is closed. */
  closeUnused(sessionId: string): boolean {
    const { terminals } = this.#deps
    return terminals.terminal(sessionId).lastUserStdinAt === 0 && terminals.shellStreamKill(sessionId)
  }
}

/**
 * What an earlier run of the plan didn't get to, as after a failure or a crash. The next run does it anew. Not what the
 * user is just changing.
 */
export function isLeftOver({ tasks }: ScheduledPlan, { origin, status, title, detail, correction }: TaskItem): boolean {
  const isWaiting = (status === 'queued' || status === 'paused') && !correction
  const isPlanned = () => tasks.some((task) => task.title.trim() === title && task.detail.trim() === detail)
  return origin === 'plan' && isWaiting && isPlanned()
}

/** An agent stays open where its folder was moved or deleted, and would work in a place that nobody sees. */
function hasFolder({ cwd }: { readonly cwd: string }): boolean {
  return !cwd || existsSync(cwd)
}
