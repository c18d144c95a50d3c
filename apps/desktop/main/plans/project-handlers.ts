import type { BridgeHandlers } from '@kelvaron/shared'
import type { HostWindow } from '../host/host.ts'
import type { TermPresetStore } from '../terminals/term-preset-store.ts'
import type { ProjectStore } from './project-store.ts'

type ProjectMethod =
  'presetList' | 'presetReplace' | 'projectList' | 'projectCreate' | 'projectUpdate' | 'projectRemove'

export function projectHandlers(
  projects: ProjectStore,
  presets: TermPresetStore,
): Pick<BridgeHandlers<HostWindow>, ProjectMethod> {
  return {
    presetList: () => ({ groups: presets.termPresetGroupsGet(), serverTime: new Date().toISOString() }),
    presetReplace: ({ groups }) => {
      presets.termPresetGroupsReplace(groups)
      projects.followPresets(groups)
      return true
    },
    projectList: () => ({ projects: projects.projectList(), serverTime: new Date().toISOString() }),
    projectCreate: (input) => {
      const { root, name, defaultCli } = input ?? {}
      const project = projects.projectCreate({
        root: String(root ?? ''),
        name: String(name ?? '').trim(),
        defaultCli: String(defaultCli ?? '').trim(),
      })
      return project ? { ok: true, project } : { ok: false, error: '需要项目目录' }
    },
    projectUpdate: ({ id, patch }) => {
      const project = projects.projectUpdate(String(id ?? ''), patch ?? {})
      return project ? { ok: true, project } : { ok: false, error: '项目不存在' }
    },
    projectRemove: ({ id }) => ({ ok: projects.projectRemove(String(id ?? '')) }),
  }
}
