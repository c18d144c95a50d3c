import { logOf } from '../kit/log.ts'
import { continuedWith, toBareCommand } from './agent-command.ts'
import { planInitialCliCommand, type ResumeFallbacks } from './cli-first-run.ts'
import { ownProcessSwitch } from './own-process.ts'
import type { Session } from './session-table.ts'
import { noteWrittenKeys } from './written-keys.ts'

const log = logOf('CliFirstRun')

/** The shell has drawn its prompt by then; what is typed earlier shows twice. */
const INITIAL_COMMAND_DELAY_MS = 350

interface InitialCommandServices {
  readonly home: string
  readonly isAtShell: (session: Session) => boolean
  readonly fallbacks: ResumeFallbacks
  /** Exported by the shell's own start files, most likely, so they can only go once it runs. */
  readonly unwantedVariables: readonly string[]
}

/** Types the command that a terminal was opened for into its fresh shell. */
export async function typeInitialCommand(
  session: Session,
  command: string,
  env: Record<string, string>,
  services: InitialCommandServices,
): Promise<void> {
  const shellIsReady = new Promise((resolve) => setTimeout(resolve, INITIAL_COMMAND_DELAY_MS))
  const started = session.kind === 'cli' ? await planAgentStart(session, command, env, services) : command
  const typed = without(services.unwantedVariables) + started
  await shellIsReady
  noteWrittenKeys(session, `${typed}\r`, 'start command')
  session.writer.writeNow(`${typed}\r`)
}

function without(variables: readonly string[]): string {
  if (variables.length === 0) return ''
  return process.platform === 'win32'
    ? `Remove-Item ${variables.map((name) => `Env:${name}`).join(',')} -ErrorAction Ignore; `
    : `unset ${variables.join(' ')}; `
}

async function planAgentStart(
  session: Session,
  command: string,
  env: Record<string, string>,
  { home, isAtShell, fallbacks }: InitialCommandServices,
): Promise<string> {
  const { id, cwd, writer } = session
  const places = { home, environment: env }
  const plan = planInitialCliCommand(command, cwd, places)
  const withOwnProcess = await ownProcessSwitch(plan.cmd, { cwd, env })
  const besides = plan.downgraded ? '' : await continuedWith(plan.cmd, cwd, places)
  const cmd = [withOwnProcess(plan.cmd), besides].filter(Boolean).join(' ')
  if (plan.downgraded) {
    log.info(`${plan.cli} 在 ${cwd} 没有历史会话 → 首次启动命令「${command}」降级为「${cmd}」`)
    return cmd
  }
  const bareCmd = withOwnProcess(toBareCommand(plan.cmd, plan.cli))
  if (plan.resume && bareCmd !== cmd) {
    fallbacks.armCliResumeFallback({
      id,
      bareCmd,
      write: (data) => {
        noteWrittenKeys(session, data, 'starts the agent without its last conversation')
        writer.writeNow(data)
      },
      userHasTyped: () => session.lastUserStdinAt > 0,
      exitedToBareShell: () => isAtShell(session),
    })
  }
  return cmd
}
