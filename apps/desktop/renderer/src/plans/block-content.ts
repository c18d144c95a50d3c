import { cutText, type PlanTask, randomTail, type TaskContentPart, type TaskImageRef } from '@kelvaron/shared'
import type { RichTaskContent } from '../compose/segments.ts'

/** One task of a plan while it is written. */
export interface TaskBlockState {
  readonly id: string
  /** Its text, trimmed. */
  readonly content: string
  readonly images: readonly TaskImageRef[]
  /** Text and files in their order; missing where only the text is known. */
  readonly parts?: readonly TaskContentPart[]
}

const TITLE_LENGTH = 30
/** What tasks are called that hold only pictures, here and in a queue. */
const UNTITLED = ['任务', '图片任务']

let blockCount = 0

export function newBlockId(): string {
  return `pt_${Date.now().toString(36)}_${(blockCount++).toString(36)}_${randomTail(4)}`
}

export function emptyBlock(): TaskBlockState {
  return { id: newBlockId(), content: '', images: [], parts: [] }
}

export function blockOfTask(task: PlanTask): TaskBlockState {
  const content = planTaskContent(task)
  const isWhole = content === task.detail.trim()
  return { id: newBlockId(), content, images: task.images ?? [], parts: isWhole ? task.parts : undefined }
}

/** Says what the agent would be told: a title that isn't the beginning of the text stands before it. */
function planTaskContent({ title, detail, images = [] }: PlanTask): string {
  const text = detail.trim()
  if (text.startsWith(title)) return text
  if (!text) return images.length > 0 && UNTITLED.includes(title) ? '' : title
  return `${title}\n${text}`
}

export function hasContent({ content, images }: TaskBlockState): boolean {
  return content.trim() !== '' || images.length > 0
}

export function richOfBlock({ content, images, parts = [] }: TaskBlockState): RichTaskContent {
  return { text: content, images, parts }
}

export function withRich(block: TaskBlockState, { text, images, parts }: RichTaskContent): TaskBlockState {
  return { id: block.id, content: text.trim(), images, parts }
}

/** The first line of a text, as a title. */
export function firstLineOf(text: string): string {
  return cutText(text.trim().split('\n', 1)[0]?.trim() ?? '', TITLE_LENGTH)
}

export function taskOfBlock({ content, images, parts }: TaskBlockState): PlanTask {
  return {
    title: firstLineOf(content) || UNTITLED[0],
    detail: content,
    ...(images.length > 0 && { images }),
    parts,
  }
}

/** The block at `from` ends where `to` was; places outside the list change nothing. */
export function moveBlock(blocks: readonly TaskBlockState[], from: number, to: number): readonly TaskBlockState[] {
  const moved = blocks[from]
  if (!moved || from === to || blocks[to] === undefined) return blocks
  return blocks.toSpliced(from, 1).toSpliced(to, 0, moved)
}

/** Directly below the original. */
export function copyBlock(blocks: readonly TaskBlockState[], id: string): readonly TaskBlockState[] {
  const at = blocks.findIndex((block) => block.id === id)
  const original = blocks[at]
  return original ? blocks.toSpliced(at + 1, 0, { ...original, id: newBlockId() }) : blocks
}

/** The last one stays: a plan without any task can't be written. */
export function removeBlock(blocks: readonly TaskBlockState[], id: string): readonly TaskBlockState[] {
  return blocks.length > 1 ? blocks.filter((block) => block.id !== id) : blocks
}
