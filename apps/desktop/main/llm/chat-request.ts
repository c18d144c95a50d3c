import { listOf, read, record, trimmedText } from '@kelvaron/shared'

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

const chatAnswer = record({ choices: listOf(record({ message: record({ content: trimmedText }) })) })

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

/** What the model wrote; nothing where the answer is of another form. */
export async function textIn(response: Response): Promise<string> {
  return read(chatAnswer, await response.json())?.choices[0]?.message.content ?? ''
}

/** The JSON object in an answer: models like to wrap it in words or a code fence. Throws where there is none. */
export function objectIn(answer: string): unknown {
  return JSON.parse(answer.slice(answer.indexOf('{'), answer.lastIndexOf('}') + 1))
}
