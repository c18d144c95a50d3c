import { isHealthy } from './deploy-readiness.ts'
import { clamp, lastLines } from './deploy-text.ts'
import { endIfStopped, pause, type RunTools } from './run-tools.ts'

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

/** The last word on a run's service. It only informs: what had to be up has been waited for already. */
export async function verifyHealth(tools: RunTools, check: HealthCheck): Promise<void> {
  const { run, report, server, transport, llm } = tools
  const say = (line: string) => report.line(KEY, line)
  let { output } = check
  if (!output.trim()) return
  for (let attempt = 1; attempt <= ATTEMPTS; attempt++) {
    if (attempt > 1) {
      if (!check.command) break
      say(`（服务可能还在起，10s 后第 ${attempt} 次补探测…）`)
      await pause(run, PAUSE_MS)
      endIfStopped(tools)
      const probe = await transport.sshOnce(run, server, check.command, { limitMs: PROBE_MS, onLine: say })
      endIfStopped(tools)
      output = probe.output
      if (!output.trim()) continue
    }
    if (isHealthy(output)) return say('健康检查通过 ✓')
    say('（AI 分析健康检查输出…）')
    const verdict = await llm.analyzeStepByLLM('health check', output, check.context, MODEL_RETRIES)
    endIfStopped(tools)
    say(verdict ? `AI 判定：${verdict.ok ? '✓' : '✗'} ${verdict.reason}` : '（AI 暂不可用，本轮按未确认处理）')
    if (verdict?.ok) return say('健康检查通过 ✓')
  }
  say('⚠ 健康检查未确认通过（探测命令可能不匹配或服务仍在启动），已按完成处理——请稍后手动复核')
  say(`  最近输出：${clamp(lastLines(output).split('\n')[0] || '（空）', 120)}`)
}
