import { randomBytes } from 'node:crypto'
import { existsSync, mkdirSync } from 'node:fs'
import { readFile, rm, stat, writeFile } from 'node:fs/promises'
import { basename, join } from 'node:path'
import {
  ATTACHMENT_URL,
  type AttachmentInput,
  MAX_ATTACHMENT_BYTES,
  messageOf,
  nameInPath,
  type PhoneRequest,
  type SavedAttachment,
} from '@kelvaron/shared'
import type { SchemeAnswer } from '../host/host.ts'
import { faultText } from '../kit/fault-text.ts'
import { logOf } from '../kit/log.ts'
import { extractAttachFileName, guessMime, newAttachmentName, sanitizeAttachmentName } from './attachment-names.ts'
import { clampSide, type MobileAttachmentImage, pictureForPhone } from './mobile-picture.ts'
import type { OssUpload } from './oss-upload.ts'

const log = logOf('AttachmentStore')

type PictureRequest = PhoneRequest<'attachments', 'attach:read'>

/** Pictures and files that belong to tasks: plain files in one folder, which pages address as `kelvaron-file:`. */
export class AttachmentStore {
  readonly folder: string
  readonly #oss: OssUpload | undefined

  /** Without an object store, attachments have no public address. */
  constructor(dataFolder: string, oss?: OssUpload) {
    this.folder = join(dataFolder, 'attachments')
    this.#oss = oss
  }

  /** Before the first window. */
  initAttachmentStore(): void {
    mkdirSync(this.folder, { recursive: true })
    const config = this.#oss?.config
    log.info(config ? `OSS enabled: ${config.cdnDomain}/${config.dir}/` : 'OSS not configured — local-only storage')
    log.info(`Local dir: ${this.folder}`)
  }

  /** For a name as it stands in an address. Always a file in the folder itself; throws for a broken `%` escape. */
  resolveAttachmentPath(name: string): string {
    return join(this.folder, sanitizeAttachmentName(decodeURIComponent(name)))
  }

  /** The attachment that an address means, whether or not it still exists. Throws for a broken `%` escape. */
  pathOfUrl(url: string): string {
    return join(this.folder, extractAttachFileName(url))
  }

  /** The file that a task's picture stands for; nothing for an address that is not an attachment's. */
  taskFileOf(url: string): string | undefined {
    try {
      return url.startsWith(ATTACHMENT_URL) ? this.pathOfUrl(url) : undefined
    } catch {
      return undefined // a broken escape names no file
    }
  }

  async saveAttachmentLocally({ base64, mimeType, name }: AttachmentInput): Promise<SavedAttachment> {
    const unique = `${Date.now()}_${randomBytes(4).toString('hex')}`
    const fileName = `${unique}_${newAttachmentName(name ?? '', mimeType || 'image/png')}`
    const filePath = this.resolveAttachmentPath(fileName)
    const data = Buffer.from(base64, 'base64')
    if (data.length > MAX_ATTACHMENT_BYTES) throw new Error('Attachment exceeds 50 MB limit')
    try {
      await writeFile(filePath, data)
    } catch (error) {
      await rm(filePath, { force: true }) // half a picture on a full disk
      throw new Error(faultText(error), { cause: error })
    }
    const cdnUrl = this.#oss?.publicAddress(fileName) ?? null
    return { fileName, filePath, url: `${ATTACHMENT_URL}${fileName}`, cdnUrl }
  }

  async queueOssUpload(filePath: string): Promise<string> {
    if (!this.#oss) throw new Error('OSS not configured')
    return this.#oss.queueOssUpload(filePath)
  }

  /** Answers what a page asks for under `kelvaron-file:`. */
  async serve(url: string): Promise<SchemeAnswer> {
    const address = URL.parse(url)
    if (address?.host !== 'attachments') return plainAnswer(400, 'Bad Request')
    try {
      const path = this.resolveAttachmentPath(address.pathname)
      return { status: 200, contentType: guessMime(path), body: await readFile(path) }
    } catch {
      return plainAnswer(404, 'Not Found')
    }
  }

  /** Here and in the object store. Never fails. */
  async deleteAttachmentsByUrls(urls: readonly string[]): Promise<void> {
    await Promise.allSettled(urls.flatMap((url) => [this.#deleteFile(url), this.#oss?.deleteByUrl(url)]))
  }

  async readAttachmentForMobile(request: PictureRequest): Promise<MobileAttachmentImage> {
    try {
      const name = requestedName(request)
      if (!name) return { ok: false, error: '缺少附件名' }
      const path = this.resolveAttachmentPath(name)
      if (!existsSync(path)) return { ok: false, error: '附件不存在（可能已被清理）' }
      if ((await stat(path)).size > MAX_ATTACHMENT_BYTES) return { ok: false, error: '附件过大' }
      const mime = guessMime(path)
      if (!mime.startsWith('image/')) {
        return { ok: false, error: '该附件不是图片，手机端暂不支持预览（可在电脑上查看）' }
      }
      return await pictureForPhone(await readFile(path), mime, basename(path), clampSide(request.maxSide))
    } catch (error) {
      return { ok: false, error: messageOf(error) }
    }
  }

  async #deleteFile(url: string): Promise<void> {
    if (url.includes('/')) await rm(this.pathOfUrl(url), { force: true })
  }
}

/** As it stands in an address. */
function requestedName({ name, url = '', filePath = '' }: PictureRequest): string {
  return name?.trim() || URL.parse(url)?.pathname.replace(/^\/+/, '') || encodeURIComponent(nameInPath(filePath))
}

function plainAnswer(status: number, text: string): SchemeAnswer {
  return { status, contentType: 'text/plain', body: Buffer.from(text) }
}
