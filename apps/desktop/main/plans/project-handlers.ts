import { commandWithoutKeys, type PhoneHandlers } from '@kelvaron/shared'
import type { Handlers } from '../host/handlers.ts'
import type { TermPresetStore } from '../terminals/term-preset-store.ts'
import type { ProjectStore } from './project-store.ts'
import { type ProjectViewDeps, projectSessions } from './project-view.ts'

interface ProjectLists {
  readonly projects: ProjectStore
  readonly presets: TermPresetStore
}

export function phoneProjectHandlers({ projects, presets }: ProjectLists): PhoneHandlers<'projects'> {
  return {
    'preset:list': () => ({
      groups: presets.termPresetGroupsGet().map(({ sessions, ...group }) => ({
        ...group,
        sessions: sessions?.map((preset) => ({
          ...preset,
          command: preset.command && commandWithoutKeys(preset.command),
          cliCmd: preset.cliCmd && commandWithoutKeys(preset.cliCmd),
        })),
      })),
      serverTime: new Date().toISOString(),
    }),
    'project:list': () => ({
      projects: projects.projectList().map((project) => ({
        ...project,
        defaultCli: commandWithoutKeys(project.defaultCli),
        presets: project.presets.map((preset) => ({ ...preset, cliCmd: commandWithoutKeys(preset.cliCmd) })),
      })),
      serverTime: new Date().toISOString(),
    }),
  }
}

export function projectHandlers(
  deps: Pick<ProjectViewDeps, 'terminals' | 'queue'> & ProjectLists,
): Handlers<'projects'> {
  const { projects, presets } = deps
  return {
    presetList: () => ({ groups: presets.termPresetGroupsGet(), serverTime: new Date().toISOString() }),
    presetReplace: (groups) => {
      presets.termPresetGroupsReplace(groups)
      projects.followPresets(groups)
      return true
    },
    projectList: () => ({ projects: projects.projectList(), serverTime: new Date().toISOString() }),
    projectSessions: () => projectSessions({ ...deps, presetGroups: () => presets.termPresetGroupsGet() }),
    projectCreate: ({ root, name = '', defaultCli = '' }) => {
      const project = projects.projectCreate({ root, name: name.trim(), defaultCli: defaultCli.trim() })
      return project ? { ok: true, project } : { ok: false, error: '需要项目目录' }
    },
    projectUpdate: (id, patch) => {
      const project = projects.projectUpdate(id, patch)
      return project ? { ok: true, project } : { ok: false, error: '项目不存在' }
    },
    projectRemove: (id) => ({ ok: projects.projectRemove(id) }),
  }
}
