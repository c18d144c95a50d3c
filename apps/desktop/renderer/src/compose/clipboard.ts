import {
  ATTACHMENT_URL,
  MAX_ATTACHMENT_BYTES,
  oneOf,
  readJson,
  record,
  type TaskImageRef,
  type TaskQuote,
  taskQuote,
} from '@kelvaron/shared'
import { askBridge, callBridge } from '../base/bridge.ts'
import { escapeMarkup } from '../base/mini-markdown.ts'
import { showToast } from '../widgets/toasts.ts'
import { IMAGE_SIGN, QUOTE_SIGN } from './chips.ts'
import { readArea } from './read-area.ts'
import { type ComposeContent, type ComposeSegment, composeContent } from './segments.ts'

/** Carries chips whole from editor to editor. Other programs take the HTML or the text. */
const CLIPBOARD_TYPE = 'application/x-kelvaron-taskq'
const CLIPBOARD_VERSION = 1
const ownContent = record({ v: oneOf(CLIPBOARD_VERSION), ...composeContent.entries })

/** Shorter pasted texts are still read where they stand; longer ones would push everything else out of the box. */
const PASTE_CHIP_MIN_CHARS = 1200
const PASTE_CHIP_MIN_LINES = 12

export function isLongPaste(text: string): boolean {
  const isLong = text.length >= PASTE_CHIP_MIN_CHARS || text.split('\n').length >= PASTE_CHIP_MIN_LINES
  return isLong && text.trim() !== ''
}

/** False when the system's own copy does as well or nothing could be written. */
export function writeClipboard(data: DataTransfer | null, content: ComposeContent): boolean {
  if (!data || content.segs.every(({ t }) => t === 'text')) return false
  try {
    data.setData(CLIPBOARD_TYPE, JSON.stringify({ v: CLIPBOARD_VERSION, ...content }))
    data.setData('text/html', `<meta charset="utf-8">${content.segs.map((seg) => htmlOf(seg, content)).join('')}`)
    data.setData('text/plain', content.segs.map((seg) => plainOf(seg, content)).join(''))
    return true
  } catch {
    return false // the system copies what it can
  }
}

/** Content with chips, from an editor of ours. */
export function readClipboard(
  data: DataTransfer,
  knownQuote: (id: string) => TaskQuote | undefined,
): ComposeContent | undefined {
  const content = parseOwn(data.getData(CLIPBOARD_TYPE)) ?? parseHtml(data.getData('text/html'), knownQuote)
  if (!content) return undefined
  return { ...content, images: content.images.filter(({ fileUrl }) => fileUrl.startsWith(ATTACHMENT_URL)) }
}

/** Nothing from another version. */
function parseOwn(json: string): ComposeContent | undefined {
  const content = readJson(ownContent, json)
  return content && content.segs.length > 0 ? content : undefined
}

function parseHtml(html: string, knownQuote: (id: string) => TaskQuote | undefined): ComposeContent | undefined {
  if (!/taskq-(?:img|paste|quote)-chip|data-img-name/.test(html)) return undefined
  // Windows wraps what was copied into a page of its own.
  const copied = /<!--StartFragment-->(.*)<!--EndFragment-->/s.exec(html)?.[1] ?? html
  const { body } = new DOMParser().parseFromString(copied, 'text/html')
  const content = readArea(body, (chip, id) => knownQuote(id) ?? parseQuote(chip.dataset.quoteJson, id))
  return content.segs.length > 0 ? content : undefined
}

function parseQuote(json: string | undefined, id: string): TaskQuote | undefined {
  const quote = readJson(taskQuote, json ?? '')
  return quote?.taskId === id ? quote : undefined
}

function htmlOf(seg: ComposeSegment, content: ComposeContent): string {
  if (seg.t === 'text') return escapeMarkup(seg.s).replaceAll('\n', '<br>')
  if (seg.t === 'paste')
    return `<span class="taskq-paste-chip" data-paste-text="${escapeMarkup(seg.s)}">已粘贴内容</span>`
  const label = escapeMarkup(plainOf(seg, content))
  if (seg.t === 'img') {
    const image = imageOf(seg.name, content)
    if (!image) return ''
    const { name, fileUrl, filePath } = image
    const data = `data-img-name="${escapeMarkup(name)}" data-img-url="${escapeMarkup(fileUrl)}" data-img-path="${escapeMarkup(filePath)}"`
    return `<span class="taskq-img-chip" ${data}>${label}</span>`
  }
  const quote = quoteOf(seg.id, content)
  if (!quote) return ''
  const data = `data-quote-id="${escapeMarkup(quote.taskId)}" data-quote-json="${escapeMarkup(JSON.stringify(quote))}"`
  return `<span class="taskq-quote-chip" ${data}>${label}</span>`
}

function plainOf(seg: ComposeSegment, content: ComposeContent): string {
  if (seg.t === 'img') return imageOf(seg.name, content) ? `${IMAGE_SIGN}${seg.name}` : ''
  if (seg.t !== 'quote') return seg.s
  const quote = quoteOf(seg.id, content)
  return quote ? `${QUOTE_SIGN}追问：${quote.title}` : ''
}

function imageOf(name: string, { images }: ComposeContent): TaskImageRef | undefined {
  return images.find((image) => image.name === name)
}

function quoteOf(id: string, { quotes }: ComposeContent): TaskQuote | undefined {
  return quotes.find(({ taskId }) => taskId === id)
}

/** Folders can't go along with a task; the user is told so. */
export function filesOf(data: DataTransfer): File[] {
  return [...data.items].flatMap((item) => {
    if (item.kind !== 'file') return []
    const entry = item.webkitGetAsEntry()
    if (!entry?.isDirectory) return item.getAsFile() ?? []
    showToast(`${entry.name} 是文件夹，没有附上；需要时把它的路径写进任务`, 'warn')
    return []
  })
}

/** Spreadsheets copy a picture of their cells along with the text. A copied file also comes with a text: its own name. */
export function isPictureOfText(data: DataTransfer, files: readonly File[]): boolean {
  const text = data.getData('text/plain')
  return text.trim() !== '' && files.every(({ type, name }) => type.startsWith('image/') && !text.includes(name))
}

/** Keeps the file as an attachment. When that fails, the user hears of it and nothing is answered. */
export async function saveFile(file: File): Promise<TaskImageRef | undefined> {
  const name = file.name || '附件'
  if (file.size > MAX_ATTACHMENT_BYTES) {
    showToast(`${name} 超过 ${MAX_ATTACHMENT_BYTES / 1024 / 1024} MB，没有附上`, 'bad')
    return undefined
  }
  const base64 = await readBase64(file)
  const { answer, failure } = base64
    ? await askBridge('saveAttachment', {
        base64,
        // without a type it would get the ending of a picture, and no agent reads a `Makefile.png`
        mimeType: file.type || 'text/plain',
        // the name becomes part of an address
        name: (file.name || `paste_${Date.now()}`).replaceAll('%', '%25'),
      })
    : { answer: undefined, failure: '' }
  if (answer?.fileName) return { name: answer.fileName, fileUrl: answer.url, filePath: answer.filePath }
  showToast(`${name} 没有附上：${failure || '读取或保存失败'}`, 'bad')
  void callBridge('debugLog', `[taskq-file] paste save failed: ${file.name}`)
  return undefined
}

/** Empty when the file cannot be read. */
function readBase64(file: File): Promise<string> {
  return new Promise((resolve) => {
    const reader = new FileReader()
    reader.onload = () => resolve(String(reader.result).replace(/^[^,]*,/, ''))
    reader.onerror = () => resolve('')
    reader.readAsDataURL(file)
  })
}
