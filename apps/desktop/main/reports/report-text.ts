import { collapseSpace, cutText, markedTaskIds, type ReportTask, shorten, withoutMarkers } from '@kelvaron/shared'

const MAX_ROUND_DETAIL_CHARS = 1500
const REQ_TITLE_MAX = 30
/** Of a typed instruction, and of a question. */
const INSTRUCTION_MAX = 2000
const QUESTION_FALLBACK_MAX = 500
const SHORT_QUESTION_CHARS = 10

/** Where the log begins that somebody pasted below his question. */
const Q_NOISE_LINE_RES = [
  /^\d{4}-\d{2}-\d{2}[T ]\d{2}:\d{2}:\d{2}/,
  /[_=~]{3,}|[\\/]{2,}/,
  /[╭╮╰╯─│┌┐└┘═║]{2,}/,
  /^[\s.:/\\|_()=+-]{8,}$/,
]

/** Also without a marker that a narrow terminal has broken: people read the reports. */
export function shownAnswer(answer: string): string {
  return cutText(withoutMarkers(answer), MAX_ROUND_DETAIL_CHARS)
}

export function cutInstruction(instruction: string): string {
  return cutText(instruction, INSTRUCTION_MAX)
}

/** The task that an answer ends. Further up, the agent may speak of the marker before it has finished. */
export function extractSentinelTaskId(answer: string): string | undefined {
  const lastLines = answer.split('\n').filter((line) => line.trim() !== '')
  return lastLines
    .slice(-2)
    .reverse()
    .flatMap((line) => markedTaskIds(line).slice(0, 1))[0]
}

/** Without the marker's lines, and the summary that may share them. */
export function stripSentinelLine(answer: string): string {
  return answer
    .split('\n')
    .filter((line) => markedTaskIds(line).length === 0)
    .join('\n')
    .trim()
}

export function clipTitle(title: string): string {
  return shorten(title.trim(), REQ_TITLE_MAX)
}

/** Without the log that was pasted along. */
export function cleanQuestionText(question: string): string {
  const text = question.trim()
  if (!text.includes('\n')) return text
  const kept: string[] = []
  let isCut = false
  for (const line of text.split(/\r?\n/)) {
    const said = line.trim()
    if (said === '') continue
    isCut = said.length > INSTRUCTION_MAX || Q_NOISE_LINE_RES.some((noise) => noise.test(said))
    if (isCut) break
    kept.push(said)
    isCut = kept.join('\n').length >= INSTRUCTION_MAX
    if (isCut) break
  }
  if (kept.length === 0) return cutText(collapseSpace(text), QUESTION_FALLBACK_MAX)
  return [...kept, ...(isCut ? ['……（粘贴的日志内容已省略）'] : [])].join('\n')
}

/** "继续" says nothing by itself. */
export function isShortQuestion(question: string): boolean {
  return question.replace(/\s/g, '').length <= SHORT_QUESTION_CHARS
}

interface SummarySource {
  readonly tasks: readonly Pick<ReportTask, 'title' | 'status' | 'result'>[]
  readonly taskLabel?: string
  readonly label: string
  readonly outputTail: string
  readonly rounds: readonly { readonly summary: string }[]
}

/** What the summary of a terminal's whole work is made of. */
export function summaryMaterial({ tasks, taskLabel, label, outputTail, rounds }: SummarySource): string {
  const numbered = (lines: readonly string[]) => lines.map((line, index) => `${index + 1}. ${line}`).join('\n')
  const taskLines = tasks.map(({ title, result }) => title + (result ? `（${result}）` : ''))
  const recent = taskLabel || label
  const sections = [
    taskLines.length > 0 ? `【任务清单】\n${numbered(taskLines)}` : recent && `【最近任务】${recent}`,
    rounds.length > 0 && `【各轮完成记录】\n${numbered(rounds.map(({ summary }) => summary))}`,
    outputTail.trim() && `【终端输出尾部——含 CLI 自己的完成总结】\n${outputTail.trim()}`,
  ]
  return sections.filter(Boolean).join('\n\n') || label
}

/** The same in the user's own words. */
export function plainSummary({ tasks, taskLabel, label }: SummarySource): string {
  const titles = tasks.map(({ title, status }) => (status === 'done' ? title : `${title}（未完成）`))
  return titles.join('；') || taskLabel || label
}
