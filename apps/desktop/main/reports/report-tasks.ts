import { nameInPath, type ReportFile, type ReportTask, type TaskItem, withoutMarkers } from '@kelvaron/shared'

/** A task is written down as ended a little after its terminal. */
const END_MARGIN_MS = 60_000

/** The tasks that a terminal worked on in its time, in the order of the queue. Those before it were another one's. */
export function tasksBetween(items: readonly TaskItem[], start: number, end: number): ReportTask[] {
  return items
    .filter((item) => {
      const time = timeOfTask(item)
      return time > 0 && time >= start && time <= end + END_MARGIN_MS
    })
    .map(reportTaskOf)
}

/** 0 for a task that nobody has begun, and for what was typed straight into the agent: that is in the rounds. */
export function timeOfTask({ status, finishedAt, startedAt }: TaskItem): number {
  return status === 'logged' ? 0 : finishedAt || startedAt || 0
}

function reportTaskOf(item: TaskItem): ReportTask {
  const { id, title, detail, status, startedAt, finishedAt } = item
  // people read the reports, and send them on
  const [result, resultDetail] = [item.result, item.resultDetail].map((text) => text && withoutMarkers(text))
  const attachments = taskAttachments(item)
  const imageAnchors = taskImageAnchors(item)
  return {
    ...{ id, title, detail, status, result, resultDetail, startedAt, finishedAt },
    ...(attachments.length > 0 && { attachments }),
    ...(imageAnchors.length > 0 && { imageAnchors }),
  }
}

/** Every file once, pictures included. */
function taskAttachments({ images = [], parts = [], sourceFile }: TaskItem): readonly ReportFile[] {
  const files = new Map<string, ReportFile>()
  const source = sourceFile ? [{ name: nameInPath(sourceFile), filePath: sourceFile }] : []
  for (const file of [...images, ...parts.filter((part) => part.kind === 'img'), ...source].map(fileOf)) {
    const key = file.filePath || file.fileUrl || file.name
    if (file.name && !files.has(key)) files.set(key, file)
  }
  return [...files.values()]
}

/** Where each picture stands in the text. */
function taskImageAnchors({ parts = [] }: TaskItem): readonly (ReportFile & { readonly at: number })[] {
  let at = 0
  return parts.flatMap((part) => {
    if (part.kind === 'img') return part.name ? [{ at, ...fileOf(part) }] : []
    at += part.text.length
    return []
  })
}

/** An attachment is stored with its time and a random part before its name. */
const STORED_AS = /^\d{13}_[0-9a-f]{8}_/

function fileOf({ name, fileUrl, filePath }: ReportFile): ReportFile {
  return { name: name.replace(STORED_AS, ''), ...(fileUrl && { fileUrl }), ...(filePath && { filePath }) }
}
