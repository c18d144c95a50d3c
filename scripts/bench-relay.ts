import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { parentPort } from 'node:worker_threads'
import { type WebSocket, WebSocketServer } from 'ws'

/** The other end of the phone's line, in a thread of its own: it takes what comes and forgets it. */

const page = Buffer.alloc(10 * 1024 * 1024, 'a page of ten megabytes ')
const startedAt = new Map<string, number>()
let desktop: WebSocket | undefined

const server = createServer((_request, response) => response.end(page))
new WebSocketServer({ server }).on('connection', (socket) => {
  desktop = socket
  socket.on('message', (data: Buffer) => {
    // the frames that carry output and pages are only taken
    if (data.length > 1000 || !/^\{"type":"(register|response)"/.test(data.toString('latin1', 0, 40))) return
    const frame = JSON.parse(String(data))
    if (frame.type === 'register') socket.send(JSON.stringify({ type: 'registered', deviceId: frame.deviceId }))
    const askedAt = startedAt.get(frame.requestId)
    if (askedAt !== undefined) parentPort?.postMessage({ ms: performance.now() - askedAt, body: frame.body })
  })
})
server.listen(0, '127.0.0.1', () => parentPort?.postMessage((server.address() as AddressInfo).port))

parentPort?.on('message', (request: { requestId: string }) => {
  startedAt.set(request.requestId, performance.now())
  desktop?.send(JSON.stringify({ type: 'request', ...request }))
})
