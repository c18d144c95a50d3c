import { useState } from 'react'
import { askBridge } from '../base/bridge.ts'
import { Button } from '../widgets/Button.tsx'
import { Dialog } from '../widgets/Dialog.tsx'
import { clearDayReports } from './clear-reports.ts'
import type { Project } from './projects.ts'
import type { ReportStore } from './report-store.ts'

interface ClearReportsDialogProps {
  readonly store: ReportStore
  readonly project: Project
  readonly onClose: () => void
}

/** Before all day reports of a project are deleted. */
export function ClearReportsDialog({ store, project, onClose }: ClearReportsDialogProps) {
  const [isClearing, setIsClearing] = useState(false)
  const [fault, setFault] = useState('')

  async function clear() {
    setIsClearing(true)
    setFault('')
    const outcome = await clearDayReports(askBridge, project.unit)
    setIsClearing(false)
    if (!outcome.isDone) {
      setFault(outcome.text)
      return
    }
    store.say(outcome.text)
    store.dayReportsChanged()
    onClose()
  }

  return (
    <Dialog
      title="清空日报"
      width={420}
      locked={isClearing}
      onClose={onClose}
      footer={
        <>
          <Button size="l" data-first-focus disabled={isClearing} onClick={onClose}>
            取消
          </Button>
          <Button size="l" look="danger" busy={isClearing} onClick={() => void clear()}>
            {isClearing ? '清空中…' : '清空'}
          </Button>
        </>
      }
    >
      确定清空「{project.name}」右侧所有日期的报告吗？
      <br />
      会删除该项目已生成的全部日报（含历史飞书文档），操作不可撤销； 会话记录与统计不受影响，之后仍可重新生成。
      {fault ? (
        <p className="hint hint--bad" role="alert">
          {fault}
        </p>
      ) : null}
    </Dialog>
  )
}
