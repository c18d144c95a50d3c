import { shorten, TASK_DONE_PREFIX, type TaskItem, type TaskQuote, withoutMarkers } from '@kelvaron/shared'

type PromptTask = Pick<TaskItem, 'id' | 'title' | 'detail' | 'parts' | 'images' | 'sourceFile' | 'quote' | 'resumedAt'>

const FIRST_LINE = '请完成以下任务：'
const LAST_WORDS = '同一行后面再跟一句话结果摘要。'

/**
 * What the agent is given for a task. It names the completion marker's two halves apart: the agent's terminal shows this
 * text again, and a joined marker there would end the task before it began.
 */
export function buildTaskPrompt(task: PromptTask): string {
  const interleaved = interleaveImages(task)
  const lines = [
    FIRST_LINE,
    `【任务内容】${interleaved ?? plainContent(task)}`,
    task.resumedAt &&
      '【继续上次执行】这个任务之前执行到一半被中断了（超时、手动停止或终端中断）。请先检查代码和对话已经进行到哪一步，从中断的地方接着做。已经完成的改动不要重做，也不要从头开始。',
    task.quote && quoteBlock(task.quote),
    task.sourceFile && `\n【来源文件】${task.sourceFile}`,
    task.images?.length && referenceBlock(task.images, interleaved !== undefined),
    `完成全部后，在最后单独输出一行完成标记：前缀 ${TASK_DONE_PREFIX} 紧接本任务ID（${task.id}），两者直接拼接、中间无空格无引号，${LAST_WORDS}`,
  ]
  return withoutControls(lines.filter(Boolean).join('\n'))
}

export function isPromptOf(taskId: string, prompt: string): boolean {
  return prompt.startsWith(FIRST_LINE) && prompt.includes(`（${taskId}）`)
}

/** A task's text that an agent has given back, as far as its input box shows it. */
export function isFromPrompt(inputText: string): boolean {
  const text = inputText.replace(/\s/g, '')
  const hasEnd = [TASK_DONE_PREFIX, PROMPT_ECHOES[0]].some((words) => text.includes(words))
  return text.startsWith(FIRST_LINE) || hasEnd || /^\[past/i.test(text)
}

/** Any of these stands where an agent has taken in such a text: its end, or that something was pasted. */
export const PROMPT_ECHOES = [LAST_WORDS.slice(-10), '[Pasted', '[paste #'] as const

/** Wherever the terminal has broken its lines, and with the edge that some agents draw below a message. */
const LAST_WORDS_ON_SCREEN = new RegExp(`${[...LAST_WORDS].join('\\s*')}\\s*[─▀]*`, 'g')

/** What stands below the last task's prompt. */
export function textBelowPrompt(screen: string): string {
  const prompt = [...screen.matchAll(LAST_WORDS_ON_SCREEN)].at(-1)
  return prompt ? screen.slice(prompt.index + prompt[0].length) : screen
}

/**
 * Control characters in a title or a quoted output would leave the paste and act as keys. Word processors have some of
 * their own that end a line.
 */
function withoutControls(text: string): string {
  return text.replace(/\r\n?|[\v\f\u2028\u2029]/g, '\n').replace(/[\x00-\x08\x0b-\x1f\x7f-\x9f]/g, '')
}

/** The text as it was typed, with numbered marks where its pictures stood. */
function interleaveImages(task: PromptTask): string | undefined {
  if (!task.parts?.some((part) => part.kind === 'img')) return undefined
  const images = task.images ?? []
  const numbers = new Map(images.map((image, index) => [image.name, index + 1]))
  let unlisted = images.length
  return task.parts
    .map((part) => {
      if (part.kind === 'text') return part.text
      unlisted += numbers.has(part.name) ? 0 : 1
      return `〔参考图${numbers.get(part.name) ?? unlisted}：${part.name}〕`
    })
    .join('')
    .trim()
}

function plainContent(task: PromptTask): string {
  const title = task.title.trim()
  const detail = task.detail.trim()
  if (!detail) return title
  return detail.startsWith(title) ? detail : `${title}\n${detail}`
}

function quoteBlock(quote: TaskQuote): string {
  return [
    '【引用：此前任务（用户认为还没解决，需要在此基础上继续）】',
    `原任务编号：#${quote.taskId}`,
    `原任务标题：${withoutMarkers(quote.title)}`,
    quote.detail && `原任务内容：${excerpt(quote.detail, 2000)}`,
    quote.result && `原任务结果摘要：${excerpt(quote.result, 400)}`,
    quote.resultDetail && `原任务执行记录（节选）：\n${excerpt(quote.resultDetail, 1500)}`,
    '请结合上面的原任务继续处理这条追问；如果原任务确实没做完，补齐它。',
  ]
    .filter(Boolean)
    .join('\n')
}

function excerpt(text: string, length: number): string {
  return shorten(withoutMarkers(text), length)
}

function referenceBlock(images: NonNullable<PromptTask['images']>, isMarked: boolean): string {
  const note = isMarked ? '（正文中标记的〔参考图N〕即下列第 N 项）' : ''
  const list = images.map((image, index) => `${index + 1}. 名称 ${image.name}，本地路径 ${image.filePath}`)
  return [`【参考文件】${note}`, ...list].join('\n')
}
