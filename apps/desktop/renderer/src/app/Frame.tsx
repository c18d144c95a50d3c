import type { AppView, AuthUser } from '@kelvaron/shared'
import { lazy, type ReactNode, useEffect, useState } from 'react'
import { callBridge, useBridgeEvent } from '../base/bridge.ts'
import type { Appearance } from '../base/use-appearance.ts'
import { FrameView } from '../widgets/FrameView.tsx'
import { ComingView } from './ComingView.tsx'
import { nextView } from './frame-rules.ts'
import { Sidebar } from './Sidebar.tsx'
import { WindowButtons } from './WindowButtons.tsx'

const TerminalPanel = lazy(async () => ({ default: (await import('../terminal/TerminalPanel.tsx')).TerminalPanel }))
const SettingsPanel = lazy(async () => ({ default: (await import('../settings/SettingsPanel.tsx')).SettingsPanel }))

const TITLES: Readonly<Record<AppView, string>> = {
  report: '统计',
  terminal: '编程',
  schedule: '定时任务',
  deploy: '发布',
  model: '模型',
  settings: '设置',
}

/** Views with so many tools in the title bar that a narrow window gives them a line of their own. */
const FULL_TITLEBAR: readonly AppView[] = ['terminal', 'model', 'report']

interface FrameProps {
  readonly appearance: Appearance
  readonly user: AuthUser | null
}

/** The main window after the login: rail, title bar and the views. */
export function Frame({ appearance, user }: FrameProps) {
  const [view, setView] = useState<AppView>('terminal')
  const [opened, setOpened] = useState<readonly AppView[]>(['terminal'])
  const [titlebar, setTitlebar] = useState<HTMLElement | null>(null)
  const [terminalActive, setTerminalActive] = useState(false)
  const [deployActive, setDeployActive] = useState(false)

  const choose = (chosen: unknown) => setView((shown) => nextView(shown, chosen))
  useBridgeEvent('onNavSwitchTo', choose)
  useBridgeEvent('onDeployActive', (activity) => setDeployActive(activity.count > 0))
  useEffect(() => {
    void callBridge('deployActiveGet').then((activity) => setDeployActive((activity?.count ?? 0) > 0))
  }, [])

  // A view is built when it is first shown and then kept, so that the first one stands at once.
  if (!opened.includes(view)) setOpened([...opened, view])

  const screens: Readonly<Record<AppView, () => ReactNode>> = {
    terminal: () => (
      <TerminalPanel onActiveChange={setTerminalActive} onConvertToSchedule={() => setView('schedule')} />
    ),
    report: () => <ComingView />,
    schedule: () => <ComingView />,
    deploy: () => <ComingView />,
    model: () => <ComingView />,
    settings: () => <SettingsPanel appearance={appearance} />,
  }

  return (
    <div className="frame">
      <Sidebar
        activeView={view}
        onViewChange={choose}
        terminalActive={terminalActive}
        deployActive={deployActive}
        user={user}
      />
      <div className="main">
        <header className={FULL_TITLEBAR.includes(view) ? 'titlebar titlebar--full' : 'titlebar'}>
          <h1 className="titlebar__title">{TITLES[view]}</h1>
          <div className="titlebar__slots" ref={setTitlebar} />
          <WindowButtons />
        </header>
        {opened
          .filter((name) => name !== 'settings' || view === 'settings')
          .map((name) => (
            <FrameView key={name} shown={name === view} titlebar={titlebar}>
              {screens[name]()}
            </FrameView>
          ))}
      </div>
    </div>
  )
}
