import { setTimeout as sleep } from 'node:timers/promises'
import {
  anything,
  cutText,
  type DeployStep,
  listOf,
  maybe,
  type PlanReviewItem,
  type ReadBy,
  read,
  record,
} from '@kelvaron/shared'
import { steadyNow } from '../../kit/clock.ts'
import { withoutSecrets } from '../../kit/env-safety.ts'
import { objectIn, type QwenConfig, refusalIn, requestChat, textIn } from '../../llm/chat-request.ts'
import { withoutDots } from '../project/artifact.ts'
import {
  ARTIFACT_SYSTEM_PROMPT,
  COMPILE_SYSTEM_PROMPT,
  RESTART_SYSTEM_PROMPT,
  REVIEW_SYSTEM_PROMPT,
  SYSTEM_PROMPT,
} from './llm-prompts.ts'
import { filterReview, type ReviewOptions, reviewMessage } from './plan-review.ts'
import { stripExperienceNotes } from './step-notes.ts'

/** A service that has just failed is no better at once. */
const RETRY_PAUSE_MS = 1000
/** One that has kept a run waiting for longer would do so again. */
const RETRY_WITHIN_MS = 5000
const OUTPUT_LENGTH = 1800
const FILE_NAMES = 60
const RESTART_COMMANDS = 3
const FIX_COMMANDS = 6

export interface StepVerdict {
  readonly ok: boolean
  readonly reason: string
  readonly fixedCmd?: string
}

interface ArtifactFacts {
  readonly projectDir?: string
  readonly buildCmd?: string
  readonly profileSummary?: string
  readonly scriptName?: string
  readonly scriptText?: string
  /** The end of this run's build. */
  readonly buildTail?: string
  readonly listing?: string
}

interface ArtifactGuess {
  readonly pattern: string
  readonly reason: string
}

interface CompiledStep {
  readonly commands: readonly string[]
  readonly notes: readonly string[]
  readonly reason: string
}

export interface RestartSuggestion {
  readonly commands: readonly string[]
  readonly reason: string
}

type Tell = (why: string) => void

interface Assist {
  readonly prompt: string
  readonly message: string
  readonly temperature?: number
  readonly maxTokens: number
  readonly timeoutMs: number
}

const whatever = maybe(anything)
const answered = record({
  ok: whatever,
  reason: whatever,
  fixedCmd: whatever,
  pattern: whatever,
  commands: whatever,
  notes: whatever,
  items: whatever,
  text: whatever,
  suggestion: whatever,
})
type Answer = ReadBy<typeof answered>

/**
 * What rules can't decide is asked of a language model. Each question may stay without an answer: no key, no network,
 * nothing usable. Whoever asks then goes on by rules alone.
 */
export class DeployLlm {
  readonly #getConfig: () => QwenConfig
  readonly #retryPauseMs: number

  /** `getConfig` throws while no key is set. */
  constructor(getConfig: () => QwenConfig, retryPauseMs = RETRY_PAUSE_MS) {
    this.#getConfig = getConfig
    this.#retryPauseMs = retryPauseMs
  }

  /** Was it a success, and which command would mend it? Asks up to `retries` times more while nothing comes. */
  async analyzeStepByLLM(
    command: string,
    output: string,
    context: string,
    retries = 0,
  ): Promise<StepVerdict | undefined> {
    const tail = output.slice(-OUTPUT_LENGTH)
    const askedAt = steadyNow()
    const answer = await this.#ask({
      prompt: SYSTEM_PROMPT,
      message: `部署上下文：${context}\n\n命令：${command}\n\n输出（截取）：\n${tail}`,
      temperature: 0.1,
      maxTokens: 300,
      timeoutMs: 15_000,
    })
    if (!answer) {
      if (retries === 0 || !this.isConfigured || steadyNow() - askedAt > RETRY_WITHIN_MS) return undefined
      await sleep(this.#retryPauseMs)
      return this.analyzeStepByLLM(command, output, context, retries - 1)
    }
    const ok = isYes(answer.ok)
    const [fixedCmd] = oneLiners([answer.fixedCmd])
    return { ok, reason: reasonOf(answer, 200, ok ? '执行正常' : '执行异常'), ...(fixedCmd && { fixedCmd }) }
  }

  /** Which path of the project the build has made. */
  async analyzeArtifactByLLM(facts: ArtifactFacts): Promise<ArtifactGuess | undefined> {
    const { projectDir, buildCmd, profileSummary, scriptName, scriptText, buildTail, listing } = facts
    const pieces = [
      projectDir && `项目目录：${projectDir}`,
      profileSummary && `初步识别：${profileSummary}`,
      buildCmd && `构建命令：${buildCmd}`,
      listing && `目录结构（顶层）：\n${listing}`,
      scriptName && scriptText && `构建脚本 ${scriptName} 的内容：\n${withoutSecrets(scriptText)}`,
      buildTail && `本次构建日志（尾部）：\n${buildTail}`,
    ]
    const answer = await this.#ask({
      prompt: ARTIFACT_SYSTEM_PROMPT,
      message: pieces.filter(Boolean).join('\n\n'),
      maxTokens: 400,
      timeoutMs: 20_000,
    })
    const pattern = withoutDots(filled(answer?.pattern))
    return answer && pattern ? { pattern, reason: reasonOf(answer, 220, '按项目与脚本分析') } : undefined
  }

  /** The step's commands as its notes ask for them, for this run only. */
  async compileStepByNotes(step: DeployStep, facts: string): Promise<CompiledStep | undefined> {
    const { name, kind, commands } = step
    if (commands.length === 0) return undefined
    const notes = stripExperienceNotes(step.notes)
    const list = commands.map((command, place) => (notes[place] ? `# ${notes[place]}\n${command}` : command)).join('\n')
    const answer = await this.#ask({
      prompt: COMPILE_SYSTEM_PROMPT,
      message: `步骤「${name}」（${kind}）\n${facts}\n\n原始命令（# 为注释）：\n${list}`,
      maxTokens: 900,
      timeoutMs: 20_000,
    })
    const compiled = oneLiners(answer?.commands)
    const isSame = compiled.length === commands.length && compiled.every((line, place) => line === commands[place])
    if (!answer || compiled.length === 0 || compiled.length > Math.max(6, 2 * commands.length) || isSame) {
      return undefined
    }
    const newNotes = answer.notes
    return {
      commands: compiled,
      notes: Array.isArray(newNotes) ? compiled.map((_, place) => trimmed(newNotes[place])) : step.notes,
      reason: reasonOf(answer, 200, '按注释整理'),
    }
  }

  /** What will certainly go wrong with a plan, and what is fine. `tell` gets why there is no answer. */
  async reviewPlanByLLM(plan: string, options: ReviewOptions, tell?: Tell): Promise<PlanReviewItem[] | undefined> {
    const answer = await this.#ask(
      {
        prompt: REVIEW_SYSTEM_PROMPT,
        message: reviewMessage(plan, options),
        maxTokens: 1500,
        timeoutMs: 35_000,
      },
      tell,
    )
    const items = read(listOf(answered), answer?.items) ?? []
    return items.length > 0 ? filterReview(items.map(reviewItem), options.trusted ?? false) : undefined
  }

  /** How the service in a folder of the server may be restarted. `tell` gets why there is no answer. */
  async suggestRestartCmd(
    place: {
      readonly host: string
      readonly user: string
      readonly dir: string
      readonly files: readonly string[]
    },
    tell?: Tell,
  ): Promise<RestartSuggestion | undefined> {
    const { host, user, dir, files } = place
    const names = files.slice(0, FILE_NAMES).join('\n') || '（空）'
    const answer = await this.#ask(
      {
        prompt: RESTART_SYSTEM_PROMPT,
        message: `服务器：${user}@${host}（Linux）\n目录：${dir}\n目录内容（一层）：\n${names}`,
        maxTokens: 300,
        timeoutMs: 20_000,
      },
      tell,
    )
    const commands = oneLiners(answer?.commands).slice(0, RESTART_COMMANDS)
    if (!answer || commands.length === 0) return undefined
    return { commands, reason: reasonOf(answer, 160, '按目录内容推断') }
  }

  get isConfigured(): boolean {
    try {
      return this.#getConfig().apiKey !== ''
    } catch {
      return false
    }
  }

  async #ask(assist: Assist, tell: Tell = () => {}): Promise<Answer | undefined> {
    const { prompt, message, temperature = 0, maxTokens, timeoutMs } = assist
    try {
      const response = await requestChat(this.#getConfig(), {
        messages: [
          { role: 'system', content: prompt },
          { role: 'user', content: message },
        ],
        temperature,
        maxTokens,
        timeoutMs,
        asJson: true,
      })
      if (response.ok) return read(answered, objectIn(await textIn(response)))
      tell(await refusalIn(response))
    } catch {
      // whoever asks says what it does without an answer
    }
  }
}

/** Some models write their booleans as words. */
function isYes(value: unknown): boolean {
  return typeof value === 'string' ? !/^\s*(?:false|no|0|null)?\s*$/i.test(value) : Boolean(value)
}

function trimmed(value: unknown): string {
  return typeof value === 'string' ? value.trim() : ''
}

/** Without the word that stands for nothing. */
function filled(value: unknown): string {
  const words = trimmed(value)
  return words.toLowerCase() === 'null' ? '' : words
}

/** A line break inside a command would be typed as Enter. */
function oneLiners(value: unknown): string[] {
  return Array.isArray(value) ? value.map(filled).filter((line) => line && !/[\r\n]/.test(line)) : []
}

function reasonOf({ reason }: Answer, length: number, otherwise: string): string {
  return cutText(trimmed(reason), length) || otherwise
}

function reviewItem(item: Answer): PlanReviewItem {
  const suggestion = cutText(filled(item.suggestion), 200)
  const commands = oneLiners(item.commands)
  return {
    ok: isYes(item.ok),
    text: cutText(trimmed(item.text), 300),
    ...(suggestion && { suggestion }),
    ...(commands.length > 0 && { commands: commands.slice(0, FIX_COMMANDS).map((line) => cutText(line, 500)) }),
  }
}
