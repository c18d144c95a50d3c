import { ATTACHMENT_URL, type ParsedTasks, type TaskDraft, type TaskImageRef, type TaskPatch } from '@kelvaron/shared'
import { netErrText } from '../cloud/cloud-auth.ts'
import type { Handlers } from '../host/handlers.ts'
import type { HostWindow } from '../host/host.ts'
import { MissingKeyError } from '../llm/llm-chat.ts'
import type { QueueFollowers } from './queue-followers.ts'
import type { TaskQueue } from './task-queue.ts'

/** The model reads the beginning only, and nobody reviews a list made of more. */
const PARSE_MAX = 50_000

export interface TaskHandlerServices {
  /** Splits a text into drafts, and tells what is missing among them; throws when the model can't be asked. */
  parseTaskList(content: string, tell: (note: string) => void): Promise<readonly TaskDraft[]>
  /** The file behind an attachment's address; nothing for any other address. */
  attachmentPath(fileUrl: string): string | undefined
}

export function taskHandlers(
  queue: TaskQueue,
  followers: QueueFollowers,
  services: TaskHandlerServices,
): Handlers<'tasks'> {
  const withFiles = <Input extends TaskPatch>(input: Input): Input => withOwnFiles(input, services.attachmentPath)
  const inEdit = new Map<HostWindow, readonly string[]>()
  const setInEdit = (window: HostWindow, taskIds: readonly string[]) => {
    inEdit.set(window, taskIds)
    queue.taskQueueSetInEdit([...inEdit.values()].flat())
  }
  /** A page that is gone can't say that its forms are. */
  const releaseWithPage = (window: HostWindow) => {
    if (inEdit.has(window)) return
    for (const end of ['loaded', 'pageGone', 'closed'] as const) window.on(end, () => setInEdit(window, []))
    window.on('closed', () => inEdit.delete(window))
  }
  return {
    taskGet(sessionId, follows, page) {
      const state = queue.taskQueueGet(sessionId)
      return follows ? followers.follow(page, state) : state
    },
    taskAdd: (sessionId, input, page) => followers.answer(page, queue.taskQueueAdd(sessionId, withFiles(input))),
    taskAddBulk: (sessionId, inputs, page) =>
      followers.answer(page, queue.taskQueueAddBulk(sessionId, inputs.map(withFiles))),
    taskUpdate: (sessionId, taskId, patch, page) =>
      followers.answer(page, queue.taskQueueUpdate(sessionId, taskId, withFiles(patch))),
    taskCorrect(sessionId, taskId, correction, page) {
      return followers.answer(page, queue.taskQueueCorrect(sessionId, taskId, correction))
    },
    tasksInEdit(taskIds, from) {
      releaseWithPage(from)
      setInEdit(from, taskIds)
    },
    taskRemove: (sessionId, taskIds, page) => followers.answer(page, queue.taskQueueRemove(sessionId, taskIds)),
    taskMove: (sessionId, taskId, delta, page) => followers.answer(page, queue.taskQueueMove(sessionId, taskId, delta)),
    taskMoveTo: (sessionId, taskId, besideId, place, page) =>
      followers.answer(page, queue.taskQueueMoveTo(sessionId, taskId, besideId, place)),
    taskMigrate: (sessionId, taskId, toSessionId) => queue.taskQueueMigrate(sessionId, taskId, toSessionId),
    taskSetPaused: (sessionId, taskId, paused, page) =>
      followers.answer(page, queue.taskQueueSetPaused(sessionId, taskId, paused)),
    taskStart: (sessionId, page) => followers.answer(page, queue.taskQueueContinue(sessionId)),
    taskPauseQueue: (sessionId, page) => followers.answer(page, queue.taskQueuePause(sessionId)),
    taskResumeQueue: (sessionId, page) => followers.answer(page, queue.taskQueueResume(sessionId)),
    taskStop: (sessionId, abortCurrent = false, page) =>
      followers.answer(page, queue.taskQueueStop(sessionId, abortCurrent)),
    taskSkipCurrent: (sessionId, page) => followers.answer(page, queue.taskQueueSkipCurrent(sessionId)),
    taskClear: (sessionId, page) => followers.answer(page, queue.taskQueueClearFinished(sessionId)),
    taskMarkDone: (sessionId, taskIds, page) => followers.answer(page, queue.taskQueueMarkDone(sessionId, taskIds)),
    taskRetry: (sessionId, taskId, page) => followers.answer(page, queue.taskQueueRetry(sessionId, taskId)),
    taskRunCommand: (sessionId, command) => queue.taskQueueRunCommand(sessionId, command),
    taskSessionAlive: (sessionId) => ({ ok: queue.taskQueueSessionAlive(sessionId) }),
    taskParseContent: (content) => parseContent(content, services.parseTaskList),
  }
}

async function parseContent(
  content: string,
  parseTaskList: TaskHandlerServices['parseTaskList'],
): Promise<ParsedTasks> {
  const text = content.trim()
  if (!text) return { drafts: [] }
  if (text.length > PARSE_MAX) return { drafts: [], error: '文件太大，请裁剪到 5 万字符以内' }
  let note: string | undefined
  const tell = (words: string) => {
    note = words
  }
  try {
    const drafts = await parseTaskList(text, tell)
    return { drafts, ...(note && { note }) }
  } catch (error) {
    const noKey = '还没有配置语言模型的密钥，不能自动拆解。请设置 DASHSCOPE_API_KEY，再上传一次。'
    return { drafts: [], error: error instanceof MissingKeyError ? noKey : netErrText(error) }
  }
}

/**
 * An attachment's address says which file it is. The path beside it could come from a foreign page by way of the
 * clipboard, and the agent would open it.
 */
export function withOwnFiles<Input extends TaskPatch>(
  input: Input,
  pathOf: TaskHandlerServices['attachmentPath'],
): Input {
  const resolve = <Image extends TaskImageRef>(image: Image): Image =>
    image.fileUrl.startsWith(ATTACHMENT_URL) ? { ...image, filePath: pathOf(image.fileUrl) ?? '' } : image
  const { images, parts } = input
  return {
    ...input,
    ...(images && { images: images.map(resolve) }),
    ...(parts && { parts: parts.map((part) => (part.kind === 'img' ? resolve(part) : part)) }),
  }
}
