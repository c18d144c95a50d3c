import type { DeployTarget } from '@kelvaron/shared'

interface TargetGroup {
  /** Empty for those without a group, which come last. */
  readonly group: string
  readonly members: readonly DeployTarget[]
}

/** In the order in which each group's first target stands. */
export function groupTargets(targets: readonly DeployTarget[]): readonly TargetGroup[] {
  const groups = Map.groupBy(targets, ({ group }) => group?.trim() ?? '')
  const entries = [...groups].map(([group, members]) => ({ group, members }))
  return [...entries.filter(({ group }) => group), ...entries.filter(({ group }) => !group)]
}

/** What the editor offers, in the order in which they were first used. */
export function groupNames(targets: readonly DeployTarget[]): string[] {
  return groupTargets(targets).flatMap(({ group }) => group || [])
}
