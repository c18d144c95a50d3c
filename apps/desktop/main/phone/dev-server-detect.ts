import { setTimeout as wait } from 'node:timers/promises'
import { amount, listOf, type Outcome, only, type ReadBy, read, record, textOrEmpty } from '@kelvaron/shared'
import { JsonStore } from '../kit/json-store.ts'
import { Listeners } from '../kit/listeners.ts'
import { RecentText } from '../kit/recent-text.ts'
import { takesConnections } from '../kit/takes-connections.ts'
import type { Sensing } from '../sensing/sensing.ts'
import type { Terminals } from '../terminals/terminals.ts'
import { isPort, readBanner, readPages } from './dev-server-banner.ts'

/** Kept of each terminal's output, so that a banner that comes in pieces is found. */
const TAIL_MAX = 4000
/** Output is looked through a few times a second, and no more of it than a starting server prints. */
const SCAN_DELAY_MS = 100
const SCANNED_LENGTH = 16 * 1024
const PROBE_TIMEOUT_MS = 1200
/** What an agent says, with its input box below. */
const SCREEN_LINES = 60
const SCREEN_LENGTH = 8000
/** Some servers need most of a minute to start, and their agent names them before. */
const LOOKS_MS = [0, 2000, 8000, 30_000]
/** A server that isn't its own hardly ever becomes that, and an agent may go on naming it all day. */
const FOREIGN_MS = 300_000
/** Some servers listen on one of them only. */
export const LOOPBACK_HOSTS = ['127.0.0.1', '::1', 'localhost'] as const
/** Pelora's own: whoever reached them from the phone would be on this computer. */
const INTERNAL_PORTS = [17_001, 17_008]

const manualPort = record({ port: amount, label: textOrEmpty, source: only('manual'), updatedAt: amount })

/** A local port that the phone may look at. It stays allowed while nothing listens there. */
export interface PreviewPortEntry {
  readonly port: number
  readonly label: string
  /** Found in a terminal, or typed in on the phone. */
  readonly source: 'auto' | 'manual'
  readonly online: boolean
  /** The terminal that told of it. */
  readonly sessionId?: string | undefined
  readonly updatedAt: number
}

/**
 * The ports that the phone may look at. A server's banner in a terminal is only a hint, since anything may print one: a
 * port counts once something answers there. What an agent starts in its background prints none: the agent only names it,
 * as it names others, so there a port counts once a program from that very terminal listens.
 */
export class DevServerDetect {
  /** `gone`: nothing listens there any longer, or the user took the port off the list. */
  readonly changed = new Listeners<[entry: PreviewPortEntry, gone: boolean]>('[Preview] port')
  readonly #store: JsonStore<readonly ReadBy<typeof manualPort>[]>
  readonly #blocked = new Set(INTERNAL_PORTS)
  readonly #ports = new Map<number, PreviewPortEntry>()
  readonly #probes = new Map<number, Promise<boolean>>()
  readonly #terminals: Pick<Terminals, 'terminal'>
  readonly #sensing: Pick<Sensing, 'agent'>
  /** Each a terminal and a port that its agent has named. */
  readonly #searches = new Set<string>()
  readonly #tails = new Map<string, string>()
  /** What each terminal has printed since the last look. */
  readonly #fresh = new Map<string, RecentText>()
  #scan: NodeJS.Timeout | undefined

  constructor(file: string, terminals: Pick<Terminals, 'terminal'>, sensing: Pick<Sensing, 'agent'>) {
    this.#terminals = terminals
    this.#sensing = sensing
    this.#store = new JsonStore({
      file,
      name: '[Preview]',
      parse: (content = []) => {
        const list = read(listOf(manualPort), content)
        if (!list) throw new Error('no list of ports')
        return list
      },
    })
  }

  /** Loads the ports that the user once added, and tells which of them are there. */
  async initDevServerDetect(): Promise<void> {
    for (const entry of this.#store.value) {
      if (isPort(entry.port) && !this.#blocked.has(entry.port)) this.#ports.set(entry.port, { ...entry, online: false })
    }
    await this.refreshAndListOnline()
  }

  dispose(): void {
    clearTimeout(this.#scan)
    this.#store.flush()
  }

  addInternalPortToBlocklist(port: number): void {
    this.#blocked.add(port)
  }

  isPortAllowed(port: number): boolean {
    return isPort(port) && !this.#blocked.has(port) && this.#ports.has(port)
  }

  async addManualPort(port: number): Promise<Outcome & { readonly listening: boolean }> {
    const refuse = (error: string) => ({ ok: false, listening: false, error })
    if (!isPort(port)) return refuse('端口号不合法')
    if (this.#blocked.has(port)) return refuse(`端口 ${port} 是Pelora内部端口，不允许远程预览`)
    if (!(await this.#probe(port))) return refuse(`端口 ${port} 上没有服务在监听（先在电脑上把它跑起来）`)
    this.#put({ ...this.#ports.get(port), port, label: '手动添加', source: 'manual', online: true })
    this.#saveManualPorts()
    return { ok: true, listening: true }
  }

  removeManualPort(port: number): Outcome {
    if (!isPort(port)) return { ok: false, error: '端口号不合法' }
    const entry = this.#ports.get(port)
    if (!entry) return { ok: true }
    if (entry.source === 'auto') {
      return { ok: false, error: '自动发现的端口不能手动删除（终端里的服务退出后会自动消失）' }
    }
    this.#ports.delete(port)
    this.#saveManualPorts()
    this.changed.emit({ ...entry, online: false }, true)
    return { ok: true }
  }

  /** Takes note of a terminal's output, which is looked through soon. */
  noteOutput(sessionId: string, data: string): void {
    const fresh = this.#fresh.get(sessionId) ?? new RecentText(SCANNED_LENGTH)
    this.#fresh.set(sessionId, fresh)
    fresh.add(data)
    this.#scan ??= setTimeout(() => {
      this.#scan = undefined
      const printed = [...this.#fresh]
      this.#fresh.clear()
      for (const [id, text] of printed) {
        if (this.#terminals.terminal(id).kind === 'cli') this.#readAgent(id)
        else void this.feedTerminalOutput(id, text.read())
      }
    }, SCAN_DELAY_MS).unref()
  }

  /** Looks for banners; answers the ports that are new or have changed. */
  async feedTerminalOutput(sessionId: string, raw: string): Promise<PreviewPortEntry[]> {
    const output = (this.#tails.get(sessionId) ?? '') + raw
    this.#tails.set(sessionId, output.slice(-TAIL_MAX))
    const { ports, framework } = readBanner(output)
    const allowed = ports.filter((port) => !this.#blocked.has(port))
    const found = await Promise.all(allowed.map((port) => this.#foundIn(sessionId, port, framework)))
    return found.filter((entry) => entry !== undefined)
  }

  #readAgent(sessionId: string): void {
    for (const port of readPages(this.#sensing.agent(sessionId).tail(SCREEN_LINES, SCREEN_LENGTH))) {
      const search = `${sessionId} ${port}`
      if (this.#blocked.has(port) || this.#searches.has(search) || !this.#isNews(sessionId, port)) continue
      this.#searches.add(search)
      void this.#search(sessionId, port).finally(() => this.#searches.delete(search))
    }
  }

  async #search(sessionId: string, port: number): Promise<void> {
    for (const pause of LOOKS_MS) {
      await wait(pause, undefined, { ref: false })
      // on Windows the other question starts a PowerShell
      const isServed = (await this.#probe(port)) && (await this.#terminals.terminal(sessionId).servesPort(port))
      if (isServed && (await this.#foundIn(sessionId, port))) return
    }
    if (await this.#probe(port)) await wait(FOREIGN_MS, undefined, { ref: false })
  }

  /** A server that was taken over by another terminal lives on. */
  async onTerminalSessionEnded(sessionId: string): Promise<void> {
    this.#tails.delete(sessionId)
    this.#fresh.delete(sessionId)
    const isItsOwn = (entry: PreviewPortEntry | undefined): entry is PreviewPortEntry =>
      entry?.source === 'auto' && entry.sessionId === sessionId
    const ports = [...this.#ports.values()].filter(isItsOwn).map(({ port }) => port)
    await Promise.all(
      ports.map(async (port) => {
        const isListening = await this.#probe(port)
        const entry = this.#ports.get(port)
        if (!isItsOwn(entry)) return
        if (isListening) this.#ports.set(port, { ...entry, sessionId: undefined, updatedAt: Date.now() })
        else this.#put({ ...entry, online: false })
      }),
    )
  }

  /** Looks at every port again. */
  async refreshAndListOnline(): Promise<PreviewPortEntry[]> {
    for (const port of [...this.#ports.keys()]) {
      const online = await this.#probe(port)
      const entry = this.#ports.get(port)
      if (entry && entry.online !== online) this.#put({ ...entry, online })
    }
    return [...this.#ports.values()].filter(({ online }) => online).sort((a, b) => a.port - b.port)
  }

  async #foundIn(sessionId: string, port: number, framework?: string): Promise<PreviewPortEntry | undefined> {
    if (!this.#isNews(sessionId, port)) return undefined
    const known = this.#ports.get(port)
    if (known?.online) return this.#put({ ...known, sessionId })
    if (!(await this.#probe(port))) return undefined
    const before = this.#ports.get(port)
    const label = framework ?? before?.label ?? 'dev server'
    return this.#put({ port, label, source: before?.source ?? 'auto', online: true, sessionId })
  }

  /** Also one that was started again from another terminal, whose end is now the one that counts. */
  #isNews(sessionId: string, port: number): boolean {
    const known = this.#ports.get(port)
    return !known?.online || (known.source === 'auto' && known.sessionId !== sessionId)
  }

  #put(entry: Omit<PreviewPortEntry, 'updatedAt'>): PreviewPortEntry {
    const stored = { ...entry, updatedAt: Date.now() }
    this.#ports.set(entry.port, stored)
    this.changed.emit(stored, !stored.online)
    return stored
  }

  #saveManualPorts(): void {
    const manual = [...this.#ports.values()].filter(({ source }) => source === 'manual')
    this.#store.set(manual.map(({ port, label, updatedAt }) => ({ port, label, source: 'manual', updatedAt })))
  }

  /** One at a time for each port: a banner that has grown old is read again with all that its terminal prints. */
  #probe(port: number): Promise<boolean> {
    const running = this.#probes.get(port)
    if (running) return running
    const probe = isListening(port).finally(() => this.#probes.delete(port))
    this.#probes.set(port, probe)
    return probe
  }
}

async function isListening(port: number): Promise<boolean> {
  for (const host of LOOPBACK_HOSTS) if (await takesConnections(host, port, PROBE_TIMEOUT_MS)) return true
  return false
}
