import {
  commandWithoutKeys,
  compareNames,
  DAY_MS,
  folderKey,
  type ReportUnit,
  type TermPresetGroup,
} from '@kelvaron/shared'
import type { Session } from './sessions.ts'
import { projectName, unitKey } from './stats-shared.ts'

/** The user's own groups of saved terminals, which sort the projects too. */
export interface PresetGroups {
  readonly names: readonly string[]
  /** By the folder and the agent of the terminals in them. */
  readonly byPreset: ReadonlyMap<string, string>
}

export const NO_GROUPS: PresetGroups = { names: [], byPreset: new Map() }

export function presetGroupsOf(groups: readonly TermPresetGroup[]): PresetGroups {
  const byPreset = new Map<string, string>()
  const names: string[] = []
  for (const group of groups) {
    const name = group.name.trim()
    if (!name) continue
    names.push(name)
    for (const { cwd, cliCmd } of group.sessions ?? []) {
      const key = cwd && cliCmd && presetKey(cwd, cliCmd)
      if (key && !byPreset.has(key)) byPreset.set(key, name)
    }
  }
  return { names, byPreset }
}

function presetKey(cwd: string, cliCmd: string): string {
  return `${folderKey(cwd)}|${commandWithoutKeys(cliCmd).trim().toLowerCase()}`
}

export interface Project {
  readonly key: string
  readonly unit: ReportUnit
  readonly name: string
  /** What its last terminal was called. */
  readonly label: string
  readonly days: number
}

export interface ProjectGroup {
  readonly name: string
  readonly projects: readonly Project[]
}

const OTHERS = '其它'

export function groupProjects(
  units: readonly ReportUnit[],
  sessions: readonly Session[],
  presets: PresetGroups,
): readonly ProjectGroup[] {
  const known = whatSessionsSay(sessions)
  const groups = new Map<string, Project[]>()
  for (const unit of units) {
    const key = unitKey(unit)
    const said = known.get(key)
    const preset = presets.byPreset.get(presetKey(unit.cwd, unit.cliCmd))
    const group = said?.groupName || unit.groupName.trim() || preset || OTHERS
    const project = {
      key,
      unit,
      name: projectName(unit, units),
      label: said?.label || unit.label.trim(),
      days: said?.days.size || daysBetween(unit),
    }
    groups.set(group, [...(groups.get(group) ?? []), project])
  }
  const place = (name: string) => {
    if (name === OTHERS) return Number.POSITIVE_INFINITY
    const at = presets.names.indexOf(name)
    return at < 0 ? presets.names.length : at
  }
  return [...groups]
    .map(([name, projects]) => ({ name, projects }))
    .sort((a, b) => {
      const [first, second] = [place(a.name), place(b.name)]
      return first === second ? compareNames(a.name, b.name) : first - second
    })
}

/** The newest group and label of each project, and the days on which it was worked on. */
function whatSessionsSay(sessions: readonly Session[]) {
  const known = new Map<string, { groupName: string; label: string; days: Set<string> }>()
  for (const { unit, groupName, label, day } of sessions) {
    let said = known.get(unit)
    if (!said) {
      said = { groupName, label, days: new Set() }
      known.set(unit, said)
    }
    said.groupName ||= groupName
    said.label ||= label
    if (day) said.days.add(day)
  }
  return known
}

/** From the first to the last day, for a project that none of the loaded sessions belongs to. */
function daysBetween({ firstAt, lastAt }: ReportUnit): number {
  return firstAt > 0 && lastAt >= firstAt ? Math.round((lastAt - firstAt) / DAY_MS) + 1 : 0
}
