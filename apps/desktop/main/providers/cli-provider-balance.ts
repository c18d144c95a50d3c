import { anything, type BalanceResult, isUsableAddress, readJson } from '@kelvaron/shared'
import { OPENROUTER_DOMAIN } from '../agents/config/vendors.ts'
import { isJsonObject } from '../kit/json.ts'
import { keyFault } from './provider-models.ts'
import type { VendorRequests } from './vendor-requests.ts'

interface Balance {
  readonly amount: number
  readonly currency: string
}

interface BalanceEndpoint {
  readonly path: string
  /** Undefined for an answer without an amount. */
  read(answer: unknown): Balance | undefined
}

/** Nothing in an address tells which of these a site has, so they are tried one after another. */
const BALANCE_ENDPOINTS: readonly BalanceEndpoint[] = [
  {
    path: '/user/balance',
    read(answer) {
      const info = at(answer, 'balance_infos', '0')
      const currency = at(info, 'currency')
      return balance(at(info, 'total_balance'), typeof currency === 'string' && currency ? currency : 'CNY')
    },
  },
  {
    path: '/v1/users/me/balance',
    read: (answer) => balance(firstOf(at(answer, 'data'), 'available_balance', 'total_balance'), 'CNY'),
  },
  {
    path: '/v1/user/info',
    read: (answer) => balance(firstOf(at(answer, 'data'), 'totalBalance', 'chargeBalance', 'balance'), 'CNY'),
  },
]

const OPENROUTER: BalanceEndpoint = {
  path: '/api/v1/credits',
  read(answer) {
    const { total_credits: credits, total_usage: usage } = asObject(at(answer, 'data'))
    return typeof credits === 'number' ? balance(credits - (numberOf(usage) ?? 0), 'USD') : undefined
  },
}

/** What such a relay answers for a key without a limit. */
const UNLIMITED_USD = 100_000_000

/** Relays of one family answer a quota and what was used of it. */
const RELAY_PREFIXES = ['/v1/dashboard/billing', '/dashboard/billing']

interface BalanceOptions {
  readonly baseUrl: string
  readonly apiKey: string
}

/** What is left on the account, where its vendor tells. */
export async function fetchProviderBalance(
  requests: VendorRequests,
  { baseUrl, apiKey }: BalanceOptions,
): Promise<BalanceResult> {
  const address = baseUrl.trim()
  if (!isUsableAddress(address)) return { ok: false, error: 'Base URL 不合法（要以 http(s):// 开头）' }
  if (apiKey === '') return { ok: false, error: '没有 API Key，无法查余额' }
  const fault = keyFault(apiKey)
  if (fault) return { ok: false, error: fault }

  const origin = URL.parse(address)?.origin ?? address.replace(/\/+$/, '')
  const headers = { authorization: `Bearer ${apiKey}`, 'content-type': 'application/json' }
  const tried: string[] = []
  let refusal = ''
  const ask = async (url: string) => {
    const { status, body = '' } = await requests.send({ method: 'GET', url, headers, apiKey })
    return { status, answer: status === 200 ? readJson(anything, body) : undefined }
  }
  const askEndpoint = async ({ path, read }: BalanceEndpoint): Promise<BalanceResult | undefined> => {
    const url = origin + path
    tried.push(url)
    const { status, answer } = await ask(url)
    if (status === 401 || status === 403) refusal = `${url} → HTTP ${status}`
    const found = read(answer)
    return found && { ok: true, text: money(found), via: url }
  }
  const askRelay = async (prefix: string): Promise<BalanceResult | undefined> => {
    const url = `${origin}${prefix}/subscription`
    tried.push(url)
    const { answer } = await ask(url)
    const quota = firstOf(answer, 'hard_limit_usd', 'system_hard_limit_usd')
    if (typeof quota !== 'number') return undefined
    if (quota >= UNLIMITED_USD) return { ok: true, text: '不限额度', via: url }
    const today = new Date().toISOString().slice(0, 10)
    const usage = await ask(`${origin}${prefix}/usage?start_date=${today.slice(0, 4)}-01-01&end_date=${today}`)
    // what isn't known to be unused must not show as money
    if (usage.answer === undefined) return undefined
    const cents = numberOf(at(usage.answer, 'total_usage')) ?? 0
    const text = money({ amount: quota - cents / 100, currency: 'USD' })
    return { ok: true, text, via: `${origin}${prefix}(/subscription+/usage)` }
  }

  const questions = [
    ...BALANCE_ENDPOINTS.map((endpoint) => () => askEndpoint(endpoint)),
    ...RELAY_PREFIXES.map((prefix) => () => askRelay(prefix)),
    ...(origin.includes(OPENROUTER_DOMAIN) ? [() => askEndpoint(OPENROUTER)] : []),
  ]
  for (const question of questions) {
    const found = await question()
    if (found) return found
  }
  return { ok: false, error: refusal ? refusedText(refusal) : NO_ENDPOINT, tried }
}

const NO_ENDPOINT =
  '该供应商没有可用的余额查询接口（DeepSeek/Kimi/硅基流动/OpenRouter/one-api 系中转支持；OpenAI、Anthropic、Gemini、通义、智谱官方 key 查不了）'

function refusedText(refusal: string): string {
  const advice = '检查 key 是否填对、是不是这家站点的 key；错误 key 查不了余额'
  return `余额接口拒绝了这把 key（${refusal}）——${advice}`
}

function money({ amount, currency }: Balance): string {
  const sign = { CNY: '¥', USD: '$' }[currency] ?? `${currency} `
  return `${sign} ${amount.toFixed(2)}`
}

function balance(value: unknown, currency: string): Balance | undefined {
  const amount = numberOf(value)
  return amount === undefined ? undefined : { amount, currency }
}

/** Some vendors write their amounts as texts. */
function numberOf(value: unknown): number | undefined {
  const amount = typeof value === 'string' && value.trim() !== '' ? Number(value) : value
  return typeof amount === 'number' && Number.isFinite(amount) ? amount : undefined
}

function firstOf(value: unknown, ...keys: readonly string[]): unknown {
  return keys.map((key) => at(value, key)).find((found) => found !== undefined && found !== null)
}

function at(value: unknown, ...keys: readonly string[]): unknown {
  return keys.reduce((found, key) => asObject(found)[key], value)
}

function asObject(value: unknown): Readonly<Record<string, unknown>> {
  if (Array.isArray(value)) return Object.fromEntries(value.entries())
  return isJsonObject(value) ? value : {}
}
