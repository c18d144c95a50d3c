import type { Handlers } from '../host/handlers.ts'
import { sendTo } from '../host/send.ts'
import { isAlive } from '../host/window-common.ts'
import type { FloatingWindow } from './floating-window.ts'
import type { ImagePreviewWindow } from './image-preview-window.ts'
import type { MainWindow } from './main-window.ts'
import type { TaskDetailWindow } from './task-detail-window.ts'
import type { TaskWindow } from './task-window.ts'
import type { TaskWindowSwitch } from './task-window-switch.ts'

interface HandledWindows {
  readonly main: MainWindow
  readonly pet: FloatingWindow
  readonly tasks: TaskWindow
  readonly taskSwitch: TaskWindowSwitch
  readonly detail: TaskDetailWindow
  readonly preview: ImagePreviewWindow
}

/** What pages ask of the main window, the pet and their own window. */
export function windowHandlers({ main, pet, tasks }: HandledWindows): Handlers<'windows'> {
  return {
    toggleMainWindow: () => main.toggle(),
    showMainWindow: () => main.createMainWindow(),
    hideMainWindow: () => main.hideForPet(),
    maximizeMainWindow: () => main.maximize(tasks),
    closeMainWindow: () => main.close(),
    mainVisibilityGet: () => ({ visible: main.isShown(), isMaximized: tasks.isMainMaximized }),
    hasOpenForm(isOpen, from) {
      if (from === main.window) main.hasOpenForm = isOpen
    },
    windowSelfControl: (action, from) => {
      if (!isAlive(from)) return { ok: false }
      if (action === 'minimize') from.minimize()
      else if (action === 'maximize') from.isMaximized() ? from.unmaximize() : from.maximize()
      else from.close()
      return { ok: true, isMaximized: isAlive(from) && from.isMaximized() }
    },
    moveFloatingWindow: (dx, dy) => pet.move(dx, dy),
  }
}

/** What pages ask of the task window, and of those that show one task or one picture. */
export function taskWindowHandlers({
  main,
  tasks,
  taskSwitch,
  detail,
  preview,
}: HandledWindows): Handlers<'taskWindows'> {
  return {
    openTaskWindow: (wanted) => {
      if (!wanted?.sessionId) return { ok: false }
      tasks.openTaskqWindow(wanted.sessionId, wanted.paneInfo)
      return { ok: true, ...tasks.taskWindowState() }
    },
    closeTaskWindow: () => {
      tasks.closeTaskqWindow()
      return { ok: true }
    },
    taskWindowReady: () => tasks.pageReady(),
    taskWindowDragStart: () => tasks.place.dragStart(),
    taskWindowDrag: (dx, dy) => tasks.place.drag(dx, dy),
    taskWindowDragEnd: () => tasks.place.dragEnd(),
    taskWindowResizeStart: () => tasks.place.resizeStart(),
    taskWindowResize: (edge, dx) => tasks.place.resize(edge, dx),
    taskWindowResizeEnd: () => tasks.place.resizeEnd(),
    taskWindowState: () => tasks.taskWindowState(),
    taskWindowSessions: () => taskSwitch.sessions(),
    taskWindowSelectSession: (sessionId) => taskSwitch.select(sessionId),
    taskqActiveSession: (sessionId) => taskSwitch.mainWindowSelected(sessionId),
    taskWindowConvertSchedule: (draft) => {
      main.revealMainWindow()
      sendTo(main.window, 'onTaskWindowConvertSchedule', draft)
      return { ok: main.window !== undefined }
    },

    taskDetailOpen: (task, from) => {
      detail.openTaskDetailWindow(task, from)
      return { ok: true }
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
  }
}
