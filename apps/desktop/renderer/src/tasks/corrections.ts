import { type TaskCorrection, type TaskItem, type TaskPatch, textMomentOf } from '@kelvaron/shared'
import { callBridge } from '../base/bridge.ts'
import { LONG_DRAFT, LONG_DRAFT_MS } from '../compose/composer.ts'
import { draftsOwner } from '../compose/own-drafts.ts'

/** Another user has begun to change it: his words wait until he is back, and so does the task. */
export function isOthersEdit({ correction }: TaskItem): boolean {
  return correction?.userId !== undefined && correction.userId !== draftsOwner()
}

/** What stands in the forms of one list and isn't saved yet. The main process keeps it as well: the page may go. */
export class Corrections {
  readonly #sessionId: string
  /** Newer than what the queue says, which isn't sent anew with each key press. */
  readonly #written = new Map<string, TaskCorrection>()
  readonly #told = new Map<string, number>()
  readonly #unsent = new Set<string>()
  #sending: ReturnType<typeof setTimeout> | undefined

  constructor(sessionId: string) {
    this.#sessionId = sessionId
  }

  of(task: TaskItem): TaskCorrection | undefined {
    return this.#written.get(task.id) ?? (isOthersEdit(task) ? undefined : task.correction)
  }

  /** Which of the task's texts its form began with. */
  textAt(task: TaskItem): number {
    return this.of(task)?.textAt ?? textMomentOf(task)
  }

  write(task: TaskItem, patch: TaskPatch): void {
    // with the first change, the queue begins to wait
    const canWait = this.of(task) !== undefined && (patch.detail ?? '').length >= LONG_DRAFT
    this.#written.set(task.id, { ...patch, textAt: this.textAt(task), userId: draftsOwner() })
    this.#unsent.add(task.id)
    if (canWait) this.#sending ??= setTimeout(this.send, LONG_DRAFT_MS)
    else this.send()
  }

  readonly send = (): void => {
    clearTimeout(this.#sending)
    this.#sending = undefined
    for (const id of this.#unsent) void callBridge('taskCorrect', this.#sessionId, id, this.#written.get(id))
    this.#unsent.clear()
  }

  /** What its user wants to save. It replaces only a text that he has seen. */
  toSave(task: TaskItem, patch: TaskPatch): TaskCorrection {
    return { ...patch, textAt: this.#told.get(task.id) ?? this.textAt(task) }
  }

  /** Its user has been told of the text that somebody else has written since. */
  told(task: TaskItem): void {
    this.#told.set(task.id, textMomentOf(task))
  }

  drop({ id }: TaskItem): void {
    for (const kept of [this.#written, this.#told, this.#unsent]) kept.delete(id)
  }
}
