import { collapseSpace, commandWithoutKeys, cutText, shorten, type TaskDraft } from '@kelvaron/shared'
import type { EnvReader } from '../kit/env-utils.ts'
import { logLine, logOf } from '../kit/log.ts'
import {
  answerIn,
  type ChatRequest,
  objectIn,
  type QwenConfig,
  refusalIn,
  requestChat,
  textIn,
} from './chat-request.ts'
import {
  CLI_TASK_SUMMARY_SYSTEM_PROMPT,
  CODING_SESSION_SUMMARY_PROMPT,
  PLAN_NAME_PROMPT,
  ROUND_COMPLETION_SUMMARY_PROMPT,
  ROUND_REQUIREMENT_PROMPT,
  taskListPrompt,
} from './llm-chat-prompts.ts'

const log = logOf('LlmChat')

const KEYS = ['DASHSCOPE_API_KEY', 'QWEN_API_KEY']
const ADDRESSES = ['DASHSCOPE_BASE_URL', 'QWEN_BASE_URL']
const DEFAULT_BASE_URL = 'https://dashscope.aliyuncs.com/compatible-mode/v1'
const DEFAULT_MODEL = 'qwen3-max'

/** A label that comes later than this is of no use any more. */
const SUMMARY_TIMEOUT_MS = 8000
/** A model writes a full list for about a minute. */
const TASK_LIST_TIMEOUT_MS = 90_000

const MATERIAL_MAX = 8000
const DRAFTS_MAX = 30

interface Summary {
  readonly prompt: string
  readonly input: string
  readonly temperature: number
  readonly maxTokens: number
  readonly maxLength: number
  readonly fallback: string
  /** Begins the error text and the console line. */
  readonly failed: readonly [error: string, line: string]
  readonly unquote?: (answer: string) => string
}

/** Many users have none, so it is no fault. */
export class MissingKeyError extends Error {}

/**
 * Short texts made by a language model, one request each. A summary always comes: without the model it is cut from the
 * input.
 */
export class LlmChat {
  readonly #readEnv: EnvReader
  #hasSaidNoKey = false

  constructor(readEnv: EnvReader) {
    this.#readEnv = readEnv
  }

  /** Read afresh each time, so that a key counts as soon as it is there. */
  getQwenConfig(): QwenConfig {
    const apiKey = this.#readEnv(KEYS)
    if (!apiKey) throw new MissingKeyError('没有语言模型的密钥：请设置 DASHSCOPE_API_KEY 或 QWEN_API_KEY')
    const baseUrl = this.#readEnv(ADDRESSES, KEYS) ?? DEFAULT_BASE_URL
    const model = this.#readEnv(['QWEN_VOICE_MODEL', 'KELVARON_QWEN_LLM_MODEL', 'KELVARON_VOICE_LLM_MODEL'])
    return { apiKey, baseUrl: baseUrl.replace(/\/+$/, ''), model: model ?? DEFAULT_MODEL }
  }

  /** The label of an agent terminal. */
  summarizeCliInstruction(text: string): Promise<string> {
    return this.#summarize({
      prompt: CLI_TASK_SUMMARY_SYSTEM_PROMPT,
      input: cutText(text, 2000),
      temperature: 0.1,
      maxTokens: 40,
      maxLength: 30,
      fallback: shorten(collapseSpace(text), 25),
      failed: ['task summary API error', '[CliTask] summarize failed'],
    })
  }

  /** `plain`: what stands there without a language model. */
  summarizeCodingSession(material: string, plain: string): Promise<string> {
    return this.#summarize({
      prompt: CODING_SESSION_SUMMARY_PROMPT,
      input: cutText(material, 4500),
      temperature: 0.2,
      maxTokens: 80,
      maxLength: 80,
      fallback: cutText(collapseSpace(plain), 80),
      failed: ['coding session summary API error', '[Report] coding session summary failed'],
    })
  }

  /** What one working round of an agent has solved. */
  summarizeRoundCompletion(answer: string): Promise<string> {
    return this.#summarize({
      prompt: ROUND_COMPLETION_SUMMARY_PROMPT,
      input: cutText(answer, 3000),
      temperature: 0.2,
      maxTokens: 300,
      maxLength: 400,
      // agents end with their conclusion
      fallback: collapseSpace(answer.replace(/[`*#>|]/g, ' ')).slice(-150),
      failed: ['round summary API error', '[Report] round summary failed'],
    })
  }

  /** What a very short instruction such as "go on" asks for. */
  distillRoundRequirement(question: string, context: string): Promise<string> {
    const background = context ? `\n【上下文】${cutText(context, 500)}` : ''
    return this.#summarize({
      prompt: ROUND_REQUIREMENT_PROMPT,
      input: `【本轮指令】${cutText(question, 200)}${background}`,
      temperature: 0.1,
      maxTokens: 40,
      maxLength: 30,
      fallback: cutText(collapseSpace(question), 25),
      failed: ['round requirement API error', '[Report] round requirement distill failed'],
    })
  }

  summarizePlanName(tasks: readonly string[]): Promise<string> {
    const texts = tasks.map((task) => task.trim()).filter(Boolean)
    return this.#summarize({
      prompt: PLAN_NAME_PROMPT,
      input: cutText(texts.map((text, index) => `${index + 1}. ${text}`).join('\n'), 3000),
      temperature: 0.1,
      maxTokens: 30,
      maxLength: 30,
      fallback: planNameFallback(texts),
      failed: ['plan name API error', '[PlanName] summarize failed'],
      unquote: (answer) => answer.replace(/^["'`「『]+/, '').replace(/["'`」』。.!！]+$/, ''),
    })
  }

  /**
   * Splits a document into tasks. Throws when the model can't be asked; an answer of no use gives no drafts. `tell` gets
   * why there are none, or what is missing among them.
   */
  async parseTaskListWithLlm(content: string, tell: (note: string) => void = () => {}): Promise<TaskDraft[]> {
    const response = await this.#ask({
      messages: [{ role: 'user', content: taskListPrompt(cutText(content, MATERIAL_MAX)) }],
      temperature: 0.1,
      maxTokens: 2500,
      timeoutMs: TASK_LIST_TIMEOUT_MS,
    })
    if (!response.ok) {
      tell(await refusalIn(response))
      return []
    }
    try {
      const { text, isCut } = await answerIn(response)
      const { drafts, isWhole } = readDrafts(text)
      const missing = [
        content.length > MATERIAL_MAX && `只读了文件的前 ${MATERIAL_MAX} 字（共 ${content.length} 字）`,
        (isCut || !isWhole) && '语言模型没有把清单写完整',
        drafts.length > DRAFTS_MAX && `只取了前 ${DRAFTS_MAX} 条（共 ${drafts.length} 条）`,
      ].filter(Boolean)
      if (drafts.length > 0 && missing.length > 0) tell(`${missing.join('，')}。缺的部分请另存为文件，再上传一次。`)
      return drafts.slice(0, DRAFTS_MAX)
    } catch {
      // no JSON, or not the JSON that was asked for
      return []
    }
  }

  async #summarize(summary: Summary): Promise<string> {
    const [error, line] = summary.failed
    try {
      const response = await this.#ask({
        messages: [
          { role: 'system', content: summary.prompt },
          // people write keys into their instructions, and programs print them
          { role: 'user', content: commandWithoutKeys(summary.input) },
        ],
        temperature: summary.temperature,
        maxTokens: summary.maxTokens,
        timeoutMs: SUMMARY_TIMEOUT_MS,
      })
      if (!response.ok) {
        await response.body?.cancel()
        throw new Error(`${error} ${response.status}`)
      }
      const { unquote = withoutQuotes } = summary
      return cutText(unquote(await textIn(response)), summary.maxLength) || summary.fallback
    } catch (failure) {
      if (!(failure instanceof MissingKeyError)) logLine('warn', `${line}, using local fallback:`, failure)
      else if (!this.#hasSaidNoKey) {
        this.#hasSaidNoKey = true
        log.info('no language model key: summaries are cut from the text itself')
      }
      return summary.fallback
    }
  }

  async #ask(request: ChatRequest): Promise<Response> {
    return requestChat(this.getQwenConfig(), request)
  }
}

function withoutQuotes(answer: string): string {
  return answer.replace(/^["'`「『]/, '').replace(/["'`」』]$/, '')
}

function planNameFallback(texts: readonly string[]): string {
  const first = cutText(collapseSpace(texts[0]?.split('\n')[0] ?? ''), 18)
  return cutText(texts.length > 1 ? `${first}等${texts.length}项` : first, 24) || '定时任务'
}

interface WrittenTask {
  readonly title?: string
  readonly detail?: string
}

/** Throws for anything but the list that was asked for. */
function readDrafts(answer: string): { readonly drafts: TaskDraft[]; readonly isWhole: boolean } {
  const whole = unlessBroken(() => objectIn(answer) as { tasks?: readonly WrittenTask[] })
  const tasks = whole?.tasks ?? tasksIn(answer)
  const readable = tasks.filter((task) => task !== undefined)
  const drafts = readable
    .filter((task) => task.title && task.title.trim().length > 1)
    .map(({ title = '', detail }) => ({ title: cutText(title.trim(), 120), detail: (detail || title).trim() }))
  return { drafts, isWhole: readable.length === tasks.length }
}

/** One task: no braces but in its texts. */
const TASK = /\{(?:[^{}"]|"(?:[^"\\]|\\[\s\S])*")*\}/g

/** A long list often reaches the model's limit in the middle of a task: those before it are as good as ever. */
function tasksIn(answer: string): (WrittenTask | undefined)[] {
  const texts = answer.match(TASK)?.filter((text) => text.includes('"title"')) ?? []
  // models forget that a text in JSON has no line breaks
  return texts.map((text) => unlessBroken(() => JSON.parse(text.replace(/\s/g, ' ')) as WrittenTask))
}

function unlessBroken<Value>(parse: () => Value): Value | undefined {
  try {
    return parse()
  } catch {
    return undefined
  }
}
