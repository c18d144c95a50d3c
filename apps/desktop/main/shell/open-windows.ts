import { join } from 'node:path'
import { APP_VIEWS, type WorkInProgress } from '@kelvaron/shared'
import { appFolder } from '../host/app-folder.ts'
import { sendTo, sendToAll } from '../host/send.ts'
import type { SettingAccess } from '../kit/setting-access.ts'
import { WindowStateFile } from '../kit/window-state.ts'
import type { TaskQueue } from '../tasks/task-queue.ts'
import type { Terminals } from '../terminals/terminals.ts'
import { agentsAtWork, type WorkView } from './agents-at-work.ts'
import { FloatingWindow } from './floating-window.ts'
import { ImagePreviewWindow } from './image-preview-window.ts'
import { MainWindow } from './main-window.ts'
import { PermPopupWindow } from './perm-popup-window.ts'
import { QuitQuestion } from './quit-question.ts'
import type { Run } from './run.ts'
import { TaskDetailWindow } from './task-detail-window.ts'
import { TaskWindow } from './task-window.ts'
import { TaskWindowSwitch } from './task-window-switch.ts'
import { createTray } from './tray.ts'
import { taskWindowHandlers, windowHandlers } from './window-handlers.ts'

/** All windows and the tray. Nothing is on the screen before `show`. */
export function openWindows(
  run: Run,
  rooms: {
    readonly settings: SettingAccess
    readonly sensing: WorkView['sensing']
    readonly terminals: Terminals
    readonly queue: TaskQueue
    /** The names of what is being published just now. */
    readonly deployments: () => readonly string[]
  },
) {
  const { host, state, dataFolder, lifecycleLog, devServer, requestQuit } = run
  const { settings, sensing, terminals, queue, deployments } = rooms
  const windowState = new WindowStateFile(dataFolder)

  const workInProgress = (): WorkInProgress => ({
    terminals: agentsAtWork({ terminals, sensing, queue }).map(({ label }) => label),
    deployments: deployments(),
    hasOpenForm: main.hasOpenForm,
  })
  const question = new QuitQuestion({
    atWork: workInProgress,
    ask(work) {
      if (!main.canAsk()) return false
      main.revealMainWindow()
      sendTo(main.window, 'onQuitAsked', work)
      return true
    },
    quit: requestQuit,
  })
  const wantToQuit = () => question.wantToQuit()
  host.app.onQuitChosen(wantToQuit)
  const pet = new FloatingWindow({ host, state, settings, windowState, taskWindow: () => tasks.window })
  const main = new MainWindow({
    host,
    state,
    settings,
    wantToQuit,
    pet,
    consoleLog: join(dataFolder, 'renderer-console.log'),
  })
  const mainWindow = () => main.window
  const tasks = new TaskWindow({
    host,
    state,
    settings,
    mainWindow,
    terminals,
    windowState,
    onPlaced() {
      pet.makeRoom()
      popup.makeRoom()
    },
    lifecycleLog,
    devServer,
  })
  main.created.add((window) => tasks.followMainWindow(window))
  // The window asks then whether its terminal is still there.
  terminals.sessionEndSubscribers.add((sessionId) => {
    if (sessionId === tasks.sessionId) tasks.broadcastTaskqState()
  })
  const taskSwitch = new TaskWindowSwitch({ taskWindow: tasks, mainWindow, terminals, queue })
  const detail = new TaskDetailWindow(run)
  const preview = new ImagePreviewWindow(run)
  const popup = new PermPopupWindow({ host, mainWindow, taskWindow: () => tasks.window })

  const reveal = () => main.revealMainWindow()
  const handled = { main, pet, tasks, taskSwitch, detail, preview }
  return {
    main,
    pet,
    tasks,
    detail,
    popup,
    handlers: windowHandlers(handled),
    taskHandlers: taskWindowHandlers(handled),
    workInProgress,
    reveal,
    /** The login covers the main window alone, and these show the same work. */
    closeOthers() {
      tasks.closeTaskqWindow()
      detail.close()
      preview.close()
    },
    /** The user is looking at the main window, or writes tasks beside it. */
    isUserHere: () =>
      main.window?.isFocused() !== false || (tasks.taskqPanelOpen() && tasks.window?.isFocused() === true),
    /** Brings the main window forward on one of its views, and there on a terminal. */
    showView(nav?: string, sessionId?: string) {
      reveal()
      sendToAll(host, 'onNavSwitchTo', APP_VIEWS.find((view) => view === nav) ?? 'terminal')
      if (sessionId) sendTo(main.window, 'onTermFocusSession', { sessionId })
    },
    /** The tray, the main window and the pet. The main window may stay hidden until somebody wants it. */
    show({ showMain }: { showMain: boolean }) {
      state.tray = createTray(host, join(appFolder, 'assets', 'tray.png'), {
        openMain: () => main.createMainWindow(),
        showPet: () => pet.show(),
        hideMain: () => main.hide(),
        quit: wantToQuit,
      })
      main.createMainWindow({ showOnReady: showMain })
      // not beside it: whoever opens Pelora waits for the main window
      main.window?.on('readyToShow', () => {
        if (settings.getSetting('ui.showFloatingPet')) pet.createFloatingWindow()
      })
      pet.startCursorBroadcast()
    },
    dispose() {
      pet.stopCursorBroadcast()
      popup.dispose()
    },
  }
}

export type AppWindows = ReturnType<typeof openWindows>
