import { createHmac } from 'node:crypto'
import { readFile } from 'node:fs/promises'
import { basename } from 'node:path'
import { messageOf } from '@kelvaron/shared'
import type { EnvReader } from '../kit/env-utils.ts'
import { logOf } from '../kit/log.ts'
import { guessMime } from './attachment-names.ts'

const log = logOf('OSS')

/** Files that are saved together are uploaded together. */
const BATCH_DELAY_MS = 500
const UPLOAD_TIMEOUT_MS = 60_000
const DELETE_TIMEOUT_MS = 15_000
const DEFAULT_FOLDER = 'pelora'

interface ObjectStorageConfig {
  readonly endpoint: string
  readonly bucket: string
  readonly accessKeyId: string
  readonly accessKeySecret: string
  /** Where the public finds the files. */
  readonly cdnDomain: string
  readonly dir: string
}

/** Nothing unless all that is needed is there. */
export function readObjectStorageConfig(readEnvValue: EnvReader): ObjectStorageConfig | undefined {
  const endpoint = readEnvValue(['OSS_ENDPOINT'])
  const bucket = readEnvValue(['OSS_BUCKET'])
  const accessKeyId = readEnvValue(['OSS_ACCESS_KEY_ID'])
  const accessKeySecret = readEnvValue(['OSS_ACCESS_KEY_SECRET'])
  if (!endpoint || !bucket || !accessKeyId || !accessKeySecret) return undefined
  return {
    endpoint,
    bucket,
    accessKeyId,
    accessKeySecret,
    cdnDomain: readEnvValue(['OSS_CDN_DOMAIN']) ?? `https://${bucket}.${endpoint}`,
    dir: readEnvValue(['OSS_DIR']) ?? DEFAULT_FOLDER,
  }
}

interface UploadJob {
  readonly filePath: string
  readonly key: string
  readonly done: (address: string) => void
  readonly failed: (error: unknown) => void
}

/** Copies attachments into an object store, for those that need a public address. */
export class OssUpload {
  readonly config: ObjectStorageConfig
  readonly #fetch: typeof fetch
  #queue: UploadJob[] = []
  #timer: NodeJS.Timeout | undefined

  constructor(config: ObjectStorageConfig, fetchFrom: typeof fetch = fetch) {
    this.config = config
    this.#fetch = fetchFrom
  }

  /** Where a file of this name would be found if it were uploaded now. */
  publicAddress(fileName: string): string {
    return `${this.config.cdnDomain}/${this.#objectKey(fileName)}`
  }

  /** Answers the public address once the file is there. */
  queueOssUpload(filePath: string): Promise<string> {
    return new Promise((done, failed) => {
      this.#queue.push({ filePath, key: this.#objectKey(basename(filePath)), done, failed })
      this.#timer ??= setTimeout(() => void this.#uploadBatch(), BATCH_DELAY_MS).unref()
    })
  }

  /** Nothing happens for an address that is not of this store. */
  async deleteByUrl(url: string): Promise<void> {
    if (!URL.canParse(url) || !URL.canParse(this.config.cdnDomain)) return
    const { host, pathname } = new URL(url)
    if (host !== new URL(this.config.cdnDomain).host) return
    const response = await this.#request('DELETE', decodeURIComponent(pathname.slice(1)))
    await response.body?.cancel()
    if (!response.ok && response.status !== 404) log.warn(`delete failed: HTTP ${response.status}`)
  }

  /** What waits is not uploaded any more. */
  dispose(): void {
    clearTimeout(this.#timer)
    this.#timer = undefined
    this.#queue = []
  }

  async #uploadBatch(): Promise<void> {
    const batch = this.#queue
    this.#queue = []
    this.#timer = undefined
    log.info(`Uploading ${batch.length} file(s)...`)
    for (const { filePath, key, done, failed } of batch) {
      const name = basename(filePath)
      try {
        await this.#upload(filePath, key)
        const address = `${this.config.cdnDomain}/${key}`
        log.info(`✓ ${name} → ${address}`)
        done(address)
      } catch (error) {
        log.warn(`✗ ${name}: ${messageOf(error)}`)
        failed(error)
      }
    }
  }

  async #upload(filePath: string, key: string): Promise<void> {
    const response = await this.#request('PUT', key, await readFile(filePath))
    const text = await response.text()
    if (!response.ok) throw new Error(`OSS HTTP ${response.status}: ${text.slice(0, 200)}`)
  }

  #request(method: 'PUT' | 'DELETE', key: string, body?: Uint8Array<ArrayBuffer>): Promise<Response> {
    const { endpoint, bucket, accessKeyId, accessKeySecret } = this.config
    const date = new Date().toUTCString()
    const type = body ? guessMime(key) : ''
    const toSign = [method, '', type, date, `/${bucket}/${key}`].join('\n')
    const signature = createHmac('sha1', accessKeySecret).update(toSign).digest('base64')
    const path = key.split('/').map(encodeURIComponent).join('/')
    return this.#fetch(`https://${bucket}.${endpoint}/${path}`, {
      method,
      headers: {
        Date: date,
        Authorization: `OSS ${accessKeyId}:${signature}`,
        ...(body ? { 'Content-Type': type } : {}),
      },
      body,
      signal: AbortSignal.timeout(body ? UPLOAD_TIMEOUT_MS : DELETE_TIMEOUT_MS),
    })
  }

  #objectKey(fileName: string): string {
    const day = new Date().toISOString().slice(0, 10).replaceAll('-', '/')
    return `${this.config.dir}/${day}/${fileName}`
  }
}
