import type { CloudReminder, ScheduledPlan } from '@kelvaron/shared'
import { useDeferredValue, useState } from 'react'
import { Button, IconButton } from '../widgets/Button.tsx'
import { Empty } from '../widgets/Feedback.tsx'
import { Icon } from '../widgets/Icon.tsx'
import { type PlanAction, PlanRow } from './PlanRow.tsx'
import {
  filterChips,
  groupPlans,
  hasRecentHistory,
  planEntries,
  type ScheduleFilter,
  searchPlans,
  searchReminders,
} from './plan-list.ts'
import { formatNextFire, momentOf } from './plan-status.ts'
import { ReminderRow } from './ReminderRow.tsx'
import { useNow } from './use-schedule.ts'

interface ScheduleListProps {
  readonly active: boolean
  readonly plans: readonly ScheduledPlan[]
  readonly reminders: readonly CloudReminder[]
  readonly isLoaded: boolean
  readonly onPlan: (action: PlanAction, plan: ScheduledPlan) => void
  readonly onReminder: (action: 'edit' | 'delete', reminder: CloudReminder) => void
}

/** All plans by what happens next, and the reminders of the cloud below them. */
export function ScheduleList({ active, plans, reminders, isLoaded, onPlan, onReminder }: ScheduleListProps) {
  const [filter, setFilter] = useState<ScheduleFilter>('all')
  const [typed, setTyped] = useState('')
  // A long list follows what is typed, and never holds it up.
  const search = useDeferredValue(typed)
  /** Not said yet: it is open while there is something new in it. */
  const [isHistoryWanted, setIsHistoryWanted] = useState<boolean>()
  const now = useNow(active, plans)

  const entries = planEntries(plans)
  const total = plans.length + reminders.length
  const groups = groupPlans(searchPlans(entries, filter, search), filter, now)
  const isHistoryOpen = isHistoryWanted ?? hasRecentHistory(groups, now)
  const shownReminders = searchReminders(reminders, filter, search)

  return (
    <div className="page schedule">
      <header className="schedule__head">
        <h2>定时任务</h2>
        <span className="count">{total}</span>
        {total > 0
          ? filterChips(entries, reminders).map(({ key, label, count }) => (
              <button
                key={key}
                type="button"
                className="chip"
                aria-pressed={filter === key}
                onClick={() => setFilter(key)}
              >
                {label}
                <span className="num">{count}</span>
              </button>
            ))
          : null}
        <span className="grow" />
        <label className="fieldbox schedule__search">
          <Icon name="search" size={14} />
          <input
            aria-label="搜索定时任务"
            placeholder="搜索任务名称、目录、CLI 或任务内容…"
            value={typed}
            onChange={({ currentTarget }) => setTyped(currentTarget.value)}
          />
          {typed ? <IconButton size="s" icon="close" label="清空搜索" onClick={() => setTyped('')} /> : null}
        </label>
      </header>
      {groups.map(({ label, entries: members, isHistory }) => (
        <section key={label} className="group">
          <header className="group__head">
            {isHistory ? (
              <h2>
                <button
                  type="button"
                  className="fold--form"
                  aria-expanded={isHistoryOpen}
                  onClick={() => setIsHistoryWanted(!isHistoryOpen)}
                >
                  {label}
                  <span className="count">{members.length}</span>
                  <Icon name={isHistoryOpen ? 'chevron-down' : 'chevron-right'} size={12} />
                </button>
              </h2>
            ) : (
              <>
                <h2>{label}</h2>
                <span className="count">{members.length}</span>
              </>
            )}
          </header>
          {isHistory && !isHistoryOpen ? null : (
            <ul>
              {members.map(({ plan, status }) => (
                <PlanRow
                  key={plan.id}
                  plan={plan}
                  status={status.key}
                  label={status.label}
                  nextText={formatNextFire(plan.nextFireAt, now)}
                  onAction={onPlan}
                />
              ))}
            </ul>
          )}
        </section>
      ))}
      {shownReminders.length > 0 ? (
        <section className="group">
          <header className="group__head">
            <h2>云端提醒</h2>
            <span className="count">{shownReminders.length}</span>
          </header>
          <ul>
            {shownReminders.map((reminder) => (
              <ReminderRow
                key={reminder.id}
                reminder={reminder}
                nextText={formatNextFire(momentOf(reminder.nextFireAt), now)}
                onAction={onReminder}
              />
            ))}
          </ul>
        </section>
      ) : null}
      {!isLoaded || groups.length + shownReminders.length > 0 ? null : total === 0 ? (
        <Empty icon="schedule" title="还没有定时任务">
          <p>
            点「新建任务」安排一次到点自动执行的编程任务；
            <br />
            也可以在终端任务清单里勾选任务，用「转为定时」带过来。
          </p>
        </Empty>
      ) : (
        <Empty icon="search" title="没有匹配的任务">
          <p>换个关键词，或清空搜索与状态筛选。</p>
          <Button
            onClick={() => {
              setTyped('')
              setFilter('all')
            }}
          >
            清空筛选
          </Button>
        </Empty>
      )}
    </div>
  )
}
