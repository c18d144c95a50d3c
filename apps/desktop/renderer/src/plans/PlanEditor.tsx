/*
 * Shows the editor for a new or an existing plan and connects its fields to one editing object.
 * That object holds the form, the choices and the flags for saving and naming; the component
 * subscribes to it and sends each change back to it. Saving hands the stored plan to the parent,
 * while leaving first keeps a draft and then closes. What is still missing from the form decides
 * whether the save button works.
 */
import './plan-editor.css'
import type { ScheduleDraft, ScheduledPlan } from '@kelvaron/shared'
import { useEffect, useRef, useState, useSyncExternalStore } from 'react'
import { IDLE_CLOSE_OPTIONS } from '../base/idle-close.ts'
import { Button } from '../widgets/Button.tsx'
import { EditorHead } from '../widgets/EditorHead.tsx'
import { Notice } from '../widgets/Feedback.tsx'
import { useLeaving } from '../widgets/Leaving.tsx'
import { useFocusReturn } from '../widgets/layers.ts'
import { Select } from '../widgets/SelectField.tsx'
import { hasContent } from './block-content.ts'
import { PlanTaskList } from './PlanTaskList.tsx'
import { PlanTerminalField } from './PlanTerminalField.tsx'
import { PlanWhenField } from './PlanWhenField.tsx'
import { missingHint, PlanEditing } from './plan-editing.ts'
import { missingItems } from './plan-form.ts'

/**
 * Select values are strings, so the milliseconds are turned into text here and back into a number
 * on change. Zero milliseconds stands for never closing and gets a label of its own.
 */
const IDLE_CHOICES = IDLE_CLOSE_OPTIONS.map(({ ms, short }) => ({
  value: String(ms),
  label: ms ? `闲置 ${short} 关闭` : '闲置不关闭',
}))

interface PlanEditorProps {
  /** Missing for a new one. */
  readonly plan: ScheduledPlan | undefined
  /** Tasks that are to become a plan. */
  readonly prefill: ScheduleDraft | undefined
  /**
   * Blocks only the button that runs the plan now; editing and saving stay possible.
   */
  readonly hasActiveRun: boolean
  readonly onClose: () => void
  readonly onSaved: (plan: ScheduledPlan) => void
  /**
   * Gets just the id, so edits that are not saved yet do not travel with the request.
   */
  readonly onRunNow: (planId: string) => void
}

/** Writes a plan the way one would say it: what it is called, when, where, and what is to be done. */
export function PlanEditor(props: PlanEditorProps) {
  const { plan, prefill, hasActiveRun, onClose, onSaved, onRunNow } = props
  // Made once per mount. Another plan or prefill passed to a mounted editor would not reach it;
  // the parent has to mount a new one, for example by changing the key.
  const [editing] = useState(() => new PlanEditing(plan, prefill))
  const { form, choices, isRestored, isSaving, isNaming, error } = useSyncExternalStore(
    editing.subscribe,
    editing.state,
  )
  const sheet = useRef<HTMLDivElement>(null)
  // Serves twice: any text disables the save button, and the same text is its tooltip.
  const missing = missingHint(form)
  // A name is generated from the tasks, so the button for it waits until at least one has content.
  const hasTasks = form.tasks.some(hasContent)

  // Runs after mounting, when the sheet exists and can take the focus. If a field inside already
  // has it, it is left there. The cleanup disposes of the editing object together with the editor.
  useEffect(() => {
    // The list that had the keyboard is out of sight.
    if (!sheet.current?.contains(document.activeElement)) sheet.current?.focus()
    void editing.loadChoices()
    return () => editing.dispose()
  }, [editing])

  async function save() {
    // Without a saved plan the editor stays open, and the error from the editing state appears in
    // the footer.
    const saved = await editing.save()
    if (saved) onSaved(saved)
  }
  const { leave, question } = useLeaving({
    hasUnsavedWork: () => editing.hasUnsavedWork(),
    isKept: true,
    note: '返回任务列表后草稿会自动保留，也可以先保存到任务里。',
    missing: missingItems(form),
    dropTitle: '不保存到任务，直接返回任务列表（草稿会自动保留）',
    saveTitle: '保存并返回任务列表',
    // Saving from the question takes the same way as the button: the parent hears of it through
    // onSaved, not onClose.
    onSave: () => void save(),
    onLeave() {
      // The draft is kept before the parent is told to close, because closing may unmount the
      // editor and thereby dispose of the editing object.
      editing.keepDraft()
      onClose()
    },
  })
  const goBack = () => {
    // Going back is ignored during a save, so the editor is still there to receive the result.
    if (!isSaving) leave()
  }
  useFocusReturn(true)

  // The sheet has tabIndex -1 so that the effect can focus it although it is no stop for the Tab
  // key. Tooltips sit on spans around the buttons because a disabled button may not show its own,
  // and that is when the reason matters. The placeholder of the idle select covers a stored time
  // that is not among the choices: 5,400,000 ms reads as 90 minutes.
  return (
    <div ref={sheet} className="sheet editor" tabIndex={-1}>
      <EditorHead
        title={plan ? '编辑任务' : '新建任务'}
        backTitle="返回任务列表（Esc）"
        onBack={goBack}
        marks={
          isRestored ? (
            <button type="button" className="chip" title="点击关闭提示" onClick={() => editing.dropRestoredHint()}>
              已恢复上次草稿
            </button>
          ) : null
        }
      >
        {plan ? (
          <span title={hasActiveRun ? '上一轮还在执行中' : '立即执行一次（测试触发链路）'}>
            <Button icon="play" disabled={hasActiveRun} onClick={() => onRunNow(plan.id)}>
              立即执行
            </Button>
          </span>
        ) : null}
        <span title={missing || '保存'}>
          <Button look="primary" icon="check" busy={isSaving} disabled={Boolean(missing)} onClick={() => void save()}>
            保存
          </Button>
        </span>
      </EditorHead>
      <div className="editor__body scroll">
        <div className="form">
          <div className="form__pair form__pair--plan">
            <div>
              <label className="label" htmlFor="plan-name">
                任务名称
              </label>
              <div className="line">
                <input
                  id="plan-name"
                  className="field field--l"
                  value={form.name}
                  maxLength={60}
                  title="留空自动取第一条任务的首行"
                  placeholder="如：夜间自动修 bug"
                  onChange={({ currentTarget }) => editing.change({ name: currentTarget.value })}
                />
                <span title={hasTasks ? '根据任务内容生成名称' : '先在任务清单里写内容，再生成名称'}>
                  <Button
                    size="l"
                    icon="wand"
                    busy={isNaming}
                    disabled={!hasTasks}
                    onClick={() => void editing.suggestName()}
                  >
                    生成
                  </Button>
                </span>
              </div>
            </div>
            <PlanWhenField form={form} plan={plan} onChange={(change) => editing.change(change)} />
          </div>
          <PlanTerminalField editing={editing} form={form} choices={choices} />
          <PlanTaskList editing={editing} tasks={form.tasks} />
        </div>
      </div>
      <footer className="editor__foot">
        {error ? <Notice tone="fail">{error}</Notice> : null}
        <span title="终端闲置多久自动关闭（执行完没人管的兜底）；权限固定为自动审批">
          <Select
            size="m"
            aria-label="闲置关闭"
            value={String(form.idleMs)}
            choices={IDLE_CHOICES}
            placeholder={`闲置 ${Math.round(form.idleMs / 60_000)} 分钟关闭`}
            onChange={(ms) => editing.change({ idleMs: Number(ms) })}
          />
        </span>
      </footer>
      {question}
    </div>
  )
}
