import './settings.css'
import { type SettingName, type SettingValue, settingValue } from '@kelvaron/shared'
import { type CSSProperties, use, useState } from 'react'
import { callBridge } from '../base/bridge.ts'
import { useSetting } from '../base/settings.ts'
import { THEMES } from '../base/theme-manager.ts'
import { UpdateSection } from '../updates/UpdateSection.tsx'
import { Segment, Tabs } from '../widgets/Choice.tsx'
import { TitlebarTools, type ViewProps } from '../widgets/FrameView.tsx'
import { Icon, type IconName } from '../widgets/Icon.tsx'
import { isAdministrator } from './administrators.ts'
import { PetCards } from './PetCards.tsx'
import { PhoneAppCard } from './PhoneAppCard.tsx'
import { Wallpapers } from './Wallpapers.tsx'

const GENERAL = { value: 'general', label: '基础', icon: 'settings' } as const
const UPDATE = { value: 'update', label: '更新', icon: 'download' } as const

/** Asked once, and known before the settings are drawn. */
const trayAnswer = callBridge('hasTray')

/** Built anew each time it is shown. */
export function SettingsPanel({ appearance, user }: Pick<ViewProps, 'appearance' | 'user'>) {
  const [chosen, setTab] = useState<'general' | 'update'>('general')
  const mayPublish = isAdministrator(user)
  const tab = mayPublish ? chosen : 'general'
  return (
    <>
      <TitlebarTools>
        <Tabs
          label="设置"
          look="segment"
          value={tab}
          choices={mayPublish ? [GENERAL, UPDATE] : [GENERAL]}
          onChange={setTab}
        />
      </TitlebarTools>
      {tab === 'update' ? <UpdateSection /> : <GeneralSettings appearance={appearance} />}
    </>
  )
}

/** What the user decides for this computer: windows, pet and looks. */
function GeneralSettings({ appearance }: Pick<ViewProps, 'appearance'>) {
  const [petKind, choosePet] = useSetting('ui.petKind')
  const hasTray = use(trayAnswer) ?? true

  return (
    <div className="sheet scroll">
      <div className="page page--form">
        <section>
          <header className="group__head">
            <h2>页面设置</h2>
          </header>
          <div className="card">
            <Setting
              name="ui.closeBehavior"
              icon="close"
              label="关闭窗口"
              choices={[
                ['minimize', hasTray ? '最小化到托盘' : '最小化'],
                ['quit', '退出应用'],
              ]}
            />
            <Setting
              name="ui.taskqFollowMain"
              icon="panel-tasks"
              label="编程任务面板"
              title="主面板最小化或收进托盘时，编程任务面板是否跟着一起隐藏"
              choices={[
                [true, '跟随主面板'],
                [false, '保持独立'],
              ]}
            />
            <Setting
              name="ui.showFloatingPet"
              icon="agent"
              label="悬浮宠物"
              choices={[
                [true, '显示'],
                [false, '隐藏'],
              ]}
            />
          </div>
          <PhoneAppCard />
        </section>
        <section className="group">
          <header className="group__head">
            <h2>宠物样式</h2>
          </header>
          <PetCards value={petKind} onChange={choosePet} />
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

interface SettingProps<Name extends SettingName> {
  readonly name: Name
  readonly icon: IconName
  readonly label: string
  readonly title?: string
  readonly choices: readonly (readonly [value: SettingValue<Name>, label: string])[]
}

/** One stored choice. */
function Setting<Name extends SettingName>({ name, icon, label, title, choices }: SettingProps<Name>) {
  const [value, choose] = useSetting(name)
  return (
    <div className="setting" title={title}>
      <Icon name={icon} />
      <span className="grow">{label}</span>
      <Segment
        label={label}
        value={String(value)}
        choices={choices.map(([choice, text]) => ({ value: String(choice), label: text }))}
        onChange={(text) => choose(settingValue(name, text))}
      />
    </div>
  )
}
