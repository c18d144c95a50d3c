import { amount, flag, listOf, maybe, tableOf, text } from '../readers.ts'
import {
  type PermMode,
  permMode,
  type TerminalCreated,
  type TerminalSessionInfo,
  type TerminalSpawnAnswer,
  terminalSpawnOptions,
} from '../terminals.ts'
import { event, message, type Outcome, request } from './rows.ts'

const sessionId = text

export const terminalRows = {
  shellSpawn: request<TerminalSpawnAnswer>()(text, maybe(terminalSpawnOptions)),
  shellReplayTape: request<string | null>()(sessionId),
  shellList: request<{ sessions: readonly TerminalSessionInfo[] }>()(),
  shellStdin: request<Outcome>()(sessionId, text),
  /** Columns, then rows. */
  shellResize: request<Outcome>()(sessionId, amount, amount),
  shellRename: request<Outcome>()(sessionId, text),
  shellSetGroup: request<Outcome>()(sessionId, text),
  /** The preset, then the project. */
  shellSetProject: request<Outcome>()(sessionId, maybe(text), maybe(text)),
  shellReorder: request<Outcome>()(listOf(sessionId)),
  shellPermMode: request<Outcome>()(sessionId, permMode),
  shellSetDoneNotify: request<Outcome>()(sessionId, maybe(flag)),
  /** In milliseconds; 0: never closed for idleness. */
  shellSetIdleTimeout: request<Outcome>()(sessionId, amount),
  shellKill: request<Outcome>()(sessionId),
  shellOpenFolder: request<Outcome>()(text),
  shellOpenExternal: request<Outcome>()(text),
  pickDirectory: request<{ path: string }>()(),
  safeEncrypt: request<{ data: string }>()(text),
  /** The preset of each terminal that has one. */
  syncTermPresetBinds: message(tableOf(text)),
  onShellResized: event<{ sessionId: string; cols: number; rows: number }>(),
  onShellPermChanged: event<{ sessionId: string; permMode: PermMode }>(),
  onShellStdout: event<{ sessionId: string; data: string }>(),
  onShellExit: event<{ sessionId: string; code: number; timeout?: boolean }>(),
  onShellKilled: event<{ sessionId: string }>(),
  onShellCreated: event<TerminalCreated>(),
  onShellRenamed: event<{ sessionId: string; label: string }>(),
  onShellTaskSummary: event<{ sessionId: string; summary: string }>(),
  /** Its user has started its agent anew from the shell. */
  onShellProviderChanged: event<Pick<TerminalCreated, 'sessionId' | 'providerId' | 'effectiveProviderId'>>(),
}
