import { pause } from '../../kit/pause.ts'
import { isAnswering, isHealthy } from '../remote/readiness.ts'
import { clamp, lastLines } from '../remote/text.ts'
import { endIfStopped, type RunTools } from './run-tools.ts'

const KEY = 'verify'
const ATTEMPTS = 4
const PAUSE_MS = 10_000
const PROBE_MS = 30_000
const MODEL_RETRIES = 2

export interface HealthCheck {
  /** What the health cards have printed. */
  readonly output: string
  /** Asked again while the service may still be coming up; empty when there is none. */
  readonly command: string
  /** For the model: what was checked, and what the right answer would be. */
  readonly context: string
}

/** Ours, or one like it, which can be asked for the status as well. */
const PLAIN_CURL = /^curl\s(?!.*(?:\s-\w*[owiI]\b|--(?:output|write-out|include|head)))[^|;&<>]*$/

/** The last word on a run's service. It holds up nobody, but a run whose service says nothing doesn't end as if it did. */
export async function verifyHealth(tools: RunTools, check: HealthCheck): Promise<void> {
  const { run, report, server, transport, llm } = tools
  const say = (line: string) => report.line(KEY, line)
  let { output } = check
  if (!check.command && !output.trim()) return
  const ask = async (command: string) => {
    const answer = await transport.sshOnce(run, server, command, { limitMs: PROBE_MS, onLine: say })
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
    if (PLAIN_CURL.test(check.command)) status = (await ask(`${check.command} -o /dev/null -w '%{http_code}'`)).trim()
    // whatever a model reads in the page of an error
    if (/^[45]\d\d$/.test(status)) continue
    if (output.trim()) {
      const verdict = await llm.analyzeStepByLLM('health check', output, check.context, MODEL_RETRIES)
      endIfStopped(tools)
      if (verdict) say(`AI 判定：${verdict.ok ? '✓' : '✗'} ${verdict.reason}`)
      if (verdict?.ok) return say('健康检查通过 ✓')
      if (verdict) continue
    }
    if (/^[23]\d\d$/.test(status) && isAnswering(output)) return say(`服务有响应（HTTP ${status}）✓`)
  }
  const failure = /^[45]\d\d$/.test(status)
    ? `服务返回 HTTP ${status}`
    : output.trim()
      ? '健康检查不正常'
      : '服务没有响应'
  report.warn(KEY, `${failure}：${clamp(lastLines(output).split('\n')[0] || '（没有任何输出）', 120)}`, failure)
}
