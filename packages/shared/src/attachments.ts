import { flag, maybe, type ReadBy, record, text } from './readers.ts'

/** Where pages find the attachments; a file's name follows. */
export const ATTACHMENT_URL = 'kelvaron-file://attachments/'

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
