import { type CliKind, hasOwnProvider } from '@kelvaron/shared'
import type { SpawnOptions } from './terminals.ts'

/** What a terminal needs of the model providers. */
export interface SessionProviders {
  /** Writes the settings file with which one Claude Code uses this provider. */
  materializeClaudeSessionSettings(
    providerId: string,
    folder: string,
  ): { readonly ok: true; readonly path: string } | { readonly ok: false; readonly error?: string }
  injectClaudeSettingsArg(command: string, settingsPath: string): string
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

/** A Claude Code terminal can use a provider of its own; every other terminal uses what is configured. */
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
  if (!providerId) return { command, providerId: null, effectiveProviderId: liveProvider(providers) }
  const settings = providers.materializeClaudeSessionSettings(providerId, settingsFolder)
  if (!settings.ok) throw new Error(settings.error || '终端模型配置生成失败')
  const withSettings = providers.injectClaudeSettingsArg(command, settings.path)
  return { command: withSettings, providerId, effectiveProviderId: providerId }
}

function liveProvider(providers: SessionProviders): string | null {
  try {
    return providers.resolveLiveProviderId('claude')
  } catch {
    // only shown; the agent starts without it
    return null
  }
}
