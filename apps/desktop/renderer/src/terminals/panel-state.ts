import { type CliIdleState, cliKeyFromCommand, type PresetGroup } from '@kelvaron/shared'
import type { PresetUses } from '../presets/preset-freq.ts'
import type { TerminalStatus } from '../widgets/StatusDot.tsx'
import { type GridSize, type PaneRecord, selectionAfter, visiblePanes } from './panes.ts'

/** What is known of an agent, and how a session ended. */
export type AgentState = CliIdleState | 'timeout' | 'exited'

export interface PanelState {
  /** Until then nobody knows whether there are terminals. */
  readonly isListed: boolean
  readonly panes: readonly PaneRecord[]
  /** Empty without panes. */
  readonly selectedId: string
  /** The terminal that has the keyboard, or gets it back when the user returns to the terminals. */
  readonly focusId: string
  /** Grows whenever that terminal is to take the keyboard again. */
  readonly focusTurn: number
  readonly gridSize: GridSize
  /** Terminals with output just now. */
  readonly printing: ReadonlySet<string>
  readonly agentStates: ReadonlyMap<string, AgentState>
  /** Terminals whose agent has a question for the user. */
  readonly asking: ReadonlySet<string>
  /** Terminals whose agent has ended, or never started: only their shell is there. */
  readonly bare: ReadonlySet<string>
  /** Terminals that restart with a changed provider once they are idle. */
  readonly refreshing: ReadonlySet<string>
  /** What the user wants to close although agents are at work in it. */
  readonly closing?: { readonly sessionIds: readonly string[]; readonly atWork: readonly string[] } | undefined
  readonly presets: readonly PresetGroup[]
  readonly presetsLoaded: boolean
  readonly presetUses: PresetUses
}

/** The panel's state for those who look after a part of it. */
export interface PanelAccess {
  state(): PanelState
  set(change: Partial<PanelState>): void
}

export function isPaneBusy(state: PanelState, { sessionId, kind }: PaneRecord): boolean {
  const agent = kind === 'cli' ? state.agentStates.get(sessionId) : undefined
  return agent && agent !== 'unknown' ? agent === 'busy' : state.printing.has(sessionId)
}

export function statusOf(state: PanelState, pane: PaneRecord): TerminalStatus {
  const agent = state.agentStates.get(pane.sessionId)
  if (agent === 'timeout') return 'timeout'
  if (agent === 'exited') return 'ended'
  if (state.asking.has(pane.sessionId)) return 'asking'
  if (isPaneBusy(state, pane)) return 'busy'
  if (state.bare.has(pane.sessionId)) return 'ended'
  // of other programs nobody learns when they are ready
  const isAgent = pane.kind === 'cli' && cliKeyFromCommand(pane.meta?.cmd ?? '') !== undefined
  return isAgent && agent === 'unknown' ? 'starting' : 'idle'
}

/** The set without the value; the same set when it has none. */
export function without<Value>(set: ReadonlySet<Value>, value: Value): ReadonlySet<Value> {
  return set.has(value) ? new Set([...set].filter((other) => other !== value)) : set
}

/** Tasks and keys go to the selected terminal, so it must be one that can be seen. */
export function withSelectionShown(state: PanelState): PanelState {
  const visible = visiblePanes(state.panes, state.gridSize, state.selectedId)
  const [first] = visible
  if (!first || visible.includes(state.selectedId)) return state
  return { ...state, selectedId: first, focusId: first }
}

/** What is known of a terminal goes with its pane. */
export function withPanes(before: PanelState, next: PanelState): PanelState {
  const live = new Set(next.panes.map((pane) => pane.sessionId))
  const gone = before.panes.filter((pane) => !live.has(pane.sessionId)).map((pane) => pane.sessionId)
  const selectedId = selectionAfter(before.panes, next.panes, next.selectedId)
  const focusId = selectedId === next.selectedId ? next.focusId : selectedId
  if (gone.length === 0) return { ...next, selectedId, focusId }
  const stays = (sessionId: string) => !gone.includes(sessionId)
  return {
    ...next,
    selectedId,
    focusId,
    printing: new Set([...next.printing].filter(stays)),
    asking: new Set([...next.asking].filter(stays)),
    bare: new Set([...next.bare].filter(stays)),
    refreshing: new Set([...next.refreshing].filter(stays)),
    agentStates: new Map([...next.agentStates].filter(([sessionId]) => stays(sessionId))),
  }
}
