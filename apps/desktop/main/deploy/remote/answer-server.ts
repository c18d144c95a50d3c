import type { DeployQuestion, DeployQuestionAnswer } from '@kelvaron/shared'
import type { CommandEnd } from './remote-shell.ts'
import type { SshSession } from './ssh.ts'
import { lastLines } from './text.ts'
import type { DeployRunContext } from './transport.ts'

/** The longest time that a timer knows: some 24 days. */
const WITHOUT_LIMIT_MS = 2 ** 31 - 1
/** How often the user hears that a run still waits. */
export const WAITING_LINE_MS = 30_000
/** How long it does so before it asks him again. */
export const WAIT_AGAIN_MS = 30 * 60_000

/** Asks the user about a command while it goes on. The question goes away when the command does something by itself. */
async function askMeanwhile(
  run: DeployRunContext,
  session: SshSession,
  question: Omit<DeployQuestion, 'qid'>,
): Promise<{ readonly answer?: DeployQuestionAnswer; readonly end: CommandEnd }> {
  const settled = new AbortController()
  const next = session.wait(WITHOUT_LIMIT_MS).then((end) => {
    settled.abort()
    return end
  })
  const answer = await run.askUser(question, settled.signal)
  if (settled.signal.aborted) return { end: await next }
  session.stopWaiting()
  return { answer, end: await next }
}

/** Brings what a command on the server asks to the user, and the answer to the command, whose next end it answers. */
export async function answerServer(
  run: DeployRunContext,
  session: SshSession,
  command: string,
  asked: Extract<CommandEnd, { state: 'asks' }>,
  limitMs: number,
): Promise<CommandEnd> {
  const isSecret = asked.question === 'password'
  const { answer, end } = await askMeanwhile(run, session, {
    text: isSecret ? '服务器上的命令要求输入密码' : '服务器上的命令在等待输入',
    detail: `$ ${command}\n${lastLines(asked.output)}\n在下面输入后发送；留空相当于直接按回车`,
    canSkip: false,
    reply: isSecret ? 'secret' : 'text',
  })
  if (!answer) return end
  if (answer.action === 'abort') {
    run.stop()
    return { state: 'stopped', output: asked.output }
  }
  session.press(`${answer.input ?? ''}\r`, isSecret)
  return session.wait(limitMs)
}

/** A command takes longer than most, or waits for a key. With `skip` the user wants to go on beside it. */
export async function askToWait(
  run: DeployRunContext,
  session: SshSession,
  command: string,
  late: CommandEnd,
  { waitedMs, mayBeService }: { readonly waitedMs: number; readonly mayBeService: boolean },
): ReturnType<typeof askMeanwhile> {
  const hint = mayBeService ? '\n它就是要一直运行的服务，才点「跳过继续」' : ''
  const { answer, end } = await askMeanwhile(run, session, {
    text: `命令仍在执行（已 ${Math.round(waitedMs / 1000)} 秒）`,
    detail: `$ ${command}\n${lastLines(late.output)}\n它一结束就会自动继续。如果它在等按键或输入，在下面输入后发送（在分页里输入 q 退出）${hint}`,
    canSkip: mayBeService,
    reply: 'wait',
  })
  if (answer?.action === 'abort') run.stop()
  if (answer?.action !== 'retry') return { answer, end }
  if (answer.input) session.press(`${answer.input}\r`, false)
  return { answer, end: await session.wait(1) }
}
