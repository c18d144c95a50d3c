/*
 * Answers the page's requests about desktop updates and about the published releases of both
 * platforms. Checking, downloading and installing are passed on to the parts given in `deps`,
 * while listing, changing and deleting go straight to the cloud. Download and upload report over
 * the same channel, told apart by `phase`. The handlers keep no state of their own.
 */
import { stat } from 'node:fs/promises'
import { basename } from 'node:path'
import { appVersionRecord, listOf, maybe, record } from '@kelvaron/shared'
import { type CloudAccess, CloudClient } from '../cloud/cloud-request.ts'
import type { Handlers } from '../host/handlers.ts'
import type { Host } from '../host/host.ts'
import { sendTo } from '../host/send.ts'
import type { Installers } from './installers.ts'
import type { UpdateCheck } from './update-check.ts'
import type { UpdateTrigger } from './update-trigger.ts'
import { uploadVersion } from './version-upload.ts'

const RELEASES = '/api/v1/app-versions'
const RELEASE_TIMEOUT_MS = 8000

const versionList = record({ versions: maybe(listOf(appVersionRecord)) })

const PACKAGES = {
  desktop: { name: 'Windows 安装包', extensions: ['exe'] },
  android: { name: 'Android 安装包', extensions: ['apk'] },
} as const

interface UpdateHandlersDeps {
  readonly access: CloudAccess
  readonly host: Pick<Host, 'dialogs'>
  readonly check: UpdateCheck
  readonly trigger: UpdateTrigger
  readonly installers: Installers
}

export function updateHandlers(deps: UpdateHandlersDeps): Handlers<'updates'> {
  const { access, host, check, trigger, installers } = deps
  const cloud = new CloudClient(access)
  // The id comes from the page, so it is encoded: a slash or a question mark in it can't change
  // which address is called.
  const release = (id: string) => `${RELEASES}/${encodeURIComponent(id)}`
  return {
    updateCheck: () => check.checkUpdate(),
    // Asks no cloud, it only returns what the trigger still remembers.
    updatePending: () => trigger.pendingUpdate(),
    updateDownload: (version, from) =>
      installers.downloadUpdate(version, (pct) => sendTo(from, 'onUpdateProgress', { phase: 'download', pct })),
    updateInstall: (path) => installers.installUpdate(path),

    async updateList(platform) {
      const path = platform ? `${RELEASES}?platform=${platform}` : RELEASES
      const answer = await cloud.json(path, versionList, { timeoutMs: RELEASE_TIMEOUT_MS })
      // An answer without `versions` counts as an empty list; null is kept for a request that gave
      // no usable answer.
      return answer ? (answer.versions ?? []) : null
    },
    async updatePatch(id, patch) {
      const call = { method: 'PATCH', body: patch, timeoutMs: RELEASE_TIMEOUT_MS } as const
      return (await cloud.json(release(id), appVersionRecord, call)) ?? null
    },
    async updateDelete(id) {
      try {
        const response = await cloud.send(release(id), { method: 'DELETE', timeoutMs: RELEASE_TIMEOUT_MS })
        // Only the status matters, so the body is dropped unread.
        await response.body?.cancel()
        return { ok: response.ok }
      } catch {
        return { ok: false }
      }
    },
    async updatePickFile(platform, from) {
      if (from.isDestroyed()) return null
      const path = await host.dialogs.openFile(from, { title: '选择安装包', filters: [PACKAGES[platform]] })
      // A canceled dialog and a file that can't be read both end as null. The size is taken here,
      // so the page can show it before the upload.
      const stats = path ? await stat(path).catch(() => undefined) : undefined
      return stats ? { path, name: basename(path), size: stats.size } : null
    },
    updateUpload: (upload, from) =>
      uploadVersion(access, upload, (pct) => sendTo(from, 'onUpdateProgress', { phase: 'upload', pct })),
  }
}
