import type { ScheduledPlan } from '@kelvaron/shared'
import { useState } from 'react'
import { Button } from '../widgets/Button.tsx'
import { Icon } from '../widgets/Icon.tsx'
import { DateField, PlanTimePicker } from './PlanTimePicker.tsx'
import { isPast, nextDateForTime, type PlanForm } from './plan-form.ts'
import { weekdaysOf } from './plan-status.ts'

const WORKDAYS = [1, 2, 3, 4, 5]

interface PlanWhenFieldProps {
  readonly form: PlanForm
  /** Missing for a new one. */
  readonly plan: ScheduledPlan | undefined
  readonly onChange: (change: Partial<PlanForm>) => void
}

/** New plans run once. Older ones, and those of the phone, may repeat; that can be kept or given up. */
export function PlanWhenField({ form, plan, onChange }: PlanWhenFieldProps) {
  const { triggerKind, time, date } = form
  const isOnce = triggerKind === 'once'
  const days = plan?.trigger.days
  const isOver = isPast(form, Date.now())
  // until then the next time that the clock shows it is meant, also for what is to run again
  const [isDateChosen, setIsDateChosen] = useState(
    !isOver && (plan !== undefined || date !== nextDateForTime(time, Date.now())),
  )
  const changeTime = (chosen: string) =>
    onChange({ time: chosen, ...(!isDateChosen && { date: nextDateForTime(chosen, Date.now()) }) })
  function changeDate(chosen: string) {
    setIsDateChosen(true)
    onChange({ date: chosen })
  }
  return (
    <div>
      <span className="label">执行时间</span>
      <div className="when">
        {isOnce ? <DateField value={date} onChange={changeDate} /> : null}
        <PlanTimePicker value={time} onChange={changeTime} />
        {isOnce ? null : (
          <Button size="l" onClick={() => onChange({ triggerKind: 'once', date: nextDateForTime(time, Date.now()) })}>
            改为单次
          </Button>
        )}
      </div>
      {isOnce ? null : (
        <p className="hint when__repeat">
          {triggerKind === 'weekly' ? (
            <span title="旧版本设定的星期">每周{weekdaysOf(days?.length ? days : WORKDAYS)}</span>
          ) : null}
          <span title="此任务由旧版本/手机端创建；修改时间会保留原有循环，不会变成单次">
            <Icon name="refresh" size={12} />
            {triggerKind === 'weekly' ? '每周' : '每天'}重复（旧版）
          </span>
        </p>
      )}
      {isOver ? (
        <p className="hint warn">
          <Icon name="alert" size={14} />
          该时间已过，保存后标记为已过期
        </p>
      ) : null}
    </div>
  )
}
