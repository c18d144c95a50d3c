import { CLI_KINDS, type CliKind, type PhoneHandlers, perAgent } from '@kelvaron/shared'
import { toPublicView } from './cli-provider-store.ts'
import type { ProviderServices } from './provider-handlers.ts'
import { withoutLogin } from './vendor-requests.ts'

export function phoneProviderHandlers({
  store,
  providerSwitch,
  localConfigs,
}: Pick<ProviderServices, 'store' | 'providerSwitch' | 'localConfigs'>): PhoneHandlers<'providers'> {
  return {
    'provider:list': () => ({
      providers: store.providerList().map((entry) => {
        const view = toPublicView(entry)
        return { ...view, baseUrl: withoutSecrets(view.baseUrl) }
      }),
      liveProviderId: perAgent((cli) => localConfigs.resolveLiveProviderId(cli)),
    }),
    'provider:apply': ({ id, cli }) => {
      if (!id && !cli) return { ok: false, detail: '关闭时必须指定 cli' }
      return providerSwitch.inTurn(async (apply) => {
        // a tap on the phone gives back what we have replaced; what else stands there is the user's, and only a page names it
        const isOff = !id && CLI_KINDS.some((kind) => kind === cli && store.activeId(kind) === null)
        if (isOff) return { ok: true, detail: '当前没有激活的供应商', cli, status: 'off' }
        // an agent that it doesn't know, it refuses by name
        return apply(id || null, { cli: cli as CliKind })
      })
    },
  }
}

/** Some gateways take their key in the address. */
function withoutSecrets(baseUrl: string): string {
  return withoutLogin(baseUrl).replace(/[?#].*$/s, '')
}
