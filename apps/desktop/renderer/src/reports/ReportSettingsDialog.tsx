/*
 * The dialog for recording sessions and for the time at which day reports are made. It keeps no
 * draft: each press goes straight to the store, and the new settings come back as props, so the
 * button in the footer merely closes it. If the documents are known to have no secrecy label, a
 * notice below offers to resolve it, and success is passed to the store.
 */
import { useState } from 'react'
import { callBridge } from '../base/bridge.ts'
import { Button } from '../widgets/Button.tsx'
import { Segment } from '../widgets/Choice.tsx'
import { Dialog } from '../widgets/Dialog.tsx'
import { Notice } from '../widgets/Feedback.tsx'
import type { ReportSettings, ReportStore } from './report-store.ts'

/**
 * Each value is both what the store is given and what the current time is compared with. A time
 * that isn't in this list leaves every button unpressed.
 */
const AUTO_TIMES = [
  { value: '', label: '关闭', hint: '关闭（仅手动生成）' },
  { value: '08:00', label: '8点', hint: '每天 08:00（早间汇总）' },
  { value: '08:30', label: '8:30', hint: '每天 08:30（早间汇总）' },
  { value: '09:00', label: '9点', hint: '每天 09:00（早间汇总）' },
  { value: '18:30', label: '18:30', hint: '每天 18:30（下班汇总当天）' },
  { value: '19:00', label: '19点', hint: '每天 19:00（晚间汇总当天）' },
  { value: '20:00', label: '20点', hint: '每天 20:00（晚间汇总当天）' },
]

interface ReportSettingsDialogProps {
  readonly store: ReportStore
  readonly settings: ReportSettings
  readonly onClose: () => void
}

/** Whether sessions are recorded, and when the day reports are made. Every choice counts at once. */
export function ReportSettingsDialog({ store, settings, onClose }: ReportSettingsDialogProps) {
  // While recording is off, the time buttons are disabled but still show the chosen time, and the
  // hint says that it doesn't count yet. The secrecy notice needs isLabelled to be exactly false,
  // so an undefined value doesn't bring it up.
  const { isRecording, autoTime, isLabelled } = settings
  return (
    <Dialog
      title="报告设置"
      width={480}
      onClose={onClose}
      footer={
        <Button size="l" look="primary" onClick={onClose}>
          完成
        </Button>
      }
    >
      <section className="pref">
        <h3>提炼编程报告</h3>
        <Segment
          label="提炼编程报告"
          value={isRecording ? 'on' : 'off'}
          choices={[
            { value: 'on', label: '开启' },
            { value: 'off', label: '关闭' },
          ]}
          onChange={(chosen) => void store.setRecording(chosen === 'on')}
        />
        <p className="hint">
          自动提取并总结编程会话数据；关闭后不再记录新会话。日报是否自动生成由下面的「发送报告时间」控制。
        </p>
      </section>
      <section className="pref pref--wide">
        <h3>发送报告时间</h3>
        <p className="hint">
          {!isRecording
            ? '先开启上面的「提炼编程报告」，日报时间才生效。'
            : autoTime
              ? `每天 ${autoTime} 生成日报并发送给你。`
              : '未开启定时发送，仅手动生成。'}
        </p>
        {/* biome-ignore lint/a11y/useSemanticElements: a fieldset cannot be laid out as one line of buttons */}
        <div className="seg seg--fill" role="group" aria-label="发送报告时间">
          {AUTO_TIMES.map(({ value, label, hint }) => (
            <button
              key={value}
              type="button"
              title={hint}
              disabled={!isRecording}
              aria-pressed={value === autoTime}
              onClick={() => void store.setAutoTime(value)}
            >
              {label}
            </button>
          ))}
        </div>
      </section>
      {isLabelled === false ? <SecrecyNotice onLabelled={() => store.setLabelled()} /> : null}
    </Dialog>
  )
}

/** The documents have no level of secrecy yet; the cloud can look for it with the user's own login. */
function SecrecyNotice({ onLabelled }: { readonly onLabelled: () => void }) {
  const [isResolving, setIsResolving] = useState(false)
  // Added behind the fixed text of the notice, which is why each outcome starts with a dash.
  const [outcome, setOutcome] = useState('')

  // Success sets no text: onLabelled() tells the store, and the notice goes once isLabelled is no
  // longer false.
  async function resolve() {
    setIsResolving(true)
    setOutcome('')
    const answer = await callBridge('reportResolveSecLabel')
    setIsResolving(false)
    // The order matters: without an answer there are no fields to read, and resolved is tested
    // before needLogin, so the login advice is only given for a label that is still missing.
    if (!answer) setOutcome('——调用失败，稍后再试')
    else if (answer.resolved) onLabelled()
    else if (answer.needLogin) {
      // If the answer brings no reason, the text reads ——凭证缺失 followed by the advice to log out
      // and in again.
      const reason = answer.reason || '凭证缺失'
      setOutcome(`——${reason}：请从左下角「更多」退出登录，再登录一次`)
    } else setOutcome(`——${answer.reason || '未解析到'}`)
  }

  return (
    <Notice
      tone="busy"
      icon="alert"
      action={
        <Button size="s" busy={isResolving} onClick={() => void resolve()}>
          {isResolving ? '解析中…' : '立即解析'}
        </Button>
      }
    >
      文档密级未解析，飞书会提示手动设置。 {outcome}
    </Notice>
  )
}
