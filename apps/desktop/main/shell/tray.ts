import type { Host, HostTray } from '../host/host.ts'

interface TrayActions {
  openMain(): void
  showPet(): void
  hideMain(): void
  quit(): void
}

/** The handle that is always there while the application runs. Nothing on a desktop without a tray. */
export function createTray(host: Host, icon: string, actions: TrayActions): HostTray | undefined {
  return host.createTray({
    icon,
    tooltip: 'Pelora',
    onClick: actions.openMain,
    menu: [
      { label: '打开Pelora', onClick: actions.openMain },
      { label: '显示悬浮图标', onClick: actions.showPet },
      { label: '隐藏主面板', onClick: actions.hideMain },
      'separator',
      { label: '退出', onClick: actions.quit },
    ],
  })
}
