import './permission.css'
import { useCallback, useEffect, useRef, useState } from 'react'
import { callBridge } from '../base/bridge.ts'
import { useWindowTheme } from '../base/use-window-theme.ts'
import { CliPermissionPrompt } from './CliPermissionPrompt.tsx'
import { TaskDoneCards } from './TaskDoneCards.tsx'

/** What the window shows above and below the cards. */
const INSET_PX = 8

/** The cards at the corner of the screen. The window is as tall as they are, and there only while there are any. */
export function PermPopupApp() {
  const stack = useRef<HTMLDivElement>(null)
  const [doneCount, setDoneCount] = useState(0)
  const [promptCount, setPromptCount] = useState(0)
  useWindowTheme()

  const tellHeight = useCallback(() => {
    if (stack.current) void callBridge('permPopupResize', stack.current.offsetHeight + INSET_PX)
  }, [])
  const cardCount = doneCount + promptCount
  useEffect(() => {
    // The observer below sleeps while the window is hidden.
    tellHeight()
    void callBridge('permPopupSetVisible', cardCount > 0)
  }, [tellHeight, cardCount])

  // effects of the lists run first: both listen before the waiting cards are asked for
  useEffect(() => {
    void callBridge('permPopupReady')
    const observer = new ResizeObserver(tellHeight)
    if (stack.current) observer.observe(stack.current)
    return () => observer.disconnect()
  }, [tellHeight])

  return (
    <div className="popups">
      <div className="popups__cards" id="perm-popup-cards" ref={stack}>
        <TaskDoneCards onCount={setDoneCount} />
        <CliPermissionPrompt onCount={setPromptCount} />
      </div>
    </div>
  )
}
