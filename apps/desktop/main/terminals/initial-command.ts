import { setTimeout as wait } from 'node:timers/promises'
import type { ShellKey } from '../agents/agent.ts'
import { steadyNow } from '../kit/clock.ts'
import { logOf } from '../kit/log.ts'
import { continuedWith, toBareCommand } from './agent-command.ts'
import { planInitialCliCommand, type ResumeFallbacks } from './cli-first-run.ts'
import { keyReading } from './key-reading.ts'
import { ownProcessSwitch } from './own-process.ts'
import type { Session } from './session-table.ts'
import { noteWrittenKeys } from './written-keys.ts'

const log = logOf('CliFirstRun')

/**
 * Empties the line of a shell: an agent that has just ended may have left there what its terminal had answered it. Windows'
 * terminals keep their answers from shells.
 */
const EMPTY_LINE = process.platform === 'win32' ? '' : '\x15'

/** The shell has drawn its prompt by then; what is typed earlier shows twice. */
const INITIAL_COMMAND_DELAY_MS = 350
const PROMPT_LOOK_MS = 300

interface InitialCommandServices {
  readonly home: string
  readonly isAtShell: (session: Session) => boolean
  /** What the user has typed and not sent yet. */
  readonly typedText: (sessionId: string) => string
  readonly fallbacks: ResumeFallbacks
  /** Exported by the shell's own start files, most likely, so they can only go once it runs. */
  readonly unwantedVariables: readonly string[]
  readonly keptKey: ShellKey | undefined
}

/** Types the command that a terminal was opened for into its fresh shell. */
export async function typeInitialCommand(
  session: Session,
  command: string,
  env: Record<string, string>,
  services: InitialCommandServices,
): Promise<void> {
  const { isAtShell, typedText, unwantedVariables, keptKey } = services
  const prompt = untilPrompt(session)
  const { cmd, armFallback } =
    session.kind === 'cli' ? await planAgentStart(session, command, env, services) : { cmd: command }
  const promptSince = await prompt
  const { lastUserStdinAt } = session
  // it would join what stands there by now, or reach the program that its user has started himself
  if (lastUserStdinAt > promptSince || (lastUserStdinAt > 0 && (typedText(session.id) || !isAtShell(session)))) {
    log.info(`${session.id} 用户已在终端里输入，不再自动启动命令`)
    return
  }
  const typed = without(unwantedVariables) + keeping(keptKey) + cmd
  noteWrittenKeys(session, `${typed}\r`, 'start command')
  session.writer.writeNow(`${typed}\r`)
  armFallback?.()
}

/**
 * The shell's start files may take long, and may ask something themselves, such as the passphrase of a key. Answers since
 * when the prompt stands there.
 */
async function untilPrompt(session: Session): Promise<number> {
  await wait(INITIAL_COMMAND_DELAY_MS)
  while (!session.isKilled) {
    const reading = await keyReading(session.pty)
    if (reading === 'keys' || reading === undefined) break
    await wait(PROMPT_LOOK_MS)
  }
  return steadyNow()
}

function without(variables: readonly string[]): string {
  if (variables.length === 0) return ''
  return process.platform === 'win32'
    ? `Remove-Item ${variables.map((name) => `Env:${name}`).join(',')} -ErrorAction Ignore; `
    : `unset ${variables.join(' ')}; `
}

/** Where the shell exports the key alone, its address is named as well. */
export function keeping(kept: ShellKey | undefined, platform = process.platform): string {
  if (!kept) return ''
  const { key, address, usualAddress } = kept
  return platform === 'win32'
    ? `if ($Env:${key} -and !$Env:${address}) { $Env:${address} = '${usualAddress}' }; `
    : `[ -z "$${key}" ] || [ "$${address}" ] || export ${address}=${usualAddress}; `
}

interface AgentStart {
  readonly cmd: string
  /** Once the command is typed: before, the bare shell says nothing of an agent. */
  readonly armFallback?: () => void
}

async function planAgentStart(
  session: Session,
  command: string,
  env: Record<string, string>,
  { home, isAtShell, fallbacks }: InitialCommandServices,
): Promise<AgentStart> {
  const { id, cwd, writer } = session
  const places = { home, environment: env }
  const plan = planInitialCliCommand(command, cwd, places)
  const withOwnProcess = await ownProcessSwitch(plan.cmd, { cwd, env })
  const besides = plan.downgraded ? '' : await continuedWith(plan.cmd, cwd, places)
  const cmd = [withOwnProcess(plan.cmd), besides].filter(Boolean).join(' ')
  if (plan.downgraded) {
    log.info(`${plan.cli} 在 ${cwd} 没有历史会话 → 首次启动命令降级为新会话`)
    return { cmd }
  }
  const bareCmd = withOwnProcess(toBareCommand(plan.cmd, plan.cli))
  if (!plan.resume || bareCmd === cmd) return { cmd }
  const armFallback = () => {
    const typedBefore = session.lastUserStdinAt
    fallbacks.armCliResumeFallback({
      id,
      bareCmd,
      write: (data) => {
        noteWrittenKeys(session, data, 'starts the agent without its last conversation')
        writer.writeNow(EMPTY_LINE + data)
      },
      userHasTyped: () => session.lastUserStdinAt > typedBefore,
      exitedToBareShell: () => isAtShell(session),
    })
  }
  return { cmd, armFallback }
}
