import type { WorkInProgress } from '@kelvaron/shared'
import { useState } from 'react'
import { callBridge, useBridgeEvent } from '../base/bridge.ts'
import { ConfirmDialog } from '../widgets/Dialog.tsx'
import { WorkAtStake } from '../widgets/WorkAtStake.tsx'

/**
 * Quitting would cut off agents in the middle of their work, and a publish with half of its files on the server, or lose
 * what stands in a form.
 */
export function QuitQuestion() {
  const [work, setWork] = useState<WorkInProgress>()
  const [isQuitting, setQuitting] = useState(false)
  useBridgeEvent('onQuitAsked', setWork)
  if (!work) return null
  return (
    <ConfirmDialog
      title="退出 Pelora？"
      // a command on a server may take some seconds to end
      confirm={isQuitting && work.deployments.length > 0 ? '正在终止发布…' : '退出'}
      danger
      onConfirm={() => {
        setQuitting(true)
        void callBridge('quitApp')
      }}
      onClose={() => isQuitting || setWork(undefined)}
    >
      <WorkAtStake work={work} by="退出" />
    </ConfirmDialog>
  )
}
