import { amountOrZero, flag, oneOf } from '../readers.ts'
import type { AppView } from '../windows.ts'
import { event, message, request } from './rows.ts'

/** The main window and the pet. */
export const windowRows = {
  toggleMainWindow: request<void>()(),
  showMainWindow: request<void>()(),
  hideMainWindow: request<void>()(),
  maximizeMainWindow: request<{ isMaximized: boolean }>()(),
  closeMainWindow: request<void>()(),
  mainVisibilityGet: request<{ visible: boolean; isMaximized: boolean }>()(),
  onMainVisibility: event<{ visible: boolean }>(),
  /** Whether a form in the window that says so holds what a quit would lose. */
  hasOpenForm: message(flag),
  /** By how much, to the right and down. */
  moveFloatingWindow: request<void>()(amountOrZero, amountOrZero),
  onGlobalMousePosition: event<{ x: number; y: number }>(),
  /** For the window that asks. */
  windowSelfControl: request<{ ok: boolean; isMaximized?: boolean }>()(oneOf('minimize', 'maximize', 'close')),
  onWindowMaximized: event<boolean>(),
  /** Whether anybody can see the window that gets this. */
  onWindowShown: event<boolean>(),
  onNavSwitchTo: event<AppView>(),
}
