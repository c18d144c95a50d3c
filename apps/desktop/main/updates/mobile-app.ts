/*
 * Serves two requests about the phone's Android package. One asks the cloud for the newest release
 * and turns its address into a QR code, the other fetches a package to a path on this computer.
 * They share no state, so the url, file name and size found by the first have to come back in the
 * second request. Network failures are returned as `ok: false` with a text for the page, not
 * thrown.
 */
import { amount, maybe, read, record, text } from '@kelvaron/shared'
import QRCode from 'qrcode'
import { netErrText } from '../cloud/cloud-auth.ts'
import { type CloudAccess, CloudClient, cloudUrl } from '../cloud/cloud-request.ts'
import type { Handlers } from '../host/handlers.ts'
import type { Host } from '../host/host.ts'
import { sendTo } from '../host/send.ts'
import { fetchPackage } from './fetch-package.ts'

const LOOK_TIMEOUT_MS = 8000

const latestVersion = record({
  id: maybe(text),
  version: maybe(text),
  fileName: maybe(text),
  fileSize: maybe(amount),
  downloadUrl: maybe(text),
})

interface MobileAppDeps {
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
        if (!response.ok) {
          await response.body?.cancel()
          return { ok: false, error: `HTTP ${response.status}` }
        }
        // An answer of the wrong shape becomes an empty object, so it ends in the same "nothing
        // published" result as one without id or version.
        const { id, version, fileName, fileSize, downloadUrl } = read(latestVersion, await response.json()) ?? {}
        if (!id || !version) return { ok: false, error: '云端还没有发布移动端版本' }
        // A missing or empty downloadUrl falls back to the API's own address. The id is encoded to
        // stay one path segment: `a/b` gives `/api/v1/app-versions/a%2Fb/download`.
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
      // A path that comes with the request skips the dialog.
      const path =
        request.path ||
        (await host.dialogs.saveFile(from, {
          title: '下载移动端安装包',
          defaultPath: fileName || `kelvaron-mobile-${version}.apk`,
          filters: [{ name: 'Android 安装包', extensions: ['apk'] }],
        }))
      // A closed dialog is no failure: `canceled` is set and there is no error text to show.
      if (!path) return { ok: false, canceled: true }
      try {
        const onProgress = (pct: number) => sendTo(from, 'onAppMobileDlProgress', { pct })
        await fetchPackage(access, { url, path, fileSize: fileSize ?? 0, onProgress })
        host.showInFolder(path)
        return { ok: true, path }
      } catch (error) {
        return { ok: false, error: netErrText(error) }
      }
    },
  }
}

function drawQrCode(url: string): Promise<string> {
  return QRCode.toDataURL(url, { width: 264, margin: 1, color: { dark: '#0a0e14ff', light: '#ffffffff' } })
}
