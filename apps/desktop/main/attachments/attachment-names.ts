import { extname } from 'node:path'
import { ATTACHMENT_URL } from '@kelvaron/shared'

const MIME_TYPES: Readonly<Record<string, string>> = {
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.png': 'image/png',
  '.gif': 'image/gif',
  '.webp': 'image/webp',
  '.svg': 'image/svg+xml',
  '.mp4': 'video/mp4',
  '.webm': 'video/webm',
  '.mov': 'video/quicktime',
  '.mp3': 'audio/mpeg',
  '.wav': 'audio/wav',
  '.ogg': 'audio/ogg',
  '.pdf': 'application/pdf',
  '.docx': 'application/vnd.openxmlformats-officedocument.wordprocessingml.document',
  '.xlsx': 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet',
  '.pptx': 'application/vnd.openxmlformats-officedocument.presentationml.presentation',
  '.txt': 'text/plain',
  '.md': 'text/markdown',
  '.json': 'application/json',
  '.zip': 'application/zip',
  '.csv': 'text/csv',
}

export function guessMime(path: string): string {
  return MIME_TYPES[extname(path).toLowerCase()] ?? 'application/octet-stream'
}

/** A bare file name that every system accepts, whatever came in. */
export function sanitizeAttachmentName(name: string): string {
  const last = name.replaceAll('\\', '/').split('/').at(-1) ?? ''
  const safe = last.replace(/[<>:"|?*\u0000-\u001F]/g, '_').trim()
  return ['', '.', '..'].includes(safe) ? 'attachment.bin' : safe
}

/** File systems take 255 bytes for a name, and the time and a random part stand before this one. */
const MAX_NAME_BYTES = 230
/** Of a name that is too long; even in Chinese these are few enough. */
const KEPT_LENGTH = 70

/** The name part of a new attachment; it always has an extension. */
export function newAttachmentName(name: string, mimeType: string): string {
  const extension = /^[^/]*\/([\w.+-]+)/.exec(mimeType)?.[1] ?? 'bin'
  const safe = name ? sanitizeAttachmentName(name) : `attachment.${extension}`
  // the name becomes part of an address, where `#` would end it and an encoded slash would cut it off
  const addressable = safe.replace(/#|%2f|%5c/gi, '_')
  const complete = extname(addressable) ? addressable : `${addressable}.${extension}`
  const address = isAddress(complete) ? complete : complete.replaceAll('%', '%25')
  const onDisk = decodeURIComponent(address)
  if (Buffer.byteLength(onDisk) <= MAX_NAME_BYTES) return address
  // its end says what kind of file it is
  return onDisk.slice(-KEPT_LENGTH).replace(/[%#]/g, encodeURIComponent)
}

/** `进度100%.png` is a good name, and no address. */
function isAddress(name: string): boolean {
  try {
    decodeURIComponent(name)
    return true
  } catch {
    return false
  }
}

/** The attachment's name inside an attachment address, a public address, or just the name. */
export function extractAttachFileName(url: string): string {
  if (url.startsWith(ATTACHMENT_URL))
    return sanitizeAttachmentName(decodeURIComponent(url.slice(ATTACHMENT_URL.length)))
  if (!url.includes('/')) return sanitizeAttachmentName(url)
  const last = url.slice(url.lastIndexOf('/') + 1).replace(/\?.*/s, '')
  return sanitizeAttachmentName(decodeURIComponent(last))
}
