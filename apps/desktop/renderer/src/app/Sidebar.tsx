import type { AppView, AuthUser } from '@kelvaron/shared'
import { useEffect, useState } from 'react'
import { callBridge } from '../base/bridge.ts'
import { Icon, type IconName } from '../widgets/Icon.tsx'
import { Menu, MenuItem, useMenu } from '../widgets/Menu.tsx'
import { DeviceSettingsDialog } from './DeviceSettingsDialog.tsx'

const ITEMS: readonly { readonly view: AppView; readonly title: string; readonly icon: IconName }[] = [
  { view: 'terminal', title: '编程', icon: 'terminal' },
  { view: 'schedule', title: '任务', icon: 'schedule' },
  { view: 'deploy', title: '发布', icon: 'deploy' },
  { view: 'report', title: '统计', icon: 'stats' },
  { view: 'model', title: '模型', icon: 'model' },
  { view: 'settings', title: '设置', icon: 'settings' },
]

interface SidebarProps {
  readonly activeView: AppView
  readonly onViewChange: (view: AppView) => void
  readonly terminalActive: boolean
  readonly deployActive: boolean
  readonly user: AuthUser | null
}

/** The rail at the left edge: the views, and at its end what concerns window, computer and account. */
export function Sidebar({ activeView, onViewChange, terminalActive, deployActive, user }: SidebarProps) {
  const more = useMenu()
  const [deviceOpen, setDeviceOpen] = useState(false)
  const [version, setVersion] = useState('')

  useEffect(() => {
    void callBridge('appVersion').then((answer) => setVersion(answer ?? ''))
  }, [])

  async function logout() {
    await callBridge('authLogout')
    location.reload()
  }

  return (
    <nav className="rail" aria-label="Pelora">
      <img className="rail__logo" src="./logo.png" alt="Pelora" title="Pelora" draggable={false} />
      {ITEMS.map(({ view, title, icon }) => {
        const name = view === 'deploy' && deployActive ? '发布（发布中…）' : title
        return (
          <button
            key={view}
            type="button"
            title={name}
            aria-label={name}
            aria-current={view === activeView ? 'page' : undefined}
            onClick={() => onViewChange(view)}
          >
            <Icon name={icon} size={20} />
            {view === 'terminal' && terminalActive ? <span className="rail__mark" /> : null}
            {view === 'deploy' && deployActive ? <span className="rail__mark rail__mark--busy" /> : null}
          </button>
        )
      })}
      <button type="button" className="rail__end" title="更多" aria-label="更多" {...more.button}>
        <Icon name="more" size={20} />
      </button>
      {more.open ? (
        <Menu label="更多" side="right" {...more.menu}>
          <MenuItem icon="minimize" onSelect={() => callBridge('hideMainWindow')}>
            最小化
          </MenuItem>
          <hr />
          <MenuItem icon="info">关于Pelora v{version || '…'}</MenuItem>
          <MenuItem icon="laptop" onSelect={() => setDeviceOpen(true)}>
            本机设置
          </MenuItem>
          <MenuItem icon="chat">意见反馈</MenuItem>
          <hr />
          <MenuItem icon="logout" danger onSelect={logout}>
            退出登录
          </MenuItem>
        </Menu>
      ) : null}
      {deviceOpen ? <DeviceSettingsDialog user={user} onClose={() => setDeviceOpen(false)} /> : null}
    </nav>
  )
}
