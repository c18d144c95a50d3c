import {
  type CliIdleState,
  type CliKind,
  cliKeyFromCommand,
  DEFAULT_IDLE_TIMEOUT_MS,
  hasOwnProvider,
  nameInPath,
  type OpenRequest,
  type TerminalCreated,
  type TerminalSessionInfo,
  type TerminalSpawnAnswer,
  type TerminalSpawnOptions,
} from '@kelvaron/shared'
import type { TerminalStatus } from '../widgets/StatusDot.tsx'

/**
 * One terminal of the panel, and all that the page knows of it. The order of the records is that of the tabs and of the
 * grid's cells.
 */
export interface PaneRecord extends Omit<TerminalCreated, 'label' | 'cols' | 'rows'> {
  readonly label?: string
  readonly cols?: number
  readonly rows?: number
  /** The width that this window gave it; another one was given by a phone. */
  readonly ownCols?: number
  /** How it was opened, as long as this page lives. */
  readonly request?: OpenRequest
  /** What the terminal is working on, in a few words. */
  readonly summary?: string
  readonly gridExcluded?: boolean
  /** What is known of its agent, or how its session has ended. */
  readonly agentState?: CliIdleState | 'timeout' | 'exited'
  /** It has printed something just now. */
  readonly isPrinting?: boolean
  /** Its agent has a question for the user. */
  readonly isAsking?: boolean
  /** Its agent has ended, or never started: only its shell is there. */
  readonly isGone?: boolean
  /** Restarts with a changed provider once it is idle. */
  readonly configPending?: boolean
  /** The end of its session doesn't take it away. */
  readonly isRestarting?: boolean
  /** Among the uses of its preset. */
  readonly isCounted?: boolean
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

export function findPane(panes: readonly PaneRecord[], sessionId: string): PaneRecord | undefined {
  return panes.find((pane) => pane.sessionId === sessionId)
}

/** Appends the pane, unless its terminal has one. */
export function addPane(panes: readonly PaneRecord[], pane: PaneRecord): readonly PaneRecord[] {
  return findPane(panes, pane.sessionId) ? panes : [...panes, pane]
}

/** The same list when nothing changes. */
export function changePane(
  panes: readonly PaneRecord[],
  sessionId: string,
  change: Partial<PaneRecord>,
): readonly PaneRecord[] {
  const pane = findPane(panes, sessionId)
  const names = Object.keys(change) as (keyof PaneRecord)[]
  if (!pane || names.every((name) => pane[name] === change[name])) return panes
  return panes.map((other) => (other === pane ? { ...pane, ...change } : other))
}

/** A restarted terminal, which was appended like any new one, takes the place of the old one. */
export function replacePane(panes: readonly PaneRecord[], oldId: string, freshId: string): readonly PaneRecord[] {
  const [old, fresh] = [findPane(panes, oldId), findPane(panes, freshId)]
  if (!old || !fresh) return panes
  const { summary = old.summary, presetId = old.presetId } = fresh
  const pane = { ...fresh, summary, presetId, gridExcluded: old.gridExcluded }
  return panes.filter((other) => other !== fresh).map((other) => (other === old ? pane : other))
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

export function isPaneBusy({ kind, agentState, isPrinting = false }: PaneRecord): boolean {
  return kind === 'cli' && agentState && agentState !== 'unknown' ? agentState === 'busy' : isPrinting
}

/** Its session is over, by itself or for idleness; the pane stays until its user closes it or opens it again. */
export function hasEnded({ agentState }: PaneRecord): boolean {
  return agentState === 'timeout' || agentState === 'exited'
}

export function statusOf(pane: PaneRecord): TerminalStatus {
  const { kind, meta, agentState, isAsking, isGone } = pane
  if (agentState === 'timeout') return 'timeout'
  if (agentState === 'exited') return 'ended'
  if (isAsking) return 'asking'
  if (isPaneBusy(pane)) return 'busy'
  if (isGone) return 'ended'
  // of other programs nobody learns when they are ready
  const isAgent = kind === 'cli' && cliKeyFromCommand(meta?.cmd ?? '') !== undefined
  return isAgent && agentState === 'unknown' ? 'starting' : 'idle'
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
