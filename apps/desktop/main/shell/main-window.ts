import type { Rect } from '@kelvaron/shared'
import { appIcon } from '../host/app-folder.ts'
import type { Host, HostWindow } from '../host/host.ts'
import { sendToAll } from '../host/send.ts'
import {
  hardenWindowNavigation,
  isAlive,
  isShown,
  onLoadFailed,
  quietly,
  reloadSoon,
  tellWhetherShown,
} from '../host/window-common.ts'
import { Listeners } from '../kit/listeners.ts'
import { logOf } from '../kit/log.ts'
import { appendLogLine, timed } from '../kit/log-file.ts'
import type { SettingAccess } from '../kit/setting-access.ts'
import type { AppState } from './app-state.ts'
import type { FloatingWindow } from './floating-window.ts'
import type { TaskWindow } from './task-window.ts'

const log = logOf('Renderer')
const mainLog = logOf('main')

/** So long the window stays above all others when it is brought to the front, or only its taskbar button would flash. */
const REVEAL_PULSE_MS = 300

/** Of a small screen it leaves something free, or it would count as maximised. */
const MOST_OF_SCREEN = 0.9

function startSize(work: Rect): { width: number; height: number } {
  const upTo = (wanted: number, room: number) => Math.min(wanted, Math.round(room * MOST_OF_SCREEN))
  return { width: upTo(1260, work.width), height: upTo(720, work.height) }
}

interface MainWindowDeps {
  readonly host: Host
  readonly state: AppState
  readonly settings: SettingAccess
  readonly wantToQuit: () => void
  /** Takes over when the main window goes to the tray. */
  readonly pet: Pick<FloatingWindow, 'showIfEnabled' | 'isVisible'>
  readonly consoleLog: string
}

/** Made hidden at the start, hidden to the tray when closed, shown whenever somebody asks for it. */
export class MainWindow {
  /** Runs once for each main window that is made. */
  readonly created = new Listeners<[window: HostWindow]>('[main] window')
  /** As its page says. */
  hasOpenForm = false
  readonly #deps: MainWindowDeps
  #window: HostWindow | undefined
  #ready = false
  #pageGone = false

  constructor(deps: MainWindowDeps) {
    this.#deps = deps
  }

  get window(): HostWindow | undefined {
    return isAlive(this.#window) ? this.#window : undefined
  }

  createMainWindow({ showOnReady = true } = {}): void {
    if (isAlive(this.#window)) {
      if (this.#ready && showOnReady) this.revealMainWindow()
      return
    }
    const { host, state } = this.#deps
    this.#ready = false
    this.#pageGone = false
    const window = host.createWindow({
      title: 'Pelora',
      ...startSize(host.displays.primary().workArea),
      minWidth: 600,
      minHeight: 560,
      backgroundColor: '#0a0e14',
      show: false,
      icon: appIcon,
    })
    this.#window = window
    hardenWindowNavigation(host, window)
    tellWhetherShown(window)
    window.on('loaded', () => {
      this.hasOpenForm = false
    })
    window.on('pageGone', ({ reason, exitCode }) => {
      log.error('main render-process-gone:', reason, exitCode)
      // whoever has a tray asks there for the window again
      if (host.capabilities.tray) this.#pageGone = true
      else reloadSoon(window)
    })
    window.on('console', ({ level, text, source, line }) => {
      if (level !== 'warning' && level !== 'error') return
      appendLogLine(this.#deps.consoleLog, timed(`[${level}] ${text} (${source}:${line})`))
    })
    const ready = () => {
      if (this.#ready) return
      this.#ready = true
      if (showOnReady) this.revealMainWindow()
    }
    window.on('readyToShow', ready)
    onLoadFailed(window, () => {
      this.#pageGone = true
      ready()
    })
    window.on('close', (veto) => {
      if (state.isQuitting) return
      veto()
      this.close()
    })
    window.on('closed', () => {
      this.#window = undefined
      this.#ready = false
    })
    for (const event of ['show', 'restore', 'minimize', 'hide', 'closed'] as const) {
      window.on(event, () => sendToAll(host, 'onMainVisibility', { visible: this.isShown() }))
    }
    this.created.emit(window)
    void window.load('/main').catch((error) => mainLog.error('main page failed to load:', error))
  }

  revealMainWindow(): void {
    const window = this.#window
    if (!isAlive(window)) return
    if (this.#pageGone) {
      // a page that died or never came stays blank, without even window buttons; now somebody wants it
      this.#pageGone = false
      quietly(() => window.reload())
    }
    if (window.isMinimized()) window.restore()
    if (!window.isVisible()) window.show()
    quietly(() => {
      window.setAlwaysOnTop(true)
      window.moveTop()
      window.focus()
    })
    setTimeout(() => {
      if (isAlive(window)) quietly(() => window.setAlwaysOnTop(false))
    }, REVEAL_PULSE_MS)
  }

  toggle(): void {
    if (isShown(this.#window)) this.#window.hide()
    else this.createMainWindow()
  }

  hide(): void {
    if (isAlive(this.#window)) this.#window.hide()
  }

  /** The page's button for minimising. */
  hideForPet(): void {
    const { host, pet } = this.#deps
    pet.showIfEnabled()
    // it must not go where neither a tray nor the pet could bring it back
    if (host.capabilities.tray || pet.isVisible()) this.hide()
    else if (isAlive(this.#window)) this.#window.minimize()
  }

  /** The page's own button for closing, and the desktop's. */
  close(): void {
    const { settings, wantToQuit } = this.#deps
    if (settings.getSetting('ui.closeBehavior') !== 'quit') this.hideForPet()
    // not within the desktop's event: vetoed, it takes back the wish to quit as well
    else setTimeout(wantToQuit, 0)
  }

  maximize(taskWindow: TaskWindow): { isMaximized: boolean } {
    const window = this.#window
    if (!isAlive(window)) return { isMaximized: false }
    if (taskWindow.place.isLeanMax) {
      taskWindow.place.exitLeanMax()
      return { isMaximized: false }
    }
    if (window.isMaximized()) {
      window.unmaximize()
      return { isMaximized: false }
    }
    if (taskWindow.taskqPanelOpen()) taskWindow.place.enterLeanMax()
    else window.maximize()
    return { isMaximized: true }
  }

  /** Its page is there to show a question. */
  canAsk(): boolean {
    return isAlive(this.#window) && this.#ready && !this.#pageGone
  }

  isShown(): boolean {
    return isShown(this.#window)
  }
}
