import { steadyNow } from '../kit/clock.ts'
import { type BoxVisit, KEY_CHECK_MS, LOOK_MS } from './box-visit.ts'
import type { PastedText } from './pasted-text.ts'
import { isFromPrompt } from './task-prompt.ts'

const ESCAPE = '\x1b'

/** A turn that has just begun may miss the first Esc. */
const STOP_RETRIES = 2

/** `text`: as long as it is on its way. */
export async function stopTask(visit: BoxVisit, taskId: string, text: PastedText | undefined): Promise<void> {
  const reason = `stops task ${taskId}`
  if (text && !text.isSent) return takeBack(visit, text, reason)
  const { hasUnsentInput, boxText } = visit.agent
  // the agent rests, as a build still runs, and its user has begun his next message
  if (!text && hasUnsentInput && !isFromPrompt(boxText)) return
  return stopAgent(visit, text, reason)
}

/**
 * Takes back a text that wasn't sent yet. A key that the agent reads only later would answer whatever it asks until then: the
 * text has to be there first.
 */
async function takeBack(visit: BoxVisit, text: PastedText, reason: string): Promise<void> {
  for (;;) {
    const { presence, hasDialog } = visit.agent
    const isThere = presence === 'gone' || (!hasDialog && text.isRead)
    if (presence !== 'asleep') {
      if (isThere) return visit.clearBox(reason)
      if (visit.isLate) return
    }
    await visit.pause(LOOK_MS)
  }
}

/** Stops an agent that has the text, or is yet to read the Enter that has sent it. */
async function stopAgent(visit: BoxVisit, text: PastedText | undefined, reason: string): Promise<void> {
  // what stands in the box is no longer the task's text
  const isUsers = text?.hasTyped === true
  for (;;) {
    const { presence, hasDialog, hasUnsentInput } = visit.agent
    const isInBox = !hasDialog && !isUsers && hasUnsentInput
    const isUnread = isInBox && !text?.hasBrokenLine
    if (presence !== 'asleep' && (presence === 'gone' || !isUnread || visit.isLate)) {
      // two Esc in a waiting agent, or Ctrl+C in a working one, open menus
      if (isInBox) return visit.clearBox(reason)
      // a shell would take Esc for the beginning of what the user types next
      return presence === 'gone' ? undefined : endTurn(visit, reason)
    }
    await visit.pause(LOOK_MS)
  }
}

/** An agent that has drawn after each of two looks has read its keys, and missed this one. */
async function endTurn(visit: BoxVisit, reason: string): Promise<void> {
  visit.press(ESCAPE, reason)
  let lookedAt = Number.POSITIVE_INFINITY
  let drawings = 0
  let retries = 0
  for (;;) {
    await visit.pause(KEY_CHECK_MS)
    const { agent } = visit
    const isAtWork = agent.state === 'busy' || agent.hasDialog
    if (!isAtWork || agent.presence === 'gone' || visit.hasTyped || retries === STOP_RETRIES) return
    drawings = agent.hasDrawnSince(lookedAt) ? drawings + 1 : 0
    lookedAt = steadyNow()
    if (drawings < 2) continue
    visit.press(ESCAPE, `${reason}, still at work`)
    drawings = 0
    retries++
  }
}
