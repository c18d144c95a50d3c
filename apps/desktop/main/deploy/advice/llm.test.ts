import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { createServer, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { deployStep, read } from '@kelvaron/shared'
import { afterEach, beforeEach, describe, expect, test } from 'vitest'
import { DeployLlm } from './llm.ts'

let server: Server
let asked: { readonly messages: readonly { readonly content: string }[]; readonly response_format: unknown }[]
/** What the model says, in order; the last one again and again. A number is a refusal. */
let answers: unknown[]
let llm: DeployLlm

beforeEach(async () => {
  asked = []
  server = createServer(async (request, response) => {
    let body = ''
    for await (const chunk of request) body += chunk
    asked.push(JSON.parse(body))
    const answer = answers.length > 1 ? answers.shift() : answers[0]
    const content = typeof answer === 'string' ? answer : JSON.stringify(answer)
    response.writeHead(typeof answer === 'number' ? answer : 200)
    response.end(JSON.stringify({ choices: [{ message: { content } }] }))
  })
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done))
  const baseUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  llm = new DeployLlm(() => ({ apiKey: 'key', baseUrl, model: 'm' }), 1)
})
afterEach(() => server.close())

describe('the verdict on a command', () => {
  const verdict = () => llm.analyzeStepByLLM('cp a b', 'x'.repeat(5000), 'here')

  test.each([
    ['```json\n{"ok": true, "reason": ""}\n```', { ok: true, reason: '执行正常' }],
    [
      { ok: 'false', reason: 'no', fixedCmd: ' mkdir b ' },
      { ok: false, reason: 'no', fixedCmd: 'mkdir b' },
    ],
    [
      { ok: 0, fixedCmd: ' NULL ' },
      { ok: false, reason: '执行异常' },
    ],
    // typed into a shell, the second line would be a command of its own
    [
      { ok: 'no', fixedCmd: 'cd /x\nrm -rf *' },
      { ok: false, reason: '执行异常' },
    ],
    ['sorry', undefined],
    [500, undefined],
  ])('%j is %j', async (answer, expected) => {
    answers = [answer]
    expect(await verdict()).toEqual(expected)
  })

  test('is asked for again while nothing comes, with the end of the output only', async () => {
    answers = [500, 'sorry', { ok: true }]
    expect(await llm.analyzeStepByLLM('a', 'x'.repeat(5000), '', 2)).toMatchObject({ ok: true })
    expect(asked).toHaveLength(3)
    expect(asked[0]?.messages[1]?.content.match(/x+$/)?.[0]).toHaveLength(1800)
    expect(asked[0]?.response_format).toEqual({ type: 'json_object' })
  })

  test('needs a key', async () => {
    llm = new DeployLlm(() => {
      throw new Error('no key')
    })
    expect(await verdict()).toBeUndefined()
    expect(asked).toEqual([])
  })
})

test('the artefact is a path of the project', async () => {
  const guess = async (answer: unknown) => {
    answers = [answer]
    return llm.analyzeArtifactByLLM({ projectDir: '/p' })
  }
  expect(await guess({ kind: 'dir', pattern: './out/app-*' })).toEqual({
    pattern: 'out/app-*',
    reason: '按项目与脚本分析',
  })
  expect(await guess({ kind: 'dir', pattern: 'null' })).toBeUndefined()
  expect(await guess({ kind: 'jar' })).toBeUndefined()
})

test('commands are rewritten within limits', async () => {
  const step = read(deployStep, { id: 'st_1', commands: ['a', 'b'], notes: ['执行中修正（原：x）', '按时间'] })!
  const compile = async (answer: unknown) => {
    answers = [answer]
    return (await llm.compileStepByNotes(step, 'facts'))?.commands
  }
  const six = ['1', '2', '3', '4', '5', '6']
  expect(await compile({ commands: [...six, 'x\ny', ''] })).toEqual(six)
  expect(asked[0]?.messages[1]?.content).toMatch(/\na\n# 按时间\nb$/)
  for (const commands of [[...six, '7'], ['a', 'b'], [], 'a']) expect(await compile({ commands })).toBeUndefined()
  answers = [{ commands: ['c'], notes: [' n ', 'm'] }]
  expect(await llm.compileStepByNotes(step, '')).toEqual({ commands: ['c'], notes: ['n'], reason: '按注释整理' })
})

test('a restart has at most three lines', async () => {
  const place = { host: 'h', user: 'root', dir: '/srv', files: Array.from({ length: 80 }, (_, at) => `f${at}`) }
  answers = [{ commands: ['a', 'b\nc', 'd', 'e', 'f'] }]
  expect(await llm.suggestRestartCmd(place)).toEqual({ commands: ['a', 'd', 'e'], reason: '按目录内容推断' })
  expect(asked[0]?.messages[1]?.content).toMatch(/f59$/)
})

describe('the review of a plan', () => {
  const fine = { ok: true, text: '按当前配置核对通过：未发现会影响本次发布的问题。' }
  const problem = (text: string) => ({ ok: false, text })

  test.each([
    ['guesses count for nothing', false, [problem('通常不需要这样')], [fine]],
    [
      'what has worked is not doubted',
      true,
      [problem('重启命令不对'), problem('Nginx 端口冲突')],
      [problem('Nginx 端口冲突')],
    ],
    ['a new plan is', false, [problem('重启命令不对')], [problem('重启命令不对')]],
    ['confirmations stay', true, [{ ok: 'yes', text: '推测可行' }], [{ ok: true, text: '推测可行' }]],
    ['no answer is no verdict', false, [], undefined],
  ])('%s', async (_what, trusted, items, expected) => {
    answers = [{ items }]
    expect(await llm.reviewPlanByLLM('plan', { trusted })).toEqual(expected)
  })

  test.skipIf(process.platform === 'win32')('sees no secrets, nor what links lead to elsewhere', async () => {
    const folder = mkdtempSync(join(tmpdir(), 'plan-review-'))
    const projectDir = join(folder, 'clone')
    mkdirSync(projectDir)
    writeFileSync(join(folder, 'id_ed25519'), 'PRIVATE KEY')
    for (const name of ['Dockerfile', 'build.sh']) symlinkSync('../id_ed25519', join(projectDir, name))
    const secrets = 'DB_PASSWORD: a,&hunter2\n- API_TOKEN="a b;hunter2"\n'
    const words = `${secrets}url: mysql://app:a@hunter2@db/shop`
    writeFileSync(join(projectDir, 'compose.yml'), `services:\n${words}`)
    answers = [{ items: [] }]
    await llm.reviewPlanByLLM('the plan', { projectDir, buildCmd: './build.sh' })
    rmSync(folder, { recursive: true })
    expect(asked[0]?.messages[1]?.content).toContain('services:')
    expect(asked[0]?.messages[1]?.content).toContain('mysql://app:***@db/shop')
    expect(asked[0]?.messages[1]?.content).not.toMatch(/PRIVATE KEY|hunter2/)
  })

  test('sees the project and the server, and offers commands', async () => {
    const projectDir = mkdtempSync(join(tmpdir(), 'plan-review-'))
    writeFileSync(join(projectDir, 'package.json'), '{"scripts":{"build":"make it"}}')
    const commands = ['null', ...Array.from({ length: 8 }, () => 'x'.repeat(600))]
    answers = [{ items: [{ ok: false, text: 'bad', suggestion: 'NULL', commands }, 3] }]
    const items = await llm.reviewPlanByLLM('the plan', { projectDir, serverListing: `app/\n${'y'.repeat(5000)}` })
    rmSync(projectDir, { recursive: true })
    expect(items).toEqual([{ ok: false, text: 'bad', commands: Array.from({ length: 6 }, () => 'x'.repeat(500)) }])
    expect(asked[0]?.messages[1]?.content).toMatch(/^the plan\n\n=.*build: make it.*路径：（未知）\napp\/\ny{2995}$/s)
  })
})
