import {
  collapseSpace,
  folderKey,
  type ScheduledPlan,
  type TermPresetGroup,
  type TermPresetSession,
} from '@kelvaron/shared'
import { typedFolder } from '../kit/typed-folder.ts'

export interface PresetMatch {
  readonly preset: TermPresetSession
  /** The name of its group. */
  readonly group: string
  /** The plan runs in this saved terminal itself, and not only in one that looks like it. */
  readonly isBound: boolean
}

export function normPresetCmd(command: string | null | undefined): string {
  return collapseSpace(command ?? '').toLowerCase()
}

/** The saved terminal of a plan: the chosen one, else the only one with the same folder and command. */
export function matchPlanPreset(
  plan: Pick<ScheduledPlan, 'presetId' | 'cwd' | 'cli'>,
  groups: readonly TermPresetGroup[],
): PresetMatch | undefined {
  const candidates = groups.flatMap(({ name, sessions = [] }) =>
    sessions.filter(({ type }) => type === 'cli').map((preset) => ({ preset, group: name })),
  )
  const chosen = plan.presetId && candidates.find(({ preset }) => preset.id === plan.presetId)
  if (chosen) return { ...chosen, isBound: true }

  const placeOf = (cwd?: string | null) => folderKey(typedFolder(cwd ?? ''))
  const folder = placeOf(plan.cwd)
  const command = normPresetCmd(plan.cli?.cmd)
  if (!folder || !command) return undefined
  const [only, ...others] = candidates.filter(
    ({ preset }) => placeOf(preset.cwd) === folder && normPresetCmd(preset.cliCmd) === command,
  )
  return only && others.length === 0 ? { ...only, isBound: !plan.presetId } : undefined
}
