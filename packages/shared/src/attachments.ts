import { flag, maybe, type ReadBy, record, text } from './readers.ts'

/** Where pages find the attachments; a file's name follows. */
export const ATTACHMENT_URL = 'kelvaron-file://attachments/'

/** A larger file doesn't go along with a task. */
export const MAX_ATTACHMENT_BYTES = 50 * 1024 * 1024

export const attachmentInput = record({
  base64: text,
  mimeType: maybe(text),
  name: maybe(text),
  uploadToCdn: maybe(flag),
})
export type AttachmentInput = ReadBy<typeof attachmentInput>

export interface SavedAttachment {
  readonly fileName: string
  readonly filePath: string
  /** `kelvaron-file://attachments/<file name>` */
  readonly url: string
  readonly cdnUrl: string | null
}
