import { isUsableAddress, type ProviderRequestAttempt, type ProviderTestResult, splitModelDecl } from '@kelvaron/shared'
import {
  authHeaders,
  baseOf,
  type Endpoint,
  joinV1,
  keyFault,
  pickModelNames,
  probeModels,
  protocolOf,
} from './provider-models.ts'
import { isSuccess, isWebPage, verdictOf } from './provider-verdict.ts'
import type { VendorRequest, VendorRequests } from './vendor-requests.ts'

/** Where no name is known, the endpoint's answer still tells whether it takes the key. */
const ANY_MODEL = 'test-model'

interface TestOptions extends Endpoint {
  readonly model: string
  /** Also lists the models; a preflight can do without. */
  readonly withModels?: boolean
}

/**
 * Does the endpoint answer this key and this model? Only a real request of the agent's own kind tells: a connection says
 * nothing of the key, and a model in the list may still be refused.
 */
export async function testProvider(vendor: VendorRequests, given: TestOptions): Promise<ProviderTestResult> {
  const requests = vendor.forOnePress()
  const endpoint = { ...given, baseUrl: baseOf(given) }
  const refuse = (detail: string) => ({ ok: false, detail, attempts: [] })
  if (!isUsableAddress(endpoint.baseUrl)) return refuse('Base URL 不合法（要以 http(s):// 开头）')
  if (endpoint.apiKey === '') return refuse('没有 API Key 可测，请先填写（换了地址时，已存的密钥不会发过去）')
  const fault = keyFault(endpoint.apiKey)
  if (fault) return refuse(fault)

  // the declared context window is the agent's own business; a vendor doesn't know such a name
  let { base: model } = splitModelDecl(given.model)
  if (model === '') {
    const models = await probeModels(requests, endpoint)
    if (models.error !== undefined) {
      const reason = `模型留空，且拉不到模型列表（${models.error}）`
      return { ...refuse(`测试需要模型名：${reason}——请手动填一个模型名再测`), models }
    }
    model = models.names[0] ?? ''
  }

  const attempts: ProviderRequestAttempt[] = []
  const candidates = requestCandidates(endpoint, model || ANY_MODEL)
  for (const request of candidates) {
    const attempt = await requests.send(request)
    attempts.push(attempt)
    if (!isElsewhere(attempt) || requests.isOver) break
  }
  // where none is right, the agent's own address says most: it may only be the model that isn't there
  const isNowhere = attempts.every((attempt) => attempt.status === 404)
  const last = attempts.at(isNowhere ? 0 : -1)
  // who waits for a host that says nothing has waited long enough
  const isEnough = last?.status === null || requests.isOver
  const models = given.withModels === false || isEnough ? undefined : await probeModels(requests, endpoint)
  const [own, other] = candidates
  // this protocol has no request small enough to ask a model, so its list has to tell
  const known = protocolOf(endpoint).form === 'generateContent' ? pickModelNames(last?.body ?? '') : undefined
  const verdict = verdictOf(last, model, known)
  if (verdict.ok && other && attempts.length > 1) {
    const detail = wrongAddressText(endpoint.baseUrl, own?.url ?? '', other.url)
    return { ok: false, detail, attempts, ...(models && { models }) }
  }
  return { ...verdict, attempts, ...(models && { models }) }
}

/** The endpoint is fine, but the agent would never find it. */
function wrongAddressText(baseUrl: string, asked: string, found: string): string {
  const added = asked.slice(baseUrl.length)
  return found.endsWith(added)
    ? `Base URL 不对：应为 ${found.slice(0, -added.length)}（CLI 会自己接上 ${added.replace(/\?.*/, '')}）`
    : `Base URL 不对：CLI 请求的是 ${asked}，而接口在 ${found}`
}

/** The interface may be at the next address. */
function isElsewhere(attempt: ProviderRequestAttempt): boolean {
  const { status, body = '' } = attempt
  if (isSuccess(attempt)) return false
  return status === null || status === 404 || status === 405 || (status < 300 && isWebPage(body))
}

/** The smallest real request of each agent: where the agent itself would send it, then where else it may belong. */
function requestCandidates(endpoint: Endpoint, model: string): VendorRequest[] {
  const { baseUrl, apiKey } = endpoint
  const { form, addsVersion } = protocolOf(endpoint)
  const headers = authHeaders(endpoint)
  if (form === 'generateContent') {
    const bases = new Set([baseUrl, baseUrl.replace(/\/v1$/, '')])
    return [...bases].map((base) => ({ method: 'GET', url: `${base}/v1beta/models?pageSize=1000`, headers, apiKey }))
  }
  const chat = { model, max_tokens: 1, messages: [{ role: 'user', content: 'ping' }] }
  const body = form === 'responses' ? { model, input: 'ping', max_output_tokens: 16 } : chat
  const withV1 = joinV1(baseUrl, `v1/${form}`)
  const own = { always: `${baseUrl}/v1/${form}`, 'where missing': withV1, never: `${baseUrl}/${form}` }[addsVersion]
  const urls = [...new Set([own, withV1, joinV1(baseUrl, form)])]
  return urls.map((url) => ({ method: 'POST', url, headers, body, apiKey, isForModel: url === own }))
}
