/*
 * Draws the head of the task window and turns pointer drags on it into window moves: useWindowDrag
 * supplies the handlers, and the start, each move and the end of a drag go over the bridge. The
 * caller's controls come in as children and stand before minimize and close.
 */
import type { ReactNode } from 'react'
import { callBridge } from '../base/bridge.ts'
import { useWindowDrag } from '../base/use-window-drag.ts'
import { IconButton } from '../widgets/Button.tsx'
import { classNames } from '../widgets/class-names.ts'

/** The window has no frame: its head moves it. */
export function TaskPanelHead({ onClose, children }: { readonly onClose: () => void; readonly children: ReactNode }) {
  const { dragging, handlers } = useWindowDrag({
    start: () => void callBridge('taskWindowDragStart'),
    move: (dx, dy) => void callBridge('taskWindowDrag', dx, dy),
    end: () => void callBridge('taskWindowDragEnd'),
  })
  return (
    <header
      className={classNames('tasks__head', dragging && 'is-drag')}
      {...handlers}
      onPointerDown={(event) => {
        // Standing after the spread, this handler replaces the onPointerDown among the handlers,
        // so a drag begins only when it passes the press on itself.
        const { target, currentTarget } = event
        // Menus hang on the body, but their presses arrive here too.
        const isOwn = target instanceof Element && currentTarget.contains(target)
        // A press on a control has to stay a click or a text selection, so it never starts a drag.
        if (isOwn && !target.closest('button, input, textarea, select, a, .tasks__slot')) handlers.onPointerDown(event)
      }}
    >
      {children}
      <span className="sep" />
      <IconButton
        size="s"
        icon="minimize"
        label="最小化"
        onClick={() => void callBridge('windowSelfControl', 'minimize')}
      />
      <IconButton size="s" icon="close" label="关闭任务清单窗口（Esc）" onClick={onClose} />
    </header>
  )
}
