import { CLI_KINDS, type CliKind } from '@kelvaron/shared'
import type { Agent } from './agent.ts'
import { claude } from './claude/claude.ts'
import { codex } from './codex/codex.ts'
import { gemini } from './gemini/gemini.ts'
import { kimi } from './kimi/kimi.ts'
import type { SpoolEvent } from './turns.ts'

/** The compiler misses whoever is in the shared list and not here. */
export const AGENT_OF: Readonly<Record<CliKind, Agent>> = { claude, codex, gemini, kimi }

/** The agent that has reported this. Their events have the same names. */
export function speakerOf({ _agent, hook_event_name }: SpoolEvent): CliKind | undefined {
  if (_agent !== undefined) return CLI_KINDS.find((cli) => cli === _agent)
  return hook_event_name === 'CodexNotify' ? 'codex' : 'claude'
}

/** Nothing for a program that Pelora doesn't know. */
export function knownAgent(name: string): Agent | undefined {
  return name in AGENT_OF ? AGENT_OF[name as CliKind] : undefined
}
