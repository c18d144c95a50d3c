import type { BridgeHandlers, TaskContentPart, TaskDraft, TaskImageRef, TaskInput, TaskPatch } from '@kelvaron/shared'
import { ATTACHMENT_URL } from '../attachments/attachment-names.ts'
import type { HostWindow } from '../host/host.ts'
import type { TaskQueue } from './task-queue.ts'

/** The model reads the beginning only, and nobody reviews a list made of more. */
const PARSE_MAX = 50_000

export interface TaskHandlerServices {
  /** Splits a text into drafts; throws when the model can't be asked. */
  parseTaskList(content: string): Promise<readonly TaskDraft[]>
  /** The file behind an attachment's address; nothing for any other address. */
  attachmentPath(fileUrl: string): string | undefined
}

type TaskMethod =
  | 'taskGet'
  | 'taskAdd'
  | 'taskAddBulk'
  | 'taskUpdate'
  | 'taskRemove'
  | 'taskMove'
  | 'taskMoveTo'
  | 'taskMigrate'
  | 'taskSetPaused'
  | 'taskStart'
  | 'taskPauseQueue'
  | 'taskResumeQueue'
  | 'taskStop'
  | 'taskSkipCurrent'
  | 'taskClear'
  | 'taskMarkDone'
  | 'taskRetry'
  | 'taskSessionAlive'
  | 'taskParseContent'

export function taskHandlers(
  queue: TaskQueue,
  services: TaskHandlerServices,
): Pick<BridgeHandlers<HostWindow>, TaskMethod> {
  const withFiles = <T extends TaskInput | TaskPatch>(input: T): T => resolveFiles(input, services.attachmentPath)
  return {
    taskGet: ({ sessionId }) => queue.taskQueueGet(sessionId),
    taskAdd: ({ sessionId, title, detail, sourceFile, images, parts, quote }) =>
      queue.taskQueueAdd(sessionId, withFiles({ title, detail, sourceFile, images, parts, quote })),
    taskAddBulk: ({ sessionId, items }) => queue.taskQueueAddBulk(sessionId, listOf(items).map(withFiles)),
    taskUpdate: ({ sessionId, taskId, title, detail, images, parts }) =>
      queue.taskQueueUpdate(sessionId, taskId, withFiles({ title, detail, images, parts })),
    taskRemove: ({ sessionId, taskId }) => queue.taskQueueRemove(sessionId, taskId),
    taskMove: ({ sessionId, taskId, delta }) => queue.taskQueueMove(sessionId, taskId, delta),
    taskMoveTo: ({ sessionId, taskId, refTaskId, place }) =>
      queue.taskQueueMoveTo(sessionId, taskId, refTaskId, place === 'after' ? 'after' : 'before'),
    taskMigrate: ({ sessionId, taskId, toSessionId }) => queue.taskQueueMigrate(sessionId, taskId, toSessionId),
    taskSetPaused: ({ sessionId, taskId, paused }) => queue.taskQueueSetPaused(sessionId, taskId, Boolean(paused)),
    taskStart: ({ sessionId }) => queue.taskQueueStart(sessionId),
    taskPauseQueue: ({ sessionId }) => queue.taskQueuePause(sessionId),
    taskResumeQueue: ({ sessionId }) => queue.taskQueueResume(sessionId),
    taskStop: ({ sessionId, abortCurrent }) => queue.taskQueueStop(sessionId, Boolean(abortCurrent)),
    taskSkipCurrent: ({ sessionId }) => queue.taskQueueSkipCurrent(sessionId),
    taskClear: ({ sessionId }) => queue.taskQueueClearFinished(sessionId),
    taskMarkDone: ({ sessionId, taskIds }) => queue.taskQueueMarkDone(sessionId, listOf(taskIds).map(String)),
    taskRetry: ({ sessionId, taskId }) => queue.taskQueueRetry(sessionId, taskId ?? ''),
    taskSessionAlive: ({ sessionId }) => ({ ok: queue.taskQueueSessionAlive(sessionId) }),
    taskParseContent: ({ content }) => parseContent(content, services.parseTaskList),
  }
}

async function parseContent(
  content: unknown,
  parseTaskList: TaskHandlerServices['parseTaskList'],
): Promise<{ drafts: readonly TaskDraft[]; error?: string }> {
  const text = String(content ?? '').trim()
  if (!text) return { drafts: [] }
  if (text.length > PARSE_MAX) return { drafts: [], error: '文件太大，请裁剪到 5 万字符以内' }
  try {
    return { drafts: await parseTaskList(text) }
  } catch (error) {
    return { drafts: [], error: (error instanceof Error && error.message) || '解析失败' }
  }
}

function listOf<T>(list: readonly T[] | undefined): readonly T[] {
  return Array.isArray(list) ? list : []
}

/**
 * An attachment's address says which file it is. The path beside it could come from a foreign page by way of the
 * clipboard, and the agent would open it.
 */
function resolveFiles<T extends TaskInput | TaskPatch>(input: T, pathOf: TaskHandlerServices['attachmentPath']): T {
  const resolve = <Image extends TaskImageRef>(image: Image): Image => {
    const isAttachment = String(image?.fileUrl).startsWith(ATTACHMENT_URL)
    return isAttachment ? { ...image, filePath: pathOf(image.fileUrl) ?? '' } : image
  }
  return {
    ...input,
    ...(Array.isArray(input?.images) && { images: input.images.map(resolve) }),
    ...(Array.isArray(input?.parts) && {
      parts: input.parts.map((part: TaskContentPart) => (part?.kind === 'img' ? resolve(part) : part)),
    }),
  }
}
