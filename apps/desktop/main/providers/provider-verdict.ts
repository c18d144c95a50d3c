import { anything, collapseSpace, type ProviderRequestAttempt, read, readJson, text } from '@kelvaron/shared'
import { isJsonObject } from '../kit/json.ts'

export interface Verdict {
  readonly ok: boolean
  readonly detail: string
  readonly transient?: boolean
}

/** A gateway says what is wrong at the beginning. */
const INSPECTED_CHARACTERS = 8000
const GATEWAY_CODE = /\s*[(（]\s*AIGW-\d{3}\s*[)）]\s*$/i

export function isSuccess({ status, body = '' }: ProviderRequestAttempt): boolean {
  return status !== null && status >= 200 && status < 300 && !isWebPage(body)
}

/** Some sites answer every address with their front page. */
export function isWebPage(body: string): boolean {
  return body.trimStart().startsWith('<')
}

/** What a test's last request means to the user. `knownModels` of a vendor that was asked for them and not for an answer. */
export function verdictOf(
  attempt: ProviderRequestAttempt | undefined,
  model: string,
  knownModels?: readonly string[],
): Verdict {
  const status = attempt?.status ?? null
  const { ms = 0, body = '', error = '未知错误' } = attempt ?? {}
  if (attempt && isSuccess(attempt)) {
    const fault = answerFault(body, knownModels !== undefined)
    if (fault !== undefined) return { ok: false, detail: `端点返回了错误（HTTP ${status}）：${fault}` }
    if (knownModels && model !== '' && !knownModels.includes(model)) {
      const reason = knownModels.length > 0 ? `模型列表里没有「${model}」` : `没有返回模型列表，无法确认「${model}」`
      return { ok: false, detail: `端点可达、密钥可用，但${reason}` }
    }
    return { ok: true, detail: `连通成功：端点、密钥、模型都可用（${ms}ms）` }
  }
  if (status === null) return { ok: false, detail: `连不上（网络层失败）：${error}` }
  const failure = gatewayFailure(status, body, model)
  if (failure) return failure
  if (status >= 300 && status < 400 && attempt?.error) {
    const advice = '如果那是它的新地址，请改 Base URL；也可能是网络要先登录'
    return { ok: false, detail: `端点要转到 ${attempt.error}（HTTP ${status}），密钥没有发过去——${advice}` }
  }
  const message = bodyMessage(body.slice(0, INSPECTED_CHARACTERS))
  return { ok: false, detail: statusText(status, model) + (message && `。对方的说明：${message}`) }
}

/** What a model's words stand in, whole or as a stream, whichever protocol it speaks. */
const ANSWER_PARTS = ['content', 'choices', 'output', 'message', 'response']

/** Some gateways send their errors as successes, in whatever form. */
function answerFault(body: string, isList: boolean): string | undefined {
  const data = [...body.matchAll(/^data:\s*(\{.*)$/gm)].map(([, line = '']) => line)
  const answers = (data.length > 0 ? data : [body]).map((text) => readJson(anything, text))
  if (body.trim() === '') return '没有内容'
  const refused = answers.find((answer) => isJsonObject(answer) && (answer.error || answer.success === false))
  if (refused) return bodyMessage(JSON.stringify(refused)) || '没有说明原因'
  const isAnswer = (answer: unknown) =>
    isJsonObject(answer) && (isList || ANSWER_PARTS.some((part) => answer[part] instanceof Object))
  return answers.some(isAnswer) ? undefined : bodyMessage(body) || '不是接口的应答'
}

function statusText(status: number, model: string): string {
  if (status >= 200 && status < 300) return `端点返回的是网页，不是接口（HTTP ${status}）——检查 Base URL`
  if (status === 401) return '端点可达，但密钥被拒（HTTP 401）——检查 key 是否复制完整/是否属于该厂商'
  if (status === 402) return '端点可达、密钥可用，但账户余额不足（HTTP 402）——充值后再试'
  if (status === 403) return '端点可达，但不允许这次请求（HTTP 403）——可能是密钥、模型权限、额度或所在地区'
  if (status === 429) return '端点可达、密钥可用，但被限流（HTTP 429），稍后再试'
  if (status === 400 || status === 404 || status === 422) {
    const used = model ? `（本次用的模型：${model}）` : ''
    return `端点可达、请求被拒（HTTP ${status}）——多为模型名不对或该端点路径不同${used}`
  }
  return `端点返回 HTTP ${status}`
}

/**
 * Gateways use HTTP's codes for their own purposes. Their business codes come first, or the user would be sent to change
 * a key that is right.
 */
function gatewayFailure(status: number, body: string, model: string): Verdict | undefined {
  const inspected = body.slice(0, INSPECTED_CHARACTERS)
  const message = bodyMessage(inspected).replace(GATEWAY_CODE, '').trim()
  if (/AIGW-403|team_model_access_denied|没有该模型的使用权限/i.test(inspected)) {
    const label = model ? `「${model}」` : ''
    const reason = message || '当前账号没有该模型的使用权限'
    const advice = '能拉到模型列表 ≠ 能调用（网关可能按模型单独授权）；换一个已开通的模型再试'
    const detail = `网关拒绝了这个模型${label}（AIGW-403：${reason}）——${advice}`
    return { ok: false, detail }
  }
  const isGatewayCode = /AIGW-503/i.test(inspected)
  if (isGatewayCode || status === 502 || status === 503 || status === 504) {
    const code = isGatewayCode ? 'AIGW-503' : `HTTP ${status}`
    const reason = message ? `：${message}` : ''
    const detail = `网关侧临时波动（${code}${reason}）——不是密钥或模型名的问题，稍后重试或先换一个模型`
    return { ok: false, detail, transient: true }
  }
  return undefined
}

/** The words for people in an answer. */
function bodyMessage(body: string): string {
  let value: unknown
  try {
    value = JSON.parse(body)
  } catch {
    // cut off, or no JSON at all
    const [, found = ''] = /"(?:message|msg)"\s*:\s*"((?:[^"\\]|\\.)*)"/.exec(body) ?? []
    return collapseSpace(readJson(text, `"${found}"`) ?? found.replaceAll('\\"', '"'))
  }
  if (!isJsonObject(value)) return ''
  const error = isJsonObject(value.error) ? value.error : {}
  const message = error.message ?? value.message ?? value.msg ?? error.type ?? value.error
  return collapseSpace(read(text, message) ?? '')
}
