import './plans.css'
import type { CloudReminder, ScheduleDraft, ScheduledPlan } from '@kelvaron/shared'
import { useEffect, useRef, useState } from 'react'
import { callBridge } from '../base/bridge.ts'
import { writePageValue } from '../base/page-storage.ts'
import { useStableCallback } from '../base/use-stable-callback.ts'
import { Button } from '../widgets/Button.tsx'
import { ConfirmDialog, Dialog } from '../widgets/Dialog.tsx'
import { TitlebarTools, type ViewProps } from '../widgets/FrameView.tsx'
import { showToast, type ToastTone } from '../widgets/toasts.ts'
import { CloudTaskEditor } from './CloudTaskEditor.tsx'
import { PlanEditor } from './PlanEditor.tsx'
import type { PlanAction } from './PlanRow.tsx'
import { draftKeyOf } from './plan-draft.ts'
import { copyOfPlan } from './plan-list.ts'
import { ScheduleList } from './ScheduleList.tsx'
import { usePlans, useReminders } from './use-schedule.ts'

const NEWS_MS = 5_000
const say = (text: string, tone: ToastTone = 'good') => showToast(text, tone, NEWS_MS)

interface Writing {
  /** Each plan is written in a fresh editor. */
  readonly key: number
  readonly plan?: ScheduledPlan
  readonly prefill?: ScheduleDraft
}

type Question =
  | { readonly kind: 'delete-plan'; readonly plan: ScheduledPlan }
  /** The last run was interrupted with some of its tasks done. */
  | { readonly kind: 'run-again'; readonly plan: ScheduledPlan }
  | { readonly kind: 'edit-reminder'; readonly reminder: CloudReminder }
  | { readonly kind: 'delete-reminder'; readonly reminder: CloudReminder }

type SchedulePanelProps = Pick<ViewProps, 'active' | 'draft' | 'onDraftConsumed'>

/** Work that starts by itself: the list of plans, and in its place the editor of one. */
export function SchedulePanel({ active, draft, onDraftConsumed }: SchedulePanelProps) {
  const { plans, isLoaded, load, replace } = usePlans()
  const { reminders, load: loadReminders } = useReminders()
  const [writing, setWriting] = useState<Writing>()
  const [question, setQuestion] = useState<Question>()
  const sheet = useRef<HTMLDivElement>(null)

  const write = useStableCallback((what: Omit<Writing, 'key'>) => setWriting({ ...what, key: Date.now() }))
  const consumed = useStableCallback(onDraftConsumed)
  useEffect(() => {
    if (!draft?.items.length) return
    write({ prefill: draft })
    consumed()
  }, [draft, write, consumed])

  // what is about to become a plan must not run before it, also while its user looks something up elsewhere
  const taken = writing?.prefill?.source?.taskIds
  useEffect(() => {
    void callBridge('tasksInEdit', taken ?? [])
  }, [taken])

  async function runNow(id: string, onlyLeft = false) {
    const answer = await callBridge('planRunNow', id, onlyLeft)
    if (answer?.ok) say('已触发真实执行，正在创建终端…（不影响排程，到点仍会再执行一次）')
    else say(answer?.error || '触发失败', 'bad')
  }
  function showTerminal({ activeRunSessionId, lastRun }: ScheduledPlan) {
    void callBridge('taskDoneClicked', 'terminal', activeRunSessionId ?? lastRun?.sessionId)
  }
  async function copy(plan: ScheduledPlan) {
    const input = copyOfPlan(plan, Date.now())
    if (typeof input === 'string') return say(input, 'warn')
    const answer = await callBridge('planCreate', input)
    if (!answer?.plan) return say(answer?.error || '复制失败', 'bad')
    say(`已复制「${plan.name}」`)
    await load()
  }
  async function toggle({ id, enabled }: ScheduledPlan) {
    const answer = await callBridge('planToggle', id, !enabled)
    if (answer?.plan) replace(answer.plan)
  }
  const act = useStableCallback((action: PlanAction, plan: ScheduledPlan) => {
    if (action === 'open') write({ plan })
    else if (action === 'terminal') showTerminal(plan)
    else if (action === 'toggle') void toggle(plan)
    else if (action === 'run' && plan.lastRun?.left) setQuestion({ kind: 'run-again', plan })
    else if (action === 'run') void runNow(plan.id)
    else if (action === 'copy') void copy(plan)
    else setQuestion({ kind: 'delete-plan', plan })
  })
  const actOnReminder = useStableCallback((action: 'edit' | 'delete', reminder: CloudReminder) =>
    setQuestion({ kind: `${action}-reminder`, reminder }),
  )

  const close = () => setQuestion(undefined)
  const again = ({ id }: ScheduledPlan, onlyLeft: boolean) => {
    close()
    void runNow(id, onlyLeft)
  }
  /** Whoever works with the keyboard goes on at the next row. */
  async function withoutRow(id: string, remove: () => Promise<void>) {
    const names = () => [...(sheet.current?.querySelectorAll<HTMLElement>('[data-row] .plan__open') ?? [])]
    const at = names().findIndex((name) => name.closest<HTMLElement>('[data-row]')?.dataset.row === id)
    close()
    await remove()
    requestAnimationFrame(() => {
      if (document.activeElement === document.body) (names()[at] ?? names().at(-1))?.focus()
    })
  }
  async function deletePlan(id: string) {
    const answer = await callBridge('planDelete', id)
    if (answer?.ok) writePageValue(draftKeyOf(id), null)
    await load()
  }
  async function deleteReminder(id: string) {
    const answer = await callBridge('planCloudDelete', id)
    if (answer?.ok) await loadReminders()
    else say(answer?.error || '云端任务删除失败', 'bad')
  }

  /**
   * Tasks that have become a plan leave the queue that they came from, but for those that it has begun while the plan was
   * written: they stay there with their results.
   */
  async function saved({ trigger, nextFireAt }: ScheduledPlan) {
    const source = writing?.prefill?.source
    // before the form goes, or the queue would begin with them
    if (source) await takeOut(source)
    setWriting(undefined)
    // it may have gone by while the tasks were written
    if (trigger.kind === 'once' && nextFireAt === undefined) {
      say('执行时间已过，不会自动执行：到「历史」里点开它改时间', 'warn')
    }
    void load()
  }
  async function takeOut({ sessionId, taskIds }: NonNullable<ScheduleDraft['source']>) {
    const { items = [] } = (await callBridge('taskGet', sessionId)) ?? {}
    const taken = items.filter(({ id }) => taskIds.includes(id))
    const waiting = taken.filter(({ status }) => status === 'queued' || status === 'paused')
    if (waiting.length < taken.length) {
      say(`其中 ${taken.length - waiting.length} 项已在原来的清单里执行，到点会再执行一次`, 'warn')
    }
    await callBridge(
      'taskRemove',
      sessionId,
      waiting.map(({ id }) => id),
    )
  }

  return (
    <>
      {writing ? (
        <PlanEditor
          key={writing.key}
          plan={writing.plan}
          prefill={writing.prefill}
          hasActiveRun={plans.some(
            ({ id, activeRunSessionId }) => id === writing.plan?.id && activeRunSessionId !== undefined,
          )}
          onClose={() => setWriting(undefined)}
          onSaved={(plan) => void saved(plan)}
          onRunNow={(id) => void runNow(id)}
        />
      ) : null}
      <TitlebarTools>
        <span className="grow" />
        <Button look="primary" icon="plus" hidden={writing !== undefined} onClick={() => write({})}>
          新建任务
        </Button>
      </TitlebarTools>
      {/* Stays as it was left: what is searched for, what is unfolded, and how far it is scrolled. */}
      <div ref={sheet} className="sheet scroll" hidden={writing !== undefined}>
        <ScheduleList
          active={active && !writing}
          plans={plans}
          reminders={reminders}
          isLoaded={isLoaded}
          onPlan={act}
          onReminder={actOnReminder}
        />
      </div>
      {question?.kind === 'delete-plan' ? (
        <ConfirmDialog
          title={`删除定时任务「${question.plan.name}」？`}
          confirm="删除"
          danger
          onConfirm={() => void withoutRow(question.plan.id, () => deletePlan(question.plan.id))}
          onClose={close}
        >
          {question.plan.activeRunSessionId ? (
            <p>该任务正在执行：删除后本次运行会继续跑完，仅移除任务与记录。</p>
          ) : null}
        </ConfirmDialog>
      ) : null}
      {question?.kind === 'run-again' ? (
        <Dialog
          title={`「${question.plan.name}」上次只完成了一部分`}
          onClose={close}
          footer={
            <>
              <Button size="l" onClick={close}>
                取消
              </Button>
              <Button size="l" onClick={() => again(question.plan, false)}>
                全部重新执行
              </Button>
              <Button size="l" look="primary" onClick={() => again(question.plan, true)}>
                继续剩下的 {question.plan.lastRun?.left?.length} 项
              </Button>
            </>
          }
        >
          <p>{question.plan.lastRun?.summary}</p>
        </Dialog>
      ) : null}
      {question?.kind === 'delete-reminder' ? (
        <ConfirmDialog
          title={`删除云端提醒「${question.reminder.prompt}」？`}
          confirm="删除"
          danger
          onConfirm={() => void withoutRow(question.reminder.id, () => deleteReminder(question.reminder.id))}
          onClose={close}
        >
          <p>删除后立即生效；该提醒到点不再推送手机（此操作不可撤销）。</p>
        </ConfirmDialog>
      ) : null}
      {question?.kind === 'edit-reminder' ? (
        <CloudTaskEditor
          task={question.reminder}
          onClose={close}
          onSaved={() => {
            close()
            say('已保存（云端已按新设置重建任务）')
            void loadReminders()
          }}
        />
      ) : null}
    </>
  )
}
