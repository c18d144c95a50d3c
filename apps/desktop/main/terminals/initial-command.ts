import { setTimeout as wait } from 'node:timers/promises'
import { steadyNow } from '../kit/clock.ts'
import { logOf } from '../kit/log.ts'
import { continuedWith, folderOfAgent, toBareCommand, withSwitch } from './agent-command.ts'
import { planInitialCliCommand, ResumeFallback } from './cli-first-run.ts'
import { foregroundProgram, hasLeftFolder, isShell } from './foreground-program.ts'
import { keyReading } from './key-reading.ts'
import { ownProcessSwitch } from './own-process.ts'
import type { ProvidedCommand } from './session-provider.ts'
import type { Session } from './session-table.ts'
import { BACK_TO_FOLDER, startLine } from './start-line.ts'
import { TypedLine } from './typed-line.ts'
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
  /** The command names it: nobody has to look for one to continue. */
  readonly conversation: string | undefined
  readonly provided: ProvidedCommand
}

/** Types the command that a terminal was opened for into its fresh shell. */
export async function typeInitialCommand(
  session: Session,
  command: string,
  env: Record<string, string>,
  services: InitialCommandServices,
): Promise<void> {
  const { isAtShell, provided } = services
  const prompt = untilPrompt(session)
  const { cmd, bareCmd } =
    session.kind === 'cli' ? await planAgentStart(session, command, env, services, prompt) : { cmd: command }
  const promptSince = await prompt
  const { lastUserStdinAt } = session
  const letters = session.typedLine.text
  // it would join what stands there by now, or reach the program that its user has started himself
  const isUsers = lastUserStdinAt > promptSince || (lastUserStdinAt > 0 && !isAtShell(session))
  if (isUsers || (letters && !EMPTY_LINE)) {
    log.info(`${session.id} 用户已在终端里输入，不再自动启动命令`)
    return
  }
  const front = foregroundProgram(session.pty.pid)
  const lineFor = (agent: string) => startLine(agent, provided, front)
  // letters that came before the prompt were meant for what starts here
  const back = isShell(front ?? '') && hasLeftFolder(session.pty.pid, session.cwd) ? BACK_TO_FOLDER : ''
  const keys = `${letters && EMPTY_LINE}${back}${lineFor(cmd)}\r`
  session.typedLine = new TypedLine()
  noteWrittenKeys(session, keys, 'start command')
  session.writer.writeNow(keys)
  // not before it is typed: the bare shell says nothing of an agent
  if (bareCmd) session.resumeFallback = fallbackTo(lineFor(bareCmd), session, isAtShell)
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

interface AgentStart {
  readonly cmd: string
  /** For an agent that can't continue the conversation after all. */
  readonly bareCmd?: string
}

async function planAgentStart(
  { cwd, pty }: Session,
  command: string,
  env: Record<string, string>,
  { home, conversation }: InitialCommandServices,
  prompt: Promise<number>,
): Promise<AgentStart> {
  const places = { home, environment: env }
  const folder = folderOfAgent(command, cwd, home)
  const plan = conversation
    ? { cmd: command, downgraded: false, resume: true }
    : planInitialCliCommand(command, folder, places)
  const withOwnProcess = await ownProcessSwitch(plan.cmd, { cwd, env }, async () => {
    await prompt
    const program = foregroundProgram(pty.pid)?.replace(/^-/, '')
    return program && isShell(program) ? program : undefined
  })
  if (plan.downgraded) log.info(`${folder} 没有历史会话 → 首次启动命令降级为新会话`)
  if (plan.downgraded || !plan.resume) return { cmd: withOwnProcess(plan.cmd) }
  const besides = await continuedWith(plan.cmd, folder, places)
  const cmd = withOwnProcess(besides ? withSwitch(plan.cmd, besides) : plan.cmd)
  return { cmd, bareCmd: withOwnProcess(toBareCommand(plan.cmd)) }
}

function fallbackTo(bareCmd: string, session: Session, isAtShell: InitialCommandServices['isAtShell']): ResumeFallback {
  const typedBefore = session.lastUserStdinAt
  return new ResumeFallback({
    bareCmd,
    write: (data) => {
      log.info(`${session.id} 续会话没起来 → 自动补发裸命令 "${bareCmd}"`)
      noteWrittenKeys(session, data, 'starts the agent without its last conversation')
      session.writer.writeNow(EMPTY_LINE + data)
    },
    userHasTyped: () => session.lastUserStdinAt > typedBefore,
    exitedToBareShell: () => isAtShell(session),
  })
}
