import { createWriteStream } from 'node:fs'
import { mkdir, rm } from 'node:fs/promises'
import { dirname } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { amount, maybe, read, record, text } from '@kelvaron/shared'
import QRCode from 'qrcode'
import { netErrText } from '../cloud/cloud-auth.ts'
import { type CloudAccess, CloudClient, cloudUrl } from '../cloud/cloud-request.ts'
import type { Handlers } from '../host/handlers.ts'
import type { Host } from '../host/host.ts'
import { sendTo } from '../host/send.ts'

const LOOK_TIMEOUT_MS = 8000
const DOWNLOAD_TIMEOUT_MS = 30 * 60_000

const latestVersion = record({
  id: maybe(text),
  version: maybe(text),
  fileName: maybe(text),
  fileSize: maybe(amount),
  downloadUrl: maybe(text),
})

export interface MobileAppDeps {
  readonly access: CloudAccess
  readonly host: Pick<Host, 'dialogs' | 'showInFolder'>
}

/** The phone's app: its newest package as an address to scan, or saved on this computer. */
export function mobileAppHandlers({ access, host }: MobileAppDeps): Handlers<'phoneApp'> {
  const cloud = new CloudClient(access)
  return {
    async appMobileLatest() {
      try {
        const response = await cloud.send('/api/v1/app-versions/latest?platform=android', {
          timeoutMs: LOOK_TIMEOUT_MS,
        })
        if (!response.ok) return { ok: false, error: `HTTP ${response.status}` }
        const { id, version, fileName, fileSize, downloadUrl } = read(latestVersion, await response.json()) ?? {}
        if (!id || !version) return { ok: false, error: '云端还没有发布移动端版本' }
        const path = downloadUrl || `/api/v1/app-versions/${encodeURIComponent(id)}/download`
        const url = cloudUrl(access.getCloudApiBase(), path)
        return { ok: true, version, fileName, fileSize, url, qr: await drawQrCode(url) }
      } catch (error) {
        return { ok: false, error: netErrText(error) || '网络异常' }
      }
    },

    async appMobileDownload(request, from) {
      const { url, version = '', fileName, fileSize } = request
      if (!/^https?:\/\//.test(url)) return { ok: false, error: '缺少下载链接' }
      if (from.isDestroyed()) return { ok: false, error: '没有可用窗口' }
      const path =
        request.path ||
        (await host.dialogs.saveFile(from, {
          title: '下载移动端安装包',
          defaultPath: fileName || `kelvaron-mobile-${version}.apk`,
          filters: [{ name: 'Android 安装包', extensions: ['apk'] }],
        }))
      if (!path) return { ok: false, canceled: true }
      try {
        await download(access, url, path, fileSize ?? 0, (pct) => sendTo(from, 'onAppMobileDlProgress', { pct }))
        host.showInFolder(path)
        return { ok: true, path }
      } catch (error) {
        await rm(path, { force: true })
        return { ok: false, error: netErrText(error) || '下载异常' }
      }
    },
  }
}

function drawQrCode(url: string): Promise<string> {
  return QRCode.toDataURL(url, { width: 264, margin: 1, color: { dark: '#0a0e14ff', light: '#ffffffff' } })
}

async function download(
  access: CloudAccess,
  url: string,
  path: string,
  knownSize: number,
  onProgress: (pct: number) => void,
): Promise<void> {
  // the address came through a page; the login is only for the cloud itself
  const isCloud = new URL(url).origin === URL.parse(access.getCloudApiBase())?.origin
  const response = await fetch(url, {
    headers: isCloud ? { Authorization: `Bearer ${access.getEffectiveToken()}` } : {},
    signal: AbortSignal.timeout(DOWNLOAD_TIMEOUT_MS),
  })
  if (!response.ok || !response.body) throw new Error(`下载失败 HTTP ${response.status}`)
  const size = Number(response.headers.get('Content-Length')) || knownSize
  let received = 0
  let told = -1
  const count = async function* (chunks: AsyncIterable<Uint8Array>) {
    for await (const chunk of chunks) {
      received += chunk.length
      const pct = size > 0 ? Math.min(99, Math.floor((received / size) * 100)) : told
      if (pct !== told) onProgress(pct)
      told = pct
      yield chunk
    }
  }
  await mkdir(dirname(path), { recursive: true })
  await pipeline(count(response.body), createWriteStream(path))
  onProgress(100)
}
