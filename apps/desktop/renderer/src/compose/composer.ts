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

/** What one terminal's box has sent and the engine hasn't got yet. The list may show another terminal meanwhile. */
interface Outbox {
  /** These stay part of the draft. */
  contents: readonly ComposeContent[]
  delivery: Promise<void>
  /** The newest of this terminal. What can't be sent comes back there. */
  composer: Composer
}

const outboxes = new Map<string, Outbox>()

/** They went while a file in them was still being kept. */
const unfinished = new Map<string, Composer>()

/** What is being written for one terminal: kept with every change, and sent as a task or as a command. */
export class Composer {
  readonly #area: RichArea
  readonly #sessionId: string
  #place: string
  readonly #events: ComposerEvents
  #search = Promise.resolve()
  #saving: ReturnType<typeof setTimeout> | undefined

  /** `place` names the terminal across its restarts. */
  constructor(root: HTMLElement, sessionId: string, place: string, events: ComposerEvents) {
    this.#sessionId = sessionId
    this.#place = place
    this.#events = events
    this.#area = new RichArea(root, { onChange: () => this.#keep(), onOpenPaste: events.onOpenPaste })
    addEventListener('pagehide', this.#saveNow)
    root.focus()
    const outbox = outboxes.get(sessionId)
    const before = unfinished.get(sessionId)
    const draft = outbox ? outbox.composer.#area.read() : contentOfDraft(loadComposeDraft(sessionId))
    if (outbox) outbox.composer = this
    if (before) this.#search = this.#takeFrom(before)
    else if (canSend(draft)) this.#area.reset(draft)
    else this.#findLeftDraft()
  }

  dispose(): void {
    this.#saveNow()
    removeEventListener('pagehide', this.#saveNow)
    this.#area.dispose()
    if (!this.#area.isSavingFiles()) return
    unfinished.set(this.#sessionId, this)
    void this.#area.filesSaved().then(() => unfinished.delete(this.#sessionId))
  }

  async #takeFrom(before: Composer): Promise<void> {
    await before.#area.filesSaved()
    this.#area.reset(joinContents(before.#area.read(), this.#area.read()))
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
    const outbox = outboxes.get(this.#sessionId) ?? { contents: [], delivery: Promise.resolve(), composer: this }
    outboxes.set(this.#sessionId, outbox)
    outbox.contents = [...outbox.contents, written]
    const id = makeId('t', 4)
    // A text that only looked like a command would otherwise be gone.
    if (slashCommandOf(written)) this.#area.clear()
    else {
      this.#area.reset(NO_CONTENT)
      if (canSend(written)) this.#events.onSent({ ...taskInputOf(written), id })
    }
    outbox.delivery = outbox.delivery.then(async () => {
      const content = await whole
      // files that can't be kept have told so
      const failure = canSend(content) ? await this.#deliver(content, id) : undefined
      this.#events.onSettled(id)
      outbox.contents = outbox.contents.filter((sent) => sent !== written)
      if (outbox.contents.length === 0) outboxes.delete(this.#sessionId)
      if (failure) await outbox.composer.#putBack(content, failure)
      else outbox.composer.#keep()
    })
  }

  async #putBack(content: ComposeContent, failure: string): Promise<void> {
    await this.#area.filesSaved()
    this.#area.replace(joinContents(content, this.#area.read()))
    showToast(`${failure}，内容已放回输入框`, 'bad')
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
    const onItsWay = outboxes.get(this.#sessionId)?.contents ?? []
    saveComposeDraft(this.#sessionId, [...onItsWay, content].reduce(joinContents), this.#place)
  }

  /** One search after the other, and only for an empty box: what is found must not come twice. */
  #findLeftDraft(): void {
    this.#search = this.#search.then(async () => {
      if (outboxes.has(this.#sessionId) || canSend(this.#area.read())) return
      const draft = await takeLeftDraft(this.#sessionId, this.#place)
      await this.#area.filesSaved()
      // It goes before whatever was typed since.
      if (draft) this.#area.reset(joinContents(contentOfDraft(draft), this.#area.read()))
    })
  }
}
