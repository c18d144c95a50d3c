import type { AppView, PaneInfo, TaskWindowSessions } from '@kelvaron/shared'
import { VIEWS } from './views.ts'

/** What a press in the rail or a pushed change of view leads to. */
export function nextView(shown: AppView, chosen: unknown): AppView {
  const view = VIEWS.find(({ id }) => id === chosen)
  if (!view) return shown
  return view.id === shown && view.closesAgain ? 'terminal' : view.id
}

/** The agent terminal that the task panel opens with, or none. */
export function taskPanelTarget(
  answer: TaskWindowSessions | undefined,
): { sessionId: string; paneInfo?: PaneInfo } | null {
  const { active = '', current, sessions = [] } = answer ?? {}
  const find = (id: string | null | undefined) => sessions.find(({ sessionId }) => sessionId === id)
  // a closed terminal is in front, and not in the list
  if (active && !find(active)) return { sessionId: active }
  const session = find(active) ?? find(current) ?? sessions[0]
  if (!session) return null
  const { sessionId, cliCmd } = session
  return cliCmd ? { sessionId, paneInfo: { cwd: '', cliCmd } } : { sessionId }
}
