import './settings.css'
import type { CSSProperties } from 'react'
import { THEMES } from '../base/theme-manager.ts'
import { type ChoiceProps, Segment, Tabs } from '../widgets/Choice.tsx'
import { TitlebarTools, type ViewProps } from '../widgets/FrameView.tsx'
import { Icon, type IconName } from '../widgets/Icon.tsx'
import { PetCards } from './PetCards.tsx'
import { PhoneAppCard } from './PhoneAppCard.tsx'
import { usePreferences } from './use-preferences.ts'
import { Wallpapers } from './Wallpapers.tsx'

/** What the user decides for this computer: windows, pet and looks. Built anew each time it is shown. */
export function SettingsPanel({ appearance }: Pick<ViewProps, 'appearance'>) {
  const [preferences, change] = usePreferences()

  return (
    <div className="sheet scroll">
      <TitlebarTools>
        <Tabs
          label="设置"
          look="segment"
          value="general"
          choices={[{ value: 'general', label: '基础', icon: 'settings' }]}
          onChange={() => {}}
        />
      </TitlebarTools>
      <div className="page page--form">
        <section>
          <header className="group__head">
            <h2>页面设置</h2>
          </header>
          <div className="card">
            <Setting
              icon="close"
              label="关闭窗口"
              value={preferences['ui.closeBehavior']}
              choices={[
                { value: 'minimize', label: '最小化到托盘' },
                { value: 'quit', label: '退出应用' },
              ]}
              onChange={(value) => change('ui.closeBehavior', value)}
            />
            <Setting
              icon="panel-tasks"
              label="编程任务面板"
              title="主面板最小化或收进托盘时，编程任务面板是否跟着一起隐藏"
              value={preferences['ui.taskqFollowMain']}
              choices={[
                { value: 'true', label: '跟随主面板' },
                { value: 'false', label: '保持独立' },
              ]}
              onChange={(value) => change('ui.taskqFollowMain', value)}
            />
            <Setting
              icon="agent"
              label="悬浮宠物"
              value={preferences['ui.showFloatingPet']}
              choices={[
                { value: 'true', label: '显示' },
                { value: 'false', label: '隐藏' },
              ]}
              onChange={(value) => change('ui.showFloatingPet', value)}
            />
          </div>
          <PhoneAppCard />
        </section>
        <section className="group">
          <header className="group__head">
            <h2>宠物样式</h2>
          </header>
          <PetCards value={preferences['ui.petKind']} onChange={(kind) => change('ui.petKind', kind)} />
        </section>
        <section className="group">
          <header className="group__head">
            <h2>外观</h2>
          </header>
          <div className="tiles">
            {THEMES.map(({ id, label, family, tokens }) => (
              <button
                key={id}
                type="button"
                className="tile"
                aria-pressed={id === appearance.themeId}
                onClick={() => appearance.changeTheme(id)}
              >
                <span className="mini" style={{ '--m-bg': tokens.bg, '--m-surface': tokens.surface } as CSSProperties}>
                  <i style={{ background: tokens.accent }} />
                  <i style={{ background: tokens.surface, boxShadow: `0 0 0 1px ${tokens.border}` }} />
                  <i style={{ background: tokens.accent2 }} />
                </span>
                {label}
                <small>{family === 'dark' ? '暗色系' : '亮色系'}</small>
              </button>
            ))}
          </div>
          <Wallpapers appearance={appearance} />
        </section>
      </div>
    </div>
  )
}

interface SettingProps<Value extends string> extends ChoiceProps<Value> {
  readonly icon: IconName
  readonly title?: string
}

function Setting<Value extends string>({ icon, title, ...choice }: SettingProps<Value>) {
  return (
    <div className="setting" title={title}>
      <Icon name={icon} />
      <span className="grow">{choice.label}</span>
      <Segment {...choice} />
    </div>
  )
}
