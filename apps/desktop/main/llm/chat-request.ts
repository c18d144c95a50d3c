import { listOf, maybe, read, record, text, trimmedText } from '@kelvaron/shared'

/** The language model that the environment names. */
export interface QwenConfig {
  readonly apiKey: string
  readonly baseUrl: string
  readonly model: string
}

export interface ChatRequest {
  readonly messages: readonly { readonly role: 'system' | 'user'; readonly content: string }[]
  readonly temperature: number
  readonly maxTokens: number
  readonly timeoutMs: number
  /** The model then writes one JSON object. */
  readonly asJson?: boolean
}

const chatAnswer = record({
  choices: listOf(record({ message: record({ content: trimmedText }), finish_reason: maybe(text) })),
})

export function requestChat({ apiKey, baseUrl, model }: QwenConfig, request: ChatRequest): Promise<Response> {
  return fetch(`${baseUrl}/chat/completions`, {
    method: 'POST',
    headers: { Authorization: `Bearer ${apiKey}`, 'Content-Type': 'application/json' },
    body: JSON.stringify({
      model,
      messages: request.messages,
      temperature: request.temperature,
      max_tokens: request.maxTokens,
      enable_thinking: false,
      ...(request.asJson && { response_format: { type: 'json_object' } }),
    }),
    signal: AbortSignal.timeout(request.timeoutMs),
  })
}

/** Some models think aloud first, whatever they were asked; cut off by their limit, they never came to their answer. */
const THOUGHTS = /^<think>[\s\S]*?(?:<\/think>|$)/

interface ChatAnswer {
  /** Nothing where the answer is of another form. */
  readonly text: string
  /** It reached the limit of what a model may write. */
  readonly isCut: boolean
}

export async function answerIn(response: Response): Promise<ChatAnswer> {
  const choice = read(chatAnswer, await response.json())?.choices[0]
  const text = choice?.message.content.replace(THOUGHTS, '').trim() ?? ''
  return { text, isCut: choice?.finish_reason === 'length' }
}

/** What the model wrote. */
export async function textIn(response: Response): Promise<string> {
  return (await answerIn(response)).text
}

const REFUSALS: Readonly<Record<number, string>> = {
  401: '密钥不对或已失效',
  403: '这个密钥不能用这个模型',
  404: '没有这个模型，或地址不对',
  429: '请求太多或额度已用完，请稍后再试',
}

/** Why a service has refused to answer: most of it only the user can put right. */
export async function refusalIn(response: Response): Promise<string> {
  const words = await response.text().catch(() => '')
  const isUnpaid = response.status !== 429 && /arrear|overdue|quota|balance/i.test(words)
  return `语言模型没有回答：${isUnpaid ? '账号欠费或额度已用完' : (REFUSALS[response.status] ?? `错误 ${response.status}`)}`
}

/** The JSON object in an answer: models like to wrap it in words or a code fence. Throws where there is none. */
export function objectIn(answer: string): unknown {
  return JSON.parse(answer.slice(answer.indexOf('{'), answer.lastIndexOf('}') + 1))
}
