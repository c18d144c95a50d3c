/** What pages, plans and stored records have to know of a coding agent. Neither Node nor the DOM. */
export interface AgentFacts {
  readonly key: string
  readonly label: string
  /** Where little room is. */
  readonly shortLabel?: string
  readonly color: string
  /** The first one starts a new conversation. */
  readonly commands: readonly [AgentStart, ...AgentStart[]]
  /** Those of its own that the user can send with a click. */
  readonly quickCommands?: readonly AgentCommand[]
  /** Its model provider can be switched; without it Pelora only starts the agent. */
  readonly providers?: ProviderFacts
}

export interface AgentCommand {
  readonly cmd: string
  readonly desc: string
}

interface AgentStart extends AgentCommand {
  /** Ends after one answer, so no second task would reach it. */
  readonly oneAnswer?: true
}

interface ProviderFacts {
  /** The files that a switch writes, as the user knows them. */
  readonly configTarget: string
  /** A terminal can have a provider of its own. */
  readonly perTerminal?: true
  /** It asks for models by other names too, so each of these needs one that the provider has. */
  readonly tiers?: true
  /** Where it speaks several, the user chooses one for each provider. */
  readonly protocols?: readonly { readonly value: string; readonly label: string }[]
  /** Settings of other tools can be cleared. */
  readonly clearsForeign?: true
  /** What the user has to know before he adds one. */
  readonly note?: string
}
