import type { CliKind, ProviderListAnswer, ProviderPublicView } from '@kelvaron/shared'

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
    state: { claude: OFF, codex: OFF, gemini: OFF, kimi: OFF },
    live: {},
    liveProviderId: { claude: null, codex: null, gemini: null, kimi: null },
    templates: { claude: [], codex: [], gemini: [], kimi: [] },
    claudeAliasKeys: [],
    kimiLegacy: false,
    safeStorageAvailable: true,
    ...rest,
  }
}
