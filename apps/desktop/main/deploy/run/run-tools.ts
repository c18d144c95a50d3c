import type { DeployBackup } from '@kelvaron/shared'
import type { DeployLlm } from '../advice/llm.ts'
import { inPlainShell } from '../remote/remote-shell-text.ts'
import type { CommandResult, DeployRunContext, DeployTransport, MainSession } from '../remote/transport.ts'
import { countCopy } from './restore.ts'
import type { RunOrder } from './run-order.ts'

/** Ends a run. Its message is what the user gets to read. */
export class RunEnd extends Error {
  /** What had been put aside until then. */
  backup: DeployBackup | undefined
  /** The copy that should have come back isn't there. */
  isBackupGone = false
}

/** What every part of a run works with. */
export interface RunTools extends Omit<RunOrder, 'interruption'> {
  readonly report: RunReport
  readonly transport: DeployTransport
  readonly llm: DeployLlm
}

/** Tells how far a run is. Everything that is said belongs to one step of its plan. */
export class RunReport {
  /** What the user has to know of the run although it goes on. Its end carries them everywhere. */
  readonly warnings: string[] = []
  /** Names of older backups that are no longer there. */
  readonly removed: string[] = []
  /** The mark of the version that was there before. */
  replaced: string | undefined
  /** What a stop could not end. */
  goesOn: string | undefined
  /** Names the version and its backups: `v20261020-1103-07`. */
  readonly stamp: string
  readonly #run: Pick<DeployRunContext, 'emit'>
  #open: string | undefined

  constructor(run: Pick<DeployRunContext, 'emit'>, stamp: string) {
    this.#run = run
    this.stamp = stamp
  }

  plan(steps: readonly { readonly key: string; readonly label: string }[]): void {
    this.#run.emit({ type: 'plan', steps, stamp: this.stamp })
  }

  running(key: string): void {
    this.#open = key
    this.#run.emit({ type: 'step', key, status: 'running' })
  }

  ok(key: string): void {
    this.#open = undefined
    this.#run.emit({ type: 'step', key, status: 'ok' })
  }

  /** Failed for now: a question follows, and the step may go on. */
  fail(key: string): void {
    this.#open = undefined
    this.#run.emit({ type: 'step', key, status: 'fail' })
  }

  /** The run ends here. */
  failOpenStep(): void {
    if (this.#open !== undefined) this.fail(this.#open)
  }

  /** `short`: as the end of the run says it, in a few words. */
  warn(key: string, text: string, short = text): void {
    this.line(key, `⚠ ${text}`)
    if (!this.warnings.includes(short)) this.warnings.push(short)
  }

  line(key: string, line: string): void {
    this.#run.emit({ type: 'line', key, line })
  }
}

/** Before each thing that a run does, and after each wait. */
export function endIfStopped({ run }: Pick<RunTools, 'run'>): void {
  const { aborted, reason } = run.signal
  if (aborted) throw new RunEnd(reason)
}

/** A run is over when its login is closed: a stop ends the command on the server as well, if that obeys. */
export async function leaveServer({ report }: RunTools, session: MainSession): Promise<void> {
  report.goesOn = await session.close()
}

export async function filesInCopy(session: MainSession, restore: string): Promise<number | undefined> {
  const command = countCopy(restore)
  const { ok, output } = command ? await runAgainIfLost(session, command) : { ok: false, output: '' }
  // `sudo` may have asked for a password before
  const [, count] = (ok && /^\s*(\d+)$/m.exec(output)) || []
  return count === undefined ? undefined : Number(count)
}

const isRoot = async (session: MainSession) => (await runAgainIfLost(session, 'sudo -n true')).ok

/**
 * Root's rights for commands of our own. The server asks for a password now, and not in the middle of them. Not where `program`
 * alone is free of that: whoever lets it run unseen is not to be asked.
 */
export async function becomeRoot(session: MainSession, program = ''): Promise<boolean> {
  if (await isRoot(session)) return true
  const { output } = program ? await runAgainIfLost(session, 'sudo -n -l') : { output: '' }
  if (new RegExp(`NOPASSWD:[^(]*/${program}\\b`).test(output)) return false
  await session.sshExec('sudo -v')
  return isRoot(session)
}

/** For commands of our own that may run twice. A lost connection is soon there again, and nobody needs to be asked. */
export const runAgainIfLost = (session: MainSession, command: string) => askAgainIfLost(session, inPlainShell(command))

/** The same in the user's shell, with its variables. */
export async function askAgainIfLost(session: MainSession, command: string): Promise<CommandResult> {
  const first = await session.sshExec(command, { kind: 'backup' })
  return first.isRunning ? session.sshExec(command, { kind: 'backup' }) : first
}
