import { createServer, type IncomingHttpHeaders, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { LlmChat } from './llm-chat.ts'

interface Received {
  readonly url?: string
  readonly headers: IncomingHttpHeaders
  readonly body: { model: string; messages: { role: string; content: string }[]; max_tokens: number }
}

let server: Server
let received: Received[]
let answer: { status?: number; body: string }
let environment: Record<string, string>

const chat = () => new LlmChat((keys) => keys.map((key) => environment[key]).find(Boolean))
const says = (content: unknown) => ({ body: JSON.stringify({ choices: [{ message: { content } }] }) })

beforeEach(async () => {
  received = []
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  server = createServer(async (request, response) => {
    let text = ''
    for await (const chunk of request) text += chunk
    received.push({ url: request.url!, headers: request.headers, body: JSON.parse(text) })
    response.writeHead(answer.status ?? 200).end(answer.body)
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  const { port } = server.address() as AddressInfo
  environment = { QWEN_API_KEY: 'sk-1', QWEN_BASE_URL: `http://127.0.0.1:${port}/v1///` }
})
afterEach(() => {
  server.close()
  vi.restoreAllMocks()
})

describe('summaries', () => {
  test('ask the configured model and take the quotes off its answer', async () => {
    answer = says(' 「修复登录页」\n')
    expect(await chat().summarizeCliInstruction('请把登录页修好')).toBe('修复登录页')
    expect(received[0]).toMatchObject({
      url: '/v1/chat/completions',
      headers: { authorization: 'Bearer sk-1' },
      body: {
        model: 'qwen3-max',
        enable_thinking: false,
        max_tokens: 40,
        messages: [{}, { content: '请把登录页修好' }],
      },
    })
    answer = says('"修复登录页"。')
    expect(await chat().summarizeCliInstruction('x')).toBe('修复登录页"。')
    expect(await chat().summarizePlanName(['x'])).toBe('修复登录页')
    answer = says('<think>好的，用户要')
    expect(await chat().summarizeCliInstruction('修复登录页')).toBe('修复登录页')
    answer = says('长'.repeat(500))
    expect(await chat().summarizeCodingSession('x', 'x')).toHaveLength(80)
    expect(await chat().summarizeRoundCompletion('x')).toHaveLength(400)
  })

  test.each([
    ['a refusal', { status: 401, body: '{}' }],
    ['no JSON', { body: '<html>' }],
    ['an empty answer', says('')],
    ['nothing of use', { body: 'null' }],
  ])('are cut from the input after %s', async (_what, bad) => {
    answer = bad
    expect(await chat().summarizeCliInstruction(`fix \n\n it ${'x'.repeat(300)}`)).toBe(`fix it ${'x'.repeat(18)}…`)
    expect(await chat().summarizeRoundCompletion(`${'x'.repeat(200)}\n* **done**\n> \`a\` | b`)).toMatch(/x done a b$/)
    expect(await chat().distillRoundRequirement('继续', '')).toBe('继续')
    expect(await chat().summarizePlanName(['修复登录页\n细节', 'b', ' ', 'c'])).toBe('修复登录页等3项')
    expect(await chat().summarizePlanName([])).toBe('定时任务')
  })

  test('tell the model no key that stands in the text', async () => {
    answer = says('调接口')
    await chat().summarizeCliInstruction('用 API_KEY=geheim1 或 sk-abcdefgh12 调接口')
    expect(received[0]?.body.messages[1]?.content).toBe('用 API_KEY=*** 或 sk-*** 调接口')
  })

  test('need no server and no key', async () => {
    environment = {}
    expect(await chat().summarizeCodingSession('material', 'a  b')).toBe('a b')
    environment = { QWEN_API_KEY: 'x', QWEN_BASE_URL: 'http://127.0.0.1:1' }
    expect(await chat().summarizeCodingSession('material', 'a  b')).toBe('a b')
  })
})

describe('the task list', () => {
  const parse = () => chat().parseTaskListWithLlm('requirements')

  test('is found in the prose around it, and cut to a length that can be reviewed', async () => {
    const tasks = Array.from({ length: 35 }, (_, index) => ({ title: ` task ${index}`, detail: 'all of it ' }))
    answer = says(
      `Here you are:\n${JSON.stringify({ tasks: [{ title: 'x' }, { title: 'y'.repeat(200) }, ...tasks] })} Enjoy!`,
    )
    const drafts = await parse()
    expect(drafts).toHaveLength(30)
    expect(drafts[0]).toEqual({ title: 'y'.repeat(120), detail: 'y'.repeat(200) })
    expect(drafts[1]).toEqual({ title: 'task 0', detail: 'all of it' })
  })

  test.each([
    ['a refusal', { status: 401, body: '{}' }],
    ['no list', says('{"tasks": 3}')],
    ['a null among the tasks', says('{"tasks": [{"title": "fine"}, null]}')],
    ['a title that is no text', says('{"tasks": [{"title": 17}]}')],
    ['no JSON', says('sorry')],
  ])('is empty after %s', async (_what, bad) => {
    answer = bad
    expect(await parse()).toEqual([])
  })

  test('keeps the whole tasks of an answer that was cut off, and tells what is missing', async () => {
    const list = ['一', '二'].map((name) => `{"title": "任务${name}", "detail": "GET /user/{id}\n"}`).join(',\n')
    const content = `<think>{"tasks": []}</think>{"tasks": [${list}, {"title": "任务三", "detail": "GET /or`
    answer = { body: JSON.stringify({ choices: [{ finish_reason: 'length', message: { content } }] }) }
    const notes: string[] = []
    const drafts = await chat().parseTaskListWithLlm('x'.repeat(8001), (note) => notes.push(note))
    expect(drafts.map(({ title, detail }) => [title, detail])).toEqual([
      ['任务一', 'GET /user/{id}'],
      ['任务二', 'GET /user/{id}'],
    ])
    expect(notes).toEqual([
      '只读了文件的前 8000 字（共 8001 字），语言模型没有把清单写完整。缺的部分请另存为文件，再上传一次。',
    ])
  })

  test.each([
    [401, '{}', '密钥不对或已失效'],
    [400, '{"error":{"code":"Arrearage"}}', '账号欠费或额度已用完'],
    [500, '', '错误 500'],
  ])('is refused with the reason: %i', async (status, body, reason) => {
    answer = { status, body }
    const notes: string[] = []
    expect(await chat().parseTaskListWithLlm('x', (note) => notes.push(note))).toEqual([])
    expect(notes).toEqual([`语言模型没有回答：${reason}`])
  })

  test('fails when the model cannot be asked', async () => {
    environment.QWEN_BASE_URL = 'http://127.0.0.1:1'
    await expect(parse()).rejects.toThrow('fetch failed')
    environment = {}
    await expect(parse()).rejects.toThrow('没有语言模型的密钥')
  })
})
