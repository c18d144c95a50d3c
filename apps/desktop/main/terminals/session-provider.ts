import { type CliKind, cliKeyFromCommand, hasOwnProvider } from '@kelvaron/shared'
import type { SpawnOptions } from './terminals.ts'

/** What a terminal needs of the model providers. */
export interface SessionProviders {
  /** The same command for an agent that uses this provider, whatever the others use. */
  withOwnProvider(
    command: string,
    providerId: string,
    settingsFolder: string,
  ): { readonly ok: true; readonly command: string } | { readonly ok: false; readonly error?: string }
  /** The provider that the agent's own configuration points to. */
  resolveLiveProviderId(cli: CliKind): string | null
}

export interface ProvidedCommand {
  readonly command: string
  /** Chosen for this terminal alone. */
  readonly providerId: string | null
  /** In force when the terminal starts. */
  readonly effectiveProviderId: string | null
}

/** Some agents can use a provider of their own in each terminal; the others use what is configured. */
export function applyProvider(
  options: SpawnOptions,
  providers: SessionProviders,
  settingsFolder: string,
): ProvidedCommand {
  const command = options.initialCommand?.trim() ?? ''
  if (options.kind !== 'cli' || !command || !hasOwnProvider(command)) {
    return { command, providerId: null, effectiveProviderId: null }
  }
  const { providerId } = options
  if (!providerId) return { command, providerId: null, effectiveProviderId: liveProvider(providers, command) }
  const own = providers.withOwnProvider(command, providerId, settingsFolder)
  if (!own.ok) throw new Error(own.error || '终端模型配置生成失败')
  return { command: own.command, providerId, effectiveProviderId: providerId }
}

function liveProvider(providers: SessionProviders, command: string): string | null {
  const cli = cliKeyFromCommand(command)
  try {
    return cli ? providers.resolveLiveProviderId(cli) : null
  } catch {
    // only shown; the agent starts without it
    return null
  }
}
