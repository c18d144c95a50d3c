import type { WorkInProgress } from '@kelvaron/shared'
import { useState } from 'react'
import { callBridge, useBridgeEvent } from '../base/bridge.ts'
import { ConfirmDialog } from '../widgets/Dialog.tsx'

/**
 * Quitting would cut off agents in the middle of their work, and a publish with half of its files on the server, or lose
 * what stands in a form.
 */
export function QuitQuestion() {
  const [work, setWork] = useState<WorkInProgress>()
  const [isQuitting, setQuitting] = useState(false)
  useBridgeEvent('onQuitAsked', setWork)
  if (!work) return null
  const { terminals, deployments, hasOpenForm } = work
  return (
    <ConfirmDialog
      title="退出 Pelora？"
      // a command on a server may take some seconds to end
      confirm={isQuitting && deployments.length > 0 ? '正在终止发布…' : '退出'}
      danger
      onConfirm={() => {
        setQuitting(true)
        void callBridge('quitApp')
      }}
      onClose={() => isQuitting || setWork(undefined)}
    >
      {deployments.length > 0 && <p>发布进行中，退出会终止：{deployments.join('、')}</p>}
      {terminals.length > 0 && <p>AI CLI 还在执行，退出会中断：{terminals.join('、')}</p>}
      {hasOpenForm && <p>有未保存的修改，退出会丢失。</p>}
    </ConfirmDialog>
  )
}
