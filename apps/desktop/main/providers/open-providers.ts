import { join } from 'node:path'
import type { CliKind } from '@kelvaron/shared'
import { SESSION_SETTINGS_FOLDER, type settingsReaders } from '../agents/settings-readers.ts'
import type { Host } from '../host/host.ts'
import type { EnvReader } from '../kit/env-utils.ts'
import type { SearchPathHolder } from '../kit/search-path.ts'
import { agentProgramHandlers } from './agent-program-handlers.ts'
import { CcSwitchImport } from './cc-switch-import.ts'
import { AgentPrograms } from './cli-install.ts'
import {
  type OwnProvider,
  removeSettings,
  renewSettings,
  withOwnProvider,
  withProviderOfNow,
} from './cli-provider-session.ts'
import { CliProviderStore } from './cli-provider-store.ts'
import { CliProviderSwitch } from './cli-provider-switch.ts'
import { LocalConfigs } from './local-config-adopt.ts'
import { NodeDownload } from './node-download.ts'
import { phoneProviderHandlers } from './phone-handlers.ts'
import { openProviderCrypto } from './provider-crypto.ts'
import { type ProviderServices, providerHandlers } from './provider-handlers.ts'
import { keyPagesOf, providerTemplates } from './provider-templates.ts'
import { providerToolHandlers } from './provider-tool-handlers.ts'
import { VendorRequests } from './vendor-requests.ts'

export interface Providers extends ProviderServices {
  // what a terminal needs to give its agent a provider of its own
  withOwnProvider(command: string, providerId: string | null, folder: string): OwnProvider
  resolveLiveProviderId(cli: CliKind): string | null
  mayGetAddress(cli: CliKind): boolean

  readonly handlers: ReturnType<typeof providerHandlers>
  readonly phoneHandlers: ReturnType<typeof phoneProviderHandlers>
  readonly toolHandlers: ReturnType<typeof providerToolHandlers>
  readonly programHandlers: ReturnType<typeof agentProgramHandlers>
  /** The vendors' pages for making keys: pages may open these. */
  readonly keyPages: ReadonlySet<string>
  dispose(): void
}

/** Comes before the first window and the first terminal. */
export async function openProviders(options: {
  readonly host: Pick<Host, 'secrets' | 'dialogs' | 'openExternal'>
  readonly home: string
  readonly dataFolder: string
  /** Some agents' folders are named in it. Terminals start with it, so what is installed later comes to its search path. */
  readonly environment: SearchPathHolder
  readonly readEnv: EnvReader
  /** Only tests know better than the system. */
  readonly settingsReaders?: typeof settingsReaders
}): Promise<Providers> {
  const { host, home, dataFolder, environment, readEnv } = options
  const crypto = await openProviderCrypto(host.secrets, join(dataFolder, 'cli-providers.key'))
  const store = new CliProviderStore(join(dataFolder, 'cli-providers.json'), crypto)
  const providerSwitch = new CliProviderSwitch(store, { home, environment }, options.settingsReaders)
  const localConfigs = new LocalConfigs(store, providerSwitch.places)
  const settingsFolder = join(dataFolder, SESSION_SETTINGS_FOLDER)
  const forgetKeys = (id?: string) => removeSettings(settingsFolder, id)
  forgetKeys()
  const requests = new VendorRequests()
  const templates = providerTemplates(readEnv(['QUESSA_KEY_URL']))
  const services = {
    ...{ store, providerSwitch, localConfigs, requests, templates, forgetKeys },
    renewSettings: (id: string) => renewSettings(store, id, settingsFolder),
  }
  const ccSwitch = new CcSwitchImport(store, home)
  const programs = new AgentPrograms({ home, environment, readEnv })
  return {
    ...services,
    withOwnProvider: (command, id, folder) =>
      id === null
        ? withProviderOfNow(store, providerSwitch, command, folder)
        : withOwnProvider(store, command, id, folder),
    resolveLiveProviderId: (cli) => localConfigs.resolveLiveProviderId(cli),
    mayGetAddress: (cli) =>
      !localConfigs.detectLiveConfig(cli) && store.providerList().some((entry) => entry.cli === cli),
    handlers: providerHandlers(services),
    phoneHandlers: phoneProviderHandlers(services),
    toolHandlers: providerToolHandlers({ store, localConfigs, requests, ccSwitch, dialogs: host.dialogs }),
    programHandlers: agentProgramHandlers(programs, new NodeDownload({ readEnv }), host),
    keyPages: keyPagesOf(templates),
    dispose() {
      providerSwitch.dispose()
      forgetKeys()
    },
  }
}
