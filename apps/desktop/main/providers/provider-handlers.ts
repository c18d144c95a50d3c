import {
  CLI_KINDS,
  messageOf,
  type ProviderListAnswer,
  type ProviderSwitchAnswer,
  type ProviderSwitchStatus,
  perAgent,
} from '@kelvaron/shared'
import { AGENT_OF } from '../agents/agents.ts'
import type { Handlers } from '../host/handlers.ts'
import type { CliProviderStore } from './cli-provider-store.ts'
import { toPublicView } from './cli-provider-store.ts'
import type { CliProviderSwitch } from './cli-provider-switch.ts'
import { testProvider } from './cli-provider-test.ts'
import type { LocalConfigs } from './local-config-adopt.ts'
import type { VendorRequests } from './vendor-requests.ts'

export interface ProviderServices {
  readonly store: CliProviderStore
  readonly providerSwitch: CliProviderSwitch
  readonly localConfigs: LocalConfigs
  readonly requests: VendorRequests
  readonly templates: ProviderListAnswer['templates']
  /** Takes an entry's key out of what was written for single terminals. */
  forgetKeys(id: string): void
  /** Writes an entry anew for the single terminals that have it. */
  renewSettings(id: string): void
}

export function providerHandlers(services: ProviderServices): Handlers<'providers'> {
  const { store, providerSwitch, localConfigs } = services
  return {
    cliProviderList: () => listProviders(services),
    cliProviderSave(input) {
      const saved = store.providerUpsert(input)
      if (saved.ok) services.renewSettings(saved.entry.id)
      return withId(saved)
    },
    cliProviderDelete: (id) => deleteProvider(services, id),
    cliProviderDuplicate: (id) => withId(store.providerDuplicate(id)),
    async cliProviderActivate({ id = null, cli, preflight = false }) {
      const switched = await providerSwitch.applyProvider(id, { cli })
      const tested = switched.ok && preflight && id !== null ? await askModel(services, id) : undefined
      if (!tested || !switched.cli) return switched
      return { ...switched, preflight: tested, isPast: store.readWriteState(switched.cli)?.activeId !== id }
    },
    cliProviderStatus: () => perAgent((cli) => providerSwitch.detectStatus(cli)),
    cliProviderRevealKey: (id) => revealKey(store, id),
    cliProviderReorder: ({ cli, ids }) => store.providerReorder(cli, ids),
    cliProviderDismissCcSwitch: (keys) => {
      store.dismissCcSwitchCandidates(keys)
      return { ok: true }
    },
    cliProviderImportLocal: (clis = []) => {
      try {
        return localConfigs.importLocalConfigs(clis)
      } catch (error) {
        return { ok: false, created: 0, kept: 0, failed: [{ cli: '-', why: messageOf(error) }] }
      }
    },
  }
}

/** Every entry without its key, and what each agent uses now. */
function listProviders({ store, providerSwitch, localConfigs, templates }: ProviderServices): ProviderListAnswer {
  return {
    providers: store.providerList().map(toPublicView),
    state: perAgent<{ activeId: string | null; status: ProviderSwitchStatus }>((cli) => ({
      activeId: store.activeId(cli),
      status: providerSwitch.detectStatus(cli),
    })),
    live: Object.fromEntries(localConfigs.detectLocalConfigs().map(({ cli, baseUrl }) => [cli, baseUrl])),
    liveProviderId: perAgent((cli) => localConfigs.resolveLiveProviderId(cli)),
    templates,
    obstacles: Object.fromEntries(
      CLI_KINDS.flatMap((cli) => {
        const obstacle = AGENT_OF[cli].providers.obstacle?.(providerSwitch.places)
        return obstacle ? [[cli, obstacle]] : []
      }),
    ),
    safeStorageAvailable: store.providerCryptoAvailable(),
  }
}

/** Does the model answer that the agent will ask for? The switch stands either way. */
async function askModel(
  { store, requests }: ProviderServices,
  id: string,
): Promise<ProviderSwitchAnswer['preflight'] | undefined> {
  const entry = store.providerGetDecrypted(id)
  if (!entry || entry.model === '' || entry.apiKey === '') return undefined
  const { model } = entry
  try {
    const { ok, detail, transient = false } = await testProvider(requests, { ...entry, withModels: false })
    return { ok, model, detail, transient }
  } catch (error) {
    return { ok: false, model, detail: `预检失败：${messageOf(error)}`, transient: false }
  }
}

/**
 * An agent to which we have given the entry gets its own settings back first; where that fails, the entry stays. What the
 * user has written there himself is his own, also when an entry was made of it.
 */
function deleteProvider({ store, providerSwitch, localConfigs, forgetKeys }: ProviderServices, id: string) {
  return providerSwitch.inTurn(async (apply) => {
    const entry = store.providerGet(id)
    if (!entry) return { ok: false, error: '供应商不存在' }
    const { cli } = entry
    // a switch that was cut off has left the entry before it in the agent's files
    const isLeftOver = () => store.readWriteState(cli)?.begun && localConfigs.resolveLiveProviderId(cli) === id
    const isInUse = store.activeId(cli) === id || isLeftOver()
    const restored = isInUse ? await apply(null, { cli }) : undefined
    if (restored?.ok === false) {
      return { ok: false, error: `该供应商正在生效且清理配置失败，未删除：${restored.detail}` }
    }
    const removed = store.providerRemove(id)
    if (removed.ok) forgetKeys(id)
    return removed.ok && restored?.also ? { ...removed, also: restored.also } : removed
  })
}

function revealKey(store: CliProviderStore, id: string): { ok: boolean; apiKey?: string; error?: string } {
  const refuse = (error: string) => ({ ok: false, error })
  if (!store.providerCryptoAvailable()) return refuse('系统安全存储不可用：本机存的密钥读不出来')
  const entry = store.providerGetDecrypted(id)
  if (!entry) return refuse('这台电脑解不开保存的密钥，请重新填写 API Key。')
  return entry.apiKey === '' ? refuse('这条没有保存密钥') : { ok: true, apiKey: entry.apiKey }
}

function withId(result: ReturnType<CliProviderStore['providerUpsert']>) {
  return result.ok ? { ok: true, id: result.entry.id } : result
}
