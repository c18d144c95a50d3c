import { createHash } from 'node:crypto'
import { copyFile, mkdir, readFile, stat } from 'node:fs/promises'
import { extname, join } from 'node:path'
import { ATTACHMENT_URL } from '@kelvaron/shared'
import { sanitizeAttachmentName } from '../attachments/attachment-names.ts'
import { decodeEntities, readAttribute, setAttributes, withClass, withoutAttributes } from './html-tags.ts'

/** Base64 makes a picture a third larger, and the browser has to take the page in one piece. */
const MAX_INLINE_BYTES = 12 * 1024 * 1024

const COPY_NAME_LENGTH = 120

const IMAGE_TYPES: Readonly<Record<string, string>> = {
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.gif': 'image/gif',
  '.webp': 'image/webp',
  '.bmp': 'image/bmp',
  '.svg': 'image/svg+xml',
  '.avif': 'image/avif',
  '.ico': 'image/x-icon',
}

/** A value may hold a `>`. What has no end is looked at no further than to the next one. */
const FIGURE = /(<figure\b(?:"[^"]*"|[^"<>])*>)((?:(?!<figure\b).)*?<\/figure\s*>)/gis
const IMAGE = /<img\b(?:"[^"]*"|[^"<>])*>/i
const LINK = /<a\s(?:"[^"]*"|[^"<>])*>/gi

export interface PagePlace {
  /** Where the page will lie. */
  readonly folder: string
  /** The page's file name without its ending. */
  readonly name: string
  /** The file of an attachment's address; it may be gone. Nothing for an address that is none. */
  readonly fileOfAttachment: (url: string) => string | undefined
}

interface HydratedPage {
  readonly html: string
  readonly imagesInlined: number
  readonly filesCopied: number
  readonly missing: number
}

/**
 * The cloud draws the report but doesn't have the user's files: it leaves places that name them. Here the pictures come
 * into the page and the files beside it; what isn't on this computer is marked.
 */
export async function hydrateReportHtml(html: string, place: PagePlace): Promise<HydratedPage> {
  const counts = { imagesInlined: 0, filesCopied: 0, missing: 0 }

  const withPictures = await replaceEach(html, FIGURE, async ([, tag, content]) => {
    const source = sourceOf(tag!)
    if (!source) return undefined
    const address = await pictureAddress(source, place).catch(() => undefined)
    const cleaned = withoutPlaces(tag!)
    if (!address) {
      counts.missing++
      return withClass(cleaned, 'att-missing') + content!
    }
    counts.imagesInlined++
    const filled = (image: string) => setAttributes(withoutAttributes(image, 'data-placeholder'), { src: address })
    return cleaned + content!.replace(IMAGE, filled)
  })

  const withFiles = await replaceEach(withPictures, LINK, async ([tag]) => {
    const source = readAttribute(tag, 'class')?.includes('rp-att-file') && sourceOf(tag)
    if (!source) return undefined
    const file = await findFile(source, place)
    const copy = file && (await copyBeside(file, place).catch(() => undefined))
    if (copy) counts.filesCopied++
    const address = file ? copy : webAddress(source.url)
    const cleaned = withoutPlaces(tag)
    if (address) return setAttributes(cleaned, { href: address, target: '_blank', rel: 'noopener' })
    counts.missing++
    return withClass(cleaned, 'att-missing')
  })

  return { html: withFiles, ...counts }
}

interface Source {
  readonly path: string
  readonly url: string
}

function sourceOf(tag: string): Source | undefined {
  const path = decodeEntities(readAttribute(tag, 'data-local-path') ?? '')
  const url = decodeEntities(readAttribute(tag, 'data-file-url') ?? '')
  return path || url ? { path, url } : undefined
}

/** The saved page may be sent on, so it doesn't tell where files lie on this computer. */
function withoutPlaces(tag: string): string {
  return withoutAttributes(tag, 'data-local-path', 'data-file-url')
}

async function findFile({ path, url }: Source, { fileOfAttachment }: PagePlace): Promise<string | undefined> {
  if (path && (await isFile(path))) return path
  const attachment = url.startsWith(ATTACHMENT_URL) ? fileOfAttachment(url) : undefined
  return attachment && (await isFile(attachment)) ? attachment : undefined
}

/** Devices and pipes could be read for ever. */
async function isFile(path: string): Promise<boolean> {
  return (await stat(path).catch(() => undefined))?.isFile() ?? false
}

function webAddress(url: string): string | undefined {
  return /^https?:\/\//i.test(url) ? url : undefined
}

async function pictureAddress(source: Source, place: PagePlace): Promise<string | undefined> {
  const file = await findFile(source, place)
  if (!file) return webAddress(source.url)
  const type = IMAGE_TYPES[extname(file).toLowerCase()]
  if (!type) return undefined
  if ((await stat(file)).size > MAX_INLINE_BYTES) return copyBeside(file, place)
  return `data:${type};base64,${await readFile(file, 'base64')}`
}

/** Answers the copy's address as the page writes it. */
async function copyBeside(file: string, { folder, name: pageName }: PagePlace): Promise<string> {
  const assets = `${pageName}.assets`
  await mkdir(join(folder, assets), { recursive: true })
  const name = copyName(file)
  const taken = await stat(join(folder, assets, name)).catch(() => undefined)
  const isSame = taken?.size === (await stat(file)).size
  const ownName = taken && !isSame ? `${sha1(file).slice(0, 6)}-${name}` : name
  const target = join(folder, assets, ownName)
  if (!(await isFile(target))) await copyFile(file, target)
  return `${encodeURIComponent(assets)}/${encodeURIComponent(ownName)}`
}

/** Without its ending nobody could open it. */
function copyName(file: string): string {
  const name = sanitizeAttachmentName(file)
  const ending = extname(name)
  return name.length <= COPY_NAME_LENGTH ? name : name.slice(0, COPY_NAME_LENGTH - ending.length) + ending
}

export function sha1(text: string): string {
  return createHash('sha1').update(text).digest('hex')
}

/** What `make` answers nothing for stays as it is. */
async function replaceEach(
  text: string,
  pattern: RegExp,
  make: (match: RegExpExecArray) => Promise<string | undefined>,
): Promise<string> {
  const pieces: string[] = []
  let from = 0
  for (const match of text.matchAll(pattern)) {
    pieces.push(text.slice(from, match.index), (await make(match)) ?? match[0])
    from = match.index + match[0].length
  }
  return pieces.join('') + text.slice(from)
}
