import { type CliPermissionEvent, type CliPermRequest, cutText } from '@kelvaron/shared'
import type { Sensing } from '../sensing/sensing.ts'
import type { Terminals } from '../terminals/terminals.ts'

/** A card that nobody answers goes away; the prompt stays in the terminal. */
const CARD_EXPIRY_MS = 120_000
const NOTICE_RETRY_MS = 1500
const NOTICE_RETRIES = 2
/** An agent takes a digit at once or waits for Enter; after this long its screen tells which. */
const KEY_SETTLE_MS = 250

/** Keys that confirm in one agent or another. Never an arrow: the cursor rests on Yes. */
const APPROVE_KEY_CANDIDATES = ['1\r', '\r', '1', '\n'] as const
/** What the approving options of all prompts send. */
const APPROVING_KEYS = new Set(['\r', 'y', '1', '2', '1\r', '2\r'])

const RETRY_TIMES_MS = [1000, 1700, 2400, 3100] as const
const FLUSHES = [
  { at: 600, tag: 't+600ms' },
  { at: 3200, tag: 't+3200ms' },
] as const
const EXHAUSTED_CHECK_MS = 3900
const EXHAUSTED_CONFIRM_MS = 1000
const DUMP_AFTER_MS = 3400

export interface PromptRoutingDeps {
  readonly terminals: Pick<
    Terminals,
    'shellStreamList' | 'shellStreamGetPermMode' | 'shellStreamGetKind' | 'shellStreamResize' | 'shellStreamStdin'
  >
  readonly sensing: Pick<
    Sensing,
    'isCliPromptPending' | 'isCliNoticePending' | 'promptSignature' | 'markCliSessionAnswered' | 'dumpCliSessionScreen'
  >
  readonly popup: {
    sendPermRequestToPopup(card: CliPermRequest): void
    dropPermRequests(sessionId: string): void
  }
  readonly phone: { sendBridgeEvent(event: Readonly<Record<string, unknown>>): void; isBridgeConnected(): boolean }
  /** A system notification, unless the user is looking at the main window. */
  readonly notifyWhenAway: (title: string, body: string) => void
  /** That terminal's card is void in every window. */
  readonly expireCard: (sessionId: string) => void
}

/**
 * What happens to a prompt that an agent has put on its screen: answered by itself, shown to the user and to the phone,
 * or left alone, as the terminal's mode says. No key is ever written for a prompt that is not on the screen any more.
 */
export class PromptRouting {
  readonly #deps: PromptRoutingDeps
  /** The terminals whose card waits for a decision, with the timers that expire them. */
  readonly #pendingCliPerms = new Map<string, NodeJS.Timeout>()
  /** Counts the prompts of each terminal: a new one ends the retries meant for the one before. */
  readonly #promptCounts = new Map<string, number>()

  constructor(deps: PromptRoutingDeps) {
    this.#deps = deps
  }

  isPending(sessionId: string): boolean {
    return this.#pendingCliPerms.has(sessionId)
  }

  dispose(): void {
    for (const timer of this.#pendingCliPerms.values()) clearTimeout(timer)
    this.#pendingCliPerms.clear()
  }

  dispatch(event: CliPermissionEvent): void {
    const { terminals, sensing } = this.#deps
    const { sessionId, cliKind } = event
    this.#promptCounts.set(sessionId, this.#promptCount(sessionId) + 1)
    const mode = terminals.shellStreamGetPermMode(sessionId)
    const { terminalLabel, terminalKind } = this.#describe(event)
    console.log(
      '[CliPerm] dispatch',
      sessionId,
      `cli=${cliKind}`,
      `mode=${mode}`,
      `kind=${terminalKind}`,
      `term=${terminalLabel}`,
    )
    if (event.notice) {
      this.#dismissNotice(event)
      return
    }
    if (mode === 'off') return
    if (mode === 'auto') {
      const key = event.options[0]?.key ?? 'y'
      console.log(
        `[CliPerm] auto-approve ${sessionId} (${cliKind}) key=${JSON.stringify(key)} :: ${excerpt(event, 160)}`,
      )
      this.#writeAnswer(sessionId, key)
      sensing.markCliSessionAnswered(sessionId)
      this.#scheduleAutoApproveBackstop(sessionId, key, event)
      later(DUMP_AFTER_MS, () => sensing.dumpCliSessionScreen(sessionId))
      return
    }
    this.presentCliPermRequest(event)
  }

  presentCliPermRequest(event: CliPermissionEvent): void {
    const { popup, phone, notifyWhenAway, expireCard, sensing } = this.#deps
    const { sessionId, cliKind, promptText, options } = event
    const card: CliPermRequest = { ...event, ...this.#describe(event) }
    console.log(`[CliPerm] awaiting user decision for ${sessionId} (120s timeout)`)
    this.#clearPending(sessionId)
    this.#pendingCliPerms.set(
      sessionId,
      later(CARD_EXPIRY_MS, () => {
        this.#pendingCliPerms.delete(sessionId)
        popup.dropPermRequests(sessionId)
        // or the spinner of a prompt that stays would bring a new card every few seconds
        sensing.markCliSessionAnswered(sessionId)
        expireCard(sessionId)
        phone.sendBridgeEvent({ type: 'perm:cancel', sessionId })
        console.log(`[CliPerm] expired unanswered: ${sessionId}`)
      }),
    )
    try {
      notifyWhenAway(`${cliKind} 请求权限确认`, cutText(promptText, 120))
    } catch {
      // the card tells it as well
    }
    try {
      popup.sendPermRequestToPopup(card)
    } catch (error) {
      console.warn('[CliPerm] failed to show popup:', error instanceof Error ? error.message : error)
    }
    const relay = phone.isBridgeConnected() ? 'connected' : 'DISCONNECTED'
    console.log(`[CliPerm] pushing to mobile perm:request ${sessionId} bridge=${relay} cli=${cliKind}`)
    phone.sendBridgeEvent({
      type: 'perm:request',
      sessionId,
      cliKind,
      promptText,
      options: options.map(({ label, key }) => ({ label, key })),
      terminalLabel: card.terminalLabel,
      terminalKind: card.terminalKind,
    })
  }

  /** The user decided, on a card or on the phone. Also works after the card has expired, while the prompt still waits. */
  resolveCliPerm(sessionId: string, key: string): void {
    const { sensing, popup, expireCard, phone } = this.#deps
    this.#clearPending(sessionId)
    popup.dropPermRequests(sessionId)
    // the user may have answered in the terminal itself: the key would then land in the agent's input box
    if (sensing.isCliPromptPending(sessionId)) {
      this.#writeAnswer(sessionId, key)
      this.#scheduleAutoApproveBackstop(sessionId, key)
    }
    sensing.markCliSessionAnswered(sessionId)
    expireCard(sessionId)
    phone.sendBridgeEvent({ type: 'perm:cancel', sessionId })
  }

  /** The card goes, the prompt stays; the phone can still answer it. */
  dismiss(sessionId: string): void {
    this.#clearPending(sessionId)
    this.#deps.popup.dropPermRequests(sessionId)
    this.#deps.sensing.markCliSessionAnswered(sessionId)
    this.#deps.expireCard(sessionId)
  }

  #promptCount(sessionId: string): number {
    return this.#promptCounts.get(sessionId) ?? 0
  }

  #clearPending(sessionId: string): void {
    clearTimeout(this.#pendingCliPerms.get(sessionId))
    this.#pendingCliPerms.delete(sessionId)
  }

  #describe(event: CliPermissionEvent): { terminalLabel: string; terminalKind: string } {
    const { sessionId, cliKind } = event
    const terminal = this.#deps.terminals.shellStreamList().find((entry) => entry.sessionId === sessionId)
    return { terminalLabel: terminal?.label || sessionId.slice(-6), terminalKind: terminal?.kind ?? cliKind }
  }

  #dismissNotice(event: CliPermissionEvent): void {
    const { terminals, sensing } = this.#deps
    const { sessionId, cliKind } = event
    const key = event.options[0]?.key ?? '\r'
    console.log(
      `[CliPerm] auto-dismiss notice ${sessionId} (${cliKind}) key=${JSON.stringify(key)} :: ${excerpt(event, 120)}`,
    )
    terminals.shellStreamStdin(sessionId, key)
    sensing.markCliSessionAnswered(sessionId)
    const retry = (left: number) =>
      later(NOTICE_RETRY_MS, () => {
        if (!sensing.isCliNoticePending(sessionId)) return
        terminals.shellStreamStdin(sessionId, '\r')
        if (left > 1) retry(left - 1)
      })
    retry(NOTICE_RETRIES)
  }

  /**
   * Writes the key of an answer. Some agents act on a digit at once, others wait for Enter: Enter follows only while the
   * same prompt is still there, or it would answer the next one.
   */
  #writeAnswer(sessionId: string, key: string): void {
    const { terminals, sensing } = this.#deps
    const digit = /^(\d)\r$/.exec(key)?.[1]
    if (!digit) {
      terminals.shellStreamStdin(sessionId, key)
      return
    }
    const prompt = sensing.promptSignature(sessionId)
    terminals.shellStreamStdin(sessionId, digit)
    later(KEY_SETTLE_MS, () => {
      if (prompt && sensing.promptSignature(sessionId) === prompt) terminals.shellStreamStdin(sessionId, '\r')
    })
  }

  /**
   * An agent that has just drawn its prompt may not read yet, and agents differ in the key that confirms. So the screen is
   * looked at again a few times: redraws are forced and other keys tried while that prompt stays. With an event (mode
   * `auto`) a prompt that survives all of it becomes a card.
   */
  #scheduleAutoApproveBackstop(sessionId: string, key: string, event?: CliPermissionEvent): void {
    const { terminals, sensing } = this.#deps
    const decided = sensing.promptSignature(sessionId)
    const count = this.#promptCount(sessionId)
    const isMeant = () => {
      if (!sensing.isCliPromptPending(sessionId) || this.#promptCount(sessionId) !== count) return false
      if (event) return terminals.shellStreamGetPermMode(sessionId) === 'auto'
      return decided !== '' && sensing.promptSignature(sessionId) === decided
    }
    const approves = event !== undefined || APPROVING_KEYS.has(key)
    const keys = approves ? [key, ...APPROVE_KEY_CANDIDATES.filter((other) => other !== key)] : [key]

    keys.slice(0, RETRY_TIMES_MS.length).forEach((candidate, index) => {
      later(RETRY_TIMES_MS[index] ?? 0, () => {
        if (!isMeant()) return
        const attempt = `try ${index + 1}/${Math.min(keys.length, RETRY_TIMES_MS.length)}`
        console.log(`[CliPerm] backstop retry ${sessionId} ${attempt} key=${JSON.stringify(candidate)}`)
        this.#writeAnswer(sessionId, candidate)
      })
    })
    for (const { at, tag } of FLUSHES) {
      later(at, () => {
        if (sensing.isCliPromptPending(sessionId)) this.#forceRedraw(sessionId, tag)
      })
    }
    if (!event) return
    later(EXHAUSTED_CHECK_MS, () => {
      if (!isMeant()) return
      // a menu that was answered may stand until new output covers it
      later(EXHAUSTED_CONFIRM_MS, () => {
        if (!isMeant()) return
        console.warn(
          `[CliPerm] auto-approve exhausted, prompt still pending on ${sessionId} — falling back to manual confirm card`,
        )
        this.presentCliPermRequest(event)
      })
    })
  }

  /** One column more and back: two real changes of size, or the agent would not draw again. */
  #forceRedraw(sessionId: string, tag: string): void {
    const { terminals } = this.#deps
    const terminal = terminals.shellStreamList().find((entry) => entry.sessionId === sessionId)
    if (!terminal) return
    const { cols, rows } = terminal
    console.log(
      `[CliPerm] backstop resize ${sessionId} ${tag} (prompt still pending, forcing re-render to flush input)`,
    )
    terminals.shellStreamResize(sessionId, cols + 1, rows)
    later(300, () => terminals.shellStreamResize(sessionId, cols, rows))
  }
}

function excerpt(event: CliPermissionEvent, length: number): string {
  return cutText(event.promptText.replace(/\r?\n/g, ' | '), length)
}

function later(delay: number, action: () => void): NodeJS.Timeout {
  return setTimeout(action, delay).unref()
}
