import { execFile } from 'node:child_process'
import { once } from 'node:events'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { promisify } from 'node:util'
import { Worker } from 'node:worker_threads'
import { anything, phoneRequests } from '@kelvaron/shared'
import { DeviceIdentity } from '../apps/desktop/main/cloud/device-identity.ts'
import { BridgeForward } from '../apps/desktop/main/phone/bridge-forward.ts'
import { WS_SAFE_TEXT_BYTES } from '../apps/desktop/main/phone/byte-pieces.ts'
import { DevServerDetect } from '../apps/desktop/main/phone/dev-server-detect.ts'
import { encodeChunks, PreviewProxy } from '../apps/desktop/main/phone/preview-proxy.ts'
import { BridgeClient } from '../apps/desktop/main/relay/bridge-client.ts'
import { percentile, type Result, Stage } from './bench-stage.ts'
import './end-with-parent.mjs'

const PRINTED_MEGABYTES = 30
/** A few percent show only in many pairs of rounds, each of which other programs disturb alike. */
const OUTPUT_ROUNDS = 15
/** The best of these is the one that other programs disturbed least. */
const PAGE_ROUNDS = 5
const PAGE_LENGTH = 10 * 1024 * 1024
/** As many as a browser loads at a time. */
const PAGES_AT_ONCE = 6
const MEGABYTE = 1024 * 1024

/** In a process of its own: what other figures leave behind would cost more than the phone. */
export async function measurePhone(folder: string): Promise<Result[]> {
  const { stdout } = await promisify(execFile)(process.execPath, [import.meta.filename, folder])
  return JSON.parse(stdout)
}

/** A phone that follows an agent which prints without end, and one that opens large pages. */
async function measure(folder: string): Promise<Result[]> {
  const worker = new Worker(new URL('./bench-relay.ts', import.meta.url))
  const [port] = (await once(worker, 'message')) as [number]
  const access = { getCloudApiBase: () => `http://127.0.0.1:${port}`, getEffectiveToken: () => 'token' }
  const relay = new BridgeClient(access, new DeviceIdentity(folder, 'bench'))
  const registered = new Promise((resolve) => relay.onRegistered(resolve))
  relay.startBridgeClient()
  await registered
  const results = [...(await measureForwarding(folder, relay)), ...(await measurePages(folder, relay, worker, port))]
  relay.dispose()
  await worker.terminate()
  return results
}

async function measureForwarding(folder: string, relay: BridgeClient): Promise<Result[]> {
  const text = join(folder, 'agent-output')
  const line = `\x1b[32m+\x1b[0m  const value = await read(\x1b[33m'file.txt'\x1b[0m) // 然后继续\r\n`
  writeFileSync(text, line.repeat((PRINTED_MEGABYTES * MEGABYTE) / Buffer.byteLength(line)))
  const costs: number[] = []
  const speeds: number[] = []
  for (let round = 0; round < OUTPUT_ROUNDS; round++) {
    // the first of a pair may find the machine in a better state
    const isFirst = round % 2 === 0
    const before = await timeOfAgentOutput(folder, text, isFirst ? relay : undefined)
    const after = await timeOfAgentOutput(folder, text, isFirst ? undefined : relay)
    const [followed, alone] = isFirst ? [before, after] : [after, before]
    costs.push((1 - alone / followed) * 100)
    speeds.push((PRINTED_MEGABYTES * 1000) / followed)
  }
  const beside = `${Math.max(...speeds).toFixed(0)} MB in a second of processor time`
  const name = "Cost of a phone that follows an agent's output"
  return [{ name, value: percentile(costs, 50), unit: '%', limit: { below: 5 }, beside }]
}

/** Of the processor: one thread reads, draws and forwards, so it says how fast an agent can print. */
async function timeOfAgentOutput(folder: string, text: string, relay?: BridgeClient): Promise<number> {
  using stage = new Stage(folder)
  const { bridge: terminals, sensing, window } = stage
  const ports = new DevServerDetect(join(folder, 'preview-ports.json'), terminals, sensing)
  const forward = relay && new BridgeForward({ relay, terminals, sensing, tapes: { readTapeTail: () => undefined } })
  if (relay) terminals.outputSubscribers.add((sessionId, data) => ports.noteOutput(sessionId, data))
  const { sessionId } = terminals.shellStreamSpawn(window, folder, { kind: 'cli' })
  await wait(300)
  const before = process.threadCpuUsage()
  const ended = new Promise<void>((resolve) => {
    terminals.sessionEndSubscribers.add(() => resolve(sensing.catchingUp(sessionId)?.then(() => undefined)))
  })
  terminals.shellStreamStdin(sessionId, `exec cat ${text}\r`, 'bench')
  await ended
  const { user, system } = process.threadCpuUsage(before)
  forward?.dispose()
  ports.dispose()
  return (user + system) / 1000
}

async function measurePages(folder: string, relay: BridgeClient, worker: Worker, port: number): Promise<Result[]> {
  const preview = new PreviewProxy({ isPortAllowed: () => true }, relay, join(folder, 'preview-proxy.log'))
  relay.onRequest('web:proxy', phoneRequests.preview['web:proxy'], (request) => preview.handleWebProxy(request))
  const body = Buffer.alloc(PAGE_LENGTH, 'a')
  relay.onRequest('bare', anything, () => {
    for (const data of encodeChunks(body, WS_SAFE_TEXT_BYTES)) relay.sendBridgeEvent({ type: 'web:proxy:chunk', data })
  })
  let asked = 0
  const ask = async (method: string, count = 1): Promise<number> => {
    const answers: number[] = []
    const done = new Promise<void>((resolve) => {
      const listen = ({ ms }: { ms: number }) => {
        if (answers.push(ms) < count) return
        worker.off('message', listen)
        resolve()
      }
      worker.on('message', listen)
    })
    for (let index = 0; index < count; index++) worker.postMessage({ requestId: `r${asked++}`, method, port })
    await done
    return Math.max(...answers)
  }
  const bare: number[] = []
  const pages: number[] = []
  for (let round = 0; round < PAGE_ROUNDS; round++) {
    bare.push(await ask('bare'))
    pages.push(await ask('web:proxy'))
  }
  const before = process.memoryUsage().rss
  let most = before
  const watching = setInterval(() => {
    most = Math.max(most, process.memoryUsage().rss)
  }, 5)
  await ask('web:proxy', PAGES_AT_ONCE)
  clearInterval(watching)
  const [page, frames] = [Math.min(...pages), Math.min(...bare)]
  const beside = `${page.toFixed(0)} ms beside ${frames.toFixed(0)} ms of its bare frames`
  const growth = (most - before) / MEGABYTE
  return [
    {
      name: 'Speed of a 10 MB page on the relay',
      value: (frames / page) * 100,
      unit: '%',
      limit: { atLeast: 50 },
      beside,
    },
    {
      name: `Memory growth with ${PAGES_AT_ONCE} such pages at once`,
      value: growth,
      unit: 'MB',
      limit: { below: 150 },
    },
  ]
}

if (import.meta.main) {
  // the modules tell of every terminal that they open
  console.log = () => undefined
  const results = await measure(process.argv[2] ?? '')
  process.stdout.write(JSON.stringify(results), () => process.exit())
}
