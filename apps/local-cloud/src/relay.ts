import { randomUUID } from 'node:crypto'
import { EventEmitter, once } from 'node:events'
import type { IncomingMessage } from 'node:http'
import type { Duplex } from 'node:stream'
import { type WebSocket, WebSocketServer } from 'ws'

/** One JSON text message between the cloud and a desktop. */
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

/** A desktop that does not answer the phone within this time won't. */
const ANSWER_TIMEOUT_MS = 15_000

interface RelayOptions {
  readonly isKnown: (token: string) => boolean
  readonly keepsRecords: boolean
}

/** Connects desktops with the phone. The phone is whoever holds this object: it asks desktops and hears their events. */
export class Relay {
  /** Every registration, repeated ones too, oldest first. */
  readonly registrations: Registration[] = []
  /** Everything else that desktops sent, but for heartbeats, oldest first. */
  readonly frames: Frame[] = []
  readonly #server = new WebSocketServer({ noServer: true })
  /** The one that registered last stands last. */
  readonly #desktops = new Map<string, { readonly socket: WebSocket; readonly registration: Registration }>()
  readonly #events = new EventEmitter<{ frame: [Frame]; registered: [] }>()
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
      socket.on('close', () => {
        for (const [id, desktop] of this.#desktops) if (desktop.socket === socket) this.#desktops.delete(id)
      })
    })
  }

  /** Waits for a desktop, and answers the last one that registered. */
  async desktop(): Promise<Registration> {
    while (true) {
      const last = [...this.#desktops.values()].at(-1)
      if (last) return last.registration
      await once(this.#events, 'registered')
    }
  }

  /** What the phone does: asks the desktop for something and answers the `body` of its response. */
  async request(method: string, parameters: object = {}, deviceId?: string): Promise<unknown> {
    const requestId = randomUUID()
    const answer = this.waitForFrame((frame) => frame.type === 'response' && frame.requestId === requestId)
    // The answer may never come because there is nobody to send to; that failure is the one to report.
    answer.catch(() => {})
    await this.send({ ...parameters, type: 'request', requestId, method }, deviceId)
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

  onFrame(listener: (frame: Frame) => void): () => void {
    this.#events.on('frame', listener)
    return () => this.#events.off('frame', listener)
  }

  /** Sends a frame to a desktop as the cloud itself, by default to the last one that registered. */
  async send(frame: Frame, deviceId?: string): Promise<void> {
    const target = deviceId ?? (await this.desktop()).deviceId
    const desktop = this.#desktops.get(target)
    if (!desktop) throw new Error(`${target} is not connected`)
    desktop.socket.send(JSON.stringify(frame))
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
      this.#events.emit('frame', frame)
    }
  }

  #register(socket: WebSocket, { deviceId, name, pairCode, token }: Registration): void {
    if (!this.#options.isKnown(token)) {
      socket.send(JSON.stringify({ type: 'error', message: 'unknown token' }))
      return
    }
    const registration = { deviceId, name, pairCode, token }
    if (this.#options.keepsRecords) this.registrations.push(registration)
    this.#desktops.delete(deviceId)
    this.#desktops.set(deviceId, { socket, registration })
    socket.send(JSON.stringify({ type: 'registered', deviceId }))
    this.#events.emit('registered')
  }
}

function parseFrame(text: string): Frame | undefined {
  try {
    const value: unknown = JSON.parse(text)
    return typeof value === 'object' && value !== null && 'type' in value ? (value as Frame) : undefined
  } catch {
    return undefined
  }
}
