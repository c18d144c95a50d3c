import {
  hasOwnTitle,
  type PlanTask,
  randomTail,
  type TaskContentPart,
  type TaskImageRef,
  titleFromText,
} from '@kelvaron/shared'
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
function planTaskContent(task: PlanTask): string {
  const text = task.detail.trim()
  return hasOwnTitle(task) ? `${task.title}\n${text}`.trim() : text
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

export function taskOfBlock({ content, images, parts }: TaskBlockState): PlanTask {
  return {
    title: titleFromText(content, false),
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
