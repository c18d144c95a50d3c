import type { CloudReminder } from '@kelvaron/shared'
import { memo } from 'react'
import { Icon } from '../widgets/Icon.tsx'
import { describeCron, isRecurring, parseCron } from './cron.ts'
import { formatShortDateTime, momentOf, reminderStatusOf } from './plan-status.ts'
import { DeleteButton, RowButton, ScheduleRow } from './ScheduleRow.tsx'

interface ReminderRowProps {
  readonly reminder: CloudReminder
  /** When it comes next, in words. */
  readonly nextText: string
  readonly onAction: (action: 'edit' | 'delete', reminder: CloudReminder) => void
}

/** A text that the cloud sends to the phone. */
export const ReminderRow = memo(function ReminderRow({ reminder, nextText, onAction }: ReminderRowProps) {
  const { prompt, cron, nextFireAt, lastFiredAt } = reminder
  const recurring = isRecurring(reminder)
  const { key, label } = reminderStatusOf(reminder)
  const isOff = key === 'off'
  const next = momentOf(nextFireAt)
  const last = momentOf(lastFiredAt)
  return (
    <ScheduleRow
      id={reminder.id}
      name={prompt}
      look={isOff ? 'is-dim' : undefined}
      dot={isOff ? 'off' : 'idle'}
      onOpen={() => onAction('edit', reminder)}
      badges={
        <>
          <span className="badge badge--plain">{label}</span>
          <span className="badge badge--line" title="云端服务器触发，桌面关机也生效，到点推送手机">
            <Icon name="cloud" size={12} />
            云端·手机提醒
          </span>
        </>
      }
      details={
        <>
          <span title={recurring ? '重复触发' : '只触发一次'}>{recurring ? '重复' : '单次'}</span>
          <Icon name="clock" size={12} />
          {parseCron(cron).kind === 'raw' ? null : (
            <>
              <b>{describeCron(cron)}</b>
              <span>·</span>
            </>
          )}
          <span className="mono cut">cron: {cron}</span>
        </>
      }
      when={
        <>
          {isOff ? null : next === undefined ? (
            '已排程'
          ) : (
            <span title={`下次 ${formatShortDateTime(next)}`}>下次 {nextText}</span>
          )}
          {last === undefined ? null : <span>上次 {formatShortDateTime(last)}</span>}
        </>
      }
      actions={
        <>
          <RowButton onClick={() => onAction('edit', reminder)}>编辑</RowButton>
          <DeleteButton onClick={() => onAction('delete', reminder)} />
        </>
      }
    />
  )
})
