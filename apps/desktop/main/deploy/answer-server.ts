import type { SshSession } from './deploy-ssh.ts'
import { lastLines } from './deploy-text.ts'
import type { CommandEnd } from './remote-shell.ts'
import type { DeployRunContext } from './transport.ts'

/** The longest time that a timer knows: some 24 days. */
const WITHOUT_LIMIT_MS = 2 ** 31 - 1

/** Brings what a command on the server asks to the user, and the answer to the command, whose next end it answers. */
export async function answerServer(
  run: DeployRunContext,
  session: SshSession,
  command: string,
  asked: Extract<CommandEnd, { state: 'asks' }>,
  limitMs: number,
): Promise<CommandEnd> {
  // it may go on by itself: then it was no question
  const settled = new AbortController()
  const next = session.wait(WITHOUT_LIMIT_MS).then((end) => {
    settled.abort()
    return end
  })
  const isSecret = asked.question === 'password'
  const answer = await run.askUser(
    {
      text: isSecret ? '服务器上的命令在要密码' : '服务器上的命令在等回答',
      detail: `$ ${command}\n${lastLines(asked.output)}\n写下回答发给它；留空就是直接按回车`,
      canSkip: false,
      reply: isSecret ? 'secret' : 'text',
    },
    settled.signal,
  )
  if (settled.signal.aborted) return next
  session.stopWaiting()
  await next
  if (answer.action === 'abort') {
    run.stop()
    return { state: 'stopped', output: asked.output }
  }
  session.press(`${answer.input ?? ''}\r`)
  return session.wait(limitMs)
}
