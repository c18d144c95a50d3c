import { type CliKind, cliKeyFromCommand, hasOwnProvider } from '@kelvaron/shared'
import type { ShellKey } from '../agents/agent.ts'
import { AGENT_OF } from '../agents/agents.ts'
import type { SessionSettings } from '../providers/cli-provider-session.ts'
import type { SpawnOptions } from './terminals.ts'

/** What a terminal needs of the model providers. */
export interface SessionProviders {
  /** Settings for an agent that stays with this provider, whatever the others use; null: the one of now. */
  withOwnProvider(
    command: string,
    providerId: string | null,
    settingsFolder: string,
  ): { readonly ok: true; readonly settings: SessionSettings } | { readonly ok: false; readonly error?: string }
  /** The provider that the agent's own configuration points to. */
  resolveLiveProviderId(cli: CliKind): string | null
  /** Whether its files name no address now, and a switch could write one there. */
  mayGetAddress(cli: CliKind): boolean
}

export interface ProvidedCommand {
  readonly command: string
  /** Chosen for this terminal alone. */
  readonly providerId: string | null
  /** The one that it stays with; null where it goes along with whatever is switched on. */
  readonly effectiveProviderId: string | null
  readonly settings?: SessionSettings
  /** What the agent must not find in its shell. Its start files export it, most likely, so it can only go once that runs. */
  readonly unwantedVariables: readonly string[]
  /** The shell's own key, which has to stay with its address: the agent may read its files only after a switch. */
  readonly keptKey?: ShellKey | undefined
}

/** Some agents can use a provider of their own in each terminal; the others use what is configured. */
export function applyProvider(
  options: SpawnOptions,
  providers: SessionProviders,
  settingsFolder: string,
): ProvidedCommand {
  const command = options.initialCommand?.trim() ?? ''
  const plain = { command, providerId: null, effectiveProviderId: null, unwantedVariables: [] }
  const cli = options.kind === 'cli' ? cliKeyFromCommand(command) : undefined
  if (!cli) return plain
  const hasOwn = hasOwnProvider(command)
  const providerId = (hasOwn && options.providerId) || null
  const effectiveProviderId = providerId ?? liveProvider(providers, cli)
  const { shellVariables: unwantedVariables = [], shellKey } = AGENT_OF[cli].providers
  if (effectiveProviderId === null) return { ...plain, keptKey: providers.mayGetAddress(cli) ? shellKey : undefined }
  if (!hasOwn) return { ...plain, unwantedVariables }
  const own = providers.withOwnProvider(command, providerId, settingsFolder)
  if (!own.ok && providerId) throw new Error(own.error || '终端模型配置生成失败')
  // nobody has chosen this provider for this terminal, so its agent may as well follow what is switched on
  if (!own.ok) return { ...plain, unwantedVariables }
  return { command, settings: own.settings, unwantedVariables, providerId, effectiveProviderId }
}

function liveProvider(providers: SessionProviders, cli: CliKind): string | null {
  try {
    return providers.resolveLiveProviderId(cli)
  } catch {
    // only shown; the agent starts without it
    return null
  }
}
