import { shorten } from '@kelvaron/shared'
import { pause } from '../../kit/pause.ts'
import { healthCommandOf, isAnswering, isHealthy, isPlainCurl } from '../remote/readiness.ts'
import { lastLines } from '../remote/text.ts'
import { endIfStopped, type RunTools } from './run-tools.ts'
import type { StepLoop } from './step-loop.ts'

const KEY = 'verify'
const ATTEMPTS = 4
const PAUSE_MS = 10_000
const PROBE_MS = 30_000
const MODEL_RETRIES = 2

const CONFIRM = '没有健康检查，请自己确认服务正常'

interface HealthCheck {
  /** What the health cards have printed. */
  readonly output: string
  /** Asked again while the service may still be coming up; empty when there is none. */
  readonly command: string
  /** For the model: what was checked, and what the right answer would be. */
  readonly context: string
}

/**
 * The last step of each run: what the user has to know of it, and whether the service answers. `moment` and `source` tell
 * a model what was checked, and how the project's sources answer.
 */
export async function concludeRun(
  tools: RunTools,
  { healthOutput: output, hasUnseenService }: Pick<StepLoop, 'healthOutput' | 'hasUnseenService'>,
  { moment = '', source = '' }: { readonly moment?: string; readonly source?: string },
): Promise<void> {
  const { report, target, server } = tools
  const say = (line: string) => report.line(KEY, line)
  report.running(KEY)
  for (const warning of report.warnings) say(`⚠ ${warning}`)
  const command = healthCommandOf(target.steps)
  if (source) say('（已从项目源码提取健康接口实现，作为 AI 判读依据）')
  const notes = target.steps.find(({ kind }) => kind === 'health')?.notes.filter(Boolean) ?? []
  const context = [
    `项目「${target.name}」@ ${server.host} ${moment}的健康检查（命令：${command}）`,
    notes.length > 0 && `用户对该检查的预期：${notes.join('；')}`,
    source && `项目源码中该接口的实现片段，预期返回结构以此为据：\n${source}`,
  ]
  if (command || output.trim())
    await verifyHealth(tools, { output, command, context: context.filter(Boolean).join('\n') })
  else if (hasUnseenService) report.warn(KEY, CONFIRM)
  else if (target.steps.some(({ kind, commands }) => kind === 'restart' && commands.length > 0)) say(`（${CONFIRM}）`)
  report.ok(KEY)
}

/** A check without an answer holds up no run, but the run doesn't end as if its service had answered. */
async function verifyHealth(tools: RunTools, check: HealthCheck): Promise<void> {
  const { run, report, transport, llm } = tools
  const say = (line: string) => report.line(KEY, line)
  let { output } = check
  const ask = async (command: string) => {
    const answer = await transport.sshOnce(command, { limitMs: PROBE_MS, onLine: say })
    endIfStopped(tools)
    return answer.output
  }
  let status = ''
  for (let attempt = 1; attempt <= ATTEMPTS; attempt++) {
    if (attempt > 1) {
      if (!check.command) break
      say(`（服务可能还在起，10s 后第 ${attempt} 次补探测…）`)
      await pause(run, PAUSE_MS)
      endIfStopped(tools)
      output = await ask(check.command)
    }
    if (isHealthy(output)) return say('健康检查通过 ✓')
    // where it sends people on to, as to a login page, has to answer too
    if (isPlainCurl(check.command)) status = (await ask(`${check.command} -L -o /dev/null -w '%{http_code}'`)).trim()
    // whatever a model reads in the page of an error
    if (/^[345]\d\d$/.test(status)) continue
    if (output.trim()) {
      const verdict = await llm.analyzeStepByLLM('health check', output, check.context, MODEL_RETRIES)
      endIfStopped(tools)
      if (verdict) say(`AI 判定：${verdict.ok ? '✓' : '✗'} ${verdict.reason}`)
      if (verdict?.ok) return say('健康检查通过 ✓')
      if (verdict) continue
    }
    if (/^2\d\d$/.test(status) && (!output.trim() || isAnswering(output))) return say(`服务有响应（HTTP ${status}）✓`)
  }
  const failure = failureOf(status, output)
  report.warn(KEY, `${failure}：${shorten(lastLines(output).split('\n')[0] || '（没有任何输出）', 120)}`, failure)
}

function failureOf(status: string, output: string): string {
  if (/^[45]\d\d$/.test(status)) return `服务返回 HTTP ${status}`
  if (/^3\d\d$/.test(status)) return '健康地址跳转到的地方没有响应'
  return output.trim() ? '健康检查不正常' : '服务没有响应'
}
