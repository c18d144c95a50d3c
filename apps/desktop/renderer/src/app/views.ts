import { type ComponentType, lazy } from 'react'
import type { ViewProps } from '../widgets/FrameView.tsx'
import type { IconName } from '../widgets/Icon.tsx'

interface View<Id extends string> {
  readonly id: Id
  readonly title: string
  /** What the rail calls it, where that is another word. */
  readonly railTitle?: string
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

const terminal = async () => (await import('../terminal/TerminalPanel.tsx')).TerminalPanel
const settings = async () => (await import('../settings/SettingsPanel.tsx')).SettingsPanel
const models = async () => (await import('../models/ModelProvidersSection.tsx')).ModelProvidersSection
const schedule = async () => (await import('../schedule/SchedulePanel.tsx')).SchedulePanel
const deploy = async () => (await import('../deploy/DeployPanel.tsx')).DeployPanel
const report = async () => (await import('../report/ReportPanel.tsx')).ReportPanel

/** The views of the main window in the order of the rail. Rail, title bar and pages are made from this table. */
export const VIEWS = withScreens([
  { id: 'terminal', title: '编程', icon: 'terminal', manyTools: true, load: terminal },
  { id: 'schedule', title: '定时任务', railTitle: '任务', icon: 'schedule', load: schedule },
  { id: 'deploy', title: '发布', icon: 'deploy', startsUnseen: true, load: deploy },
  { id: 'report', title: '统计', icon: 'stats', manyTools: true, load: report },
  { id: 'model', title: '模型', icon: 'model', manyTools: true, closesAgain: true, load: models },
  { id: 'settings', title: '设置', icon: 'settings', closesAgain: true, startsAfresh: true, load: settings },
])

export type ViewId = (typeof VIEWS)[number]['id']

function withScreens<Id extends string>(views: readonly View<Id>[]) {
  return views.map((view) => ({ ...view, Screen: lazy(async () => ({ default: await view.load() })) }))
}
