import { useState } from 'react'
import { callBridge, useBridgeEvent } from '../base/bridge.ts'
import { ConfirmDialog } from '../widgets/Dialog.tsx'

/** Quitting would cut off agents in the middle of their work. */
export function QuitQuestion() {
  const [terminals, setTerminals] = useState<readonly string[]>([])
  useBridgeEvent('onQuitAsked', (asked) => setTerminals(asked.terminals))
  if (terminals.length === 0) return null
  return (
    <ConfirmDialog
      title="退出Pelora？"
      confirm="退出"
      danger
      onConfirm={() => void callBridge('quitApp')}
      onClose={() => setTerminals([])}
    >
      <p>Agent 还在执行，退出会中断：{terminals.join('、')}</p>
    </ConfirmDialog>
  )
}
