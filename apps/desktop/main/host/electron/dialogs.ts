import { dirname, join } from 'node:path'
import { app, BrowserWindow, dialog, type FileFilter as ElectronFileFilter } from 'electron'
import { logOf } from '../../kit/log.ts'
import { WindowStateFile } from '../../kit/window-state.ts'
import type { FileFilter, HostDialogs, HostWindow } from '../host.ts'

const log = logOf('Host')

/** Every dialog starts in the folder last used: Electron itself starts each one among the downloads. */
export function createDialogs(): HostDialogs {
  return {
    async openFolder(parent, { title }) {
      const folder = await open(parent, { title, properties: ['openDirectory', 'createDirectory'] })
      if (folder) rememberFolder(folder)
      return folder
    },
    async openFile(parent, { title, filters }) {
      const file = await open(parent, { title, properties: ['openFile'], filters: copyFilters(filters) })
      if (file) rememberFolder(dirname(file))
      return file
    },
    async saveFile(parent, { title, defaultPath = '', filters }) {
      const options = { title, defaultPath: join(lastFolder(), defaultPath), filters: copyFilters(filters) }
      const window = nativeWindow(parent)
      const { filePath } = await (window ? dialog.showSaveDialog(window, options) : dialog.showSaveDialog(options))
      if (filePath) rememberFolder(dirname(filePath))
      return filePath
    },
    error: async (title, text) => dialog.showErrorBox(title, text),
  }
}

async function open(parent: HostWindow | undefined, options: Electron.OpenDialogOptions): Promise<string> {
  const window = nativeWindow(parent)
  const placed = { ...options, defaultPath: lastFolder() }
  const { filePaths } = await (window ? dialog.showOpenDialog(window, placed) : dialog.showOpenDialog(placed))
  return filePaths[0] ?? ''
}

const windowState = () => new WindowStateFile(app.getPath('userData'))

/** Empty before the first dialog: then Electron knows better. */
const lastFolder = () => windowState().readWindowState().dialogFolder ?? ''

function rememberFolder(dialogFolder: string): void {
  try {
    windowState().writeWindowState({ ...windowState().readWindowState(), dialogFolder })
  } catch (error) {
    log.warn('The folder of the dialog is not kept:', error)
  }
}

function nativeWindow(window: HostWindow | undefined): BrowserWindow | undefined {
  return window && !window.isDestroyed() ? (BrowserWindow.fromId(window.id) ?? undefined) : undefined
}

function copyFilters(filters: readonly FileFilter[] = []): ElectronFileFilter[] {
  return filters.map(({ name, extensions }) => ({ name, extensions: [...extensions] }))
}
