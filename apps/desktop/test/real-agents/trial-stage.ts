import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type LocalCloud, startLocalCloud } from '@kelvaron/local-cloud'
import type { Outcome, ProviderSwitchAnswer, TaskQueueState } from '@kelvaron/shared'
import xterm from '@xterm/headless'
import { taskInputOf } from '../../renderer/src/compose/segments.ts'
import type { AppWindow } from '../support/app-window.ts'
import { launchApp, type RunningApp } from '../support/launch-app.ts'
import { waitFor } from '../support/wait-for.ts'
import { endProgramsOf, furnishHome, makeProject } from './home.ts'
import { ModelServer } from './model-server.ts'
import type { AgentProgram } from './programs.ts'
import { screenLines } from './screen-lines.ts'

/** An agent on a busy machine, with whatever it does after its answer. */
const PATIENCE_MS = 90_000

/** The whole application with one real agent, in a throw-away home. The folder `known` is trusted, any other is not. */
export class TrialStage {
  readonly kind: AgentProgram['kind']
  readonly agent
  readonly model: ModelServer
  readonly home: string
  readonly #folder: string
  readonly #cloud: LocalCloud
  #app: RunningApp | undefined
  #terminals: TrialTerminal[] = []
  readonly #vendors: ModelServer[] = []

  private constructor(program: AgentProgram, folder: string, model: ModelServer, cloud: LocalCloud) {
    this.kind = program.kind
    this.agent = program.agent
    this.#folder = folder
    this.home = join(folder, 'home')
    this.model = model
    this.#cloud = cloud
  }

  static async open(program: AgentProgram): Promise<TrialStage> {
    const folder = mkdtempSync(join(tmpdir(), 'pelora-trial-'))
    const stage = new TrialStage(program, folder, await ModelServer.start(), await startLocalCloud())
    mkdirSync(stage.home)
    makeProject(join(stage.home, 'known'))
    furnishHome(stage.home, program, { modelUrl: stage.model.url, trusted: [join(stage.home, 'known')] })
    await stage.start()
    return stage
  }

  get app(): RunningApp {
    if (!this.#app) throw new Error('Pelora is not running')
    return this.#app
  }

  main(): Promise<AppWindow> {
    return this.app.window('/main')
  }

  /** Also again, after an end. */
  async start(): Promise<void> {
    this.#app = await launchApp({
      home: this.home,
      dataFolder: join(this.#folder, 'data'),
      cloud: this.#cloud,
      path: [join(this.home, '.programs')],
      env: { SHELL: process.env.SHELL ?? '', CLIPERM_DEBUG: '1' },
    })
  }

  /** Why Pelora itself has pressed keys since it was started, oldest first. */
  writtenKeys(): string[] {
    const reasons = [...this.app.output().matchAll(/\[Keys\] \S+ ".*": (.*)$/gm)].map(([, reason = '']) => reason)
    return reasons.filter((reason) => !['start command', 'the terminal’s answer'].includes(reason))
  }

  /** A terminal with the agent, as the user opens it, or as it takes the place of one that Pelora itself has ended. */
  async open(name = 'known', command: string = this.kind, before?: TrialTerminal): Promise<TrialTerminal> {
    const folder = join(this.home, name)
    if (name !== 'known') makeProject(folder)
    const main = await this.main()
    const sessionId = await main.evaluate(
      async (cwd, cmd, replaces) => {
        const options = { kind: 'cli', initialCommand: cmd, label: cmd, meta: { cmd } } as const
        return (await window.kelvaron.shellSpawn(cwd, { ...options, replaces, continues: replaces !== '' })).sessionId
      },
      folder,
      command,
      before?.sessionId ?? '',
    )
    const terminal = new TrialTerminal(main, sessionId, folder)
    this.#terminals.push(terminal)
    return terminal
  }

  /** A vendor of its own for the agent, entered in the models view. */
  async addProvider(name: string): Promise<{ readonly id: string; readonly model: ModelServer }> {
    const model = await ModelServer.start()
    this.#vendors.push(model)
    const baseUrl = `${model.url}${this.agent.basePath ?? ''}`
    const input = { cli: this.kind, name, baseUrl, model: `model-${name}`, kimiType: 'anthropic' }
    const main = await this.main()
    const saved = await main.evaluate((input) => window.kelvaron.cliProviderSave(input), {
      ...input,
      apiKeyPlain: `sk-${name}-provider`,
    })
    return { id: saved.id ?? '', model }
  }

  /** As a press on the entry does it; null: back to the agent's own settings. */
  async switchProvider(id: string | null): Promise<ProviderSwitchAnswer> {
    const main = await this.main()
    return main.evaluate((id, cli) => window.kelvaron.cliProviderActivate({ id, cli }), id, this.kind)
  }

  /** Everything that helps to understand a failure. */
  async report(): Promise<string> {
    const parts: string[] = []
    for (const terminal of this.#terminals) {
      parts.push(await terminal.screen().catch(String), JSON.stringify(await terminal.queue().catch(String), null, 2))
    }
    for (const { asked } of [this.model, ...this.#vendors]) {
      parts.push(
        asked.map(({ at, key, model, prompt }) => `${new Date(at).toISOString()} ${key} ${model} ${prompt}`).join('\n'),
      )
    }
    return [...parts, this.app.output()].join(`\n${'='.repeat(120)}\n`)
  }

  async close(): Promise<void> {
    await this.#app?.dispose()
    for (const model of [this.model, ...this.#vendors]) await model.close()
    await this.#cloud.close()
    await endProgramsOf(this.home)
    rmSync(this.#folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 200 })
  }
}

export class TrialTerminal {
  readonly folder: string
  readonly sessionId: string
  readonly #main: AppWindow

  constructor(main: AppWindow, sessionId: string, folder: string) {
    this.#main = main
    this.sessionId = sessionId
    this.folder = folder
  }

  queue(): Promise<TaskQueueState> {
    return this.#main.evaluate((id) => window.kelvaron.taskGet(id), this.sessionId)
  }

  /** Each task's title and status. */
  async tasks(): Promise<string[]> {
    return (await this.queue()).items.map(({ title, status }) => `${title}: ${status}`)
  }

  async add(...titles: string[]): Promise<void> {
    const tasks = titles.map((title) => ({ title }))
    await this.#main.evaluate((id, tasks) => window.kelvaron.taskAddBulk(id, tasks), this.sessionId, tasks)
  }

  /** As the compose box does it. */
  async write(text: string): Promise<void> {
    const task = taskInputOf({ segs: [{ t: 'text', s: text }], images: [], quotes: [] })
    await this.#main.evaluate((id, task) => window.kelvaron.taskAdd(id, task), this.sessionId, task)
  }

  /** Waits until the tasks stand like this. */
  async reach(...wanted: string[]): Promise<void> {
    let tasks: string[] = []
    await waitFor(
      async () => {
        tasks = await this.tasks()
        return tasks.join('\n') === wanted.join('\n')
      },
      () => `„${wanted.join(', ')}“; it is „${tasks.join(', ')}“`,
      PATIENCE_MS,
    )
  }

  /** What the user has written in the form of a waiting task, and not saved yet. */
  async correct(title: string, newTitle: string): Promise<void> {
    const { id = '' } = (await this.queue()).items.find((task) => task.title === title) ?? {}
    const patch = { title: newTitle }
    await this.#main.evaluate((...args) => window.kelvaron.taskCorrect(...args), this.sessionId, id, patch)
  }

  async saveCorrection(): Promise<void> {
    const { id = '', correction = {} } = (await this.queue()).items.find((task) => task.correction) ?? {}
    await this.#main.evaluate((...args) => window.kelvaron.taskUpdate(...args), this.sessionId, id, correction)
    await this.#main.evaluate((...args) => window.kelvaron.taskCorrect(...args), this.sessionId, id)
  }

  /** A line for the agent itself, as the user sends it from the compose box. */
  command(line: string): Promise<Outcome> {
    return this.#main.evaluate((id, line) => window.kelvaron.taskRunCommand(id, line), this.sessionId, line)
  }

  /** The user's own keys. */
  async press(...keys: string[]): Promise<void> {
    for (const key of keys) {
      await this.#main.evaluate((id, key) => window.kelvaron.shellStdin(id, key), this.sessionId, key)
      // agents take an Enter right behind the letters for the end of a paste
      await new Promise((resolve) => setTimeout(resolve, 300))
    }
  }

  async isIdle(): Promise<boolean> {
    const { state } = await this.#main.evaluate((id) => window.kelvaron.cliIdleStateGet(id), this.sessionId)
    return state === 'idle'
  }

  async resize(cols: number, rows: number): Promise<void> {
    await this.#main.evaluate(
      (id, cols, rows) => window.kelvaron.shellResize(id, cols, rows),
      this.sessionId,
      cols,
      rows,
    )
  }

  async size(): Promise<{ cols: number; rows: number }> {
    const { sessions } = await this.#main.evaluate(() => window.kelvaron.shellList())
    const { cols, rows } = sessions.find(({ sessionId }) => sessionId === this.sessionId)!
    return { cols, rows }
  }

  /** What stands in the terminal now. */
  async screen(): Promise<string> {
    const tape = await this.#main.evaluate((id) => window.kelvaron.shellReplayTape(id), this.sessionId)
    const terminal = new xterm.Terminal({ ...(await this.size()), allowProposedApi: true })
    await new Promise<void>((resolve) => terminal.write(tape ?? '', resolve))
    return screenLines(terminal).join('\n')
  }

  async close(): Promise<void> {
    await this.#main.evaluate((id) => window.kelvaron.shellKill(id), this.sessionId)
  }

  async shows(pattern: RegExp): Promise<void> {
    await waitFor(async () => pattern.test(await this.screen()), `${pattern} on the screen`, PATIENCE_MS)
  }
}
