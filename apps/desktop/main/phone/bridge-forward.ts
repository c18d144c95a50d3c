import { keyHider } from '@kelvaron/shared'
import type { BridgeClient } from '../relay/bridge-client.ts'
import type { Sensing } from '../sensing/sensing.ts'
import type { TermTape } from '../terminals/term-tape.ts'
import type { Terminals } from '../terminals/terminals.ts'
import { splitByBytes } from './byte-pieces.ts'
import { PhoneFeed } from './phone-feed.ts'

/** Terminals change in bursts; the phone reads its list again once for all of them. */
const LIST_CHANGED_MS = 1200
/** Of a terminal whose screen nobody keeps, such as a login on another machine, this much is printed again. */
const REPRINTED_LENGTH = 64 * 1024

interface BridgeForwardDeps {
  readonly relay: Pick<BridgeClient, 'isBridgeConnected' | 'sendBridgeEvent' | 'catchingUp' | 'onRegistered'>
  readonly terminals: Pick<
    Terminals,
    | 'sseSubscribers'
    | 'sessionEndSubscribers'
    | 'sessionCreatedSubscribers'
    | 'resizeSubscribers'
    | 'termOrderSubscribers'
    | 'termChangedSubscribers'
    | 'termEndedSubscribers'
    | 'terminal'
    | 'shellStreamList'
    | 'shellStreamEndedList'
  >
  readonly sensing: Pick<Sensing, 'drawScreen' | 'onCliIdleStateChange'>
  readonly tapes: Pick<TermTape, 'readTapeTail'>
}

/** The phone sees all terminals live. What can't be sent is lost; the phone then reads its lists again. */
export class BridgeForward {
  readonly #deps: BridgeForwardDeps
  readonly #feeds = new Map<string, PhoneFeed>()
  readonly #unsubscribe: readonly (() => void)[]
  #listChanged: NodeJS.Timeout | undefined

  constructor(deps: BridgeForwardDeps) {
    this.#deps = deps
    const { relay, terminals, sensing } = deps
    const signalSoon = () => {
      this.#listChanged ??= setTimeout(() => {
        this.#listChanged = undefined
        this.#signalListChange(false)
      }, LIST_CHANGED_MS).unref()
    }
    this.#unsubscribe = [
      relay.onRegistered(({ isFirstOnConnection }) => {
        if (isFirstOnConnection) this.#showAll()
      }),
      terminals.sseSubscribers.add((sessionId, data, isExitNotice) => {
        // the phone says in its own words that a terminal has ended
        if (!isExitNotice) this.#printed(sessionId, data)
      }),
      terminals.sessionEndSubscribers.add((sessionId, { exitCode }) => void this.#ended(sessionId, exitCode)),
      terminals.sessionCreatedSubscribers.add((created) => relay.sendBridgeEvent({ type: 'term:created', ...created })),
      terminals.resizeSubscribers.add((sessionId, cols, rows) =>
        relay.sendBridgeEvent({ type: 'term:resize', sessionId, cols, rows }),
      ),
      terminals.termOrderSubscribers.add(() => this.#signalListChange(false)),
      terminals.termEndedSubscribers.add(() => this.#signalListChange(true)),
      terminals.termChangedSubscribers.add(signalSoon),
      sensing.onCliIdleStateChange(signalSoon),
    ]
  }

  dispose(): void {
    clearTimeout(this.#listChanged)
    for (const unsubscribe of this.#unsubscribe) unsubscribe()
  }

  /** For a phone that has missed some of a terminal's output, or all of it. */
  redraw(sessionId: string): void {
    this.#feedOf(sessionId).redraw()
  }

  /** The cloud has forgotten all terminals of a connection that was lost, and part of their output may be lost with it. */
  #showAll(): void {
    const { relay, terminals } = this.#deps
    for (const { sessionId, cwd, label } of terminals.shellStreamList()) {
      relay.sendBridgeEvent({ type: 'term:created', sessionId, cwd, label })
      this.redraw(sessionId)
    }
  }

  #printed(sessionId: string, data: string): void {
    if (this.#deps.relay.isBridgeConnected()) this.#feedOf(sessionId).add(data)
  }

  /** The phone hears of it after the program's last words. */
  async #ended(sessionId: string, code: number): Promise<void> {
    await this.#feeds.get(sessionId)?.end()
    this.#feeds.delete(sessionId)
    this.#deps.relay.sendBridgeEvent({ type: 'term:exit', sessionId, code })
  }

  #feedOf(sessionId: string): PhoneFeed {
    let feed = this.#feeds.get(sessionId)
    if (!feed) {
      const { relay, terminals, sensing, tapes } = this.#deps
      const { meta } = terminals.terminal(sessionId)
      const withoutKeys = keyHider(meta?.cmd ?? '')
      const send = (text: string) => {
        for (const data of splitByBytes(withoutKeys(text)))
          relay.sendBridgeEvent({ type: 'term:output', sessionId, data })
      }
      const reprint = () => tapes.readTapeTail(sessionId, REPRINTED_LENGTH) ?? ''
      feed = new PhoneFeed(relay, send, () => sensing.drawScreen(sessionId) ?? reprint())
      this.#feeds.set(sessionId, feed)
    }
    return feed
  }

  /** The cloud tells the phones of a changed list at each `term:created`, so any terminal will do. */
  #signalListChange(orEnded: boolean): void {
    const { relay, terminals } = this.#deps
    const [first] = [...terminals.shellStreamList(), ...(orEnded ? terminals.shellStreamEndedList() : [])]
    if (!first) return
    const { sessionId, cwd, label } = first
    relay.sendBridgeEvent({ type: 'term:created', sessionId, cwd, label })
  }
}
