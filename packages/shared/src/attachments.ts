export interface AttachmentInput {
  readonly base64: string
  readonly mimeType?: string
  readonly name?: string
  readonly uploadToCdn?: boolean
}

export interface SavedAttachment {
  readonly fileName: string
  readonly filePath: string
  /** `kelvaron-file://attachments/<file name>` */
  readonly url: string
  readonly cdnUrl: string | null
}
