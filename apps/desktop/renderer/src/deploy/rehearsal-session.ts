import type { DeployServer } from '@kelvaron/shared'
import { askBridge, callBridge, onBridgeEvent } from '../base/bridge.ts'
import type { CellGrid } from '../emulator/terminal-rules.ts'
import { TerminalView } from '../emulator/terminal-view.ts'
import { asksAboutHost, asksPasswordAgain, LineCapture } from './line-capture.ts'

export interface RehearsalState {
  readonly connection: 'connecting' | 'on' | 'dead'
  /** Why there is no connection, as far as that is known. */
  readonly error: string
  /** The login is over: what is typed now is written down. */
  readonly isRecording: boolean
  /** The stored password didn't open the server. */
  readonly isPasswordRefused: boolean
  /** The user has to say that this is the right server. */
  readonly isHostNew: boolean
}

export const STARTING: RehearsalState = {
  connection: 'connecting',
  error: '',
  isRecording: false,
  isPasswordRefused: false,
  isHostNew: false,
}

interface RehearsalOptions {
  readonly host: HTMLElement
  readonly server: DeployServer
  readonly onCommand: (command: string) => void
  readonly onState: (fields: Partial<RehearsalState>) => void
}

/** A login on a server, with a terminal view for the user and an ear for the commands. */
export class RehearsalSession {
  readonly #options: RehearsalOptions
  readonly #view: TerminalView
  readonly #capture: LineCapture
  readonly #stops: (() => void)[]
  /** Output may come before the answer that says whose it is. */
  readonly #early = new Map<string, string>()
  #sessionId = ''
  #isClosed = false
  #isRecording = false
  #login = ''
  #grid: CellGrid | undefined

  constructor(options: RehearsalOptions) {
    this.#options = options
    this.#capture = new LineCapture(options.onCommand)
    this.#view = new TerminalView({
      host: options.host,
      program: 'rehearsal',
      isOwnWidth: true,
      send: (data, isPasted) => this.#send(data, isPasted),
      resize: (grid) => this.#resize(grid),
      onPhoneWidth: () => {},
      onShown: () => this.#view.focus(),
      onLineLeft: () => {
        const line = this.#capture.isWaiting ? this.#view.shownLine(1) : undefined
        if (line) this.#capture.lineLeft(line)
      },
      onWritten: () => {
        if (this.#capture.isWaiting) this.#capture.outputShown(this.#view.shownLine())
      },
    })
    this.#stops = [
      onBridgeEvent('onShellStdout', ({ sessionId, data }) => {
        if (sessionId === this.#sessionId) this.#receive(data)
        else if (!this.#sessionId) this.#early.set(sessionId, (this.#early.get(sessionId) ?? '') + data)
      }),
      onBridgeEvent('onShellExit', ({ sessionId }) => {
        if (sessionId !== this.#sessionId) return
        this.#view.write('\r\n\x1b[90m── 连接已结束 ──\x1b[0m')
        options.onState({ connection: 'dead' })
      }),
    ]
    void this.#connect()
  }

  dispose(): void {
    this.#isClosed = true
    for (const stop of this.#stops) stop()
    if (this.#sessionId) void callBridge('shellKill', this.#sessionId)
    this.#view.dispose()
  }

  async #connect(): Promise<void> {
    const { server, onState } = this.#options
    const { host, port, user, name, authType, keyPath } = server
    const secret = authType === 'key' ? server.passphraseEnc : server.sshPasswordEnc
    const { answer, failure } = await askBridge('shellSpawn', '', {
      kind: 'ssh',
      meta: { host, port, user, ...(authType === 'key' && keyPath && { keyPath }) },
      ...(secret && { sshPasswordEnc: secret }),
      label: `发布演练 · ${name}`,
      idleTimeoutMs: 0,
      hidden: true,
    })
    const sessionId = answer?.sessionId
    if (this.#isClosed) {
      if (sessionId) void callBridge('shellKill', sessionId)
      return
    }
    if (!sessionId) {
      onState({ connection: 'dead', error: answer?.error || failure || '连接失败（未找到 SSH 客户端？）' })
      return
    }
    this.#sessionId = sessionId
    onState({ connection: 'on' })
    if (this.#grid) this.#resize(this.#grid)
    const early = this.#early.get(sessionId)
    this.#early.clear()
    if (early) this.#receive(early)
  }

  #receive(data: string): void {
    this.#view.write(data)
    if (this.#isRecording) return
    this.#login += data
    this.#isRecording = this.#capture.receive(data)
    const isRefused = Boolean(this.#options.server.sshPasswordEnc) && asksPasswordAgain(this.#login)
    this.#options.onState({ isHostNew: asksAboutHost(this.#login) })
    if (isRefused) this.#options.onState({ isPasswordRefused: true })
    if (this.#isRecording) {
      this.#login = ''
      this.#options.onState({ isRecording: true })
    }
  }

  #send(data: string, isPasted: boolean): void {
    if (!this.#sessionId) return
    this.#capture.input(data, this.#view.shownLine(), isPasted)
    void callBridge('shellStdin', this.#sessionId, data)
  }

  #resize(grid: CellGrid): void {
    this.#grid = grid
    if (this.#sessionId) void callBridge('shellResize', this.#sessionId, grid.cols, grid.rows)
  }
}
