import {
  type CliKind,
  cliKeyFromCommand,
  DEFAULT_IDLE_TIMEOUT_MS,
  hasOwnProvider,
  nameInPath,
  type TerminalCreated,
  type TerminalSessionInfo,
  type TerminalSpawnAnswer,
  type TerminalSpawnOptions,
} from '@kelvaron/shared'

/** One terminal of the panel. The order of the records is that of the tabs and of the grid's cells. */
export interface PaneRecord extends Omit<TerminalCreated, 'label' | 'cols' | 'rows'> {
  readonly label?: string
  readonly cols?: number
  readonly rows?: number
  /** What the terminal is working on, in a few words. */
  readonly summary?: string
  readonly gridExcluded?: boolean
}

/** 0: tabs. */
export type GridSize = 0 | 2 | 4 | 6 | 8
export const GRID_SIZES = [2, 4, 6, 8] as const

export function paneFromInfo(
  info: TerminalCreated & Pick<Partial<TerminalSessionInfo>, 'lastTaskSummary'>,
): PaneRecord {
  return { ...info, summary: info.lastTaskSummary }
}

/** For the rare case that a terminal's answer comes before the notice that it was opened. */
export function paneFromAnswer(answer: TerminalSpawnAnswer, request: TerminalSpawnOptions): PaneRecord {
  return {
    sessionId: answer.sessionId,
    cwd: answer.cwd,
    label: request.label ?? answer.label,
    permMode: request.permMode ?? 'confirm',
    idleTimeoutMs: answer.idleTimeoutMs ?? DEFAULT_IDLE_TIMEOUT_MS,
    doneNotify: request.doneNotify !== false,
    kind: request.kind ?? 'local',
    meta: request.meta,
    group: request.group,
    presetId: request.presetId,
    projectId: request.projectId,
    providerId: request.providerId ?? null,
    effectiveProviderId: request.providerId ?? null,
  }
}

/** Appends the pane, unless its terminal has one. */
export function addPane(panes: readonly PaneRecord[], pane: PaneRecord): readonly PaneRecord[] {
  return panes.some(({ sessionId }) => sessionId === pane.sessionId) ? panes : [...panes, pane]
}

export function changePane(
  panes: readonly PaneRecord[],
  sessionId: string,
  change: Partial<PaneRecord>,
): readonly PaneRecord[] {
  return panes.map((pane) => (pane.sessionId === sessionId ? { ...pane, ...change } : pane))
}

/**
 * A restarted terminal takes the place of the old one, whether or not its own pane has already been appended. `at` is
 * where the old one stood, in case it is gone by now.
 */
export function replacePane(
  panes: readonly PaneRecord[],
  old: PaneRecord,
  fresh: PaneRecord,
  at: number,
): readonly PaneRecord[] {
  const appended = panes.find((pane) => pane.sessionId === fresh.sessionId)
  const pane: PaneRecord = {
    ...(appended ?? fresh),
    gridExcluded: old.gridExcluded,
    summary: appended?.summary ?? old.summary,
    presetId: (appended ?? fresh).presetId ?? old.presetId,
  }
  const others = panes.filter(({ sessionId }) => sessionId !== fresh.sessionId)
  const place = others.findIndex(({ sessionId }) => sessionId === old.sessionId)
  return place < 0 ? others.toSpliced(Math.min(at, others.length), 0, pane) : others.with(place, pane)
}

export function movePane(panes: readonly PaneRecord[], from: number, to: number): readonly PaneRecord[] {
  const pane = panes[from]
  return pane && from !== to && panes[to] ? panes.toSpliced(from, 1).toSpliced(to, 0, pane) : panes
}

/** The selection stays with its terminal. Only when that one has gone, the one now in its place takes over. */
export function selectionAfter(
  before: readonly PaneRecord[],
  after: readonly PaneRecord[],
  selectedId: string,
): string {
  if (after.some(({ sessionId }) => sessionId === selectedId)) return selectedId
  const place = Math.max(
    0,
    before.findIndex(({ sessionId }) => sessionId === selectedId),
  )
  return (after[place] ?? after.at(-1))?.sessionId ?? ''
}

/** The terminals that can be seen: the selected one, or as many as the grid has cells. */
export function visiblePanes(panes: readonly PaneRecord[], gridSize: GridSize, selectedId: string): readonly string[] {
  if (gridSize === 0) return selectedId ? [selectedId] : []
  return panes
    .filter((pane) => !pane.gridExcluded)
    .slice(0, gridSize)
    .map((pane) => pane.sessionId)
}

/** The smallest grid that shows all `count` terminals; 0 when a grid makes no sense. */
export function recommendedGrid(count: number): GridSize {
  return count < 2 ? 0 : (GRID_SIZES.find((size) => size >= count) ?? 8)
}

/** The terminal's agent, where it can have a model provider of its own. */
export function agentWithProvider({ kind, meta }: PaneRecord): CliKind | undefined {
  const command = (kind === 'cli' && meta?.cmd) || ''
  return hasOwnProvider(command) ? cliKeyFromCommand(command) : undefined
}

export function paneTitle(pane: Pick<PaneRecord, 'label' | 'cwd'>): string {
  return pane.label || nameInPath(pane.cwd) || pane.cwd
}

/**
 * Where a tab goes that is dragged to `x`: it changes places with a neighbour only once it would still lie under the
 * pointer afterwards, else tabs of different widths would jump to and fro.
 */
export function dragTarget(
  tabs: readonly { readonly left: number; readonly right: number }[],
  from: number,
  x: number,
): number {
  const dragged = tabs[from]
  if (!dragged) return from
  const width = dragged.right - dragged.left
  const over = tabs.findIndex((tab) => x >= tab.left && x < tab.right)
  const target = tabs[over]
  if (!target || over === from) return from
  const willBeUnder = over > from ? x >= target.right - width : x < target.left + width
  return willBeUnder ? over : from
}
