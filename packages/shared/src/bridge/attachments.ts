import { attachmentInput, type SavedAttachment } from '../attachments.ts'
import { listOf, text } from '../readers.ts'
import { type Outcome, request } from './rows.ts'

const url = text

export const attachmentRows = {
  saveAttachment: request<SavedAttachment>()(attachmentInput),
  deleteAttachments: request<{ ok: boolean; deleted: number }>()(listOf(url)),
  openAttachment: request<Outcome>()(url),
  openPath: request<Outcome>()(text),
  revealFile: request<Outcome>()(url),
  saveAttachmentAs: request<Outcome & { readonly savedPath?: string; readonly cancelled?: boolean }>()(url),
}
