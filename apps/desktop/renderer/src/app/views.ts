import { APP_VIEWS, type AppView } from '@kelvaron/shared'
import { type ComponentType, lazy } from 'react'
import type { ViewProps } from '../widgets/FrameView.tsx'
import type { IconName } from '../widgets/Icon.tsx'

interface View {
  readonly title: string
  readonly icon: IconName
  /** With so many tools in the title bar that a narrow window gives them a line of their own. */
  readonly manyTools?: boolean
  /** A second press on its button leads back to the terminals. */
  readonly closesAgain?: boolean
  /** Built anew each time it is shown. The others stay as they were left. */
  readonly startsAfresh?: boolean
  /** Built behind the first view, since it hears of work that begins elsewhere. */
  readonly startsUnseen?: boolean
  /** Its screen, fetched when it is first shown. */
  readonly load: () => Promise<ComponentType<ViewProps>>
}

const terminal = async () => (await import('../terminals/TerminalPanel.tsx')).TerminalPanel
const settings = async () => (await import('../settings/SettingsPanel.tsx')).SettingsPanel
const models = async () => (await import('../providers/ModelProvidersSection.tsx')).ModelProvidersSection
const schedule = async () => (await import('../plans/SchedulePanel.tsx')).SchedulePanel
const deploy = async () => (await import('../deploy/DeployPanel.tsx')).DeployPanel
const report = async () => (await import('../reports/ReportPanel.tsx')).ReportPanel

const screens: Readonly<Record<AppView, View>> = {
  terminal: { title: '编程', icon: 'terminal', manyTools: true, load: terminal },
  schedule: { title: '定时任务', icon: 'schedule', load: schedule },
  deploy: { title: '发布', icon: 'deploy', startsUnseen: true, load: deploy },
  report: { title: '统计', icon: 'stats', manyTools: true, load: report },
  model: { title: '模型', icon: 'model', manyTools: true, closesAgain: true, load: models },
  settings: { title: '设置', icon: 'settings', closesAgain: true, startsAfresh: true, load: settings },
}

/** Rail, title bar and pages are made from this table. */
export const VIEWS = APP_VIEWS.map((id) => {
  const view = screens[id]
  return { id, ...view, Screen: lazy(async () => ({ default: await view.load() })) }
})
