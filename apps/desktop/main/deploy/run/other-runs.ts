import { clockText, type DeployQuestion, type DeployQuestionAnswer } from '@kelvaron/shared'
import { pause } from '../../kit/pause.ts'
import type { MainSession } from '../remote/transport.ts'
import { endIfStopped, RunEnd, type RunTools } from './run-tools.ts'

/** A run that has just ended still tidies up. */
const LOOKS = 3
const PAUSE_MS = 2000

const MIXED = { skip: '跳过就同时进行，两边的文件可能混在一起', warning: '和另一次发布同时进行，文件可能混在一起' }
/** For a run that only starts the service again. */
export const HALF_UPDATED = {
  skip: '跳过就现在重启，服务可能用到只更新了一半的文件',
  warning: '另一次发布还没有结束就重启了，服务可能用到只更新了一半的文件',
}

/** Two runs in one folder would mix their files, and both would end as if all were well. */
export async function waitForOthers(tools: RunTools, session: MainSession, key: string, risk = MIXED): Promise<void> {
  const { run, report, target } = tools
  const folder = target.remoteDir.trim()
  if (!folder) return
  for (let look = 1; ; look++) {
    const others = await session.othersIn(folder)
    endIfStopped(tools)
    if (others.length === 0) return
    if (look % LOOKS !== 0) {
      await pause(run, PAUSE_MS)
      endIfStopped(tools)
      continue
    }
    const names = others.map(({ user, startedAt }) => `${user}，${clockText(startedAt)} 开始`)
    const detail = [
      `${folder} 里还有没结束的发布：${names.join('；')}`,
      `可能是同事或你的另一个配置在发布：它一结束这里就自动继续。也可能是上次中断后还在执行的命令：等它结束再点「补充并重试」。${risk.skip}`,
    ]
    const question = {
      text: '另一次发布还没有结束',
      detail: detail.join('\n'),
      canSkip: true,
      reply: 'choice',
    } as const
    const answer = await askMeanwhile(tools, session, folder, question)
    if (answer.action === 'abort') throw new RunEnd('用户中止：另一次发布还没有结束。没有做任何改动')
    if (answer.action === 'skip') {
      await session.othersIn(folder, 'beside')
      return report.warn(key, risk.warning)
    }
  }
}

/** The question goes away when they have ended. */
async function askMeanwhile(
  { run }: RunTools,
  session: MainSession,
  folder: string,
  question: Omit<DeployQuestion, 'qid'>,
): Promise<DeployQuestionAnswer> {
  const ended = new AbortController()
  const asked = run.askUser(question, ended.signal)
  for (;;) {
    const answer = await Promise.race([asked, pause(run, PAUSE_MS)])
    if (answer) return answer
    if ((await session.othersIn(folder, 'waits')).length === 0) ended.abort()
  }
}
