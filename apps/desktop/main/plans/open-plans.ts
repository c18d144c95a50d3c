import type { SettingAccess } from '../kit/setting-access.ts'
import type { TermPresetStore } from '../terminals/term-preset-store.ts'
import { projectHandlers } from './project-handlers.ts'
import { ProjectStore } from './project-store.ts'

/** The user's projects. */
export function openPlans(options: {
  readonly file: string
  readonly settings: SettingAccess
  readonly presets: TermPresetStore
  readonly getDeviceId: () => string
}) {
  const { file, settings, presets, getDeviceId } = options
  const projects = new ProjectStore({ file, settings, getDeviceId })
  projects.migrateProjectsFromPresets(() => presets.termPresetGroupsGet())
  return { projects, handlers: projectHandlers(projects, presets), dispose: () => projects.flush() }
}
