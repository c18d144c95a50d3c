import { appendFileSync, mkdirSync } from 'node:fs'
import { join } from 'node:path'

/** Codex runs the application with this flag and its report as the last argument at the end of each turn. */
export const CODEX_NOTIFY_FLAG = '--kelvaron-codex-notify'

/**
 * Hands one report of Codex to the running application. False: this start is no such run. Codex waits for it at every
 * turn, so this file must stay free of further imports, and nothing ever fails the agent.
 */
export function runCodexNotify(argv: readonly string[], env: Readonly<Record<string, string | undefined>>): boolean {
  if (!argv.includes(CODEX_NOTIFY_FLAG)) return false
  const sessionId = env.KELVARON_SESSION_ID
  const folder = env.KELVARON_SPOOL_DIR
  const payload = argv.at(-1) ?? ''
  // an agent outside our terminals has neither
  if (!sessionId || !folder || !payload.startsWith('{')) return true
  try {
    const event = {
      ...JSON.parse(payload),
      _kelvaronSessionId: sessionId,
      _at: Date.now(),
      _agent: 'codex',
      hook_event_name: 'CodexNotify',
    }
    mkdirSync(folder, { recursive: true })
    appendFileSync(join(folder, `spool-${sessionId}.jsonl`), `${JSON.stringify(event)}\n`)
  } catch {
    // a lost report only costs a little precision; a failing notifier would disturb the agent
  }
  return true
}
