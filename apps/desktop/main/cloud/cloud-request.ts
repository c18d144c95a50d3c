import { type ReadBy, type Reader, read } from '@kelvaron/shared'
import { trustSystem } from './system-certificates.ts'

/** Who asks the cloud, read at each request: the login may have changed since the last one. */
export interface CloudAccess {
  getCloudApiBase(): string
  getEffectiveToken(): string
}

/** For an errand of several requests: all of them go to the account that began it. */
export function sameAccount(access: CloudAccess): CloudAccess {
  const [base, token] = [access.getCloudApiBase(), access.getEffectiveToken()]
  return { getCloudApiBase: () => base, getEffectiveToken: () => token }
}

export interface CloudCall {
  readonly method?: 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE'
  /** Sent as JSON. */
  readonly body?: unknown
  readonly headers?: Readonly<Record<string, string>>
  /** Counts until the whole answer is read. */
  readonly timeoutMs: number
}

/** Requests to the cloud with the bearer token of whoever is logged in. */
export class CloudClient {
  readonly #access: CloudAccess

  constructor(access: CloudAccess) {
    this.#access = access
  }

  /**
   * `path` may come from an answer of the cloud; the token never goes to another server. Throws when nobody answers.
   * Whoever doesn't read the answer's body cancels it: Node ends the process when a server closes the connection behind a
   * long one that nobody reads.
   */
  async send(path: string, call: CloudCall): Promise<Response> {
    const url = cloudUrl(this.#access.getCloudApiBase(), path)
    const headers = { Authorization: `Bearer ${this.#access.getEffectiveToken()}`, ...call.headers }
    return sendJson(url, { ...call, headers })
  }

  /** The answer's JSON, or nothing: no answer, no success, or something else than `reader` expects. */
  async json<Some extends Reader>(path: string, reader: Some, call: CloudCall): Promise<ReadBy<Some> | undefined> {
    try {
      const response = await this.send(path, call)
      if (response.ok) return read(reader, await response.json())
      await response.body?.cancel()
    } catch {
      // callers have a local copy or say that the cloud can't be reached
    }
    return undefined
  }
}

/** Throws when the address would leave the server that `base` names. */
export function cloudUrl(base: string, path: string): string {
  if (!base) throw new Error('未配置云服务地址')
  const url = URL.parse(base + path)
  if (!url || !path.startsWith('/') || url.origin !== new URL(base).origin) throw new Error(`不是云服务的地址：${path}`)
  return url.href
}

export async function sendJson(
  url: string,
  { method = 'GET', body, headers, timeoutMs }: CloudCall,
): Promise<Response> {
  const request = {
    method,
    headers: body === undefined ? { ...headers } : { 'Content-Type': 'application/json', ...headers },
    body: body === undefined ? undefined : JSON.stringify(body),
    signal: AbortSignal.timeout(timeoutMs),
    // the cloud sends nobody elsewhere, and what is told it is for no other server
    redirect: 'manual',
  } as const
  const response = await fetch(url, request).catch((error: unknown) => {
    // nothing is sent to a server that isn't trusted, so it may be asked again
    if (trustSystem(error)) return fetch(url, request)
    throw error
  })
  const isElsewhere = response.status >= 300 && response.status <= 399
  if (!isElsewhere && (!response.ok || isOwnAnswer(response))) return response
  // a gateway on the way, such as a hotel's, takes whatever is sent and answers with its login page
  const content = await response.text()
  if (isElsewhere || isPage(response.headers.get('content-type')) || /^\s*</.test(content)) {
    throw new SyntaxError('a page in the place of an answer')
  }
  return new Response(content || null, response)
}

/** The cloud refuses in JSON: anything else comes from a gateway on the way, such as a hotel's, and passes. */
export function isOwnAnswer({ headers }: Response): boolean {
  return headers.get('content-type')?.includes('json') ?? false
}

export function isPage(contentType: string | null | undefined): boolean {
  return contentType?.includes('html') ?? false
}
