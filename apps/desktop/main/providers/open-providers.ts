import { join } from 'node:path'
import type { CliKind } from '@kelvaron/shared'
import type { HostSecrets } from '../host/host.ts'
import {
  injectClaudeSettingsArg,
  materializeClaudeSessionSettings,
  type SessionSettings,
} from './cli-provider-session.ts'
import { CliProviderStore } from './cli-provider-store.ts'
import { CliProviderSwitch } from './cli-provider-switch.ts'
import type { Environment } from './cli-provider-switch-shared.ts'
import { LocalConfigs } from './local-config-adopt.ts'
import { openProviderCrypto } from './provider-crypto.ts'
import { type ProviderServices, providerHandlers } from './provider-handlers.ts'
import { KEY_PAGE_LINKS } from './provider-templates.ts'

export interface Providers extends ProviderServices {
  // what a terminal needs to give one Claude Code a provider of its own
  materializeClaudeSessionSettings(providerId: string, folder: string): SessionSettings
  injectClaudeSettingsArg(command: string, settingsPath: string): string
  resolveLiveProviderId(cli: CliKind): string | null

  readonly handlers: ReturnType<typeof providerHandlers>
  /** The vendors' pages for making keys: pages may open these. */
  readonly keyPages: ReadonlySet<string>
}

/** Comes before the first window and the first terminal. */
export async function openProviders(options: {
  readonly home: string
  readonly dataFolder: string
  /** Some agents' folders are named in it. */
  readonly environment: Environment
  readonly secrets: HostSecrets
}): Promise<Providers> {
  const { home, dataFolder, environment, secrets } = options
  const crypto = await openProviderCrypto(secrets, join(dataFolder, 'cli-providers.key'))
  const store = new CliProviderStore(join(dataFolder, 'cli-providers.json'), crypto)
  const providerSwitch = new CliProviderSwitch(store, { home, environment })
  const localConfigs = new LocalConfigs(store, providerSwitch.paths)
  return {
    store,
    providerSwitch,
    localConfigs,
    injectClaudeSettingsArg: (command, settingsPath) => injectClaudeSettingsArg(command, settingsPath),
    materializeClaudeSessionSettings: (id, folder) => materializeClaudeSessionSettings(store, id, folder),
    resolveLiveProviderId: (cli) => localConfigs.resolveLiveProviderId(cli),
    handlers: providerHandlers({ store, providerSwitch, localConfigs }),
    keyPages: KEY_PAGE_LINKS,
  }
}
