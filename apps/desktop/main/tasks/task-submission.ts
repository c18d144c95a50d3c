import { steadyNow } from '../kit/clock.ts'
import { logOf } from '../kit/log.ts'
import { stopTask } from './agent-stop.ts'
import { CTRL_C, ENTER, LOOK_MS } from './box-visit.ts'
import type { InputBoxes } from './input-boxes.ts'
import type { PastedText, Place } from './pasted-text.ts'

const log = logOf('TaskQueue')

/** In the form in which agents tell it from Enter. */
const CTRL_ENTER = '\x1b[13;5u'
/**
 * Each follows only where the one before has visibly become a line break. The first Enter may have come too early; where the
 * second one breaks the line as well, its user has bound it so, as many do who write with an input method.
 */
const SENDING_KEYS = [ENTER, ENTER, CTRL_ENTER]

/** Questions at an agent's start take with them what was pasted before. */
const PASTES = 3

/** While something is in the way of a text, it is looked at this often. */
const POSTPONE_MS = 1000

/**
 * For a moment after a paste some agents take Enter for a part of it. That moment is as long as they are slow, so Enter
 * comes after the text has stood in the box for longer than it took to get there.
 */
const SHORTEST_STAND_MS = 600
const LONGEST_STAND_MS = 5000

/** An agent that has taken a prompt shows it by then. */
const ENTER_CHECK_MS = 3500

/** An Enter that hasn't been taken for so long may be lost, which its user can see. */
const SLOW_ENTER_MS = 30_000

/** An agent that hasn't read a text by then is said to be starting. */
const SLOW_READER_MS = 5000

/** The queue that the tasks come from. */
interface TaskSource {
  isRunning(sessionId: string, taskId: string): boolean
  /** Only now can the agent begin: an idle screen a moment later is no end of the task. */
  onEnter(sessionId: string, taskId: string): void
}

/** Brings tasks to their agents, and stops them there. */
export class TaskSubmissions {
  readonly #boxes: InputBoxes
  readonly #source: TaskSource

  constructor(boxes: InputBoxes, source: TaskSource) {
    this.#boxes = boxes
    this.#source = source
  }

  /** From the paste until the agent has the text, or can't be given it: it is `gone`, or has `refused` the text. */
  async send(sessionId: string, taskId: string, prompt: string): Promise<Place> {
    for (let pastes = 0; pastes < PASTES; pastes++) {
      const text = this.#boxes.paste(sessionId, taskId, prompt)
      if (!text) return 'gone'
      const place = await settledPlace(text)
      if (place === 'box') await this.#enter(text)
      this.#boxes.leave(sessionId)
      // the shell has the text at its prompt, one Enter away from running it
      if (place === 'gone') text.press(CTRL_C, 'takes a task out of the shell’s prompt')
      if (place !== 'lost') return place
      log.info(`the text of task ${taskId} was lost (${sessionId})`)
    }
    return 'refused'
  }

  /** Sends what stands in the box, and waits until the agent has taken it. */
  async #enter(text: PastedText): Promise<void> {
    const { sessionId, taskId } = text
    text.noteRead()
    this.#press(text, `sends task ${taskId}`)
    for (;;) {
      await text.pause(ENTER_CHECK_MS)
      const { agent, hasWorked } = text
      const { presence } = agent
      if (presence === 'asleep') continue
      const isOurs = this.#source.isRunning(sessionId, taskId) && !text.hasTyped
      if (hasWorked || !isOurs || presence === 'gone') return
      if (agent.hasDialog) continue
      // some tell when they work, and may only be slow to do so
      const mayBeSlow = hasWorked === false && !text.hasFailed && !text.isLate
      if (text.presses < SENDING_KEYS.length && text.hasBrokenLine) {
        this.#press(text, `sends task ${taskId}, whose Enter was taken for a line break`)
      } else if (!mayBeSlow && !agent.hasUnsentInput) return
    }
  }

  #press(text: PastedText, reason: string): void {
    const key = SENDING_KEYS[text.presses] ?? ENTER
    text.notePress()
    this.#source.onEnter(text.sessionId, text.taskId)
    text.press(key, reason)
  }

  /** Stops the agent's turn, or takes back the text that was not sent yet. */
  interrupt(sessionId: string, taskId: string): void {
    const text = this.#boxes.text(sessionId, taskId)
    this.#boxes.visit(sessionId, (visit) => stopTask(visit, taskId, text))
  }

  /** Whether the agent has begun with the text, as far as can be told. */
  isTaken(sessionId: string, taskId: string): boolean {
    const text = this.#boxes.text(sessionId, taskId)
    return !text || (!text.isUnsent && text.hasWorked !== false)
  }

  /**
   * Why the agent hasn't begun with the text: its user has opened a panel, or has written behind it, or the agent hasn't
   * read it yet, or not its Enter.
   */
  heldBy(sessionId: string, taskId: string): 'panel' | 'letters' | 'start' | 'enter' | undefined {
    const text = this.#boxes.text(sessionId, taskId)
    if (!text) return undefined
    const now = steadyNow()
    if (text.presses > 0) return now - text.pressedAt > SLOW_ENTER_MS && text.isUnsent ? 'enter' : undefined
    if (text.isSent) return undefined
    if (text.agent.hasPanel) return 'panel'
    if (text.hasLetters) return 'letters'
    return now - text.startedAt > SLOW_READER_MS && !text.isRead ? 'start' : undefined
  }
}

/** Where the text has come to. `box`: it has stood there for long enough. */
async function settledPlace(text: PastedText): Promise<Place> {
  let freeSince = text.startedAt
  let stoodSince: number | undefined
  await text.pause(LOOK_MS)
  for (;;) {
    const place = text.look()
    if (place === 'unread') {
      stoodSince = undefined
      await text.pause(LOOK_MS)
    } else if (place === 'blocked') {
      stoodSince = undefined
      await text.pause(POSTPONE_MS)
      freeSince = steadyNow()
    } else if (place === 'box') {
      stoodSince ??= steadyNow()
      const standMs = Math.max(SHORTEST_STAND_MS, 2 * (stoodSince - freeSince))
      if (steadyNow() - stoodSince >= Math.min(LONGEST_STAND_MS, standMs)) return place
      await text.pause(LOOK_MS)
    } else return place
  }
}
