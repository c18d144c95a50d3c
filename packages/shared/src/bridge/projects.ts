import { type TermPresetGroup, termPresetGroup } from '../presets.ts'
import {
  type LiveSessionGroupRow,
  type ProjectRecord,
  projectInput,
  projectPatch,
  type SessionGroup,
} from '../projects.ts'
import { listOf, text } from '../readers.ts'
import { type Outcome, request } from './rows.ts'

interface SessionGroupsAnswer {
  readonly groups: readonly SessionGroup<LiveSessionGroupRow>[]
  /** Of all groups. */
  readonly total: number
  readonly serverTime: string
}

interface ProjectAnswer extends Outcome {
  readonly project?: ProjectRecord
}

/** The saved terminals, and the projects that follow from them. */
export const projectRows = {
  presetList: request<{ groups: readonly TermPresetGroup[]; serverTime: string }>()(),
  presetReplace: request<boolean>()(listOf(termPresetGroup)),
  projectList: request<{ projects: readonly ProjectRecord[]; serverTime: string }>()(),
  projectSessions: request<SessionGroupsAnswer>()(),
  projectCreate: request<ProjectAnswer>()(projectInput),
  projectUpdate: request<ProjectAnswer>()(text, projectPatch),
  projectRemove: request<Outcome>()(text),
}
