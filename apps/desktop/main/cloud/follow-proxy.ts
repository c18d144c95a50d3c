import http from 'node:http'
import type { EnvReader } from '../kit/env-utils.ts'
import { logOf } from '../kit/log.ts'
import { takesConnections } from '../kit/takes-connections.ts'

const log = logOf('Proxy')

const LOOK_MS = 15_000
const CONNECT_MS = 2000
const THIS_COMPUTER = ['localhost', '127.0.0.1', '[::1]']

/**
 * Lets all requests of this process take the proxy that the environment names, as those of the agents do. People switch
 * theirs on and off all day: one that doesn't answer is passed by, and the cloud needs none where it can be reached.
 */
export function followProxy(readEnv: EnvReader, getCloudApiBase: () => string): { dispose(): void } {
  const http_proxy = proxyAt(readEnv(['http_proxy', 'HTTP_PROXY']))
  const proxy = proxyAt(readEnv(['https_proxy', 'HTTPS_PROXY'])) ?? http_proxy
  if (!proxy) return { dispose: () => {} }
  const exceptions = readEnv(['no_proxy', 'NO_PROXY'])
  let direct = ''
  const look = async () => {
    const cloud = URL.parse(getCloudApiBase())
    const [hasProxy, hasCloud] = await Promise.all([answers(proxy), cloud && answers(cloud)])
    const names = [exceptions, ...THIS_COMPUTER, hasCloud && cloud?.hostname]
    const wanted = hasProxy ? names.filter(Boolean).join() : '*'
    if (wanted === direct) return
    direct = wanted
    log.info(hasProxy ? `Through ${proxy.host}, but not to ${direct}` : `${proxy.host} doesn't answer`)
    http.setGlobalProxyFromEnv({ http_proxy: http_proxy?.href, https_proxy: proxy.href, no_proxy: direct })
  }
  void look()
  const timer = setInterval(look, LOOK_MS).unref()
  return { dispose: () => clearInterval(timer) }
}

/** Many leave out the scheme. Node's requests know no other proxies than these. */
function proxyAt(text = ''): URL | undefined {
  const url = URL.parse('/', text.includes('://') ? text : `http://${text}`)
  return url && /^https?:$/.test(url.protocol) ? url : undefined
}

function answers({ hostname, port, protocol }: URL): Promise<boolean> {
  const host = hostname.replace(/^\[|\]$/g, '')
  return takesConnections(host, Number(port) || (protocol === 'https:' ? 443 : 80), CONNECT_MS)
}

/** Why the proxy has let nothing through. Node wraps that up, and words it differently for each kind of request. */
export function proxyRefusal(error: unknown): string | undefined {
  let inner = error
  while (inner instanceof Error && inner.cause) inner = inner.cause
  const words = inner instanceof Error ? inner.message : ''
  const status = /^(?:Proxy response \(|Failed to establish tunnel .* HTTP\/\S+ )(\d+)/.exec(words)?.[1]
  if (status === '407') return '代理要求账号和密码，或密码已改'
  return status && `代理拒绝了连接（HTTP ${status}）`
}
