import { clockText, type DeployQuestionAnswer, shellPath, shellWord, versionMark } from '@kelvaron/shared'
import { pause } from '../../kit/pause.ts'
import type { MainSession } from '../remote/transport.ts'
import { endIfStopped, RunEnd, type RunTools, runAgainIfLost } from './run-tools.ts'

const PAUSE_MS = 2000
/** A minute and a half: whoever publishes comes to an end, and whoever has lost his line comes back. */
const LOOKS = 45
/** Of what a crash has left only its user knows. */
const LOOKS_AT_LEFT = 3

const MIXED = { skip: '跳过就同时进行，两边的文件可能混在一起', warning: '和另一次发布同时进行，文件可能混在一起' }
/** For a run that only starts the service again. */
export const HALF_UPDATED = {
  skip: '跳过就现在重启，服务可能用到只更新了一半的文件',
  warning: '另一次发布还没有结束就重启了，服务可能用到只更新了一半的文件',
}

/** Two runs in one folder would mix their files, so one waits for the other. `key`: what it will do next. */
export async function waitForOthers(tools: RunTools, session: MainSession, key: string, risk = MIXED): Promise<void> {
  const { run, report, target } = tools
  const folder = target.remoteDir.trim()
  if (!folder) return
  const ended = new AbortController()
  let asked: Promise<DeployQuestionAnswer> | undefined
  for (let look = 0; ; look++) {
    const others = await session.othersIn(folder, look % LOOKS === 0)
    endIfStopped(tools)
    if (others.length === 0) return ended.abort()
    const names = others.map(({ user, startedAt }) => `${user}，${clockText(startedAt)} 开始`)
    const reason = `${folder} 里还有没结束的发布：${names.join('；')}`
    if (look === 0) {
      report.running(key)
      report.line(key, `（${reason}。它一结束就自动继续…）`)
    }
    const isLeft = others.some((other) => other.isLeft)
    if (!asked && look >= (isLeft ? LOOKS_AT_LEFT : LOOKS)) {
      const who = isLeft ? '这是上次中断后还在执行的命令' : '可能是同事或你的另一个配置在发布'
      const detail = `${reason}\n${who}：它一结束这里就自动继续。${risk.skip}`
      asked = run.askUser({ text: '另一次发布还没有结束', detail, canSkip: true, reply: 'choice' }, ended.signal)
    }
    const waiting = pause(run, PAUSE_MS)
    const answer = await (asked ? Promise.race([asked, waiting]) : waiting)
    if (answer?.action === 'abort') throw new RunEnd('用户中止：另一次发布还没有结束。没有做任何改动')
    if (answer?.action === 'skip') return report.warn(key, risk.warning)
    if (!answer) continue
    asked = undefined
    look = -1
  }
}

/**
 * Right before the first change: says on the server whose version comes now, and notes whose was there. Another computer may
 * have published since, and what was saved is then no version of this one's.
 */
export async function markVersion({ report, target }: RunTools, session: MainSession): Promise<void> {
  const folder = target.remoteDir.trim()
  if (!folder || report.replaced !== undefined) return
  const mark = versionMark(target.id, report.stamp)
  const file = `f=~/.pelora-live.$(readlink -m ${shellPath(folder)} | cksum | cut -d ' ' -f 1)`
  const { output } = await runAgainIfLost(session, `${file}; cat "$f" 2>/dev/null; echo ${shellWord(mark)} >"$f"`)
  const [found = ''] = /^\S+\/v\d{8}-\S+$/m.exec(output) ?? []
  report.replaced = found === mark ? '' : found
}
