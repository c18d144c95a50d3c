import { makeId, type TaskInput, type TaskQueueNews, type TaskQuote } from '@kelvaron/shared'
import { callBridge } from '../base/bridge.ts'
import { showToast } from '../widgets/toasts.ts'
import { contentOfDraft, loadComposeDraft, saveComposeDraft, takeLeftDraft } from './draft.ts'
import { RichArea } from './rich-area.ts'
import {
  type ComposeContent,
  canSend,
  joinContents,
  NO_CONTENT,
  slashCommandOf,
  taskInputOf,
  textOf,
} from './segments.ts'
import { hideImagePreview } from './TaskImageChip.tsx'

/** Storing a draft with a long paste takes longer than a key press may. */
export const LONG_DRAFT = 20_000
export const LONG_DRAFT_MS = 400

const NOT_SENT = '没有发送成功'

export type SentTask = TaskInput & { readonly id: string }

export interface ComposerEvents {
  readonly onSendable: (sendable: boolean) => void
  /** It is on its way to the engine: its pictures may still be missing. */
  readonly onSent: (task: SentTask) => void
  readonly onAdded: (state: TaskQueueNews) => void
  /** The engine has it, or never will. */
  readonly onSettled: (taskId: string) => void
  readonly onOpenPaste: (text: string) => void
}

/** What is being written for one terminal: kept with every change, and sent as a task or as a command. */
export class Composer {
  readonly #area: RichArea
  readonly #sessionId: string
  #place: string
  readonly #events: ComposerEvents
  #search = Promise.resolve()
  #saving: ReturnType<typeof setTimeout> | undefined
  /** Until the engine has them, tasks that were sent stay part of the draft. */
  #onItsWay: readonly ComposeContent[] = []
  #delivery = Promise.resolve()

  /** `place` names the terminal across its restarts. */
  constructor(root: HTMLElement, sessionId: string, place: string, events: ComposerEvents) {
    this.#sessionId = sessionId
    this.#place = place
    this.#events = events
    this.#area = new RichArea(root, { onChange: () => this.#keep(), onOpenPaste: events.onOpenPaste })
    addEventListener('pagehide', this.#saveNow)
    root.focus()
    const draft = contentOfDraft(loadComposeDraft(sessionId))
    if (canSend(draft)) this.#area.reset(draft)
    else this.#findLeftDraft()
  }

  dispose(): void {
    this.#saveNow()
    removeEventListener('pagehide', this.#saveNow)
    this.#area.dispose()
  }

  insertQuote(quote: TaskQuote): void {
    this.#area.insertQuote(quote)
  }

  /** A terminal may get its name and group only after its start. */
  setPlace(place: string): void {
    if (place === this.#place) return
    this.#place = place
    if (canSend(this.#area.read())) this.#keep()
    else this.#findLeftDraft()
  }

  /** The box is free at once: what is typed from now on belongs to the next task, and a second press finds nothing. */
  send(): void {
    const written = this.#area.read()
    if (!canSend(written) && !this.#area.isSavingFiles()) return
    const whole = this.#area.readWhole()
    hideImagePreview()
    this.#onItsWay = [...this.#onItsWay, written]
    const id = makeId('t', 4)
    // A text that only looked like a command would otherwise be gone.
    if (slashCommandOf(written)) this.#area.clear()
    else {
      this.#area.reset(NO_CONTENT)
      if (canSend(written)) this.#events.onSent({ ...taskInputOf(written), id })
    }
    this.#delivery = this.#delivery.then(async () => {
      const content = await whole
      // files that can't be kept have told so
      const failure = canSend(content) ? await this.#deliver(content, id) : undefined
      this.#events.onSettled(id)
      this.#onItsWay = this.#onItsWay.filter((sent) => sent !== written)
      if (!failure) this.#keep()
      else {
        await this.#area.filesSaved()
        this.#area.replace(joinContents(content, this.#area.read()))
        showToast(`${failure}，内容已放回输入框`, 'bad')
      }
    })
  }

  /** A command that the terminal refuses is left in the box. */
  async runCommand(command: string): Promise<void> {
    const answer = await callBridge('taskRunCommand', this.#sessionId, command)
    if (answer?.ok) return
    this.#area.appendLine(command)
    if (answer?.error) showToast(`${answer.error}，命令已放进输入框`, 'bad')
  }

  /** Answers why it could not be sent. A command for a terminal that is gone becomes a task. */
  async #deliver(content: ComposeContent, id: string): Promise<string | undefined> {
    const command = slashCommandOf(content)
    if (command) {
      const answer = await callBridge('taskRunCommand', this.#sessionId, command)
      if (!answer) return NOT_SENT
      if (answer.ok || answer.error) return answer.error
    }
    const state = await callBridge('taskAdd', this.#sessionId, { ...taskInputOf(content), id })
    if (state) this.#events.onAdded(state)
    return state ? undefined : NOT_SENT
  }

  #keep(): void {
    const content = this.#area.read()
    this.#events.onSendable(canSend(content))
    if (textOf(content.segs).length < LONG_DRAFT) this.#save(content)
    else this.#saving ??= setTimeout(this.#saveNow, LONG_DRAFT_MS)
  }

  #saveNow = (): void => {
    if (this.#saving) this.#save(this.#area.read())
  }

  #save(content: ComposeContent): void {
    clearTimeout(this.#saving)
    this.#saving = undefined
    saveComposeDraft(this.#sessionId, [...this.#onItsWay, content].reduce(joinContents), this.#place)
  }

  /** One search after the other, and only for an empty box: what is found must not come twice. */
  #findLeftDraft(): void {
    this.#search = this.#search.then(async () => {
      if (this.#onItsWay.length > 0 || canSend(this.#area.read())) return
      const draft = await takeLeftDraft(this.#sessionId, this.#place)
      await this.#area.filesSaved()
      // It goes before whatever was typed since.
      if (draft) this.#area.reset(joinContents(contentOfDraft(draft), this.#area.read()))
    })
  }
}
