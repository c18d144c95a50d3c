import { existsSync } from 'node:fs'
import { copyFile } from 'node:fs/promises'
import { basename } from 'node:path'
import type { Outcome } from '@kelvaron/shared'
import type { Handlers } from '../host/handlers.ts'
import type { Host } from '../host/host.ts'
import { faultText } from '../kit/fault-text.ts'
import { logOf } from '../kit/log.ts'
import type { AttachmentStore } from './attachment-store.ts'

const log = logOf('Attachment')

const GONE = '文件不存在或已被清理'

interface AttachmentDeps {
  readonly store: AttachmentStore
  readonly host: Pick<Host, 'openPath' | 'showInFolder' | 'dialogs'>
}

export function attachmentHandlers({ store, host }: AttachmentDeps): Handlers<'attachments'> {
  async function open(findPath: () => string): Promise<Outcome> {
    try {
      const path = findPath()
      if (!existsSync(path)) return { ok: false, error: GONE }
      const failure = await host.openPath(path)
      return failure ? { ok: false, error: `打开失败：${failure}` } : { ok: true }
    } catch (error) {
      return { ok: false, error: `打开失败：${faultText(error)}` }
    }
  }

  return {
    async saveAttachment(input) {
      const saved = await store.saveAttachmentLocally(input)
      if (input.uploadToCdn !== true) return { ...saved, cdnUrl: null }
      store.queueOssUpload(saved.filePath).then(
        (address) => log.info(`OSS 已上传：${address}`),
        () => {
          // the file itself is saved, and the upload has logged what went wrong
        },
      )
      return saved
    },

    async deleteAttachments(urls) {
      await store.deleteAttachmentsByUrls(urls)
      return { ok: true, deleted: urls.length }
    },

    openAttachment: (url) => open(() => store.pathOfUrl(url)),

    async openPath(wanted) {
      const path = wanted.trim()
      return path ? open(() => path) : { ok: false, error: '未指定文件路径' }
    },

    revealFile(url) {
      try {
        const path = /^[A-Za-z]:[/\\]/.test(url) ? url : store.pathOfUrl(url)
        if (!existsSync(path)) return { ok: false, error: GONE }
        host.showInFolder(path)
        return { ok: true }
      } catch (error) {
        return { ok: false, error: `打开所在文件夹失败：${faultText(error)}` }
      }
    },

    async saveAttachmentAs(url, from) {
      let path: string
      try {
        path = store.pathOfUrl(url)
      } catch {
        return { ok: false, error: '文件不存在' }
      }
      if (!existsSync(path)) return { ok: false, error: GONE }
      if (from.isDestroyed()) return { ok: false, error: '无窗口' }
      try {
        const savedPath = await host.dialogs.saveFile(from, { title: '另存为', defaultPath: basename(path) })
        if (!savedPath) return { ok: false, cancelled: true }
        await copyFile(path, savedPath)
        return { ok: true, savedPath }
      } catch (error) {
        return { ok: false, error: `保存失败：${faultText(error)}` }
      }
    },
  }
}
