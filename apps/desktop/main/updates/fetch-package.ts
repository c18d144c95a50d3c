import { createHash } from 'node:crypto'
import { createReadStream, createWriteStream } from 'node:fs'
import { mkdir, rename, rm } from 'node:fs/promises'
import { get as httpGet, type IncomingMessage } from 'node:http'
import { get as httpsGet } from 'node:https'
import { dirname } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { MINUTE_MS } from '@kelvaron/shared'
import { type CloudAccess, isPage } from '../cloud/cloud-request.ts'
import { whenFree } from '../kit/atomic-write.ts'

const DOWNLOAD_TIMEOUT_MS = 30 * MINUTE_MS
/** The page waits with the download, so a connection that has died without a word must not keep it for long. */
const STALL_MS = MINUTE_MS

const MOST_REDIRECTS = 5

/** No system starts such a file, and no other program's downloads are called so. */
export const UNFINISHED = '.pelora-part'

interface PackageFetch {
  readonly url: string
  readonly path: string
  /** As the record of the version says; 0: unknown. */
  readonly fileSize: number
  readonly signal?: AbortSignal
  /** Whole percentages; 100 once the file is there. */
  readonly onProgress: (pct: number) => void
  /** Throws for a file that may not get its name. */
  readonly check?: (file: string) => Promise<void>
}

/** Saves a package. Until all of it has come and was checked, `path` stays as it was. */
export async function fetchPackage(access: CloudAccess, wanted: PackageFetch): Promise<void> {
  const { url, path, fileSize, signal, onProgress, check } = wanted
  const stall = new AbortController()
  const stallTimer = setTimeout(() => stall.abort(new Error('一分钟没有收到数据，请检查网络后重试')), STALL_MS)
  const ends = [AbortSignal.timeout(DOWNLOAD_TIMEOUT_MS), stall.signal, ...(signal ? [signal] : [])]
  const end = AbortSignal.any(ends)
  const unfinished = path + UNFINISHED
  try {
    await mkdir(dirname(path), { recursive: true })
    const response = await openDownload(access, new URL(url), end)
    const total = Number(response.headers['content-length']) || fileSize
    const onData = () => stallTimer.refresh()
    await pipeline(counted(response, { total, limit: fileSize, onData, onProgress }), createWriteStream(unfinished))
    await check?.(unfinished)
    await whenFree(() => rename(unfinished, path))
  } catch (error) {
    // one that is held goes before the next download
    await rm(unfinished, { force: true }).catch(() => undefined)
    if (end.aborted) throw end.reason
    // what Node says of a connection that was cut
    if (error instanceof Error && error.message === 'aborted') throw new Error('下载中断，请检查网络后重试')
    throw error
  } finally {
    clearTimeout(stallTimer)
  }
  onProgress(100)
}

/**
 * Not with `fetch`: Node's ends the whole process when the server closes the connection while the disk is still behind
 * with the data.
 */
async function openDownload(
  access: CloudAccess,
  url: URL,
  signal: AbortSignal,
  redirects = MOST_REDIRECTS,
): Promise<IncomingMessage> {
  // the address may have come through a page, or lead on to another server; the login is only for the cloud itself
  const isCloud = url.origin === URL.parse(access.getCloudApiBase())?.origin
  const headers = isCloud ? { Authorization: `Bearer ${access.getEffectiveToken()}` } : {}
  const response = await new Promise<IncomingMessage>((resolve, reject) => {
    const get = url.protocol === 'https:' ? httpsGet : httpGet
    get(url, { headers, signal }, resolve).on('error', reject)
  })
  // whoever reads it hears of an error; until then nobody does
  response.on('error', () => {})
  const { statusCode = 0 } = response
  const isForeign = isPage(response.headers['content-type'])
  if (statusCode >= 200 && statusCode <= 299 && !isForeign) return response
  response.destroy()
  if (isForeign) throw new Error('收到的不是安装包，网络可能要先在浏览器里登录')
  const { location } = response.headers
  if (statusCode < 300 || statusCode > 399 || !location || redirects === 0) {
    throw new Error(`下载失败（HTTP ${statusCode}），请稍后重试`)
  }
  return openDownload(access, new URL(location, url), signal, redirects - 1)
}

interface Count {
  readonly total: number
  readonly limit: number
  readonly onData: () => void
  readonly onProgress: (pct: number) => void
}

async function* counted(response: IncomingMessage, { total, limit, onData, onProgress }: Count) {
  let received = 0
  let told = -1
  for await (const chunk of response as AsyncIterable<Buffer>) {
    onData()
    received += chunk.length
    // an answer without an end would fill the disk
    if (limit > 0 && received > limit) throw new Error('下载的文件与发布的安装包不符，已停止。请联系发布者')
    const pct = total > 0 ? Math.min(99, Math.round((received / total) * 100)) : told
    if (pct !== told) onProgress(pct)
    told = pct
    yield chunk
  }
  // a gateway may leave out the length; then a connection that was cut looks like the end
  if (received < limit) throw new Error('安装包没有下载完整，请重新下载')
}

/** In hexadecimal digits. The file may be larger than the memory. */
export function sha256Of(file: string): Promise<string> {
  return whenFree(async () => {
    const hash = createHash('sha256')
    await pipeline(createReadStream(file), hash)
    return hash.digest('hex')
  })
}
