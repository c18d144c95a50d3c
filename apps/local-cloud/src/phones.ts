/*
 * Connects the phones of a user with the desktops that the relay holds. A phone's request is
 * checked against the saved pairs, sent on under an id of its own and kept waiting until the
 * desktop answers or a timer runs out; other frames of a paired desktop go to all phones of its
 * user. When too much waits for one phone, reading from that user's desktops pauses until the
 * phone has caught up or is gone. Pairs live in the state file, while phones, waiting requests and
 * timers live only in memory.
 */
import { randomUUID } from 'node:crypto'
import type { IncomingMessage } from 'node:http'
import type { Duplex } from 'node:stream'
import { type WebSocket, WebSocketServer } from 'ws'
import { Previews } from './previews.ts'
import { type Frame, parseFrame, type Relay } from './relay.ts'
import type { CloudUser, PairedDesktop } from './state.ts'
import type { StateFile } from './state-file.ts'

/** Pictures travel in requests. */
const MAX_REQUEST_BYTES = 8 * 1024 * 1024
const ANSWER_TIMEOUT_MS = 30_000
/** A command may run for two minutes. */
const COMMAND_TIMEOUT_MS = 130_000
/** What the desktop allows a previewed page when the phone names no time. */
const PAGE_TIMEOUT_MS = 285_000

/** A phone for which more than this waits is on a slow line; its desktops are then read no faster than it is. */
const MOST_WAITING_BYTES = 1024 * 1024
/** A phone that has gone to sleep must not hold up its desktops for good. */
const SLOW_PHONE_MS = 30_000

interface Phone {
  readonly user: CloudUser
  readonly socket: WebSocket
}

/**
 * A request passed to a desktop and not yet answered. It is found by the id that the cloud gave
 * it, while `requestId` goes back to the phone unchanged.
 */
interface Waiting {
  readonly phone: Phone
  /** The phone's own name of its request. */
  readonly requestId: string
  readonly timer: NodeJS.Timeout
}

/** The phones of the users: each sees and asks the desktops that it was paired with. */
export class Phones {
  readonly #relay: Relay
  readonly #file: StateFile
  /**
   * Twice the request limit, so that a request somewhat too large still arrives and gets a proper
   * refusal: 10 MiB of plain ASCII is answered with an error, 17 MiB ends the connection.
   */
  readonly #server = new WebSocketServer({ noServer: true, maxPayload: 2 * MAX_REQUEST_BYTES })
  readonly #phones = new Set<Phone>()
  readonly #waiting = new Map<string, Waiting>()
  /**
   * Phones over the waiting limit, each with the timer that will cut it off. While a user has an
   * entry here, reading from the user's desktops stays paused.
   */
  readonly #slow = new Map<Phone, NodeJS.Timeout>()
  readonly #previews: Previews

  constructor(relay: Relay, file: StateFile) {
    this.#relay = relay
    this.#file = file
    this.#previews = new Previews(relay)
    relay.onFrame((frame, from) => {
      if (from) void this.#forward(frame, from.userId, from.registration.deviceId)
    })
    // Names are noted before the lists go out, so that the phones see a new name at once.
    relay.onChange((userId) => {
      this.#noteNames(userId)
      for (const phone of this.#phonesOf(userId)) this.#sendDevices(phone)
    })
  }

  /** Takes over a WebSocket handshake at `/api/phone`. */
  accept(user: CloudUser, request: IncomingMessage, connection: Duplex, head: Buffer): void {
    this.#server.handleUpgrade(request, connection, head, (socket) => {
      const phone = { user, socket }
      this.#phones.add(phone)
      socket.on('error', () => socket.terminate())
      socket.on('message', (data) => {
        try {
          this.#receive(phone, String(data))
        } catch {
          // a field that is no text must not end the cloud
          socket.close(1007, 'not a frame')
        }
      })
      // A phone that leaves while it is slow must give up its entry, or its user's desktops would
      // stay paused.
      socket.on('close', () => {
        this.#phones.delete(phone)
        this.#caughtUp(phone)
      })
      this.#sendDevices(phone)
    })
  }

  /** Tells all phones of a user. */
  send(userId: string, frame: Frame): void {
    for (const phone of this.#phonesOf(userId)) this.#send(phone, frame)
  }

  /**
   * Stops the timers that would otherwise still fire after the end. The sockets are not closed
   * here: the cloud destroys their connections before it calls this.
   */
  async close(): Promise<void> {
    for (const { timer } of this.#waiting.values()) clearTimeout(timer)
    for (const timer of this.#slow.values()) clearTimeout(timer)
    await this.#previews.close()
  }

  #send(phone: Phone, frame: Frame): void {
    const { socket, user } = phone
    // Pausing starts at 1 MiB and ends only below 512 KiB, so a phone near the limit doesn't
    // switch reading on and off with each frame.
    socket.send(JSON.stringify(frame), () => {
      if (socket.bufferedAmount < MOST_WAITING_BYTES / 2) this.#caughtUp(phone)
    })
    // A phone that is already slow keeps its first timer. More frames don't extend its 30 seconds.
    if (socket.bufferedAmount < MOST_WAITING_BYTES || this.#slow.has(phone)) return
    const timer = setTimeout(() => socket.terminate(), SLOW_PHONE_MS)
    this.#slow.set(phone, timer)
    this.#relay.setReading(user.id, false)
  }

  #caughtUp(phone: Phone): void {
    clearTimeout(this.#slow.get(phone))
    // Most sends end here, since the phone was not slow. The entry must go before the check below,
    // or the phone would count itself as slow.
    if (!this.#slow.delete(phone)) return
    // Reading is switched per user, not per phone: if two phones are slow and one catches up, the
    // desktops wait for the other.
    const isOtherSlow = [...this.#slow.keys()].some(({ user }) => user.id === phone.user.id)
    if (!isOtherSlow) this.#relay.setReading(phone.user.id, true)
  }

  #phonesOf(userId: string): Phone[] {
    return [...this.#phones].filter(({ user }) => user.id === userId)
  }

  #pairsOf(userId: string): readonly PairedDesktop[] {
    return this.#file.state.pairs[userId] ?? []
  }

  #receive(phone: Phone, text: string): void {
    const frame = parseFrame(text)
    if (frame?.type === 'pair') this.#pair(phone, String(frame.pairCode ?? ''))
    else if (frame?.type === 'request') this.#ask(phone, frame, text.length)
    else if (frame?.type === 'ping') phone.socket.send(JSON.stringify({ type: 'pong' }))
  }

  #pair(phone: Phone, pairCode: string): void {
    const wanted = pairCode.trim().toUpperCase()
    // Only desktops of the same user that are connected now can be found. An empty code matches
    // nothing, even a desktop whose own code is empty.
    const found = this.#relay
      .desktopsOf(phone.user.id)
      .find(({ registration }) => wanted && registration.pairCode.toUpperCase() === wanted)
    if (!found) {
      phone.socket.send(JSON.stringify({ type: 'error', message: '没有找到使用这个配对码的电脑' }))
      return
    }
    const { deviceId, name } = found.registration
    // Pairing again replaces the old entry instead of adding a second one, and moves it to the
    // end.
    const others = this.#pairsOf(phone.user.id).filter((pair) => pair.deviceId !== deviceId)
    this.#file.state.pairs[phone.user.id] = [...others, { deviceId, name }]
    this.#file.save()
    phone.socket.send(JSON.stringify({ type: 'paired', deviceId, name }))
    this.#sendDevices(phone)
  }

  /** A desktop keeps its latest name while it is away. */
  #noteNames(userId: string): void {
    for (const { registration } of this.#relay.desktopsOf(userId)) {
      const { deviceId, name } = registration
      const pairs = this.#pairsOf(userId)
      // Finds nothing when the desktop is not paired or its name is unchanged, so the file is
      // saved only for a real change.
      const place = pairs.findIndex((pair) => pair.deviceId === deviceId && pair.name !== name)
      if (place < 0) continue
      this.#file.state.pairs[userId] = pairs.with(place, { deviceId, name })
      this.#file.save()
    }
  }

  #sendDevices({ user, socket }: Phone): void {
    const online = new Set(this.#relay.desktopsOf(user.id).map(({ registration }) => registration.deviceId))
    const devices = this.#pairsOf(user.id).map((pair) => ({ ...pair, online: online.has(pair.deviceId) }))
    socket.send(JSON.stringify({ type: 'devices', devices }))
  }

  #ask(phone: Phone, frame: Frame, size: number): void {
    const requestId = String(frame.requestId ?? '')
    const refuse = (error: string) => {
      phone.socket.send(JSON.stringify({ type: 'response', requestId, body: { ok: false, error } }))
    }
    // The pair is looked up anew for each request, among this user's pairs only.
    const pair = this.#pairsOf(phone.user.id).find(({ deviceId }) => deviceId === frame.deviceId)
    if (size > MAX_REQUEST_BYTES) refuse('请求内容过大')
    else if (!pair) refuse('没有与这台电脑配对')
    else this.#pass(phone, frame, pair, refuse)
  }

  #pass(phone: Phone, frame: Frame, { deviceId }: PairedDesktop, refuse: (error: string) => void): void {
    // Phones choose their request ids themselves, so two may both use `1`. An id of our own keeps
    // their answers apart.
    const ownId = randomUUID()
    const timer = setTimeout(() => {
      this.#waiting.delete(ownId)
      refuse('电脑没有回应')
    }, timeoutOf(frame))
    // Stored before the request is sent, so that even an immediate answer finds it. A failed send
    // takes it out again.
    this.#waiting.set(ownId, { phone, requestId: String(frame.requestId ?? ''), timer })
    const { deviceId: _, ...request } = frame
    if (this.#relay.sendToUser(phone.user.id, { ...request, requestId: ownId }, deviceId)) return
    this.#settle(ownId)
    refuse('电脑不在线')
  }

  /**
   * Stopping the timer along with the entry keeps a settled request from also being refused as
   * unanswered.
   */
  #settle(ownId: string): void {
    clearTimeout(this.#waiting.get(ownId)?.timer)
    this.#waiting.delete(ownId)
  }

  async #forward(frame: Frame, userId: string, deviceId: string): Promise<void> {
    if (frame.type === 'response' || frame.type === 'web:proxy:chunk') {
      const ownId = String(frame.requestId)
      const asked = this.#waiting.get(ownId)
      // An answer after the timeout finds no entry and is dropped, as is one from a desktop of
      // another user.
      if (!asked || asked.phone.user.id !== userId) return
      this.#send(asked.phone, { ...frame, requestId: asked.requestId, deviceId })
      // Chunks leave the entry in place for those that follow; the response ends it.
      if (frame.type === 'response') this.#settle(ownId)
    } else if (this.#pairsOf(userId).some((pair) => pair.deviceId === deviceId)) {
      // A port that is missing, zero or no number gives no address, and the frame then goes out
      // without `url`.
      const port = frame.type === 'preview:port' && Number(frame.port)
      const url = port && (await this.#previews.addressOf({ userId, deviceId, port }))
      this.send(userId, { ...frame, deviceId, ...(url && { url }) })
    }
  }
}

/**
 * Picks how long a request may wait. A previewed page gets ten seconds beyond its own limit, so
 * that the desktop can give up first: 60000 becomes 70000, while 400000 is capped and becomes
 * 295000, as does a missing time.
 */
function timeoutOf({ method, timeoutMs }: Frame): number {
  if (method === 'term:exec' || method === 'agent:exec') return COMMAND_TIMEOUT_MS
  // more than the system can count would be no time at all
  if (method === 'web:proxy') return Math.min(Number(timeoutMs) || PAGE_TIMEOUT_MS, PAGE_TIMEOUT_MS) + 10_000
  return ANSWER_TIMEOUT_MS
}
