import './tasks.css'
import type { TaskWindowSession, TaskWindowState } from '@kelvaron/shared'
import { useEffect, useState } from 'react'
import { callBridge, useBridgeEvent } from '../base/bridge.ts'
import { useWindowDrag } from '../base/use-window-drag.ts'
import { useWindowTheme } from '../base/use-window-theme.ts'
import { useDraftsOwner } from '../compose/own-drafts.ts'
import { classNames } from '../widgets/class-names.ts'
import { Spinner } from '../widgets/Feedback.tsx'
import { TaskQueuePanel } from './TaskQueuePanel.tsx'

/** The task window: the main process says which terminal's tasks it shows and where it is docked. */
export function TaskWindowApp() {
  useWindowTheme()
  const [session, setSession] = useState<TaskWindowSession>()
  const user = useDraftsOwner()
  const [dock, setDock] = useState<TaskWindowState['dock']>('right')
  useBridgeEvent('onTaskWindowSession', (next) => {
    if (next.sessionId) setSession(next)
  })
  useBridgeEvent('onTaskWindowState', (state) => setDock(state.dock))
  useEffect(() => {
    void callBridge('taskWindowReady')
  }, [])

  return (
    <div className="win">
      <div className="wall" />
      {session?.sessionId ? (
        // Another terminal gets a panel of its own, and so does another user.
        <TaskQueuePanel
          key={`${user} ${session.sessionId}`}
          sessionId={session.sessionId}
          paneInfo={session.paneInfo}
          group={session.group}
          name={session.name}
          onClose={() => void callBridge('closeTaskWindow')}
          onConvertToSchedule={(draft) => void callBridge('taskWindowConvertSchedule', draft)}
        />
      ) : (
        <div className="tasks tasks--empty">
          <Spinner label="正在打开编程任务…" />
        </div>
      )}
      {dock === 'right' ? null : <WidthGrip edge="left" />}
      {dock === 'left' ? null : <WidthGrip edge="right" />}
    </div>
  )
}

/** On an edge that does not touch the main window. */
function WidthGrip({ edge }: { readonly edge: 'left' | 'right' }) {
  const { dragging, handlers } = useWindowDrag({
    start: () => void callBridge('taskWindowResizeStart'),
    move: (dx) => void callBridge('taskWindowResize', edge, dx),
    end: () => void callBridge('taskWindowResizeEnd'),
  })
  return (
    <div className={classNames('grip', `grip--${edge}`, dragging && 'is-drag')} title="拖动调整宽度" {...handlers} />
  )
}
