import { hash } from 'node:crypto'
import http from 'node:http'
import https from 'node:https'
import { messageOf, openRecord, type ReadBy, type Reader, read, text } from '@kelvaron/shared'
import { WebSocket } from 'ws'
import type { CloudAccess } from '../cloud/cloud-request.ts'
import type { DeviceIdentity } from '../cloud/device-identity.ts'
import { steadyNow } from '../kit/clock.ts'
import { parseFault } from '../kit/json.ts'
import { Listeners } from '../kit/listeners.ts'
import { logOf } from '../kit/log.ts'
import { BridgeLiveness } from './bridge-liveness.ts'
import { RequestDesk } from './request-desk.ts'

const log = logOf('BridgeClient')

const RECONNECT_DELAY_MS = 5000
/** Each failure in a row doubles the pause up to this: a phone that comes back after an outage waits for it. */
const LONGEST_RECONNECT_DELAY_MS = 15_000
/** After a refusal that a quick retry won't change, such as an unknown token. */
const RECONNECT_DELAY_4XX_MS = 60_000
const HANDSHAKE_TIMEOUT_MS = 20_000
const PING_INTERVAL_MS = 30_000
/** The cloud tells a phone after 30 s that nobody has answered. */
const STANDSTILL_MS = 25_000
const WATCH_MS = 5000
/** The cloud cuts the connection at a message above 1 MiB. */
const WS_MAX_FRAME_BYTES = 900 * 1024
/** More than this waits to be sent: whoever has much to tell should wait as well, or leave something out. */
const MOST_WAITING = 256 * 1024
/** A phone that goes on asking while it doesn't read its answers gets short refusals once this much waits for it. */
const MOST_UNREAD = 32 * 1024 * 1024
/** Messages from here on are worth a line in the log. */
const BIG_MESSAGE_LENGTH = 512 * 1024
/** A server that doesn't answer the goodbye is left alone after this time. */
const CLOSE_GRACE_MS = 1000
/** A request that comes again within this time, id and all, is the same one. */
const REPEATS_MS = 30_000

/** One JSON message on the relay connection. */
export interface BridgeMessage {
  readonly type: string
  readonly [field: string]: unknown
}

const incoming = openRecord({ type: text })

export interface Registered {
  readonly deviceId: string
  /** The answers to the repeated registrations of a living connection are not the first. */
  readonly isFirstOnConnection: boolean
}

/**
 * The one connection over which the paired phone reaches this desktop. The desktop opens it, so it works behind any
 * router. Frames are never queued: whoever must not lose one keeps it and sends again after `onRegistered`.
 */
export class BridgeClient {
  /** The cloud doesn't know the login any more. */
  readonly refused = new Listeners<[]>('[BridgeClient] refused')
  readonly #access: CloudAccess
  readonly #device: DeviceIdentity
  readonly #registered = new Listeners<[registered: Registered]>('[BridgeClient] registered')
  readonly #frames = new Map<string, Listeners<[frame: BridgeMessage]>>()
  readonly #requests = new RequestDesk()
  /** Those under way, by id: somebody else who logs in meanwhile gets none of their answers. */
  readonly #askedBy = new Map<unknown, number>()
  /** Grows with each login, name or id. */
  #registrant = 0
  /** The newest ones: a cloud that has lost one sends its request again, and no command may run twice for that. */
  readonly #answers = new Map<string, Promise<unknown>>()
  readonly #afterRegistration = new Set<NodeJS.Timeout>()
  #catchingUp: PromiseWithResolvers<void> | undefined
  #logToFile: (line: string) => void = () => {}
  #isStarted = false
  #connection: { readonly socket: WebSocket; liveness: BridgeLiveness; isRegistered: boolean } | undefined
  #heartbeat: NodeJS.Timeout | undefined
  #watch: NodeJS.Timeout | undefined
  #awakeAt = 0
  #reconnectTimer: NodeJS.Timeout | undefined
  #failuresInRow = 0
  /** The cloud may be away for days: until the next registration, nothing is said twice. */
  readonly #saidWhileAway = new Set<string>()

  constructor(access: CloudAccess, device: DeviceIdentity) {
    this.#access = access
    this.#device = device
  }

  /** Connection events also go there. */
  setBridgeLogger(log: (line: string) => void): void {
    this.#logToFile = log
  }

  /** After each acknowledged registration. */
  onRegistered(listener: (registered: Registered) => void): () => void {
    return this.#registered.add(listener)
  }

  /** Runs `work` that long after the first registration of each connection, also when that is lost meanwhile. */
  afterRegistration(delayMs: number, work: () => void): () => void {
    return this.onRegistered(({ isFirstOnConnection }) => {
      if (!isFirstOnConnection) return
      const timer = setTimeout(() => {
        this.#afterRegistration.delete(timer)
        work()
      }, delayMs)
      timer.unref()
      this.#afterRegistration.add(timer)
    })
  }

  /** Frames that the cloud sends on its own, by type. */
  onFrame(type: string, listener: (frame: BridgeMessage) => void): () => void {
    const listeners = this.#frames.get(type) ?? new Listeners(`[BridgeClient] ${type}`)
    this.#frames.set(type, listeners)
    return listeners.add(listener)
  }

  /**
   * Answers one kind of phone request. `handler` gets the request as `reader` reads it and answers the body for the
   * phone; what it throws reaches the phone as an error text.
   */
  onRequest<Some extends Reader>(method: string, reader: Some, handler: (request: ReadBy<Some>) => unknown): void {
    this.#requests.serve(method, reader, handler)
  }

  isBridgeConnected(): boolean {
    return this.#connection?.socket.readyState === WebSocket.OPEN
  }

  /** Dropped without notice while there is no connection. */
  sendBridgeEvent(frame: BridgeMessage): void {
    const socket = this.#connection?.socket
    if (socket?.readyState !== WebSocket.OPEN) return
    const { requestId } = frame
    if (requestId !== undefined && this.#askedBy.get(requestId) !== this.#registrant) return
    const text = JSON.stringify(frame)
    const bytes = Buffer.byteLength(text)
    if (bytes <= WS_MAX_FRAME_BYTES) {
      socket.send(text, this.#sent)
      return
    }
    log.warn(`响应过大 ${bytes}B，已拒绝发送（避免 WS 1009 断线）`)
    const error = `数据过大（${Math.round(bytes / 1024)}KB），已拒绝发送以免断开连接`
    socket.send(JSON.stringify({ type: 'response', requestId, body: { ok: false, error } }))
  }

  /** A promise while more waits to be sent than should. It settles when the line is free again, or gone. */
  catchingUp(): Promise<void> | undefined {
    if (this.#waitingBytes() > MOST_WAITING) this.#catchingUp ??= Promise.withResolvers<void>()
    return this.#catchingUp?.promise
  }

  startBridgeClient(): void {
    if (this.#isStarted) return
    this.#isStarted = true
    this.#failuresInRow = 0
    this.#saidWhileAway.clear()
    log.info(`Starting, device: ${this.#device.getDeviceId()}`)
    this.#connect()
  }

  stopBridgeClient(): void {
    this.#isStarted = false
    this.#registrant++
    clearTimeout(this.#reconnectTimer)
    this.#reconnectTimer = undefined
    const socket = this.#connection?.socket
    this.#forgetConnection()
    if (socket) {
      socket.close()
      setTimeout(() => socket.terminate(), CLOSE_GRACE_MS).unref()
    }
    log.info('Stopped')
  }

  /** So that the cloud sees a new token, name or id at once. Nothing while the client is off. */
  reconnectBridge(): void {
    if (!this.#isStarted) return
    this.stopBridgeClient()
    this.startBridgeClient()
  }

  dispose(): void {
    this.stopBridgeClient()
    for (const timer of this.#afterRegistration) clearTimeout(timer)
    this.#afterRegistration.clear()
  }

  #connect(): void {
    if (!this.#isStarted || this.#connection) return
    const base = this.#access.getCloudApiBase()
    if (!base) {
      this.#log('No cloud address configured')
      return
    }
    if (!this.#access.getEffectiveToken()) {
      this.#log('Nobody is logged in')
      return
    }

    const address = `${base.replace(/^http/, 'ws')}/api/bridge?deviceId=${encodeURIComponent(this.#device.getDeviceId())}&token=`
    // the rest of the address can be a secret too
    this.#log(`Connecting to ${URL.parse(address)?.origin ?? 'an address that is none'}`)
    let socket: WebSocket
    try {
      // an address that is none fails here without being quoted: its error text goes into the log
      const url = new URL(address + encodeURIComponent(this.#access.getEffectiveToken()))
      socket = new WebSocket(url, {
        // without it the connection would go round a proxy
        agent: url.protocol === 'wss:' ? https.globalAgent : http.globalAgent,
        handshakeTimeout: HANDSHAKE_TIMEOUT_MS,
        perMessageDeflate: false,
      })
    } catch (error) {
      this.#log(`WS create failed: ${messageOf(error)}`)
      this.#reconnectIn(this.#nextDelay())
      return
    }
    this.#connection = { socket, liveness: new BridgeLiveness(steadyNow()), isRegistered: false }
    this.#listenTo(socket)
  }

  /** A socket that was given up may still say something; only the current one counts. */
  #listenTo(socket: WebSocket): void {
    const isCurrent = () => this.#connection?.socket === socket

    socket.on('open', () => {
      if (isCurrent()) this.#opened()
    })
    socket.on('unexpected-response', (_request, response) => {
      if (!isCurrent()) return socket.terminate()
      const status = response.statusCode ?? 0
      const delay = status >= 400 && status <= 499 ? RECONNECT_DELAY_4XX_MS : this.#nextDelay()
      const answer = `HTTP ${status} ${response.statusMessage ?? ''}`
      this.#log(`Server rejected WS handshake (${answer}) — 将在 ${delay / 1000}s 后重试`)
      this.#forgetConnection()
      socket.terminate()
      this.#reconnectIn(delay)
      if (status === 401) this.refused.emit()
    })
    socket.on('pong', () => {
      if (isCurrent()) this.#connection?.liveness.inbound(steadyNow())
    })
    socket.on('message', (data) => {
      if (isCurrent()) this.#received(String(data))
    })
    socket.on('close', (code, reason) => {
      if (!isCurrent()) return
      this.#log(`Disconnected (code=${code} reason=${String(reason) || '-'})`)
      this.#forgetConnection()
      this.#reconnectIn(this.#nextDelay())
    })
    // without this listener a failed connection would end the process
    socket.on('error', (error) => {
      if (isCurrent()) this.#log(`WS error: ${error.message}`)
    })
  }

  #opened(): void {
    if (!this.#connection) return
    this.#connection.liveness = new BridgeLiveness(steadyNow())
    this.#log('Connected, registering...')
    this.#register()
    this.#awakeAt = Date.now()
    this.#watch = setInterval(() => this.#wasAwake(), WATCH_MS).unref()
    let ticks = 0
    this.#heartbeat = setInterval(() => {
      ticks++
      this.#beat(ticks % 2 === 0)
    }, PING_INTERVAL_MS)
    this.#heartbeat.unref()
  }

  /**
   * After a standstill, as while the computer slept, everything comes in that a phone has asked meanwhile. It was told that
   * nobody answers, and may have asked again: all that goes with the old connection.
   */
  #wasAwake(): boolean {
    // only the wall clock goes on while a computer sleeps
    const stoodMs = Date.now() - this.#awakeAt
    this.#awakeAt = Date.now()
    if (stoodMs < STANDSTILL_MS) return true
    this.#log(`Stood still for ${seconds(stoodMs)}s — connecting anew`)
    const socket = this.#connection?.socket
    this.#forgetConnection()
    socket?.terminate()
    this.#connect()
    return false
  }

  #beat(registerAgain: boolean): void {
    if (!this.#connection || !this.isBridgeConnected()) return
    const { socket, liveness } = this.#connection
    const verdict = liveness.judge(steadyNow())
    if (verdict.kind === 'silent' || verdict.kind === 'unregistered') {
      this.#log(
        verdict.kind === 'silent'
          ? `Still no inbound ${seconds(verdict.probedMs)}s after probe — terminating half-open connection`
          : `No registration ack for ${seconds(verdict.sinceMs)}s — terminating to force reconnect`,
      )
      socket.terminate()
      return
    }
    if (verdict.kind === 'probe') {
      this.#log(`No inbound from server for ${seconds(verdict.silentMs)}s — sending probe ping (grace 20s)`)
    }
    socket.ping()
    this.sendBridgeEvent({ type: 'ping' })
    // a cloud that has forgotten this desktop while the connection held learns of it again
    if (registerAgain) this.#register()
  }

  #register(): void {
    this.sendBridgeEvent({
      type: 'register',
      deviceId: this.#device.getDeviceId(),
      token: this.#access.getEffectiveToken(),
      name: this.#device.loadDeviceName(),
      pairCode: this.#device.pairCode,
    })
  }

  #received(text: string): void {
    if (!this.#wasAwake()) return
    this.#connection?.liveness.inbound(steadyNow())
    if (text.length > BIG_MESSAGE_LENGTH) this.#log(`Inbound message ${Math.round(text.length / 1024)}KB`)
    try {
      const frame = read(incoming, JSON.parse(text))
      if (!frame) throw new Error('a message without type')
      this.#handle(frame)
    } catch (error) {
      log.warn(`Parse error: ${parseFault(error)}`)
    }
  }

  #handle(frame: BridgeMessage): void {
    switch (frame.type) {
      case 'registered':
        this.#acknowledged(read(text, frame.deviceId) || this.#device.getDeviceId())
        break
      case 'ping':
        this.sendBridgeEvent({ type: 'pong' })
        break
      case 'pong':
        // like everything that comes in, it has shown that the connection lives
        break
      case 'error':
        this.#log(`Server error message: ${frame.message ?? JSON.stringify(frame).slice(0, 200)}`)
        break
      case 'request':
        void this.#answer(frame)
        break
      default: {
        const listeners = this.#frames.get(frame.type)
        if (listeners) listeners.emit(frame)
        else log.info(`Unknown message type: ${frame.type}`)
      }
    }
  }

  #acknowledged(deviceId: string): void {
    if (!this.#connection) return
    const isFirstOnConnection = !this.#connection.isRegistered
    this.#connection.isRegistered = true
    this.#connection.liveness.registered(steadyNow())
    if (isFirstOnConnection) {
      this.#failuresInRow = 0
      this.#saidWhileAway.clear()
      this.#log(`Registered as ${deviceId}`)
    }
    this.#registered.emit({ deviceId, isFirstOnConnection })
  }

  async #answer(request: BridgeMessage): Promise<void> {
    const { requestId } = request
    this.#askedBy.set(requestId, this.#registrant)
    const body = await this.#doOnce(request)
    this.sendBridgeEvent({ type: 'response', requestId, body })
    this.#askedBy.delete(requestId)
  }

  #doOnce(request: BridgeMessage): Promise<unknown> {
    const work = () => this.#requests.answer(request, this.#waitingBytes() > MOST_UNREAD)
    if (request.requestId === undefined) return work()
    const name = hash('sha1', JSON.stringify([this.#registrant, request]))
    const answer = this.#answers.get(name) ?? work()
    this.#answers.set(name, answer)
    setTimeout(() => this.#answers.delete(name), REPEATS_MS).unref()
    return answer
  }

  #waitingBytes(): number {
    return this.#connection?.socket.bufferedAmount ?? 0
  }

  readonly #sent = (): void => {
    if (this.#waitingBytes() < MOST_WAITING / 2) this.#caughtUp()
  }

  #caughtUp(): void {
    this.#catchingUp?.resolve()
    this.#catchingUp = undefined
  }

  #forgetConnection(): void {
    this.#connection = undefined
    this.#caughtUp()
    clearInterval(this.#heartbeat)
    this.#heartbeat = undefined
    clearInterval(this.#watch)
  }

  #nextDelay(): number {
    return Math.min(RECONNECT_DELAY_MS * 2 ** this.#failuresInRow++, LONGEST_RECONNECT_DELAY_MS)
  }

  #reconnectIn(delayMs: number): void {
    if (!this.#isStarted || this.#reconnectTimer) return
    this.#log(`Reconnecting in ${delayMs / 1000}s...`)
    this.#reconnectTimer = setTimeout(() => {
      this.#reconnectTimer = undefined
      this.#connect()
    }, delayMs)
    this.#reconnectTimer.unref()
  }

  #log(message: string): void {
    if (!this.#connection?.isRegistered) {
      if (this.#saidWhileAway.has(message)) return
      this.#saidWhileAway.add(message)
    }
    log.info(message)
    try {
      this.#logToFile(`[BridgeClient] ${message}`)
    } catch {
      // the connection matters more than its log
    }
  }
}

function seconds(ms: number): number {
  return Math.round(ms / 1000)
}
