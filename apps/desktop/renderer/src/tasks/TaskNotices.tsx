import { shorten, type TaskItem, type TaskWaitsFor } from '@kelvaron/shared'
import { Button } from '../widgets/Button.tsx'
import { ConfirmDialog } from '../widgets/Dialog.tsx'
import { Notice } from '../widgets/Feedback.tsx'
import { useEscape, useWholeDoubleClick } from '../widgets/layers.ts'
import { isOthersEdit } from './corrections.ts'
import { WAITS_FOR_USER_TEXTS } from './task-labels.ts'
import type { queueFacts } from './task-list.ts'

interface DeleteQuestionProps {
  /** Ticked tasks; without any, all that are over. */
  readonly ticked: number
  readonly over: ReturnType<typeof queueFacts>['over']
  readonly onConfirm: () => void
  readonly onCancel: () => void
}

export function DeleteQuestion({ ticked, over, onConfirm, onCancel }: DeleteQuestionProps) {
  useEscape(true, onCancel)
  useWholeDoubleClick()
  return (
    <Notice
      tone="fail"
      icon="trash"
      action={
        <>
          <Button size="s" look="danger" onClick={onConfirm}>
            删除
          </Button>
          <Button size="s" onClick={onCancel}>
            取消
          </Button>
        </>
      }
    >
      {ticked > 0
        ? `确认删除勾选的 ${ticked} 项任务？`
        : `确认清空 ${over.since} 以来的 ${over.count} 项已完成任务${over.aborted > 0 ? `（含 ${over.aborted} 项已中止）` : ''}？`}
    </Notice>
  )
}

interface BlockedNoticeProps {
  readonly waitsFor: Exclude<TaskWaitsFor, 'resume'>
  readonly items: readonly TaskItem[]
  readonly editedId: string | undefined
  /** Opens a task's edit form, or shows it where it is open. */
  readonly onEdit: (task: TaskItem) => void
}

export function BlockedNotice({ waitsFor, items, editedId, onEdit }: BlockedNoticeProps) {
  if (waitsFor === 'start') return <Notice tone="busy">CLI 正在启动，队列中的任务将在它准备好后自动开始。</Notice>
  if (waitsFor === 'work') {
    return <Notice tone="busy">终端正在执行当前任务，队列中的任务将在其完成后自动开始。</Notice>
  }
  if (waitsFor === 'limit') return <Notice tone="busy">CLI 的用量到了上限，恢复后它会自动继续当前任务。</Notice>
  if (waitsFor !== 'edit') {
    return <Notice tone="wait">队列卡住了：{WAITS_FOR_USER_TEXTS[waitsFor]} —— 请到终端处理，处理完自动继续。</Notice>
  }
  const next = items.find(({ status }) => status === 'queued')
  if (!next) return null
  const title = shorten(next.title, 20)
  if (isOthersEdit(next)) {
    return (
      <Notice icon="pencil">
        队列在等另一位用户改完「{title}」，他登录后可以继续改。暂停这条任务，后面的就会先执行。
      </Notice>
    )
  }
  if (!next.correction && next.id !== editedId) {
    return <Notice icon="pencil">「{title}」正在编辑或转为定时任务，完成后队列自动继续。</Notice>
  }
  return (
    <Notice
      icon="pencil"
      action={
        <Button size="s" onClick={() => onEdit(next)}>
          继续编辑
        </Button>
      }
    >
      队列在等你改完「{title}」，保存或取消后自动继续。
    </Notice>
  )
}

export function StoppedNotice({ task: { title, result = '', held } }: { readonly task: TaskItem }) {
  return (
    <Notice tone="fail" icon="alert">
      队列停在「{shorten(title, 20)}」：{result.replace(/。$/, '')} —— {held ? '它和' : ''}后面的任务等你点「继续」。
    </Notice>
  )
}

export function PausedNotice() {
  return <Notice icon="pause">队列已暂停，排队中的任务等你点「恢复」。</Notice>
}

interface HistoryNoticeProps {
  readonly day: string
  readonly count: number
  readonly onToday: () => void
}

export function HistoryNotice({ day, count, onToday }: HistoryNoticeProps) {
  return (
    <Notice
      icon="calendar"
      action={
        <Button size="s" onClick={onToday}>
          回到今天
        </Button>
      }
    >
      正在看 {day.replaceAll('-', '/')} 的任务（{count} 项 · 只读）
    </Notice>
  )
}

export function ClosedNotice() {
  return <Notice icon="terminal">这个终端已经关闭，不再执行任务。没发送的内容会留在输入框里。</Notice>
}

interface ContinueQuestionProps {
  readonly task: TaskItem
  readonly onConfirm: () => void
  readonly onClose: () => void
}

export function ContinueQuestion({ task, onConfirm, onClose }: ContinueQuestionProps) {
  return (
    <ConfirmDialog title="继续开发这条任务？" confirm="继续开发" onClose={onClose} onConfirm={onConfirm}>
      <p className="tasks__quoted">{task.title}</p>
      <p>
        这条任务已被中止。继续会把它重新发给当前终端，从上次中断的地方接着做（不会新建任务、不改变原有内容与图片）。
      </p>
    </ConfirmDialog>
  )
}
