import http from 'node:http'
import { isDeepStrictEqual } from 'node:util'
import type { Host } from '../host/host.ts'
import type { EnvReader } from '../kit/env-utils.ts'
import { logOf } from '../kit/log.ts'
import { takesConnections } from '../kit/takes-connections.ts'

const log = logOf('Proxy')

const LOOK_MS = 15_000
const CONNECT_MS = 2000
const THIS_COMPUTER = ['localhost', '127.0.0.1', '[::1]']

/**
 * Lets the requests of this process take a proxy; terminals keep the environment as it is. People switch theirs on and off
 * all day: one that doesn't answer is passed by.
 */
export function followProxy(
  host: Pick<Host, 'resolveProxy'>,
  readEnv: EnvReader,
  getCloudApiBase: () => string,
): { dispose(): void } {
  const http_proxy = proxyAt(readEnv(['http_proxy', 'HTTP_PROXY']))
  const https_proxy = proxyAt(readEnv(['https_proxy', 'HTTPS_PROXY'])) ?? http_proxy
  const exceptions = readEnv(['no_proxy', 'NO_PROXY'])

  /** All requests take what the environment names, as those of the agents do. The cloud needs none where it can be reached. */
  const fromEnvironment = async (proxy: URL, cloud: URL | null) => {
    const [hasProxy, hasCloud] = await Promise.all([answers(proxy), cloud && answers(cloud)])
    const direct = [exceptions, ...THIS_COMPUTER, hasCloud && cloud?.hostname].filter(Boolean).join()
    return hasProxy && { http_proxy: http_proxy?.href, https_proxy: proxy.href, no_proxy: direct }
  }

  /** Most agents don't know the system's settings. Their proxy is for the cloud, and only while nothing else leads there. */
  const fromSystem = async (cloud: URL | null) => {
    const proxy = cloud && usableProxy(await host.resolveProxy(cloud.origin))
    if (!proxy || (await answers(cloud)) || !(await answers(proxy))) return false
    // a company's own model service mostly speaks plain HTTP, and is reached without it
    const http_proxy = cloud.protocol === 'http:' ? proxy.href : undefined
    return { http_proxy, https_proxy: proxy.href, no_proxy: THIS_COMPUTER.join() }
  }

  let way: http.ProxyEnv | false = false
  let leave = () => {}
  const look = async () => {
    const cloud = URL.parse(getCloudApiBase())
    const wanted = await (https_proxy ? fromEnvironment(https_proxy, cloud) : fromSystem(cloud))
    if (isDeepStrictEqual(wanted, way)) return
    way = wanted
    log.info(
      wanted ? `Through ${URL.parse(wanted.https_proxy)?.host}, but not to ${wanted.no_proxy}` : 'Without a proxy',
    )
    leave()
    leave = wanted ? http.setGlobalProxyFromEnv(wanted) : () => {}
  }
  void look()
  const timer = setInterval(look, LOOK_MS).unref()
  return {
    dispose() {
      clearInterval(timer)
      leave()
    },
  }
}

/** The first way of a list such as `PROXY 10.0.0.1:8080;DIRECT` that Node's requests can go: SOCKS they don't know. */
function usableProxy(list: string): URL | undefined {
  const [, kind, place] = /(?:^|;) *(PROXY|HTTPS|DIRECT)\b *([^;]*)/.exec(list) ?? []
  return kind === 'DIRECT' ? undefined : proxyAt(kind === 'HTTPS' ? `https://${place}` : place)
}

/** Many leave out the scheme. Node's requests know no other proxies than these. */
function proxyAt(text = ''): URL | undefined {
  const url = URL.parse('/', text.includes('://') ? text : `http://${text}`)
  return url && /^https?:$/.test(url.protocol) ? url : undefined
}

function answers({ hostname, port, protocol }: URL): Promise<boolean> {
  const host = hostname.replace(/^\[|\]$/g, '')
  const isSecure = protocol === 'https:'
  return takesConnections(host, Number(port) || (isSecure ? 443 : 80), CONNECT_MS, isSecure)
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
