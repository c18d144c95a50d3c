import { once } from 'node:events'
import type { LocalCloud } from '@kelvaron/local-cloud'
import { WebSocket } from 'ws'
import { waitFor } from './wait-for.ts'

interface PhoneFrame {
  readonly type: string
  readonly [field: string]: unknown
}

/** A phone as the cloud knows it: paired with one desktop, over a connection of its own. */
export class Phone {
  readonly socket: WebSocket
  readonly frames: PhoneFrame[] = []
  readonly #deviceId: string
  readonly #output = new Map<string, string>()
  #requests = 0

  private constructor(socket: WebSocket, deviceId: string) {
    this.socket = socket
    this.#deviceId = deviceId
  }

  static async pair(cloud: LocalCloud, token: string, pairCode: string): Promise<Phone> {
    const socket = new WebSocket(`${cloud.url.replace('http', 'ws')}/api/phone?token=${token}`)
    await once(socket, 'open')
    socket.send(JSON.stringify({ type: 'pair', pairCode }))
    const deviceId = await new Promise<string>((resolve, reject) => {
      socket.on('message', (data) => {
        const frame = JSON.parse(String(data))
        if (frame.type === 'paired') resolve(frame.deviceId)
        if (frame.type === 'error') reject(new Error(frame.message))
      })
    })
    socket.removeAllListeners('message')
    const phone = new Phone(socket, deviceId)
    socket.on('message', (data) => phone.#hear(JSON.parse(String(data))))
    return phone
  }

  /** Answers the body of the response. */
  async ask<Answer = object>(method: string, parameters: object = {}): Promise<Answer> {
    const requestId = `r${++this.#requests}`
    this.socket.send(JSON.stringify({ ...parameters, type: 'request', requestId, method, deviceId: this.#deviceId }))
    const isAnswer = (frame: PhoneFrame) => frame.type === 'response' && frame.requestId === requestId
    return (await this.hear(isAnswer, `the answer to ${method}`)).body as Answer
  }

  hear(fits: (frame: PhoneFrame) => boolean, what: string): Promise<PhoneFrame> {
    return waitFor(() => this.frames.find(fits), what)
  }

  /** Everything that a terminal has printed since its last reset. */
  output(sessionId: string): string {
    return this.#output.get(sessionId) ?? ''
  }

  #hear(frame: PhoneFrame): void {
    if (frame.type !== 'term:output') {
      this.frames.push(frame)
      return
    }
    const sessionId = String(frame.sessionId)
    const output = this.output(sessionId) + frame.data
    this.#output.set(sessionId, output.slice(Math.max(0, output.lastIndexOf('\x1bc'))))
  }
}
