import type { CliKind, ProviderListAnswer, ProviderPublicView } from '@kelvaron/shared'

export interface ChipSource {
  /** The terminal's agent. */
  readonly cli: CliKind
  /** Chosen for this terminal; null follows the settings. */
  readonly providerId: string | null
  /** What the running terminal stays with; null: it goes along with the settings. */
  readonly effectiveProviderId: string | null
  /** Restarts by itself once it is idle. */
  readonly configPending?: boolean
}

interface ChipView {
  readonly text: string
  readonly tooltip: string
  /** The terminal doesn't yet run what was chosen. */
  readonly isPending: boolean
}

export function providersOf(answer: ProviderListAnswer | undefined, cli: CliKind): readonly ProviderPublicView[] {
  return answer?.providers.filter((entry) => entry.cli === cli) ?? []
}

/** The provider that the agent's own configuration uses now. */
export function liveProvider(answer: ProviderListAnswer | undefined, cli: CliKind): ProviderPublicView | undefined {
  return providersOf(answer, cli).find(({ id }) => id === answer?.liveProviderId[cli])
}

function urlHostOf(address: string): string {
  return URL.canParse(address) ? new URL(address).host : ''
}

export function defaultLabel(answer: ProviderListAnswer | undefined, cli: CliKind): string {
  return urlHostOf(answer?.live[cli] ?? '') || '官方模型'
}

export function describeChip(answer: ProviderListAnswer | undefined, source: ChipSource): ChipView {
  const { cli, providerId: chosen, effectiveProviderId: effective, configPending = false } = source
  const providers = providersOf(answer, cli)
  const find = (id: string | null | undefined) => providers.find((provider) => provider.id === id)
  const live = answer?.liveProviderId[cli] ?? null
  const isChoicePending = chosen !== null && chosen !== effective
  const isDefaultStale = answer !== undefined && chosen === null && effective !== null && effective !== live
  const isPending = isChoicePending || isDefaultStale || configPending
  const shown = find(chosen ?? effective ?? live)

  if (shown) {
    const running = effective === null ? '原默认值' : (find(effective)?.name ?? '原供应商')
    const origin = chosen === null && !isDefaultStale ? '（来自设置里的默认值）' : ''
    const lines = [
      `本终端：${shown.name}${shown.model && ` · ${shown.model}`}${origin}`,
      isChoicePending && `已选择新供应商，刷新终端后生效（当前仍为 ${running}）`,
      isDefaultStale && '设置里的模型已变化；本终端仍在使用启动时的配置（刷新后切换）',
      configPending && '模型配置已更新：正在执行任务，等空闲后自动重启终端生效',
    ]
    return { text: shown.name, tooltip: lines.filter(Boolean).join('\n'), isPending }
  }
  const text = !answer ? '模型' : (chosen ?? effective) ? '供应商不可用' : defaultLabel(answer, cli)
  const tooltip = chosen
    ? '已选供应商不可用（可能被删除或密钥解不开）'
    : isDefaultStale
      ? '供应商已删除；本终端仍在使用它，刷新后切换'
      : `本终端模型：${defaultLabel(answer, cli)}`
  return { text, tooltip, isPending }
}

/** Why a provider can't be chosen; empty when it can. */
export function providerFault({ hasKey, model }: Pick<ProviderPublicView, 'hasKey' | 'model'>): string {
  if (!hasKey) return '未配置 API Key'
  return model ? '' : '未填写模型名'
}

const GAP = 10
/** With less room than this below, the menu may open upwards. */
const TIGHT_ROOM = 220
const LEAST_HEIGHT = 140

/** Which way the chip's menu opens inside the area of the panes, and how tall it may be. */
export function placeChipMenu(
  chip: { readonly top: number; readonly bottom: number },
  area: { readonly top: number; readonly bottom: number },
  windowHeight: number,
): { readonly up: boolean; readonly maxHeight: number } {
  const below = area.bottom - chip.bottom - GAP
  const above = chip.top - area.top - GAP
  const up = below < TIGHT_ROOM && above > below
  const room = Math.min(Math.round(up ? above : below), Math.round(windowHeight * 0.62))
  return { up, maxHeight: Math.max(LEAST_HEIGHT, room) }
}
