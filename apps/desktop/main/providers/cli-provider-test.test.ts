import type { CliKind } from '@kelvaron/shared'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { fetchProviderBalance } from './cli-provider-balance.ts'
import { testProvider } from './cli-provider-test.ts'
import { authHeaders, baseOf, listModels, modelListUrls } from './provider-models.ts'
import { TestVendor, type VendorReply } from './vendor.test-support.ts'
import { VendorRequests } from './vendor-requests.ts'

const KEY = 'sk-very/secret+key'
const requests = new VendorRequests()
/** For a vendor that never says anything. */
const impatient = new VendorRequests(1000)
let vendor: TestVendor
beforeEach(async () => {
  vendor = await new TestVendor().open()
})
afterEach(() => {
  vendor.close()
  vi.restoreAllMocks()
})

/** A model may have had nothing to say. */
const ANSWER = { type: 'message', content: [] }
const json = (value: unknown, status = 200): VendorReply => ({ status, body: JSON.stringify(value) })

describe('a connection test', () => {
  const ask = (
    fields: {
      cli?: CliKind
      baseUrl?: string
      model?: string
      kimiType?: string
      apiKey?: string
      withModels?: boolean
    } = {},
    asking = requests,
  ) =>
    testProvider(asking, {
      cli: 'claude',
      baseUrl: vendor.url,
      model: 'm[1M]',
      apiKey: KEY,
      withModels: false,
      ...fields,
    })

  test.each<[string, VendorReply | undefined, number, string]>([
    ['an answer', json(ANSWER), 1, '连通成功：端点、密钥、模型都可用（'],
    ['a refused key', json({ error: { message: 'bad' } }, 401), 1, '端点可达，但密钥被拒（HTTP 401）'],
    ['an error called a success', json({ error: { message: '额度用完' } }), 1, '端点返回了错误（HTTP 200）：额度用完'],
    ['another one', json({ success: false, code: 500, msg: '404 NOT_FOUND' }), 1, '：404 NOT_FOUND'],
    ['an error in a stream', { body: 'event: error\ndata: {"error": {"message": "busy"}}\n\n' }, 1, '：busy'],
    [
      'a stream',
      { body: 'event: message\ndata: {"type": "message_start", "message": {}, "error": null}\n\ndata: [DONE]\n' },
      1,
      '连通成功',
    ],
    ['one by its number', json({ code: 1113, msg: '账户已欠费', data: null }), 1, '：账户已欠费'],
    ['something else', json({ status: 'running' }), 1, '：不是接口的应答'],
    ['nothing at all', { body: '' }, 1, '端点返回了错误（HTTP 200）：没有内容'],
    ['an empty purse', { status: 402 }, 1, '密钥可用，但账户余额不足（HTTP 402）'],
    [
      'a region without service',
      json({ error: { message: 'Country not supported' } }, 403),
      1,
      '所在地区。对方的说明：Country not supported',
    ],
    ['too many questions', { status: 429 }, 1, '端点可达、密钥可用，但被限流（HTTP 429），稍后再试'],
    ['an unknown model', { status: 400 }, 1, '多为模型名不对或该端点路径不同（本次用的模型：m）'],
    ['nothing there', { status: 404 }, 2, '端点可达、请求被拒（HTTP 404）'],
    ['the front page for every address', { body: '<!doctype html>' }, 2, '端点返回的是网页，不是接口（HTTP 200）'],
    ['silence', undefined, 2, '连不上（网络层失败）：超时（>1000ms）'],
    ['a promise of an answer', { body: ' ', isEndless: true }, 2, '连不上（网络层失败）：超时（>1000ms）'],
    ['a refusal that breaks off', { status: 401, body: ' ', isEndless: true }, 1, '端点可达，但密钥被拒（HTTP 401）'],
    [
      'a model that this account may not use',
      json({ error: { message: '无权限（AIGW-403）' } }, 403),
      1,
      '网关拒绝了这个模型「m」（AIGW-403：无权限）——能拉到模型列表 ≠ 能调用',
    ],
    [
      'the same without words',
      json({ error: { message: '(AIGW-403)' } }, 400),
      1,
      '（AIGW-403：当前账号没有该模型的使用权限）',
    ],
    [
      'a gateway in trouble',
      { status: 503, body: '{"message": "busy \\"now\\"", "cut' },
      1,
      '网关侧临时波动（HTTP 503：busy "now"）——不是密钥或模型名的问题',
    ],
  ])('%s', async (_name, reply, count, detail) => {
    vendor.reply = () => reply
    const result = await ask({}, reply && !reply.isEndless ? requests : impatient)
    expect(result.detail).toContain(detail)
    expect(result).toMatchObject({ ok: detail.startsWith('连通成功'), attempts: { length: count } })
    expect(result.transient).toBe(detail.startsWith('网关侧') ? true : undefined)
  })

  test.each<[{ cli: CliKind; kimiType?: string }, string, string[], object]>([
    [{ cli: 'claude' }, '', ['POST /v1/messages', 'POST /messages'], { model: 'm', max_tokens: 1 }],
    [{ cli: 'claude' }, '/v1/', ['POST /v1/v1/messages', 'POST /v1/messages'], {}],
    [{ cli: 'codex' }, '', ['POST /responses', 'POST /v1/responses'], { model: 'm', input: 'ping' }],
    [{ cli: 'kimi' }, '/v1', ['POST /v1/chat/completions'], { model: 'm' }],
    [{ cli: 'kimi', kimiType: 'anthropic' }, '/x', ['POST /x/v1/messages', 'POST /x/messages'], {}],
  ])('%j at %j asks as the agent does', async (fields, path, paths, body) => {
    await ask({ ...fields, baseUrl: vendor.url + path })
    expect(vendor.paths).toEqual(paths)
    expect(JSON.parse(vendor.asked[0]?.body ?? '')).toMatchObject(body)
    expect(vendor.asked[0]?.headers.authorization).toBe(`Bearer ${KEY}`)
  })

  test.each<[CliKind, string, string, string]>([
    ['claude', '/v1', '/v1/messages', '应为 HOST（CLI 会自己接上 /v1/messages）'],
    ['claude', '', '/messages', 'CLI 请求的是 HOST/v1/messages，而接口在 HOST/messages'],
    ['codex', '/', '/v1/responses', '应为 HOST/v1（CLI 会自己接上 /responses）'],
    ['kimi', '', '/v1/chat/completions', '应为 HOST/v1（CLI 会自己接上 /chat/completions）'],
    ['gemini', '/v1', '/v1beta/models', '应为 HOST（CLI 会自己接上 /v1beta/models）'],
  ])('%s with %j finds nothing where it will ask, and the right address is named', async (cli, path, there, detail) => {
    const answer = { ...ANSWER, models: [{ name: 'm' }] }
    vendor.reply = ({ path: asked }) => (asked.split('?')[0] === there ? json(answer) : { status: 404 })
    const expected = `Base URL 不对：${detail.replaceAll('HOST', vendor.url)}`
    expect(await ask({ cli, baseUrl: vendor.url + path })).toMatchObject({ ok: false, detail: expected })
  })

  test.each<[CliKind, string, string]>([
    ['claude', '/x/v1/messages', '/x'],
    ['claude', '/v1/chat/completions', '/v1/chat/completions'],
    ['codex', '/v1/responses', '/v1'],
    ['kimi', '/v4/chat/completions', '/v4'],
    ['gemini', '/v1beta', ''],
    ['gemini', '/v1beta/models/pro:generateContent?key=1', ''],
    ['kimi', '/v1beta', '/v1beta'],
    ['claude', '/v1', '/v1'],
  ])('%s needs of %j only %j', (cli, address, base) => {
    expect(baseOf({ cli, baseUrl: vendor.url + address })).toBe(vendor.url + base)
  })

  test('a model that isn’t there is told in the vendor’s words, not in those of the next address', async () => {
    vendor.reply = ({ path }) => json({ error: { message: path === '/v1/messages' ? 'no model m' : 'no page' } }, 404)
    expect((await ask()).detail).toContain('对方的说明：no model m')
  })

  test('Gemini’s model has to be in the list', async () => {
    const others = Array.from({ length: 300 }, (_, index) => ({ name: `models/${index}` }))
    vendor.reply = () => json({ models: [...others, { name: 'models/pro' }] })
    const asks = ['pro', 'pro[1M]', 'pros'].map(async (model) => (await ask({ cli: 'gemini', model })).ok)
    expect(await Promise.all(asks)).toEqual([true, true, false])
    vendor.reply = () => json({})
    expect((await ask({ cli: 'gemini', model: 'pro' })).detail).toContain('没有返回模型列表')
  })

  test('a model that thinks for longer than a list may take still answers', async () => {
    vi.spyOn(AbortSignal, 'timeout').mockImplementation((ms) => AbortSignal.abort(`${ms}`))
    await ask()
    await ask({ cli: 'gemini' })
    expect(vi.mocked(AbortSignal.timeout).mock.calls.map(([ms]) => Math.ceil(ms / 1000))).toEqual([30, 6, 6])
  })

  test('a vendor who is slow at each address is not asked at all of them', async () => {
    let now = 0
    vi.spyOn(performance, 'now').mockImplementation(() => now)
    vendor.reply = () => {
      now += 12_000
      return json({}, 404)
    }
    for (const model of ['m', '']) await ask({ baseUrl: `${vendor.url}/x`, model, withModels: true })
    expect(vendor.paths).toHaveLength(2 * 3)
  })

  test('without a model, the first of the list is taken; without a list, the user is asked', async () => {
    vendor.reply = ({ method }) => (method === 'GET' ? json({ data: [{ id: 'first' }] }) : json(ANSWER))
    expect((await ask({ model: ' ' })).ok).toBe(true)
    expect(vendor.asked.at(-1)?.body).toContain('"first"')
    vendor.reply = () => ({ status: 401 })
    vendor.asked.length = 0
    expect(await ask({ model: '' })).toMatchObject({
      detail: expect.stringContaining('密钥被拒（HTTP 401）'),
      attempts: [],
    })
    expect(vendor.paths).toEqual(['GET /v1/models'])
  })

  test('a host that says nothing is not asked for its models too', async () => {
    vendor.reply = () => undefined
    await testProvider(impatient, { cli: 'claude', baseUrl: `${vendor.url}/anthropic`, model: 'm', apiKey: KEY })
    expect(vendor.paths).toEqual(['POST /anthropic/v1/messages', 'POST /anthropic/messages'])
  })

  test('the key stands in no answer, whatever a gateway or the network says', async () => {
    vendor.reply = ({ path, headers }) => json({ error: `no ${path} with ${headers.authorization}` }, 403)
    const results = await Promise.all([
      ask(),
      ask({ cli: 'gemini' }),
      ask({ cli: 'gemini', baseUrl: 'http://[' }),
      testProvider(requests, { cli: 'claude', baseUrl: vendor.url, model: 'm', apiKey: `${KEY}中` }),
      listModels(requests, { cli: 'codex', baseUrl: vendor.url, apiKey: KEY }),
    ])
    // gateways log the addresses that they are asked for
    expect(vendor.paths.join()).not.toContain(encodeURIComponent(KEY))
    expect(JSON.stringify(results)).not.toMatch(/very|secret/)
  })

  test.each<[string, (key: string) => string]>([
    ['with slashes', (key) => key.replaceAll('/', '\\/')],
    ['in code points', (key) => [...key].map((sign) => `\\u00${sign.charCodeAt(0).toString(16)}`).join('')],
    ['for a web page', (key) => key.replaceAll('/', '&#x2F;').replaceAll('+', '&#43;')],
    ['for an address within an address', (key) => encodeURIComponent(encodeURIComponent(key))],
  ])('nor where the gateway writes it %s', async (_name, spell) => {
    vendor.reply = () => ({ status: 401, body: `{"error": {"message": "bad key ${spell(KEY)}!"}}` })
    const result = await ask()
    expect(result.detail).toMatch(/bad key \*\*\*!$/)
    expect(result.attempts[0]?.body).toContain('bad key ***!')
  })

  test('a key that was copied badly is named, not the network', async () => {
    for (const apiKey of [`${KEY}\u200b`, `${KEY}\nsk-2`, '密钥：sk']) {
      expect((await ask({ apiKey })).detail).toMatch(/^API Key 里有中文、换行或看不见的字符/)
    }
    expect(vendor.asked).toEqual([])
  })

  test('an address with a password is asked as the agents do, and nobody reads the password', async () => {
    vendor.reply = () => json(ANSWER)
    const result = await ask({ baseUrl: vendor.url.replace('//', '//ann:pass@') })
    expect(result.ok).toBe(true)
    expect(JSON.stringify(result)).not.toContain('pass')
  })

  test('a redirect is followed on the same host only', async () => {
    const other = await new TestVendor().open()
    try {
      vendor.reply = ({ path }) => (path === '/new' ? json(ANSWER) : { status: 307, location: '/new' })
      expect((await ask()).ok).toBe(true)
      vendor.reply = () => ({ status: 307, location: `${other.url}/steal` })
      expect((await ask()).detail).toContain(`端点要转到 ${other.url}（HTTP 307），密钥没有发过去`)
      expect(other.asked).toEqual([])
    } finally {
      other.close()
    }
  })
})

describe('models', () => {
  const list = (path = '') => listModels(requests, { cli: 'claude', baseUrl: vendor.url + path, apiKey: KEY })

  test('are looked for at the site’s root too, past its web pages', async () => {
    const data = Array.from({ length: 300 }, (_, index) => ({ name: `m${index}` }))
    vendor.reply = ({ path }) => (path === '/models' ? json({ models: data }) : { body: '<html>' })
    const result = await list('/anthropic')
    expect(result).toMatchObject({ ok: true, via: `${vendor.url}/models`, models: { length: 200 } })
  })

  test('say what every address has answered', async () => {
    vendor.reply = ({ path }) => (path === '/v1/models' ? { body: '<html>' } : { status: 404 })
    const { host } = new URL(vendor.url)
    expect((await list()).error).toBe(
      `拿不到模型列表：HTTP 200 返回的不是模型列表。逐条结果：${host}/v1/models → 200；${host}/models → 404。可手动填模型名`,
    )
  })

  test.each<[CliKind, string, string[]]>([
    [
      'claude',
      'https://open.bigmodel.cn/api/anthropic',
      ['/api/anthropic/v1/models', '/api/anthropic/models', '/v1/models', '/models', '/api/paas/v4/models'],
    ],
    ['codex', 'https://api.moonshot.cn/v1', ['/v1/models', '/models']],
    ['gemini', 'https://g.test', ['/v1beta/models', '/v1/models']],
  ])('%s at %s', (cli, baseUrl, paths) => {
    const { origin } = new URL(baseUrl)
    expect(modelListUrls({ cli, baseUrl })).toEqual(paths.map((path) => origin + path))
  })

  test('Google gets its key in its own header only', () => {
    const headers = (baseUrl: string) => authHeaders({ cli: 'gemini', baseUrl, apiKey: KEY })
    expect(headers('https://generativelanguage.googleapis.com')).not.toHaveProperty('authorization')
    expect(headers('https://relay.test')).toMatchObject({ authorization: `Bearer ${KEY}`, 'x-goog-api-key': KEY })
  })
})

describe('balance', () => {
  const ask = () => fetchProviderBalance(requests, { baseUrl: `${vendor.url}/anthropic`, apiKey: KEY })
  const subscription = '/v1/dashboard/billing/subscription'

  test.each<[string, Record<string, unknown>, string]>([
    ['in yuan', { '/user/balance': { balance_infos: [{ total_balance: '110', currency: 'CNY' }] } }, '¥ 110.00'],
    ['in euros', { '/user/balance': { balance_infos: [{ total_balance: 1.5, currency: 'EUR' }] } }, 'EUR  1.50'],
    ['by another name', { '/v1/users/me/balance': { data: { available_balance: 0 } } }, '¥ 0.00'],
    ['of a relay', { [subscription]: { hard_limit_usd: 100 }, usage: { total_usage: 2550 } }, '$ 74.50'],
    ['of a key without a limit', { [subscription]: { hard_limit_usd: 100_000_000 } }, '不限额度'],
    ['of a relay that counts nothing', { [subscription]: { hard_limit_usd: 100 }, usage: {} }, '$ 100.00'],
  ])('%s', async (_name, answers, text) => {
    vendor.reply = ({ path }) => {
      const answer = answers[path.includes('/usage?') ? 'usage' : path]
      return answer ? json(answer) : { status: 404 }
    }
    expect(await ask()).toMatchObject({ ok: true, text })
  })

  test('a quota whose use isn’t known is no balance', async () => {
    vendor.reply = ({ path }) => (path === subscription ? json({ hard_limit_usd: 100 }) : { status: 500 })
    expect(await ask()).toMatchObject({ ok: false, tried: { length: 5 } })
  })

  test('a refused key is said', async () => {
    vendor.reply = ({ path }) => ({ status: path === '/user/balance' ? 401 : 404 })
    expect((await ask()).error).toContain(`拒绝了这把 key（${vendor.url}/user/balance → HTTP 401）`)
  })
})
