import { collapseSpace, cutText, messageOf, type ProviderRequestAttempt } from '@kelvaron/shared'
import { proxyRefusal } from '../cloud/follow-proxy.ts'

/** Long enough for a gateway far away, short enough to wait for. */
const TIMEOUT_MS = 6000
const MODEL_TIMEOUT_MS = 30_000
const MAX_REDIRECTS = 5
const BODY_CHARACTERS = 2_000_000
const SNIPPET_CHARACTERS = 300
/** What is shorter could be any word of an answer. */
const SECRET_CHARACTERS = 8

export interface VendorRequest {
  readonly method: 'GET' | 'POST'
  readonly url: string
  readonly headers: Readonly<Record<string, string>>
  readonly body?: unknown
  /** Stands in the headers or the address, and must stand nowhere in what is answered. */
  readonly apiKey: string
  /** A model has to answer, and some think first. */
  readonly isForModel?: boolean
}

/** Asks model vendors. Every question ends in an answer or in the reason why there is none, and neither holds the key. */
export class VendorRequests {
  readonly #timeoutMs: number | undefined
  readonly #end: number

  constructor(timeoutMs?: number, end = Number.POSITIVE_INFINITY) {
    this.#timeoutMs = timeoutMs
    this.#end = end
  }

  /** For all that one press of the user's has to ask: together it takes no longer than a model may think. */
  forOnePress(): VendorRequests {
    return new VendorRequests(this.#timeoutMs, performance.now() + MODEL_TIMEOUT_MS)
  }

  get isOver(): boolean {
    return performance.now() >= this.#end
  }

  async send(given: VendorRequest): Promise<ProviderRequestAttempt> {
    const request = { ...given, url: withoutLogin(given.url) }
    const { method, apiKey } = request
    const url = withoutKey(request.url, apiKey)
    const start = performance.now()
    const ms = () => Math.round(performance.now() - start)
    const usual = this.#timeoutMs ?? (request.isForModel ? MODEL_TIMEOUT_MS : TIMEOUT_MS)
    const timeoutMs = Math.max(0, Math.min(usual, Math.ceil(this.#end - start)))
    const signal = AbortSignal.timeout(timeoutMs)
    try {
      const response = await follow(request, signal)
      const body = withoutKey(await readBody(response), apiKey)
      const snippet = cutText(collapseSpace(body), SNIPPET_CHARACTERS)
      const elsewhere = redirectTarget(response, url)?.origin
      return {
        ...{ method, url, status: response.status, ms: ms() },
        ...(body && { snippet, body }),
        ...(elsewhere && { error: elsewhere }),
      }
    } catch (error) {
      const reason = signal.aborted ? `超时（>${timeoutMs}ms）` : withoutKey(reasonOf(error), apiKey)
      return { method, url, status: null, ms: ms(), error: reason }
    }
  }
}

/** `fetch` refuses an address with a name and a password. The agents leave them out: the key's header takes their place. */
export function withoutLogin(url: string): string {
  return url.replace(/^(https?:\/\/)[^/\\?#]*@/i, '$1')
}

/** Only within the same host: the key is for nobody else. Any other redirect is the answer. */
async function follow({ method, url, headers, body }: VendorRequest, signal: AbortSignal): Promise<Response> {
  let at = url
  let sent: RequestInit = { method, ...(body !== undefined && { body: JSON.stringify(body) }) }
  for (let count = 0; ; count++) {
    const response = await fetch(at, { ...sent, headers, redirect: 'manual', signal })
    const next = count < MAX_REDIRECTS ? redirectWithin(response, at) : undefined
    if (!next) return response
    await response.body?.cancel()
    // as every HTTP client does, the agents' own too
    if (response.status === 303 || response.status === 301 || response.status === 302) sent = { method: 'GET' }
    at = next
  }
}

function redirectTarget(response: Response, from: string): URL | undefined {
  const location = response.status >= 300 && response.status < 400 ? response.headers.get('location') : null
  return location === null ? undefined : (URL.parse(location, from) ?? undefined)
}

function redirectWithin(response: Response, from: string): string | undefined {
  const [old, next] = [URL.parse(from), redirectTarget(response, from)]
  if (!old || !next || next.host !== old.host) return undefined
  return old.protocol === 'https:' && next.protocol !== 'https:' ? undefined : next.href
}

/** As much as anybody looks at. What breaks off counts as far as it came. */
async function readBody(response: Response): Promise<string> {
  const decoder = new TextDecoder()
  let text = ''
  try {
    for await (const chunk of response.body ?? []) {
      text += decoder.decode(chunk, { stream: true })
      if (text.length >= BODY_CHARACTERS) break
    }
  } catch (error) {
    // a gateway may promise an answer, send blanks while it waits for one, and never get it
    if (response.ok && text.trim() === '') throw error
    // otherwise the status says enough
  }
  return cutText(text, BODY_CHARACTERS)
}

function withoutKey(text: string, apiKey: string): string {
  const masked = text.replace(/([?&]key=)[^&\s"']*/g, '$1***')
  return apiKey.length < SECRET_CHARACTERS ? masked : masked.replace(spellingsOf(apiKey), '***')
}

/** JSON, an address and a web page each have ways of their own to write a sign, and whoever reads them undoes that. */
function spellingsOf(secret: string): RegExp {
  const signs = [...secret].map((sign) => {
    const code = sign.charCodeAt(0)
    const hex = code.toString(16).padStart(2, '0')
    return `(?:\\\\*(?:\\u00${hex}|u00${hex})|%(?:25)*${hex}|&#(?:0*${code}|x0*${hex});)`
  })
  return new RegExp(signs.join(''), 'gi')
}

/** `fetch` wraps the system's own words. */
function reasonOf(error: unknown): string {
  const cause = error instanceof Error ? error.cause : undefined
  const code = cause instanceof Error && 'code' in cause ? String(cause.code) : ''
  return proxyRefusal(error) || (cause instanceof Error && cause.message) || code || messageOf(error)
}
