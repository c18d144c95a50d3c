import { clockText, type DeployQuestionAnswer, shellWord, versionMark } from '@kelvaron/shared'
import { pause } from '../../kit/pause.ts'
import { realPathOf } from '../remote/shell-code.ts'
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
 * Who has changed the folder last: the mark of that version, or nothing where none was noted. Each login has a file of its own
 * for that, which all can read: colleagues may publish there too. `command`: what to do behind that, with its beginning in `$f`.
 */
async function findMark({ target }: RunTools, session: MainSession, command = ':'): Promise<string> {
  const folder = target.remoteDir.trim()
  if (!folder) return ''
  const place = `d=${realPathOf(folder)} && f=\${TMPDIR:-/var/tmp}/pelora-live.$(echo "$d" | cksum | cut -d ' ' -f 1)`
  const look = `{ ${place} && { cat "$(ls -t "$f".* | head -n 1)"; ${command}; }; } 2>/dev/null`
  const { output } = await runAgainIfLost(session, look)
  return /^\S+\/v\d{8}-\S+$/m.exec(output)?.[0] ?? ''
}

/**
 * Right before the first change: says on the server whose version comes now, and notes whose was there. Somebody else may have
 * published since, and what was saved is then no version of this computer's.
 */
export async function markVersion(tools: RunTools, session: MainSession): Promise<void> {
  const { report, target } = tools
  if (report.replaced !== undefined) return
  const mark = versionMark(target.id, report.stamp)
  // a link that somebody has put there could lead to any file of this login's
  const note = `f=$f.$(id -u); rm -f "$f"; (umask 022; set -C; echo ${shellWord(mark)} >"$f")`
  const found = await findMark(tools, session, note)
  report.replaced = found === mark ? '' : found
}

/** Whoever goes back wants to be rid of his own version, and not of one that somebody else has brought since. */
export async function askAboutNewer(tools: RunTools, session: MainSession, known: readonly string[]): Promise<void> {
  const { run, report, target } = tools
  const found = await findMark(tools, session)
  endIfStopped(tools)
  if (!found || known.includes(found)) return
  report.fail('restore')
  const [, version] = found.split('/')
  const detail = `${target.remoteDir} 里最后一次发布或回滚是 ${version}，这台电脑没有这一版：可能是同事，或你的另一台电脑\n中止就不做任何改动；跳过就照样回滚，现在的内容会另存一份`
  const question = { text: '最后一次发布不是这台电脑做的', detail, canSkip: true, reply: 'choice' } as const
  const { action } = await run.askUser(question)
  if (action === 'abort') throw new RunEnd('用户中止：最后一次发布不是这台电脑做的。没有做任何改动')
  report.running('restore')
  if (action === 'retry') await askAboutNewer(tools, session, known)
}
