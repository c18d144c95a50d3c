import type { AppView, AuthUser } from '@kelvaron/shared'
import { useEffect, useState, useSyncExternalStore } from 'react'
import { callBridge } from '../base/bridge.ts'
import type { UpdateOffers } from '../updates/update-offers.ts'
import { ConfirmDialog } from '../widgets/Dialog.tsx'
import { Icon } from '../widgets/Icon.tsx'
import { hasUnsavedForm } from '../widgets/Leaving.tsx'
import { Menu, MenuItem, useMenu } from '../widgets/Menu.tsx'
import { DeviceSettingsDialog } from './DeviceSettingsDialog.tsx'
import { VIEWS } from './views.ts'

interface SidebarProps {
  readonly activeView: AppView
  readonly onViewChange: (view: AppView) => void
  /** Views in which something is open. */
  readonly openViews: readonly AppView[]
  readonly deployActive: boolean
  readonly user: AuthUser | null
  readonly offers: UpdateOffers
}

/** The rail at the left edge: the views, and at its end what concerns window, computer and account. */
export function Sidebar({ activeView, onViewChange, openViews, deployActive, user, offers }: SidebarProps) {
  const more = useMenu()
  const [deviceOpen, setDeviceOpen] = useState(false)
  const [isLeaving, setLeaving] = useState(false)
  const [version, setVersion] = useState('')
  const { isKnown } = useSyncExternalStore(offers.subscribe, offers.state)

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
      {VIEWS.map(({ id, title, icon }) => {
        const isDeploying = id === 'deploy' && deployActive
        const name = isDeploying ? '发布（发布中…）' : title
        return (
          <button
            key={id}
            data-view={id}
            type="button"
            title={name}
            aria-label={name}
            aria-current={id === activeView ? 'page' : undefined}
            onClick={({ detail }) => {
              // the second press of a double click would lead back
              if (detail < 2) onViewChange(id)
            }}
          >
            <Icon name={icon} size={20} />
            {openViews.includes(id) && !isDeploying ? <span className="rail__mark" /> : null}
            {isDeploying ? <span className="rail__mark rail__mark--busy" /> : null}
          </button>
        )
      })}
      <button type="button" className="rail__end" title="更多" aria-label="更多" {...more.button}>
        <Icon name="more" size={20} />
        {isKnown ? <span className="rail__mark rail__mark--new" /> : null}
      </button>
      {more.open ? (
        <Menu label="更多" side="right" {...more.menu}>
          <MenuItem icon="minimize" onSelect={() => callBridge('hideMainWindow')}>
            最小化
          </MenuItem>
          <hr />
          <MenuItem icon="refresh" onSelect={offers.checkNow}>
            检查更新{isKnown ? <span className="menu__mark" title="有新版本" /> : null}
          </MenuItem>
          <MenuItem icon="info">关于Pelora v{version || '…'}</MenuItem>
          <MenuItem icon="laptop" onSelect={() => setDeviceOpen(true)}>
            本机设置
          </MenuItem>
          <MenuItem icon="chat" disabled title="暂未开放">
            意见反馈
          </MenuItem>
          <hr />
          <MenuItem icon="logout" danger onSelect={() => (hasUnsavedForm() ? setLeaving(true) : void logout())}>
            退出登录
          </MenuItem>
        </Menu>
      ) : null}
      {isLeaving ? (
        <ConfirmDialog
          title="退出登录？"
          confirm="退出登录"
          danger
          onConfirm={() => void logout()}
          onClose={() => setLeaving(false)}
        >
          <p>有未保存的修改，退出登录会丢失。</p>
        </ConfirmDialog>
      ) : null}
      {deviceOpen ? <DeviceSettingsDialog user={user} onClose={() => setDeviceOpen(false)} /> : null}
    </nav>
  )
}
