import { once } from 'node:events'
import { type AddressInfo, connect, createServer, type Socket } from 'node:net'
import { setTimeout as pause } from 'node:timers/promises'

/** The way to a server on this computer. It can be slow or cut, also while it is in use. */
export class Line {
  /** In each direction, for all connections together. */
  bytesPerSecond = Number.POSITIVE_INFINITY
  readonly #busyUntil = { up: 0, down: 0 }
  readonly #clients = new Set<Socket>()
  readonly #dead = new WeakSet<Socket>()
  #isAway = false
  readonly #listener = createServer({ allowHalfOpen: true }, (client) => this.#connected(client))
  readonly #serverPort: number

  private constructor(serverPort: number) {
    this.#serverPort = serverPort
  }

  static async open(serverPort: number): Promise<Line> {
    const line = new Line(serverPort)
    line.#listener.listen(0, '127.0.0.1')
    await once(line.#listener, 'listening')
    return line
  }

  get port(): number {
    return (this.#listener.address() as AddressInfo).port
  }

  /** How many clients are connected. */
  get clients(): number {
    return this.#clients.size
  }

  cut(): void {
    for (const client of this.#clients) client.destroy()
  }

  /** What is connected now stands still for ever, and nobody is told, as after a change of Wi-Fi. */
  die(): void {
    for (const client of this.#clients) this.#dead.add(client)
  }

  /** Nobody gets through for a while. */
  async goAway(ms: number): Promise<void> {
    this.#isAway = true
    this.cut()
    await pause(ms)
    this.#isAway = false
  }

  close(): void {
    this.#listener.close()
    this.cut()
  }

  #connected(client: Socket): void {
    if (this.#isAway) {
      client.destroy()
      return
    }
    const server = connect({ port: this.#serverPort, host: '127.0.0.1', allowHalfOpen: true })
    this.#clients.add(client)
    client.on('close', () => this.#clients.delete(client))
    for (const [socket, other] of [
      [client, server],
      [server, client],
    ] as const) {
      socket.setNoDelay(true)
      socket.on('error', () => undefined)
      socket.on('close', () => other.destroy())
    }
    const end = () => client.destroy()
    this.#carry(client, server, 'up').catch(end)
    this.#carry(server, client, 'down').catch(end)
  }

  async #carry(from: Socket, to: Socket, way: 'up' | 'down'): Promise<void> {
    for await (const chunk of from as AsyncIterable<Buffer>) {
      if (this.#dead.has(from) || this.#dead.has(to)) continue
      for (let rest = chunk; rest.length > 0; ) {
        // small pieces, or a slow terminal would stutter
        const piece = rest.subarray(0, Math.max(1, Math.min(rest.length, this.bytesPerSecond / 20)))
        rest = rest.subarray(piece.length)
        await this.#passes(piece.length, way)
        if (!to.write(piece)) await once(to, 'drain')
      }
    }
    to.end()
  }

  async #passes(bytes: number, way: 'up' | 'down'): Promise<void> {
    if (this.bytesPerSecond === Number.POSITIVE_INFINITY) return
    const now = performance.now()
    this.#busyUntil[way] = Math.max(now, this.#busyUntil[way]) + (bytes / this.bytesPerSecond) * 1000
    await pause(this.#busyUntil[way] - now)
  }
}
