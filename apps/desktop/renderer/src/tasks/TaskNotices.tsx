import type { TaskQueueState } from '@kelvaron/shared'
import { Button } from '../widgets/Button.tsx'
import { Notice } from '../widgets/Feedback.tsx'
import { useEscape } from '../widgets/layers.ts'
import { BLOCKED_REASON_TEXTS } from './task-labels.ts'

interface DeleteQuestionProps {
  readonly count: number
  readonly onConfirm: () => void
  readonly onCancel: () => void
}

export function DeleteQuestion({ count, onConfirm, onCancel }: DeleteQuestionProps) {
  useEscape(true, onCancel)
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
      {count > 0 ? `确认删除勾选的 ${count} 项任务？` : '确认清空全部已完成任务？'}
    </Notice>
  )
}

export function BlockedNotice({ reason }: { readonly reason: TaskQueueState['blockedReason'] }) {
  if (reason === 'cli_busy') {
    return <Notice tone="busy">终端正在执行当前任务，队列中的任务将在其完成后自动开始。</Notice>
  }
  return (
    <Notice tone="wait">队列卡住了：{reason && BLOCKED_REASON_TEXTS[reason]} —— 请到终端处理，处理完自动继续。</Notice>
  )
}
