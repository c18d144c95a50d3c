import type { CliKind } from '@kelvaron/shared'
import { AGENT_OF } from '../agents/agents.ts'
import type { Places } from '../agents/places.ts'

/**
 * Has this agent a conversation to continue? A store that can't be judged counts as a yes: a command of the user's is
 * never turned into a fresh conversation because of a read error.
 */
export function hasCliHistory(cli: CliKind, cwd: string, places: Places): boolean {
  try {
    return AGENT_OF[cli].conversations.has(cwd, places)
  } catch {
    return true
  }
}
