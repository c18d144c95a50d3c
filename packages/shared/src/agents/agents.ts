import type { AgentFacts } from './agent.ts'
import { claude } from './claude.ts'
import { codex } from './codex.ts'
import { gemini } from './gemini.ts'
import { kimi } from './kimi.ts'
import { opencode, qoder } from './started-only.ts'

/** The coding agents that Pelora offers, in this order; the first command of the first is what every form begins with. */
const all = [claude, codex, gemini, qoder, opencode, kimi] as const satisfies readonly AgentFacts[]

type Facts = (typeof all)[number]
type AgentKey = Facts['key']
export type KnownAgent = AgentFacts & { readonly key: AgentKey }
export const AGENTS: readonly KnownAgent[] = all

export const DEFAULT_AGENT_COMMAND = all[0].commands[0].cmd

/** Those whose model provider can be switched. */
export type CliKind = Extract<Facts, { providers: object }>['key']
type SwitchableFacts = KnownAgent & { readonly key: CliKind; readonly providers: NonNullable<AgentFacts['providers']> }
export const SWITCHABLE_AGENTS = AGENTS.filter((agent): agent is SwitchableFacts => agent.providers !== undefined)
export const CLI_KINDS = SWITCHABLE_AGENTS.map(({ key }) => key)

/** Something for each of them. */
export function perAgent<Value>(make: (cli: CliKind) => Value): Record<CliKind, Value> {
  return Object.fromEntries(CLI_KINDS.map((cli) => [cli, make(cli)])) as Record<CliKind, Value>
}

/** How users know an agent; some that ask have no rules here. */
export function agentLabel(cli: string): string {
  return AGENTS.find(({ key }) => key === cli)?.label ?? 'AI CLI'
}

export function factsOf(cli: CliKind): SwitchableFacts {
  return SWITCHABLE_AGENTS.find(({ key }) => key === cli)!
}
