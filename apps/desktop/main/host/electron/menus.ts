import { app, Menu, type MenuItemConstructorOptions, nativeImage, Tray } from 'electron'
import type { HostTray, TrayOptions } from '../host.ts'

let quitChosen = () => app.quit()

export function onQuitChosen(listener: () => void): void {
  quitChosen = listener
}

/**
 * Electron's own menu, which would be in English, takes keys from the terminals: Ctrl+W, Ctrl+R, Ctrl+Q. Only macOS needs
 * a menu: without one, not even copying works there.
 */
export function replaceDefaultMenu(): void {
  Menu.setApplicationMenu(null)
  if (process.platform !== 'darwin') return
  const menu: MenuItemConstructorOptions[] = [
    {
      label: 'Pelora',
      submenu: [
        { role: 'hide', label: '隐藏 Pelora' },
        { type: 'separator' },
        { label: '退出 Pelora', accelerator: 'Cmd+Q', click: () => quitChosen() },
      ],
    },
    {
      label: '编辑',
      submenu: [
        { role: 'undo', label: '撤销' },
        { role: 'redo', label: '重做' },
        { type: 'separator' },
        { role: 'cut', label: '剪切' },
        { role: 'copy', label: '拷贝' },
        { role: 'paste', label: '粘贴' },
        { role: 'selectAll', label: '全选' },
      ],
    },
  ]
  void app.whenReady().then(() => Menu.setApplicationMenu(Menu.buildFromTemplate(menu)))
}

export function createTray(options: TrayOptions): HostTray {
  const menu = Menu.buildFromTemplate(
    options.menu.map((entry) =>
      entry === 'separator' ? { type: 'separator' } : { label: entry.label, click: () => entry.onClick() },
    ),
  )
  const isMac = process.platform === 'darwin'
  // the menu bar of macOS has room for 16 points; a second file has the pixels of fine displays
  const tray = new Tray(nativeImage.createFromPath(isMac ? options.icon.replace(/\.png$/, '-mac.png') : options.icon))
  tray.setToolTip(options.tooltip)
  tray.on('click', () => options.onClick())
  // macOS opens a menu that was set at every click
  if (isMac) tray.on('right-click', () => tray.popUpContextMenu(menu))
  else tray.setContextMenu(menu)
  return { dispose: () => tray.destroy() }
}
