import { randomUUID } from 'node:crypto'
import { EventEmitter, once } from 'node:events'
import type { IncomingMessage } from 'node:http'
import type { Duplex } from 'node:stream'
import { type WebSocket, WebSocketServer } from 'ws'

/** One JSON text message between the cloud and a desktop or a phone. */
export interface Frame {
  readonly type: string
  readonly [field: string]: unknown
}

export interface Registration {
  readonly deviceId: string
  readonly name: string
  readonly pairCode: string
  readonly token: string
}

/** A desktop that is connected. */
interface Desktop {
  readonly userId: string
  readonly registration: Registration
}

/** A desktop that does not answer within this time won't. */
const ANSWER_TIMEOUT_MS = 15_000
/** Desktops cut what they send below this. */
const MAX_FRAME_BYTES = 1024 * 1024

interface RelayOptions {
  readonly userOf: (token: string) => string | undefined
  readonly keepsRecords: boolean
}

/** Holds the connections of the desktops: whoever has this object can ask them and hears their events. */
export class Relay {
  /** Every registration, repeated ones too, oldest first. */
  readonly registrations: Registration[] = []
  /** Everything else that desktops sent, but for heartbeats, oldest first. */
  readonly frames: Frame[] = []
  readonly #server = new WebSocketServer({ noServer: true, maxPayload: MAX_FRAME_BYTES })
  /** The one that registered last stands last. */
  readonly #desktops = new Map<WebSocket, Desktop>()
  readonly #events = new EventEmitter<{ frame: [Frame, Desktop | undefined]; changed: [userId: string] }>()
  readonly #options: RelayOptions

  constructor(options: RelayOptions) {
    this.#options = options
    this.#events.setMaxListeners(0)
  }

  /** Takes over a WebSocket handshake at `/api/bridge`. */
  accept(request: IncomingMessage, connection: Duplex, head: Buffer): void {
    this.#server.handleUpgrade(request, connection, head, (socket) => {
      socket.on('error', () => socket.terminate())
      socket.on('message', (data) => this.#receive(socket, String(data)))
      socket.on('close', () => this.#forget(socket))
    })
  }

  desktopsOf(userId: string): Desktop[] {
    return [...this.#desktops.values()].filter((desktop) => desktop.userId === userId)
  }

  /** Waits for a desktop, and answers the last one that registered. */
  async desktop(): Promise<Registration> {
    while (true) {
      const last = [...this.#desktops.values()].at(-1)
      if (last) return last.registration
      await once(this.#events, 'changed')
    }
  }

  /** What the phone does: asks the desktop for something and answers the `body` of its response. */
  async request(method: string, parameters: object = {}): Promise<unknown> {
    const requestId = randomUUID()
    const answer = this.waitForFrame((frame) => frame.type === 'response' && frame.requestId === requestId)
    // The answer may never come because there is nobody to send to; that failure is the one to report.
    answer.catch(() => {})
    await this.send({ ...parameters, type: 'request', requestId, method })
    return (await answer).body
  }

  /** The next frame from a desktop that fits. */
  waitForFrame(fits: (frame: Frame) => boolean): Promise<Frame> {
    return new Promise((resolve, reject) => {
      const timer = setTimeout(() => {
        stop()
        reject(new Error(`No such frame within ${ANSWER_TIMEOUT_MS} ms`))
      }, ANSWER_TIMEOUT_MS)
      const stop = this.onFrame((frame) => {
        if (!fits(frame)) return
        clearTimeout(timer)
        stop()
        resolve(frame)
      })
    })
  }

  onFrame(listener: (frame: Frame, from: Desktop | undefined) => void): () => void {
    this.#events.on('frame', listener)
    return () => this.#events.off('frame', listener)
  }

  /** A desktop of this user came or went. */
  onChange(listener: (userId: string) => void): () => void {
    this.#events.on('changed', listener)
    return () => this.#events.off('changed', listener)
  }

  /** Sends a frame to a desktop as the cloud itself, by default to the last one that registered. */
  async send(frame: Frame, deviceId?: string): Promise<void> {
    const target = deviceId ?? (await this.desktop()).deviceId
    const entry = [...this.#desktops].findLast(([, { registration }]) => registration.deviceId === target)
    if (!entry) throw new Error(`${target} is not connected`)
    entry[0].send(JSON.stringify(frame))
  }

  /** Sends a frame to the desktops of a user, or to one of them. False when there is none. */
  sendToUser(userId: string, frame: Frame, deviceId?: string): boolean {
    const targets = [...this.#desktops].filter(
      ([, desktop]) =>
        desktop.userId === userId && (deviceId === undefined || desktop.registration.deviceId === deviceId),
    )
    for (const [socket] of targets) socket.send(JSON.stringify(frame))
    return targets.length > 0
  }

  /** Stops and goes on taking what the desktops of a user send. */
  setReading(userId: string, isOn: boolean): void {
    for (const [socket, desktop] of this.#desktops) {
      if (desktop.userId !== userId) continue
      if (isOn) socket.resume()
      else socket.pause()
    }
  }

  /** Cuts every connection, as a failing network does. */
  disconnect(): void {
    for (const socket of this.#server.clients) socket.terminate()
  }

  #receive(socket: WebSocket, text: string): void {
    const frame = parseFrame(text)
    if (!frame) {
      socket.close(1007, 'not a frame')
    } else if (frame.type === 'ping') {
      socket.send(JSON.stringify({ type: 'pong' }))
    } else if (frame.type === 'register') {
      this.#register(socket, frame as unknown as Registration)
    } else if (frame.type !== 'pong') {
      if (this.#options.keepsRecords) this.frames.push(frame)
      this.#events.emit('frame', frame, this.#desktops.get(socket))
    }
  }

  #register(socket: WebSocket, { deviceId, name, pairCode, token }: Registration): void {
    const userId = this.#options.userOf(token)
    if (userId === undefined) {
      socket.send(JSON.stringify({ type: 'error', message: 'unknown token' }))
      return
    }
    const registration = { deviceId, name, pairCode, token }
    if (this.#options.keepsRecords) this.registrations.push(registration)
    for (const [other, desktop] of this.#desktops) {
      const isSame = desktop.userId === userId && desktop.registration.deviceId === deviceId
      if (isSame) this.#desktops.delete(other)
    }
    this.#desktops.set(socket, { userId, registration })
    socket.send(JSON.stringify({ type: 'registered', deviceId }))
    this.#events.emit('changed', userId)
  }

  #forget(socket: WebSocket): void {
    const desktop = this.#desktops.get(socket)
    this.#desktops.delete(socket)
    if (desktop) this.#events.emit('changed', desktop.userId)
  }
}

export function parseFrame(text: string): Frame | undefined {
  try {
    const value: unknown = JSON.parse(text)
    return typeof value === 'object' && value !== null && 'type' in value ? (value as Frame) : undefined
  } catch {
    return undefined
  }
}
