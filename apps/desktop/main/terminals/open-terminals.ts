import { join } from 'node:path'
import type { CloudAccess } from '../cloud/cloud-request.ts'
import type { Host } from '../host/host.ts'
import { sendToAll } from '../host/send.ts'
import type { EnvReader } from '../kit/env-utils.ts'
import type { SettingAccess } from '../kit/setting-access.ts'
import { Plink } from './plink.ts'
import { presetList } from './preset-api.ts'
import type { SessionProviders } from './session-provider.ts'
import { ShellBridge } from './shell-bridge.ts'
import { findOpenSsh } from './spawn-shell.ts'
import { TermPresetStore } from './term-preset-store.ts'
import { TermTape } from './term-tape.ts'
import type { ScreenWatch } from './terminals.ts'

/** The live terminals, what they have printed, and the user's saved ones. */
export async function openTerminals(options: {
  readonly host: Host
  readonly home: string
  readonly dataFolder: string
  readonly environment: Readonly<Record<string, string | undefined>>
  readonly readEnv: EnvReader
  readonly agentEnvironment: Readonly<Record<string, string>>
  readonly screens: ScreenWatch
  readonly providers: SessionProviders
  readonly settings: SettingAccess
  /** Had the user's presets in an earlier version. */
  readonly cloud: CloudAccess
}) {
  const { host, home, dataFolder, environment, readEnv, agentEnvironment, screens, providers, settings, cloud } =
    options
  const presets = new TermPresetStore(join(dataFolder, 'term-presets.json'), settings)
  await presets.migrateCloudPresetsToLocal(() => presetList(cloud))
  const tapes = new TermTape(join(dataFolder, 'term-tapes'), environment)
  tapes.initTermTape()
  const [url, sha256] = [readEnv(['PLINK_URL']), readEnv(['PLINK_SHA256'])]
  const plink = new Plink({ home, release: url && sha256 ? { url, sha256 } : undefined })
  void plink.prewarmPlink()
  const terminals = new ShellBridge({
    dataFolder,
    home,
    environment,
    agentEnvironment,
    screens,
    providers,
    tapes,
    sshClients: { openSsh: () => findOpenSsh('ssh'), plink: () => plink.findPlink() },
    presetGroups: () => presets.termPresetGroupsGet(),
    broadcast: (event, value) => sendToAll(host, event, value),
  })
  return {
    terminals,
    presets,
    tapes,
    dispose() {
      presets.flush()
      tapes.dispose()
      terminals.dispose()
    },
  }
}
