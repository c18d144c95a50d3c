import './task-windows.css'
import { cutText, hasOwnTitle, type TaskDetailPayload, type TaskItem } from '@kelvaron/shared'
import { Fragment, type ReactNode, useLayoutEffect, useMemo, useRef, useState } from 'react'
import { callBridge } from '../base/bridge.ts'
import { useLocalDayKey } from '../base/day-key.ts'
import { renderMiniMarkdown } from '../base/mini-markdown.ts'
import { useWindowRecord } from '../base/use-window-record.ts'
import { useWindowTheme } from '../base/use-window-theme.ts'
import { ImageHoverPreview, openClickedPicture, TaskImageChip } from '../compose/TaskImageChip.tsx'
import { Button, IconButton } from '../widgets/Button.tsx'
import { CopyButton } from '../widgets/CopyButton.tsx'
import { classNames } from '../widgets/class-names.ts'
import { Notice, Spinner } from '../widgets/Feedback.tsx'
import { Icon } from '../widgets/Icon.tsx'
import { WindowHead } from '../widgets/WindowHead.tsx'
import { isTicking } from './row-time.ts'
import { useSeconds } from './TaskRowTime.tsx'
import { TASK_ORIGINS } from './task-labels.ts'
import { detailPayloadOf, tasksOfDay } from './task-list.ts'
import { resultTextOf, splitTaskDoneSummary } from './task-result.ts'
import { useTaskQueue } from './use-task-queue.ts'

/** The window that shows one task in full. */
export function TaskDetailWindowApp() {
  useWindowTheme()
  const task = useWindowRecord('onTaskDetailData', 'taskDetailWindowReady', ({ taskId }) => Boolean(taskId))
  const control = (action: 'minimize' | 'maximize') => () => void callBridge('windowSelfControl', action)
  return (
    <div className="win detail">
      <div className="wall" />
      <WindowHead title="任务详情">
        <IconButton icon="minimize" label="最小化" onClick={control('minimize')} />
        <IconButton icon="maximize" label="最大化/还原" onClick={control('maximize')} />
      </WindowHead>
      {task ? (
        <TaskDetail key={task.sessionId} task={task} />
      ) : (
        <div className="empty">
          <Spinner label="正在打开任务详情…" />
        </div>
      )}
    </div>
  )
}

/** The task as its queue has it now, once it is gone there as it was last; and the way to those beside it. */
function useNewest(opened: TaskDetailPayload) {
  const { queue } = useTaskQueue(opened.sessionId)
  const today = useLocalDayKey()
  const task = queue?.items.find(({ id }) => id === opened.taskId)
  useSeconds(task !== undefined && isTicking(task))
  const newest = useRef(opened)
  if (newest.current.taskId !== opened.taskId) newest.current = opened
  const { day, groupName: group, sessionName: name } = opened
  const dayTasks = tasksOfDay(queue?.items ?? [], day ?? today, today)
  const payloadOf = (item: TaskItem) => queue && detailPayloadOf(item, { queue, day, dayTasks, group, name })
  newest.current = (task && payloadOf(task)) ?? newest.current
  const step = (by: -1 | 1) => {
    const neighbour = task && dayTasks[dayTasks.indexOf(task) + by]
    const payload = neighbour && payloadOf(neighbour)
    if (payload) void callBridge('taskDetailOpen', payload)
  }
  return { task: queue && !task ? withoutList(newest.current) : newest.current, step }
}

/** Deleted, or moved to another terminal: nobody can tell here what becomes of one that hadn't ended. */
function withoutList(task: TaskDetailPayload): TaskDetailPayload {
  const statusText = task.end ? task.statusText : '已不在清单里'
  return { ...task, statusText, running: false, hasPrev: false, hasNext: false }
}

function TaskDetail({ task: opened }: { readonly task: TaskDetailPayload }) {
  const { task, step } = useNewest(opened)
  const session = [task.groupName, task.sessionName].filter(Boolean).join(' · ') || '终端会话'
  return (
    <>
      <nav className="detail__bar" aria-label="任务">
        <Icon name="terminal" size={14} />
        <span className="cut grow" title={session}>
          {session}
        </span>
        <Button size="s" look="quiet" icon="chevron-left" disabled={!task.hasPrev} onClick={() => step(-1)}>
          上一个任务
        </Button>
        <Button size="s" look="quiet" disabled={!task.hasNext} onClick={() => step(1)}>
          下一个任务
          <Icon name="chevron-right" size={14} />
        </Button>
      </nav>
      {/* Another task starts at its top, folded. */}
      <TaskPage key={task.taskId} task={task} />
    </>
  )
}

function TaskPage({ task }: { readonly task: TaskDetailPayload }) {
  const page = useRef<HTMLElement>(null)
  const text = resultTextOf(task)
  const { output, summary } = useMemo(() => splitTaskDoneSummary(text, task.taskId), [text, task.taskId])
  // the mark between them means nothing to whoever gets the text
  const copied = [output, summary].filter(Boolean).join('\n\n')
  return (
    <main ref={page} className="detail__page scroll" onClickCapture={openClickedPicture}>
      <ImageHoverPreview containerRef={page} />
      {task.quote ? <QuoteLine quote={task.quote} /> : null}
      <Description task={task} />
      <Facts task={task} />
      {summary ? (
        <Section title="执行总结">
          <Markdown text={summary} />
        </Section>
      ) : null}
      <Section title="执行结果" action={copied ? <CopyButton textOf={() => copied} /> : null}>
        {output ? (
          <Markdown text={output} />
        ) : (
          <p className="dim">{summary ? '（无执行输出）' : '（还没有执行结果）'}</p>
        )}
        {task.interruptedAt && !task.result ? (
          <Notice icon="alert">
            上次关闭应用时这条任务正在执行，重启后没有收到完成信号——无法确认它跑完没有。已经完成就在任务清单里把它标记完成；否则让队列继续，它会从中断的地方接着做。
          </Notice>
        ) : null}
      </Section>
    </main>
  )
}

interface SectionProps {
  readonly title: ReactNode
  readonly action?: ReactNode
  readonly children: ReactNode
}

function Section({ title, action, children }: SectionProps) {
  return (
    <section className="detail__part">
      <div className="detail__head">
        <h2>{title}</h2>
        {action}
      </div>
      {children}
    </section>
  )
}

/** As much of the quoted task as fits a line or two. */
const SNIPPET_MAX = 80

function QuoteLine({ quote }: { readonly quote: NonNullable<TaskDetailPayload['quote']> }) {
  const words = (quote.detail ?? '').replace(/\s+/g, ' ').trim()
  const isLonger = (quote.detail ?? '').length > SNIPPET_MAX
  return (
    <div className="detail__quote">
      <Icon name="reply" size={14} />
      <div className="grow">
        <div className="cut" title={quote.title}>
          追问自 <span className="mono">#{quote.taskId.replace(/^t_/, '').slice(0, 8)}</span> · {quote.title}
        </div>
        {words ? (
          <small title={quote.detail}>
            {cutText(words, SNIPPET_MAX)}
            {isLonger ? '…' : ''}
          </small>
        ) : null}
      </div>
    </div>
  )
}

function Description({ task }: { readonly task: TaskDetailPayload }) {
  const { index, detail, images = [], parts = [] } = task
  const hasFiles = images.length > 0 || parts.some(({ kind }) => kind === 'img')
  const text = useRef<HTMLDivElement>(null)
  const isLong = useOverflow(text)
  const [open, setOpen] = useState(false)
  const toggle = isLong ? (
    <Button
      size="s"
      look="quiet"
      icon={open ? 'chevron-up' : 'chevron-down'}
      title={open ? '收起任务描述' : '展开全部任务描述'}
      aria-expanded={open}
      onClick={() => setOpen(!open)}
    >
      {open ? '收起' : '展开全文'}
    </Button>
  ) : null

  return (
    <Section
      title={
        <>
          任务描述 <span className="count">#{index}</span>
        </>
      }
      action={toggle}
    >
      {hasOwnTitle(task) ? <p className="detail__title">{task.title}</p> : null}
      <div className={classNames('detail__text', isLong && !open && 'is-cut')}>
        <div ref={text}>
          {parts.length > 0
            ? parts.map((part, at) => (
                // biome-ignore lint/suspicious/noArrayIndexKey: the parts of one task never change their order
                <Fragment key={at}>
                  {part.kind === 'img' ? <TaskImageChip name={part.name} fileUrl={part.fileUrl} inline /> : part.text}
                </Fragment>
              ))
            : detail}
          {parts.length === 0 && images.length > 0 ? (
            <div className="detail__files">
              {images.map(({ name, fileUrl }, at) => (
                // biome-ignore lint/suspicious/noArrayIndexKey: the same file may be attached twice
                <TaskImageChip key={`${at}-${name}`} name={name} fileUrl={fileUrl} />
              ))}
            </div>
          ) : null}
          {detail || hasFiles || parts.length > 0 ? null : <span className="dim">（无描述）</span>}
        </div>
      </div>
    </Section>
  )
}

const DETAIL_CLIP_LINES = 6

/** Whether the text is taller than the lines that a folded description shows. */
function useOverflow(element: { readonly current: HTMLElement | null }): boolean {
  const [overflows, setOverflows] = useState(false)
  useLayoutEffect(() => {
    const text = element.current
    if (!text) return
    const measure = () => {
      const lineHeight = Number.parseFloat(getComputedStyle(text).lineHeight)
      setOverflows(text.offsetHeight > lineHeight * DETAIL_CLIP_LINES + 2)
    }
    const observer = new ResizeObserver(measure)
    observer.observe(text)
    return () => observer.disconnect()
  }, [element])
  return overflows
}

function Facts({ task }: { readonly task: TaskDetailPayload }) {
  const { started, start, end, dur, running, statusText, typeLabel } = task
  const origin = Object.values(TASK_ORIGINS).find(({ label }) => label === typeLabel)
  const facts: readonly (readonly [name: string, value: ReactNode])[] = [
    [
      '状态',
      <span key="status" className="badge" title="当前状态">
        {statusText}
      </span>,
    ],
    ['开始', started ? start || '未记录' : '还没开始'],
    ['结束', (started && end) || '—'],
    ['时长', dur ? `${dur}${running ? '（执行中…）' : ''}` : '—'],
    [
      '类型',
      <span key="type" className="detail__type">
        <Icon name={origin?.icon ?? 'file-text'} size={14} />
        {typeLabel.replace(/\s*（[^（）]*）\s*$/, '')}
      </span>,
    ],
  ]
  return (
    <dl className="detail__facts num">
      {facts.map(([name, value]) => (
        <div key={name}>
          <dt>{name}</dt>
          <dd>{value}</dd>
        </div>
      ))}
    </dl>
  )
}

function Markdown({ text }: { readonly text: string }) {
  const markup = useMemo(() => ({ __html: renderMiniMarkdown(text) }), [text])
  // biome-ignore lint/security/noDangerouslySetInnerHtml: `renderMiniMarkdown` escapes the whole text first
  return <div className="md" dangerouslySetInnerHTML={markup} />
}
