import { useEffect, useState } from 'react'
import { callBridge, useBridgeEvent } from '../base/bridge.ts'
import { useStableCallback } from '../base/use-stable-callback.ts'
import { IconButton } from '../widgets/Button.tsx'
import { keepKeyboard } from '../widgets/keep-keyboard.ts'
import { taskPanelTarget } from './frame-rules.ts'

/** The task panel's switch and the window's own buttons, at the end of the title bar. */
export function WindowButtons() {
  const [panelOpen, setPanelOpen] = useState(false)
  const [hasAgent, setHasAgent] = useState(true)
  useBridgeEvent('onTaskWindowState', (state) => setPanelOpen(state.open))
  useEffect(() => {
    // it stays open when this page starts anew
    void callBridge('taskWindowState').then((state) => state && setPanelOpen(state.open))
  }, [])

  const lookForAgents = useStableCallback(async () => {
    setHasAgent(taskPanelTarget(await callBridge('taskWindowSessions')) !== null)
  })
  useEffect(() => void lookForAgents(), [lookForAgents])
  useBridgeEvent('onShellCreated', lookForAgents)
  useBridgeEvent('onShellKilled', lookForAgents)
  useBridgeEvent('onShellExit', lookForAgents)

  async function togglePanel() {
    if (panelOpen) {
      await callBridge('closeTaskWindow')
      return
    }
    const target = taskPanelTarget(await callBridge('taskWindowSessions'))
    if (target) await callBridge('openTaskWindow', target)
  }

  const isOff = !hasAgent && !panelOpen
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: only decides who gets the keyboard
    <div className="titlebar__win" onMouseDown={keepKeyboard}>
      <span title={isOff ? '先打开一个 AI CLI 终端，再使用编程任务面板' : undefined}>
        <IconButton
          icon="panel-tasks"
          label="编程任务面板"
          title={panelOpen ? '关闭编程任务面板' : '打开编程任务面板'}
          aria-pressed={panelOpen}
          on={panelOpen}
          disabled={isOff}
          onClick={({ detail }) => {
            // the second press of a double click would lead back
            if (detail < 2) void togglePanel()
          }}
        />
      </span>
      <span className="sep" />
      <SystemButtons />
    </div>
  )
}

/** The window has no title bar of the system's. */
export function SystemButtons() {
  const [maximized, setMaximized] = useState(false)
  useBridgeEvent('onWindowMaximized', setMaximized)
  useEffect(() => {
    // it stays so when this page starts anew
    void callBridge('mainVisibilityGet').then((state) => state && setMaximized(state.isMaximized))
  }, [])

  async function maximize() {
    const answer = await callBridge('maximizeMainWindow')
    if (answer) setMaximized(answer.isMaximized)
  }
  return (
    <>
      <IconButton icon="minimize" label="最小化" onClick={() => callBridge('hideMainWindow')} />
      <IconButton icon={maximized ? 'restore' : 'maximize'} label={maximized ? '还原' : '最大化'} onClick={maximize} />
      <IconButton icon="close" label="关闭" className="is-close" onClick={() => callBridge('closeMainWindow')} />
    </>
  )
}
