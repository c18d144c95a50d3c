/*
 * Edits one cloud reminder in a dialog: how it repeats, when, and the text it sends. The stored
 * cron expression is parsed into form fields once, the controls change those fields, and saving
 * composes a cron expression again, checks it and sends it over the bridge. An expression of the
 * kind 'raw' is edited as text instead. The starting values are kept beside the current ones, so
 * that leaving can tell whether something was edited. Success is reported to the parent, while a
 * failure is shown with the input still in place.
 */
import type { CloudReminder } from '@kelvaron/shared'
import { type FormEvent, useId, useState } from 'react'
import { askBridge } from '../base/bridge.ts'
import { Button } from '../widgets/Button.tsx'
import { ChoiceCards } from '../widgets/Choice.tsx'
import { Dialog } from '../widgets/Dialog.tsx'
import { Notice } from '../widgets/Feedback.tsx'
import { isEdited, useLeaving } from '../widgets/Leaving.tsx'
import { type CronForm, composeCron, describeCron, isCron, isRecurring, parseCron, WEEKDAY_NAMES } from './cron.ts'
import { DateField, EVERY_MINUTE, PlanTimePicker } from './PlanTimePicker.tsx'

/**
 * There is no card for 'raw'. Such a reminder opens with the expression field, and choosing a card
 * replaces that field with the time picker; no card leads back.
 */
const REMINDER_REPEAT_KINDS = [
  { value: 'daily', label: '每天', about: '每天同一时刻' },
  { value: 'workdays', label: '工作日', about: '周一至周五' },
  { value: 'weekly', label: '每周几', about: '自选星期几' },
  { value: 'once', label: '单次', about: '指定日期一次' },
] as const

interface CloudTaskEditorProps {
  readonly task: CloudReminder
  readonly onClose: () => void
  readonly onSaved: () => void
}

/** Changes a reminder. One whose times are none of the usual ones shows them as they are written. */
export function CloudTaskEditor({ task, onClose, onSaved }: CloudTaskEditorProps) {
  const formId = useId()
  // Held in state without a setter so that it stays the same across renders. Missing parts get
  // usable values, 08:00 and day 1, for the case that the user switches to a kind that needs them.
  // As they belong to the starting values, filling them in does not count as an edit.
  const [initial] = useState<CronForm>(() => {
    const { kind, time, days, date } = parseCron(task.cron)
    return { kind, time: time || '08:00', days: days.length > 0 ? days : [1], date }
  })
  const [form, setForm] = useState(initial)
  // Kept apart from the form fields, so the typed expression survives a change of the repeat kind.
  const [raw, setRaw] = useState(task.cron)
  const [prompt, setPrompt] = useState(task.prompt)
  const [isSaving, setIsSaving] = useState(false)
  const [error, setError] = useState('')
  const { kind, time, days, date } = form
  // Merges into the form of the current render, so a handler should pass all its fields in one
  // call: of two calls in a row, the second would undo the first.
  const change = (fields: Partial<CronForm>) => setForm({ ...form, ...fields })

  async function save() {
    const cron = composeCron(form, raw)
    const text = prompt.trim()
    // One fault is shown at a time, the expression before the text. A text of nothing but spaces
    // is trimmed to nothing and counts as missing.
    const fault = !isCron(cron) ? 'cron 表达式无效（需 5 字段）' : text ? '' : '提醒内容不能为空'
    // Also clears the message of an earlier attempt when there is no fault now.
    setError(fault)
    if (fault || isSaving) return
    setIsSaving(true)
    // The kind tells whether a reminder repeats: 'weekly' gives true, 'once' gives false. 'raw'
    // tells nothing about it, so the stored reminder's own answer is carried over, even if the
    // expression was changed.
    const recurring = kind === 'raw' ? isRecurring(task) : kind !== 'once'
    const { answer, failure } = await askBridge('planCloudUpdate', task.id, { cron, prompt: text, recurring })
    setIsSaving(false)
    // The cloud's own error comes first, then the failure of the call, then a general message. The
    // dialog is left to the parent to close.
    if (answer?.ok) onSaved()
    else setError(answer?.error || failure || '保存失败（云端无响应？）')
  }
  const { leave, question } = useLeaving({
    // Both lists must keep the same order, since each current value is set against its starting
    // value.
    hasUnsavedWork: () => isEdited([form, raw, prompt], [initial, task.cron, task.prompt]),
    onSave: () => void save(),
    onLeave: onClose,
  })

  // The save button lies in the footer, outside the form element, and submits it through the
  // shared formId. A weekday chip toggles its index: pressing 2 with [1, 3] chosen gives [1, 2,
  // 3], pressing it again takes it out. The sort compares as text, which is right for one-digit
  // indexes. The last block describes the reminder as stored, not as edited.
  return (
    <Dialog
      className="drawer"
      icon="cloud"
      title="编辑云端提醒"
      badge="云端·手机提醒"
      closeButton
      locked={isSaving}
      onClose={leave}
      footer={
        <>
          {error ? <Notice tone="fail">{error}</Notice> : null}
          <p className="hint">保存会删除云端旧任务并按新设置重建（id 变化，下次触发时间由云端重算）。</p>
          <Button size="l" disabled={isSaving} onClick={leave}>
            取消
          </Button>
          <Button size="l" look="primary" type="submit" form={formId} busy={isSaving}>
            保存
          </Button>
        </>
      }
    >
      <form
        id={formId}
        className="form"
        onSubmit={(event: FormEvent) => {
          // Without this the browser would submit the form itself and load a page.
          event.preventDefault()
          void save()
        }}
      >
        <div>
          <p className="label label--line">
            重复方式<small>云端服务器触发，桌面关机也生效</small>
          </p>
          <ChoiceCards
            label="重复方式"
            value={kind}
            choices={REMINDER_REPEAT_KINDS}
            onChange={(chosen) => change({ kind: chosen })}
          />
        </div>
        {kind === 'raw' ? (
          <div>
            <label className="label label--line" htmlFor={`${formId}-cron`}>
              cron 表达式<small>原任务形态特殊，直接编辑</small>
            </label>
            <input
              id={`${formId}-cron`}
              className="field field--l mono"
              placeholder="分 时 日 月 周"
              value={raw}
              onChange={({ currentTarget }) => setRaw(currentTarget.value)}
            />
          </div>
        ) : (
          <div>
            <p className="label">触发时刻</p>
            <div className="when">
              {kind === 'once' ? <DateField value={date} onChange={(chosen) => change({ date: chosen })} /> : null}
              <PlanTimePicker value={time} minutes={EVERY_MINUTE} onChange={(chosen) => change({ time: chosen })} />
            </div>
          </div>
        )}
        {kind === 'weekly' ? (
          <div>
            <p className="label label--line">
              星期几<small>可多选</small>
            </p>
            <div className="days">
              {WEEKDAY_NAMES.map((name, day) => (
                <button
                  key={name}
                  type="button"
                  className="chip"
                  aria-label={`星期${name}`}
                  aria-pressed={days.includes(day)}
                  onClick={() =>
                    change({ days: days.includes(day) ? days.filter((other) => other !== day) : [...days, day].sort() })
                  }
                >
                  {name}
                </button>
              ))}
            </div>
          </div>
        ) : null}
        <div>
          <label className="label label--line" htmlFor={`${formId}-prompt`}>
            提醒内容<small>到点推送给手机</small>
          </label>
          <textarea
            id={`${formId}-prompt`}
            className="field"
            rows={3}
            data-first-focus=""
            placeholder="到点提醒用户的内容"
            value={prompt}
            onChange={({ currentTarget }) => setPrompt(currentTarget.value)}
          />
        </div>
        <div>
          <p className="label">当前</p>
          <p className="num">
            {describeCron(task.cron)} · {isRecurring(task) ? '重复' : '一次性'}
          </p>
        </div>
      </form>
      {question}
    </Dialog>
  )
}
