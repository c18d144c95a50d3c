import type { CliKind } from '@kelvaron/shared'
import type { Agent } from './agent.ts'
import { claude } from './claude/claude.ts'
import { codex } from './codex/codex.ts'
import { gemini } from './gemini/gemini.ts'
import { kimi } from './kimi/kimi.ts'

/** The compiler misses whoever is in the shared list and not here. */
export const AGENT_OF: Readonly<Record<CliKind, Agent>> = { claude, codex, gemini, kimi }

/** Nothing for a program that Pelora doesn't know. */
export function knownAgent(name: string): Agent | undefined {
  return name in AGENT_OF ? AGENT_OF[name as CliKind] : undefined
}
