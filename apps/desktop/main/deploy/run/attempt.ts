import { type DeployStep, shellWord } from '@kelvaron/shared'
import type { StepVerdict } from '../advice/llm.ts'
import { CMD_ERR_RE } from '../remote/text.ts'
import type { CommandResult, MainSession } from '../remote/transport.ts'
import { otherScript, suggestMkdirFix } from './commands.ts'
import { endIfStopped, type RunTools } from './run-tools.ts'

/** How one try of a card's command has gone. */
export type Attempt =
  | { readonly state: 'passed' }
  /** It failed, but the run doesn't depend on it. */
  | { readonly state: 'left' }
  | { readonly state: 'repaired'; readonly command: string }
  | {
      readonly state: 'asks'
      readonly text: string
      readonly detail: string
      /** What will do in place of the command. */
      readonly draft?: string
      /** What the run is told to leave out. */
      readonly skipped: string
      readonly isRunning: boolean
      /** Before the run goes on without it. */
      readonly beforeSkip?: () => Promise<void>
      /** Before the run ends with it. */
      readonly beforeAbort?: () => Promise<void>
    }

/** What a model makes of the output. Plain successes are not worth the seconds that it takes. */
export async function judge(
  tools: RunTools,
  step: DeployStep,
  command: string,
  { output }: CommandResult,
  hasFailed: boolean,
): Promise<StepVerdict | undefined> {
  // what a health card has printed is read at the end of the run
  if (step.kind === 'health' || (!hasFailed && !CMD_ERR_RE.test(output))) return undefined
  const { report, llm, target, server } = tools
  if (!llm.isConfigured) return undefined
  const folder = target.remoteDir ? ` 目录 ${target.remoteDir}` : ''
  const context = `项目「${target.name}」@ ${server.host}${folder}，当前步骤「${step.name}」(${step.kind})`
  report.line(step.id, '（AI 分析输出…）')
  const verdict = await llm.analyzeStepByLLM(command, output, context)
  endIfStopped(tools)
  if (verdict) report.line(step.id, `AI 判定：${verdict.ok ? '✓' : '✗'} ${verdict.reason}`)
  return verdict
}

/** All that may run without the user having seen it: the user's own command again, with what it lacked. */
export async function repair(
  { report }: RunTools,
  session: MainSession,
  step: DeployStep,
  command: string,
  output: string,
  verdict: StepVerdict | undefined,
): Promise<string | undefined> {
  const other = step.kind === 'restart' && verdict?.fixedCmd && otherScript(verdict.fixedCmd, command)
  if (other && (await hasOnly(session, other.script, other.ownScript))) {
    report.line(step.id, `# AI 修正文件名：${verdict.fixedCmd}`)
    return verdict.fixedCmd
  }
  const withFolder = suggestMkdirFix(command, output)
  if (withFolder) report.line(step.id, '# 自动修复：目标目录不存在，补建目录后重试')
  return withFolder
}

/** A name is mistaken only where there is no such file: another script than the user's does who knows what. */
async function hasOnly(session: MainSession, file: string, missing: string): Promise<boolean> {
  const look = `test -f ${shellWord(file)} && ! test -e ${shellWord(missing)} && echo there`
  return (await session.sshExec(look)).output.trim() === 'there'
}
