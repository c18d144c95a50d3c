import { type TermPresetGroup, termPresetGroup } from '../presets.ts'
import { type ProjectRecord, projectInput, projectPatch } from '../projects.ts'
import { listOf, text } from '../readers.ts'
import { type Outcome, request } from './rows.ts'

interface ProjectAnswer extends Outcome {
  readonly project?: ProjectRecord
}

/** The saved terminals, and the projects that follow from them. */
export const projectRows = {
  presetList: request<{ groups: readonly TermPresetGroup[]; serverTime: string }>()(),
  presetReplace: request<boolean>()(listOf(termPresetGroup)),
  projectList: request<{ projects: readonly ProjectRecord[]; serverTime: string }>()(),
  projectCreate: request<ProjectAnswer>()(projectInput),
  projectUpdate: request<ProjectAnswer>()(text, projectPatch),
  projectRemove: request<Outcome>()(text),
}
