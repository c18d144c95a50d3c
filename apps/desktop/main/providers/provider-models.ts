import {
  type CliKind,
  isUsableAddress,
  listOf,
  type ModelListResult,
  type ModelProbeResult,
  maybe,
  readJson,
  record,
  text,
} from '@kelvaron/shared'
import type { Protocol } from '../agents/agent.ts'
import { AGENT_OF } from '../agents/agents.ts'
import { VENDOR_HOSTS } from '../agents/config/vendors.ts'
import type { VendorRequests } from './vendor-requests.ts'

const MAX_NAMES = 200
const SAMPLE_NAMES = 6

/** Where a provider is, and the key for it. */
export interface Endpoint {
  readonly cli: CliKind
  readonly baseUrl: string
  readonly apiKey: string
  readonly kimiType?: string | undefined
}

/** Why no request can carry this key; empty when one can. */
export function keyFault(apiKey: string): string {
  // what a header can't hold comes along when a key is copied from a chat or a document
  return /^[\x20-\x7e]*$/.test(apiKey) ? '' : 'API Key 里有中文、换行或看不见的字符，请重新复制'
}

export function protocolOf(endpoint: Pick<Endpoint, 'cli' | 'kimiType'>): Protocol {
  return AGENT_OF[endpoint.cli].providers.speaks(endpoint)
}

/** Vendors' examples show an interface's whole address, and the agent adds its end by itself. */
export function baseOf(endpoint: Pick<Endpoint, 'cli' | 'kimiType' | 'baseUrl'>): string {
  const { form, addsVersion } = protocolOf(endpoint)
  const address = endpoint.baseUrl.trim().replace(/\/+$/, '')
  if (form === 'generateContent') return address.replace(/\/v1beta(?:\/models\b.*)?$/, '')
  const end = addsVersion === 'never' ? `/${form}` : `/v1/${form}`
  return address.endsWith(end) ? address.slice(0, -end.length) : address
}

/** The key in the forms in which the agent, or a gateway before the vendor, wants it. */
export function authHeaders(endpoint: Endpoint): Record<string, string> {
  const { baseUrl, apiKey } = endpoint
  const bearer = { authorization: `Bearer ${apiKey}`, 'content-type': 'application/json' }
  const { form } = protocolOf(endpoint)
  if (form === 'messages') return { ...bearer, 'x-api-key': apiKey, 'anthropic-version': '2023-06-01' }
  if (form !== 'generateContent') return bearer
  // Google takes a bearer for a login's token and refuses a key there
  const isGoogle = URL.parse(baseUrl)?.host === VENDOR_HOSTS.google
  return { ...(isGoogle ? { 'content-type': 'application/json' } : bearer), 'x-goog-api-key': apiKey }
}

/** Base addresses come with `/v1` and without it. */
export function joinV1(baseUrl: string, path: string): string {
  const base = baseUrl.replace(/\/+$/, '')
  return `${base}/${base.endsWith('/v1') ? path.replace(/^v1\//, '') : path}`
}

/** Many vendors serve the agents under a path of their own and the list at the site's root. */
export function modelListUrls({ cli, baseUrl }: Pick<Endpoint, 'cli' | 'baseUrl'>): string[] {
  const base = baseUrl.replace(/\/+$/, '')
  const urls =
    protocolOf({ cli }).form === 'generateContent'
      ? [`${base}/v1beta/models`, `${base}/v1/models`]
      : [joinV1(base, 'v1/models'), joinV1(base, 'models')]
  const url = URL.parse(base)
  if (url && url.origin !== base) urls.push(`${url.origin}/v1/models`, `${url.origin}/models`)
  if (url?.host === VENDOR_HOSTS.zhipu) urls.push(`https://${VENDOR_HOSTS.zhipu}/api/paas/v4/models`)
  if (url?.host === VENDOR_HOSTS.moonshot) urls.push(`https://${VENDOR_HOSTS.moonshot}/v1/models`)
  return [...new Set(urls)]
}

const namedModel = record({ id: maybe(text), name: maybe(text), model: maybe(text) })
const modelList = record({ data: maybe(listOf(namedModel)), models: maybe(listOf(namedModel)) })

export function pickModelNames(body: string): string[] {
  const list = readJson(modelList, body)
  return (
    (list?.data ?? list?.models ?? [])
      // Google's names come with their kind
      .map(({ id, name, model }) => (id ?? name ?? model ?? '').replace(/^models\//, ''))
      .filter((name) => name !== '')
  )
}

/** Tries the known places one after another. A refused key ends it: it is refused everywhere. */
export async function probeModels(requests: VendorRequests, endpoint: Endpoint): Promise<ModelProbeResult> {
  const headers = authHeaders(endpoint)
  const nothing = { names: [], count: 0, sample: [] }
  const trail: string[] = []
  let firstFailure: { url: string; status: number | null; error: string } | undefined
  for (const url of modelListUrls(endpoint)) {
    const attempt = await requests.send({ method: 'GET', url, headers, apiKey: endpoint.apiKey })
    const { status, body = '', snippet = '' } = attempt
    const { host, pathname } = URL.parse(url) ?? { host: '', pathname: url }
    trail.push(`${host}${pathname} → ${status ?? attempt.error ?? '网络失败'}`)
    if (status === 401 || status === 403) return { ...nothing, url, status, error: `密钥被拒（HTTP ${status}）` }
    const isAnswer = status !== null && status >= 200 && status < 300 && body !== ''
    const names = isAnswer ? pickModelNames(body) : []
    if (names.length > 0)
      return {
        url,
        names: names.slice(0, MAX_NAMES),
        count: names.length,
        sample: names.slice(0, SAMPLE_NAMES),
        status,
      }
    const error = isAnswer ? `HTTP ${status} 返回的不是模型列表` : (attempt.error ?? `HTTP ${status} ${snippet}`.trim())
    firstFailure ??= { url, status, error }
    if (requests.isOver) break
  }
  const { url = '', status = null, error = '' } = firstFailure ?? {}
  return { ...nothing, url, status, error: `${error}。逐条结果：${trail.join('；')}` }
}

/** Best effort: many relays have no such list. */
export async function listModels(requests: VendorRequests, given: Endpoint): Promise<ModelListResult> {
  const endpoint = { ...given, baseUrl: baseOf(given) }
  const refuse = (error: string) => ({ ok: false, models: [], error })
  if (!isUsableAddress(endpoint.baseUrl)) return refuse('Base URL 不合法（要以 http(s):// 开头）')
  if (endpoint.apiKey === '') return refuse('没有 API Key，无法获取模型列表')
  const fault = keyFault(endpoint.apiKey)
  if (fault) return refuse(fault)
  if (!URL.canParse(endpoint.baseUrl)) return refuse('该端点没有可用的模型列表接口——请手动填模型名')
  const { url, names, error } = await probeModels(requests.forOnePress(), endpoint)
  if (error !== undefined) return { ...refuse(`拿不到模型列表：${error}。可手动填模型名`), via: url }
  return { ok: true, models: names, via: url }
}
