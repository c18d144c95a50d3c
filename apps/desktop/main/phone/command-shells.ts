import { type PipeShellAnswer, PipeShells } from './pipe-shells.ts'

/** What the phone and local tools call the shell that they share. */
export const AGENT_SHELL = 'agentShell'
const COMMAND_TIMEOUT_MS = 120_000

/** The shells without a screen in which the phone and local tools run commands. */
export class CommandShells {
  readonly #shells: PipeShells
  #sharedId = ''

  constructor(environment: NodeJS.ProcessEnv) {
    this.#shells = new PipeShells(environment)
  }

  dispose(): void {
    this.#shells.dispose()
  }

  /** Answers its id. */
  open(cwd: string): string {
    return this.#shells.shellSpawn(cwd)
  }

  list(): { id: string; cwd: string; pending: boolean }[] {
    return this.#shells.shellSessionList()
  }

  /** The shared shell is made at first use, and again when it has gone. */
  run(sessionId: string, command: string): Promise<PipeShellAnswer> {
    const isShared = sessionId === AGENT_SHELL
    if (isShared && !this.list().some(({ id }) => id === this.#sharedId)) this.#sharedId = this.open('')
    return this.#shells.shellExec({
      sessionId: isShared ? this.#sharedId : sessionId,
      command,
      timeout: COMMAND_TIMEOUT_MS,
    })
  }

  /** Interrupts what it runs, else ends it. */
  kill(sessionId: string): void {
    this.#shells.shellKill(sessionId === AGENT_SHELL ? this.#sharedId : sessionId)
  }
}
