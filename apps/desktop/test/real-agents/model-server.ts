import { once } from 'node:events'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { text } from 'node:stream/consumers'
import { setTimeout as wait } from 'node:timers/promises'
import { answerTo, type ModelAnswer, type ModelQuestion } from './model-script.ts'

/** A question of the agent's user, or the results of the tools that an answer to it has called. */
interface Asked extends ModelQuestion {
  readonly at: number
  /** With which key, and for which model. */
  readonly key: string
  readonly model: string
}

/** A model for all agents on this machine alone, in the three forms in which they ask. */
export class ModelServer {
  readonly asked: Asked[] = []
  readonly url: string
  /** What it tells as it happens, for marks in a recording. */
  onAnswer = (_what: string): void => {}
  readonly #server
  #openAnswers = 0
  #quietSince = performance.now()

  private constructor(server: ReturnType<typeof createServer>) {
    this.#server = server
    this.url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
    server.on('request', (request, response) => {
      this.#answer(request, response).catch((error) => {
        // the agent's own requests, such as for news, find nothing here
        if (!response.headersSent) sendJson(response, 404, { error: { message: String(error) } })
        else response.destroy()
      })
    })
  }

  static async start(): Promise<ModelServer> {
    const server = createServer().listen(0, '127.0.0.1')
    await once(server, 'listening')
    return new ModelServer(server)
  }

  /** How often an agent came with this in the newest words of its user. */
  arrivals(words: string): number {
    return this.asked.filter(({ prompt, toolResults }) => toolResults === 0 && prompt.includes(words)).length
  }

  /** For how long nobody has been waiting for an answer. */
  get quietMs(): number {
    return this.#openAnswers > 0 ? 0 : performance.now() - this.#quietSince
  }

  async close(): Promise<void> {
    this.#server.closeAllConnections()
    this.#server.close()
  }

  async #answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    this.#openAnswers++
    response.on('close', () => {
      this.#openAnswers--
      this.#quietSince = performance.now()
    })
    const path = new URL(request.url ?? '', this.url).pathname
    const body = JSON.parse((await text(request)) || '{}')
    if (path.endsWith('/count_tokens')) return sendJson(response, 200, { input_tokens: 100 })
    if (path.endsWith(':countTokens')) return sendJson(response, 200, { totalTokens: 100 })
    const form = Object.entries(FORMS).find(([end]) => path.endsWith(end))?.[1]
    if (!form) throw new Error(`Nothing is scripted for ${path}`)

    const { schema, ...question } = form.read(body)
    // what an agent asks for itself, such as a title, has no tools or wants a certain record
    const isUsers = question.tools.length > 0 && !schema
    const aside = { kind: 'text', text: schema ? JSON.stringify(fill(schema)) : 'ok', seconds: 0, silence: 0 } as const
    const isSame = ({ prompt, toolResults }: Asked) =>
      prompt === question.prompt && toolResults === question.toolResults
    const attempts = this.asked.filter(isSame).length
    const answer = isUsers ? answerTo({ ...question, attempts }) : aside
    if (isUsers) {
      const model = String(body.model ?? /([^/]+):\w+$/.exec(path)?.[1])
      this.asked.push({ ...question, at: Date.now(), key: keyOf(request), model })
      this.onAnswer(`answering (${answer.kind})`)
      response.on('close', () => this.onAnswer('answer ended'))
    }
    if (answer.kind === 'failure') return sendJson(response, answer.status, form.failure, answer.headers)
    if (!isUsers && form.whole && !body.stream && !path.endsWith(':streamGenerateContent')) {
      return sendJson(response, 200, form.whole(aside.text, String(body.model)))
    }
    await form.write(new EventStream(response), answer, String(body.model))
    response.end()
  }
}

/** In each header that agents use, since they may send several. */
function keyOf({ headers }: IncomingMessage): string {
  const bearer = headers.authorization?.replace(/^Bearer /, '')
  return [bearer, headers['x-api-key'], headers['x-goog-api-key']].filter(Boolean).join(' ')
}

type Answered = Exclude<ModelAnswer, { kind: 'failure' }>

interface Form {
  read(body: object): ModelQuestion & { readonly schema?: Schema | undefined }
  readonly failure: object
  /** Without a stream, as agents want it for what they ask for themselves. */
  whole?(text: string, model: string): object
  write(stream: EventStream, answer: Answered, model: string): Promise<void>
}

const CALL_WORDS = 'I will do that now.'
const THOUGHT_MS = 2000
const FAILURE = { type: 'api_error', message: 'scripted failure' }

let lastId = 0
const newId = (kind: string) => `${kind}_${++lastId}`

type TextPart = string | { readonly text?: string; readonly type?: string }
interface Message {
  readonly role?: string
  readonly type?: string
  readonly content?: string | readonly TextPart[]
  readonly tools?: readonly ResponsesTool[]
}
const partsOf = ({ content = [] }: Message) => (typeof content === 'string' ? [content] : content)
const textOf = (part: TextPart) => (typeof part === 'string' ? part : (part.text ?? ''))

const messages: Form = {
  read({ messages, tools = [], output_config }: MessagesRequest) {
    const parts = messages.filter(({ role }) => role === 'user').flatMap(partsOf)
    return {
      ...newestPrompt(
        parts.map((part) => (typeof part === 'object' && part.type === 'tool_result' ? TOOL_RESULT : textOf(part))),
      ),
      tools: tools.map(({ name }) => name),
      schema: output_config?.format?.schema,
    }
  },
  failure: { type: 'error', error: FAILURE },
  whole: (text, model) => ({
    ...{ id: newId('msg'), type: 'message', role: 'assistant', model, content: [{ type: 'text', text }] },
    ...{ stop_reason: 'end_turn', stop_sequence: null, usage: { input_tokens: 10, output_tokens: 1 } },
  }),
  async write(stream, answer, model) {
    const send = (type: string, data: object) => stream.send({ type, ...data }, type)
    const start = { id: newId('msg'), type: 'message', role: 'assistant', model, content: [], stop_reason: null }
    const { thought, tokens } = { thought: undefined, tokens: 10, ...answer }
    send('message_start', { message: { ...start, usage: { input_tokens: tokens, output_tokens: 1 } } })
    if (thought) {
      send('content_block_start', { index: 0, content_block: { type: 'thinking', thinking: '', signature: '' } })
      send('content_block_delta', { index: 0, delta: { type: 'thinking_delta', thinking: thought } })
      await wait(THOUGHT_MS)
      send('content_block_delta', { index: 0, delta: { type: 'signature_delta', signature: 'signed' } })
      send('content_block_stop', { index: 0 })
    }
    const first = thought ? 1 : 0
    send('content_block_start', { index: first, content_block: { type: 'text', text: '' } })
    for await (const text of piecesOf(answer)) {
      send('content_block_delta', { index: first, delta: { type: 'text_delta', text } })
    }
    send('content_block_stop', { index: first })
    if (answer.kind === 'call') {
      answer.inputs.forEach((input, call) => {
        const index = first + call + 1
        const block = { type: 'tool_use', id: newId('toolu'), name: answer.tool, input: {} }
        send('content_block_start', { index, content_block: block })
        send('content_block_delta', {
          index,
          delta: { type: 'input_json_delta', partial_json: JSON.stringify(input) },
        })
        send('content_block_stop', { index })
      })
    }
    const delta = { stop_reason: answer.kind === 'call' ? 'tool_use' : 'end_turn', stop_sequence: null }
    send('message_delta', { delta, usage: { output_tokens: 20 } })
    send('message_stop', {})
  },
}

interface MessagesRequest {
  readonly messages: readonly Message[]
  readonly tools?: readonly { readonly name: string }[]
  readonly output_config?: { readonly format?: { readonly schema?: Schema } }
}

const responses: Form = {
  read({ input, tools = [], text }: ResponsesRequest) {
    const items: readonly Message[] = typeof input === 'string' ? [{ role: 'user', content: input }] : input
    const parts = items.flatMap((item): Part[] => {
      if (item.type?.endsWith('_call_output')) return [TOOL_RESULT]
      return item.role === 'user' ? partsOf(item).map(textOf) : []
    })
    return {
      ...newestPrompt(parts),
      // for its newer models Codex has them among its messages
      tools: [...tools, ...items.flatMap((item) => item.tools ?? [])].flatMap(namesOf),
      schema: text?.format?.schema,
    }
  },
  failure: { error: FAILURE },
  async write(stream, answer, model) {
    const send = (type: string, data: object) => stream.send({ type, ...data }, type)
    const response = { id: newId('resp'), object: 'response', model }
    const message = { type: 'message', id: newId('msg'), role: 'assistant' }
    send('response.created', { response: { ...response, status: 'in_progress', output: [] } })
    send('response.output_item.added', { output_index: 0, item: { ...message, status: 'in_progress', content: [] } })
    let text = ''
    for await (const delta of piecesOf(answer)) {
      text += delta
      send('response.output_text.delta', { item_id: message.id, output_index: 0, content_index: 0, delta })
    }
    const content = [{ type: 'output_text', text, annotations: [] }]
    const output: object[] = [{ ...message, status: 'completed', content }]
    const { tool: name, inputs } = answer.kind === 'call' ? answer : { tool: '', inputs: [] }
    for (const input of inputs) {
      const call = { call_id: newId('call'), name, status: 'completed' }
      output.push(
        typeof input === 'string'
          ? { ...call, type: 'custom_tool_call', id: newId('ctc'), input }
          : { ...call, type: 'function_call', id: newId('fc'), arguments: JSON.stringify(input) },
      )
    }
    output.forEach((item, output_index) => {
      if (output_index > 0) send('response.output_item.added', { output_index, item })
      send('response.output_item.done', { output_index, item })
    })
    const usage = { input_tokens: 10, output_tokens: 20, total_tokens: 30 }
    send('response.completed', { response: { ...response, status: 'completed', output, usage } })
  },
}

interface ResponsesRequest {
  readonly input: string | readonly Message[]
  readonly tools?: readonly ResponsesTool[]
  readonly text?: { readonly format?: { readonly schema?: Schema } }
}
interface ResponsesTool {
  readonly name?: string
  readonly type?: string
  readonly tools?: readonly ResponsesTool[]
}
const namesOf = ({ name, type, tools }: ResponsesTool): string[] => tools?.flatMap(namesOf) ?? [name ?? type ?? '']

const gemini: Form = {
  read({ contents, tools = [], generationConfig = {} }: GeminiRequest) {
    const parts = contents.filter(({ role }) => role === 'user').flatMap(({ parts }) => parts)
    const { responseMimeType, responseSchema, responseJsonSchema } = generationConfig
    return {
      ...newestPrompt(parts.map(({ text = '', functionResponse }) => (functionResponse ? TOOL_RESULT : text))),
      tools: tools.flatMap(({ functionDeclarations = [] }) => functionDeclarations.map(({ name }) => name)),
      schema: responseSchema ?? responseJsonSchema ?? (responseMimeType === 'application/json' ? {} : undefined),
    }
  },
  // with a limit of 0 it doesn't try again for minutes at a status such as 429
  failure: { error: { ...FAILURE, message: `${FAILURE.message}, limit: 0`, status: 'INTERNAL' } },
  whole: (text, modelVersion) => ({
    candidates: [{ index: 0, content: { role: 'model', parts: [{ text }] }, finishReason: 'STOP' }],
    modelVersion,
  }),
  async write(stream, answer, modelVersion) {
    const { thought, tokens } = { thought: undefined, tokens: 10, ...answer }
    const usageMetadata = { promptTokenCount: tokens, candidatesTokenCount: 20, totalTokenCount: tokens + 20 }
    const send = (part: object, end: object = {}) => {
      const candidate = { index: 0, content: { role: 'model', parts: [part] }, ...end }
      stream.send({ candidates: [candidate], usageMetadata, modelVersion })
    }
    if (thought) {
      send({ text: thought, thought: true })
      await wait(THOUGHT_MS)
    }
    for await (const text of piecesOf(answer, LARGE_PIECE)) send({ text })
    const calls = answer.kind === 'call' ? answer.inputs.map((args) => ({ name: answer.tool, args })) : []
    for (const functionCall of calls) send({ functionCall })
    send({ text: '' }, { finishReason: 'STOP' })
  },
}

interface GeminiRequest {
  readonly contents: readonly {
    readonly role?: string
    readonly parts: readonly { readonly text?: string; readonly functionResponse?: object }[]
  }[]
  readonly tools?: readonly { readonly functionDeclarations?: readonly { readonly name: string }[] }[]
  readonly generationConfig?: {
    readonly responseMimeType?: string
    readonly responseSchema?: Schema
    readonly responseJsonSchema?: Schema
  }
}

/** By the end of the path. */
const FORMS: Readonly<Record<string, Form>> = {
  '/v1/messages': messages,
  '/responses': responses,
  ':streamGenerateContent': gemini,
  ':generateContent': gemini,
}

const TOOL_RESULT = Symbol('a tool has answered')
type Part = string | typeof TOOL_RESULT

/** What the agents put into the user's turn by themselves. */
const NOT_TYPED = /^(?:<|\[Request interrupted|# AGENTS\.md)/
const REMINDERS = /<system-reminder>[\s\S]*?<\/system-reminder>|<\/?pasted_content[^>]*>/g

function newestPrompt(parts: readonly Part[]): { prompt: string; toolResults: number } {
  let prompt = ''
  let toolResults = 0
  for (const part of parts) {
    const typed = part === TOOL_RESULT ? '' : part.replace(REMINDERS, '').trim()
    if (part === TOOL_RESULT) toolResults++
    else if (typed && !NOT_TYPED.test(typed)) {
      prompt = typed
      toolResults = 0
    }
  }
  return { prompt, toolResults }
}

/** Tokens are some four letters long, so a completion marker never arrives whole; Gemini's service sends more at once. */
const SMALL_PIECE = /\s*\S{1,4}|\s+/g
const LARGE_PIECE = /[\s\S]{1,40}/g

async function* piecesOf(answer: Answered, size = SMALL_PIECE): AsyncGenerator<string> {
  if (answer.kind === 'call') {
    yield CALL_WORDS
    return
  }
  await wait(answer.silence * 1000)
  const pieces = answer.text.match(size) ?? []
  let startedAt = Date.now()
  for (const [index, piece] of pieces.entries()) {
    if (answer.pause && index === Math.floor(pieces.length / 2)) {
      await wait(answer.pause * 1000)
      startedAt += answer.pause * 1000
    }
    yield piece
    const due = startedAt + (answer.seconds * 1000 * (index + 1)) / pieces.length
    await wait(Math.max(0, due - Date.now()))
  }
}

class EventStream {
  readonly #response: ServerResponse

  constructor(response: ServerResponse) {
    this.#response = response
    response.writeHead(200, { 'content-type': 'text/event-stream', 'cache-control': 'no-cache' })
  }

  /** Fails once the agent has hung up, which ends the answer. */
  send(data: object, type?: string): void {
    if (this.#response.destroyed) throw new Error('The agent has hung up')
    this.#response.write(`${type ? `event: ${type}\n` : ''}data: ${JSON.stringify(data)}\n\n`)
  }
}

function sendJson(response: ServerResponse, status: number, body: object, headers = {}): void {
  response.writeHead(status, { 'content-type': 'application/json', ...headers }).end(JSON.stringify(body))
}

interface Schema {
  readonly type?: string | readonly string[]
  readonly enum?: readonly unknown[]
  readonly anyOf?: readonly Schema[]
  readonly properties?: Readonly<Record<string, Schema>>
}

/** A value that fits. */
function fill(schema: Schema): unknown {
  if (schema.enum) return schema.enum[0]
  if (schema.anyOf?.[0]) return fill(schema.anyOf[0])
  const type = String([schema.type ?? 'object'].flat()[0]).toLowerCase()
  if (type === 'object') {
    return Object.fromEntries(Object.entries(schema.properties ?? {}).map(([name, value]) => [name, fill(value)]))
  }
  if (type === 'array') return []
  if (type === 'boolean') return false
  return type === 'integer' || type === 'number' ? 1 : 'ok'
}
