import type { PaneInfo } from '@kelvaron/shared'
import { sendTo } from '../host/send.ts'
import type { ImagePreviewWindow, TaskDetailWindow } from './content-window.ts'
import type { FloatingWindow } from './floating-window.ts'
import type { MainWindow } from './main-window.ts'
import type { Handlers } from './serve-bridge.ts'
import type { TaskWindow } from './task-window.ts'
import type { TaskWindowSwitch } from './task-window-switch.ts'
import { isAlive } from './window-common.ts'

interface HandledWindows {
  readonly main: MainWindow
  readonly pet: FloatingWindow
  readonly tasks: TaskWindow
  readonly taskSwitch: TaskWindowSwitch
  readonly detail: TaskDetailWindow
  readonly preview: ImagePreviewWindow
}

/** What pages ask of the windows themselves. */
export function windowHandlers(
  { main, pet, tasks, taskSwitch, detail, preview }: HandledWindows,
  requestQuit: () => void,
) {
  return {
    toggleMainWindow: () => main.toggle(),
    showMainWindow: () => main.createMainWindow(),
    hideMainWindow: () => main.hideForPet(),
    maximizeMainWindow: () => main.maximize(tasks),
    closeMainWindow: () => main.close(),
    quitApp: requestQuit,
    mainVisibilityGet: () => ({ visible: main.isShown() }),
    windowSelfControl: (action, from) => {
      if (!isAlive(from)) return { ok: false }
      if (action === 'minimize') from.minimize()
      else if (action === 'maximize') from.isMaximized() ? from.unmaximize() : from.maximize()
      else if (action === 'close') from.close()
      return { ok: true, isMaximized: isAlive(from) && from.isMaximized() }
    },
    moveFloatingWindow: ({ deltaX, deltaY }) => pet.move(deltaX, deltaY),

    openTaskWindow: (payload) => {
      const { sessionId, paneInfo } = payload as { sessionId?: unknown; paneInfo?: PaneInfo }
      const id = String(sessionId ?? '')
      if (!id) return { ok: false }
      tasks.openTaskqWindow(id, paneInfo)
      return { ok: true, ...tasks.taskWindowState() }
    },
    closeTaskWindow: () => {
      tasks.closeTaskqWindow()
      return { ok: true }
    },
    taskWindowReady: () => tasks.pageReady(),
    taskWindowDragStart: () => tasks.place.dragStart(),
    taskWindowDrag: ({ dx, dy }) => tasks.place.drag(dx, dy),
    taskWindowDragEnd: () => tasks.place.dragEnd(),
    taskWindowResizeStart: () => tasks.place.resizeStart(),
    taskWindowResize: ({ edge, dx }) => tasks.place.resize(edge, dx),
    taskWindowResizeEnd: () => tasks.place.resizeEnd(),
    taskWindowSessions: () => taskSwitch.sessions(),
    taskWindowSelectSession: ({ sessionId }) => taskSwitch.select(sessionId),
    taskqActiveSession: ({ sessionId }) => taskSwitch.mainWindowSelected(sessionId),
    taskWindowConvertSchedule: (draft) => {
      main.revealMainWindow()
      sendTo(main.window, 'onTaskWindowConvertSchedule', draft)
      return { ok: main.window !== undefined }
    },

    taskDetailOpen: (payload) => {
      detail.openTaskDetailWindow(payload)
      return { ok: true }
    },
    taskDetailNav: (step) => {
      const lists = [main.window, tasks.window].filter(isAlive)
      for (const window of lists) sendTo(window, 'onTaskDetailNav', step)
      return { ok: lists.length > 0 }
    },
    taskDetailWindowReady: () => {
      detail.pageReady()
      return { ok: true }
    },
    openImagePreview: (image, from) => {
      preview.openImagePreviewWindow(image, from)
      return { ok: true }
    },
    imagePreviewWindowReady: () => {
      preview.pageReady()
      return { ok: true }
    },
  } satisfies Partial<Handlers>
}
