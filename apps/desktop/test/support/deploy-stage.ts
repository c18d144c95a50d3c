import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import {
  type DeployProgressEvent,
  type DeployQuestion,
  type DeployQuestionAnswer,
  type DeployServer,
  deployServer,
  read,
} from '@kelvaron/shared'
import { clientOpener } from '../../main/deploy/remote/client-terminals.ts'
import { DeploySsh } from '../../main/deploy/remote/ssh.ts'
import type { DeployRunContext, DeployTransport, OpenTransport } from '../../main/deploy/remote/transport.ts'
import { transportOver } from '../../main/deploy/run/open-transport.ts'
import { RunContext } from '../../main/deploy/run/run-context.ts'
import { ScreenWatcher } from '../../main/sensing/screen-watch.ts'
import { ShellBridge } from '../../main/terminals/shell-bridge.ts'
import { TermTape } from '../../main/terminals/term-tape.ts'
import type { Account } from './real-server/real-server.ts'
import { TestServer, type TestServerOptions } from './ssh-server.ts'
import { waitFor } from './wait-for.ts'

const HIDDEN = /\x1b\][^\x07]*\x07/g

/** A server, and everything between it and a run, with real terminals and the system's own SSH client. */
export class DeployStage<Host extends TestServer | Account = TestServer> {
  readonly host: Host
  readonly server: DeployServer
  readonly ssh: DeploySsh
  readonly openTransport: OpenTransport
  readonly run: DeployRunContext
  /** That of `run`. */
  readonly transport: DeployTransport
  readonly events: DeployProgressEvent[] = []
  /** How the user answers. Without it every question ends the run. */
  answer: (question: DeployQuestion) => DeployQuestionAnswer | undefined | Promise<DeployQuestionAnswer> = () => ({
    action: 'abort',
  })
  /** Its pseudo-terminal brings nothing but what is shown, and breaks lines at its own width. */
  isOnWindows = false
  readonly #folder = mkdtempSync(join(tmpdir(), 'deploy-'))
  readonly #terminals: ShellBridge

  private constructor(host: Host, login: Partial<DeployServer>) {
    this.host = host
    const home = join(this.#folder, 'home')
    mkdirSync(home)
    const environment = { PATH: host.clientPath(), HOME: home, LANG: 'C.UTF-8' }
    this.#terminals = new ShellBridge({
      dataFolder: this.#folder,
      home,
      environment,
      agentEnvironment: {},
      screens: new ScreenWatcher({ hasHooks: () => false, theme: () => 'dark' }),
      providers: {
        withOwnProvider: () => ({ ok: false, error: '' }),
        resolveLiveProviderId: () => null,
        mayGetAddress: () => false,
      },
      tapes: new TermTape(join(this.#folder, 'tapes'), {}),
      sshClients: { openSsh: () => 'ssh', plink: () => undefined },
      presetGroups: () => [],
      broadcast: () => undefined,
    })
    // what is stored is the password itself here
    const open = clientOpener(this.#terminals, () => {})
    this.ssh = new DeploySsh(
      ({ onOutput, ...client }) =>
        open({
          ...client,
          onOutput: (data) =>
            onOutput(this.isOnWindows ? data.replace(HIDDEN, '').replace(/[^\r\n]{120}(?=[^\r\n])/g, '$&\r\n') : data),
        }),
      async (data) => data,
    )
    this.openTransport = transportOver(this.ssh, environment)
    const record = { id: 's-1', host: '127.0.0.1', port: host.port, user: 'deploy', sshPasswordEnc: host.password }
    this.server = read(deployServer, { ...record, ...login })!
    this.run = this.newRun()
    this.transport = this.openTransport(this.run, this.server)
  }

  static async open(options: TestServerOptions = {}, login: Partial<DeployServer> = {}): Promise<DeployStage> {
    return new DeployStage(await TestServer.start(options), login)
  }

  /** With a real OpenSSH server. */
  static at(account: Account): DeployStage<Account> {
    const { user, password, keyPath } = account
    return new DeployStage(account, password ? { user } : { user, authType: 'key', keyPath })
  }

  /** `watch` hears of everything while it happens. */
  newRun(watch: (event: DeployProgressEvent, run: DeployRunContext) => void = () => {}): DeployRunContext {
    const emit = (event: DeployProgressEvent) => {
      this.events.push(event)
      if (event.type === 'question') {
        void Promise.resolve(this.answer(event)).then((answer) => answer && run.answer(event.qid, answer))
      }
      watch(event, run)
    }
    const run = new RunContext(emit, 0, () => {})
    return run
  }

  /** What the user was asked, each with its details. */
  asked(): DeployQuestion[] {
    return this.events.filter((event) => event.type === 'question')
  }

  questions(): string[] {
    return this.asked().map(({ text }) => text)
  }

  /** Every login must have ended with the work that it was opened for. */
  async allClosed(): Promise<void> {
    await waitFor(
      () => this.#terminals.shellStreamList().length === 0 && this.host.logins === 0,
      () => `the end of ${this.host.logins} logins`,
    )
  }

  async close(): Promise<void> {
    this.#terminals.dispose()
    await this.host.close()
    rmSync(this.#folder, { recursive: true, force: true, maxRetries: 5 })
  }
}
