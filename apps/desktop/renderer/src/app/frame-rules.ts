import { APP_VIEWS, type AppView, type PaneInfo, type TaskWindowSessions } from '@kelvaron/shared'

/** What a press in the rail or a pushed change of view leads to: settings and models close again on a second press. */
export function nextView(shown: AppView, chosen: unknown): AppView {
  const view = APP_VIEWS.find((name) => name === chosen)
  if (!view) return shown
  return view === shown && (view === 'settings' || view === 'model') ? 'terminal' : view
}

/** The agent terminal that the task panel opens with, or none. */
export function taskPanelTarget(
  answer: TaskWindowSessions | undefined,
): { sessionId: string; paneInfo?: PaneInfo } | null {
  const sessions = answer?.sessions ?? []
  const session =
    sessions.find((entry) => entry.sessionId === answer?.active) ??
    sessions.find((entry) => entry.sessionId === answer?.current) ??
    sessions[0]
  if (!session) return null
  const { sessionId, cliCmd } = session
  return cliCmd ? { sessionId, paneInfo: { cwd: '', cliCmd } } : { sessionId }
}
