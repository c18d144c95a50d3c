import {
  agentLabel,
  approvingKey,
  type CliPermissionEvent,
  type CliPermRequest,
  cutText,
  inWrittenOrder,
  isRefusing,
  type Outcome,
} from '@kelvaron/shared'
import { DOWN, DOWN_AND_ENTER } from '../agents/screen.ts'
import { steadyNow } from '../kit/clock.ts'
import { logOf } from '../kit/log.ts'
import type { Sensing } from '../sensing/sensing.ts'
import type { Terminals } from '../terminals/terminals.ts'

const log = logOf('CliPerm')

/** A card that nobody answers goes away; the prompt stays in the terminal. */
const CARD_EXPIRY_MS = 120_000
/** How often the screen is looked at for what an arrow key has done. */
const KEY_SETTLE_MS = 250

/** A busy agent shows by then which entry an arrow key has chosen. */
const CHOICE_SHOWS_MS = 15_000

/** In a low pane nobody can tell whether a prompt is still the last one. So many in such quick succession are one that takes no answer. */
const SAME_PROMPTS = 5
const SAME_WITHIN_MS = 3000

const DUMP_AFTER_MS = 3400

const ALREADY_ANSWERED = '这个请求已经处理过了'

export interface PromptRoutingDeps {
  readonly terminals: Pick<Terminals, 'terminal' | 'shellStreamStdin'>
  readonly sensing: Pick<Sensing, 'agent' | 'markCliSessionAnswered' | 'noteCliRefusal' | 'dumpCliSessionScreen'>
  readonly popup: {
    sendPermRequestToPopup(card: CliPermRequest): void
    dropPermRequests(sessionId: string): void
  }
  readonly phone: { sendBridgeEvent(event: Readonly<Record<string, unknown>>): void; isBridgeConnected(): boolean }
  /** A system notification, unless the user sees the question anyway. */
  readonly notifyWhenAway: (title: string, body: string, sessionId: string) => void
  /** That terminal's card is void in every window. */
  readonly expireCard: (sessionId: string) => void
}

/** What the user chose on a card or on the phone. */
interface CliPermDecision {
  readonly sessionId: string
  readonly key: string
  /** The prompt that the card was made for; phones that don't name it mean their newest card. */
  readonly promptId?: string | undefined
}

/** A prompt that was put to the user, as long as it waits in its terminal. */
interface AskedPrompt {
  readonly event: CliPermissionEvent
  /** Runs while this computer shows the card. */
  expiry: NodeJS.Timeout | undefined
  isOnPhone: boolean
}

/**
 * What happens to a prompt that an agent has put on its screen: answered by itself, shown to the user and to the phone,
 * or left alone, as the terminal's mode says. Every key is written for one prompt, and only while that one is open.
 */
export class PromptRouting {
  readonly #deps: PromptRoutingDeps
  /** By terminal. */
  readonly #asked = new Map<string, AskedPrompt>()
  /** What mode `auto` has answered last, by terminal, and how often it came back at once. */
  readonly #approved = new Map<string, { readonly text: string; readonly at: number; readonly times: number }>()

  constructor(deps: PromptRoutingDeps) {
    this.#deps = deps
  }

  dispose(): void {
    for (const { expiry } of this.#asked.values()) clearTimeout(expiry)
    this.#asked.clear()
  }

  dispatch(event: CliPermissionEvent): void {
    const { terminals, sensing } = this.#deps
    const { sessionId, cliKind } = event
    const mode = terminals.terminal(sessionId).permMode
    const { terminalLabel, terminalKind } = this.#describe(event)
    log.info('dispatch', sessionId, `cli=${cliKind}`, `mode=${mode}`, `kind=${terminalKind}`, `term=${terminalLabel}`)
    if (event.notice) {
      if (!this.#staysForEver(event)) this.#dismissNotice(event)
      return
    }
    if (mode === 'off') return
    if (mode === 'auto' && !this.#staysForEver(event)) {
      const key = approvingKey(event)
      log.info(`auto-approve ${sessionId} (${cliKind}) key=${JSON.stringify(key)}`)
      this.#answer(event, key, 'auto')
      later(DUMP_AFTER_MS, () => sensing.dumpCliSessionScreen(sessionId))
      return
    }
    this.presentCliPermRequest(event)
  }

  #staysForEver({ sessionId, promptText: text }: CliPermissionEvent): boolean {
    const at = steadyNow()
    const last = this.#approved.get(sessionId)
    const times = last?.text === text && at - last.at < SAME_WITHIN_MS ? last.times + 1 : 1
    this.#approved.set(sessionId, { text, at, times })
    return times > SAME_PROMPTS
  }

  presentCliPermRequest(event: CliPermissionEvent): void {
    const { popup, phone, notifyWhenAway } = this.#deps
    const { sessionId, promptId, cliKind, promptText } = event
    const before = this.#asked.get(sessionId)
    // a larger pane shows more of a prompt whose card has been sent away
    if (before?.event.promptId === promptId && !before.expiry) return
    const card: CliPermRequest = { ...event, ...this.#describe(event) }
    log.info(`awaiting user decision for ${sessionId} (120s timeout)`)
    clearTimeout(before?.expiry)
    const expiry = later(CARD_EXPIRY_MS, () => {
      this.#withdraw(sessionId)
      log.info(`expired unanswered: ${sessionId}`)
    })
    this.#asked.set(sessionId, { event, expiry, isOnPhone: true })
    try {
      notifyWhenAway(`${agentLabel(cliKind)} 请求权限确认`, cutText(promptText, 120), sessionId)
    } catch {
      // the card tells it as well
    }
    try {
      popup.sendPermRequestToPopup(card)
    } catch (error) {
      log.warn('failed to show popup:', error instanceof Error ? error.message : error)
    }
    const relay = phone.isBridgeConnected() ? 'connected' : 'DISCONNECTED'
    log.info(`pushing to mobile perm:request ${sessionId} bridge=${relay} cli=${cliKind}`)
    this.#sendToPhone(event)
  }

  /** After a lost connection, and for a phone that comes later, also when the card has expired: its prompt still waits. */
  tellPhoneAgain(): void {
    for (const asked of this.#asked.values()) {
      asked.isOnPhone = true
      this.#sendToPhone(asked.event)
    }
  }

  /** Only the terminal can answer it, as its choices are the agent's own. */
  tellOfQuestion(sessionId: string, question: string): void {
    const { terminals, notifyWhenAway } = this.#deps
    const { permMode, label } = terminals.terminal(sessionId)
    if (permMode === 'off') return
    notifyWhenAway(`${label || sessionId.slice(-6)} 等你选择`, cutText(question, 120), sessionId)
  }

  /** The user decided, on a card or on the phone. Also works after the card has expired, while the prompt still waits. */
  resolveCliPerm({ sessionId, key, promptId }: CliPermDecision): Outcome {
    const { event } = this.#asked.get(sessionId) ?? {}
    if (!event || (promptId && promptId !== event.promptId)) return { ok: false, error: ALREADY_ANSWERED }
    if (!event.options.some((option) => option.key === key))
      return { ok: false, error: '这个选项已失效，请到终端里选择' }
    this.#withdraw(sessionId)
    this.#asked.delete(sessionId)
    return this.#answer(event, key, 'user') ? { ok: true } : { ok: false, error: ALREADY_ANSWERED }
  }

  /** The card goes, the prompt stays; the phone can still answer it. */
  dismiss(sessionId: string, promptId: string): void {
    const asked = this.#asked.get(sessionId)
    if (asked?.event.promptId !== promptId) return
    this.#hideCard(sessionId, asked)
  }

  /** Answered in the terminal, or replaced by another question: no card may stand for it any longer. */
  promptGone(sessionId: string, promptId: string): void {
    if (this.#asked.get(sessionId)?.event.promptId !== promptId) return
    this.#withdraw(sessionId)
    this.#asked.delete(sessionId)
  }

  #sendToPhone(event: CliPermissionEvent): void {
    const { sessionId, promptId, cliKind, promptText, options } = event
    this.#deps.phone.sendBridgeEvent({
      type: 'perm:request',
      sessionId,
      promptId,
      cliKind,
      promptText,
      options: options.map(({ label, key }) => ({ label, key })),
      ...this.#describe(event),
    })
  }

  #withdraw(sessionId: string): void {
    const asked = this.#asked.get(sessionId)
    if (!asked) return
    this.#hideCard(sessionId, asked)
    if (asked.isOnPhone) this.#deps.phone.sendBridgeEvent({ type: 'perm:cancel', sessionId })
    asked.isOnPhone = false
  }

  #hideCard(sessionId: string, asked: AskedPrompt): void {
    if (!asked.expiry) return
    clearTimeout(asked.expiry)
    asked.expiry = undefined
    this.#deps.popup.dropPermRequests(sessionId)
    this.#deps.expireCard(sessionId)
  }

  #describe(event: CliPermissionEvent): { terminalLabel: string; terminalKind: string } {
    const { sessionId, cliKind } = event
    const { label, kind } = this.#deps.terminals.terminal(sessionId)
    return { terminalLabel: inWrittenOrder(label || sessionId.slice(-6)), terminalKind: kind ?? cliKind }
  }

  #dismissNotice(event: CliPermissionEvent): void {
    const { sessionId, cliKind } = event
    const key = approvingKey(event)
    log.info(`auto-dismiss notice ${sessionId} (${cliKind}) key=${JSON.stringify(key)}`)
    if (!this.#deps.sensing.agent(sessionId).isPromptOpen(event.promptId)) return
    this.#deps.terminals.shellStreamStdin(sessionId, key, 'closes a notice')
    this.#deps.sensing.markCliSessionAnswered(sessionId)
  }

  /** Tells whether a key for that prompt may still be written: it is open, and the user hasn't typed since. */
  #untilSomebodyElseAnswers({ sessionId, promptId }: CliPermissionEvent): () => boolean {
    const { terminals, sensing } = this.#deps
    const typedAt = terminals.terminal(sessionId).lastUserStdinAt
    return () =>
      terminals.terminal(sessionId).lastUserStdinAt === typedAt && sensing.agent(sessionId).isPromptOpen(promptId)
  }

  /** False: that prompt takes no answer any more, or not now. */
  #answer(event: CliPermissionEvent, key: string, by: 'user' | 'auto'): boolean {
    const { sessionId } = event
    const { terminals, sensing } = this.#deps
    const isOpen = this.#untilSomebodyElseAnswers(event)
    if (!isOpen()) {
      // it may be drawn anew just now, or have got a key in the terminal: if it waits after that, it is asked anew
      sensing.markCliSessionAnswered(sessionId)
      return false
    }
    if (isRefusing(event, key)) sensing.noteCliRefusal(sessionId)
    const isMeant = () => isOpen() && (by === 'user' || terminals.terminal(sessionId).permMode === 'auto')
    if (key === DOWN_AND_ENTER) {
      this.#chooseAndConfirm(event, by, isMeant)
      return true
    }
    // Enter means the first entry: another one may allow everything from then on
    const isElsewhere = key === '\r' && sensing.agent(sessionId).isPromptCursorAway
    terminals.shellStreamStdin(sessionId, isElsewhere ? '1' : key, `answers a prompt (${by})`)
    sensing.markCliSessionAnswered(sessionId)
    return true
  }

  /** Enter would refuse it until the screen shows that its yes is chosen. A second arrow key might lead back. */
  #chooseAndConfirm(event: CliPermissionEvent, by: 'user' | 'auto', isMeant: () => boolean): void {
    const { sessionId } = event
    const { terminals, sensing } = this.#deps
    const isChosen = () => !sensing.agent(sessionId).isPromptCursorAway
    if (!isChosen()) terminals.shellStreamStdin(sessionId, DOWN, `chooses the yes of a prompt (${by})`)
    const until = steadyNow() + CHOICE_SHOWS_MS
    const confirm = () => {
      if (!isMeant()) return
      if (isChosen()) {
        terminals.shellStreamStdin(sessionId, '\r', `answers a prompt (${by})`)
        sensing.markCliSessionAnswered(sessionId)
      } else if (steadyNow() < until) later(KEY_SETTLE_MS, confirm)
      else this.presentCliPermRequest(event)
    }
    later(KEY_SETTLE_MS, confirm)
  }
}

function later(delay: number, action: () => void): NodeJS.Timeout {
  return setTimeout(action, delay).unref()
}
