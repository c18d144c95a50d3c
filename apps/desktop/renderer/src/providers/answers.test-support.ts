import { type CliKind, type ProviderListAnswer, type ProviderPublicView, perAgent } from '@kelvaron/shared'

export function entryOf(id: string, cli: CliKind = 'claude', rest: Partial<ProviderPublicView> = {}) {
  const entry: ProviderPublicView = {
    id,
    cli,
    name: id,
    baseUrl: 'https://gateway.example',
    model: 'm',
    hasKey: true,
    createdAt: '',
    updatedAt: '',
    ...rest,
  }
  return entry
}

const OFF = { activeId: null, status: 'off' } as const

export function answerOf(
  providers: readonly ProviderPublicView[],
  rest: Partial<ProviderListAnswer> = {},
): ProviderListAnswer {
  return {
    providers,
    state: perAgent(() => OFF),
    live: {},
    liveProviderId: perAgent(() => null),
    templates: perAgent(() => []),
    obstacles: {},
    safeStorageAvailable: true,
    ...rest,
  }
}
