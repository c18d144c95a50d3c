import {
  CLI_KINDS,
  type CliKind,
  factsOf,
  normalizeUrl,
  type ProviderListAnswer,
  type ProviderPublicView,
  type ProviderSwitchAnswer,
  SWITCHABLE_AGENTS,
} from '@kelvaron/shared'
import type { ToastTone } from '../widgets/toasts.ts'

/** The agents as the tabs name them; every list that goes through the agents has this order. */
export const CLI_TABS = SWITCHABLE_AGENTS.map(({ key, label }) => ({ key, label }))

export function labelOf(cli: CliKind): string {
  return CLI_TABS.find(({ key }) => key === cli)?.label ?? cli
}

/** What the user is told after a press. */
export interface Message {
  readonly tone: ToastTone
  readonly text: string
}

/** Empty when the main process doesn't know the request: then it is older than this page. */
export function bridgeErrorText(failure: string): string {
  return failure || '当前运行的是旧版桌面端（主进程/预加载里还没有这个功能）——重启一次应用后即可使用。'
}

export function sameEndpoint(a: string | undefined, b: string | undefined): boolean {
  return Boolean(a?.trim() && b?.trim()) && normalizeUrl(a ?? '') === normalizeUrl(b ?? '')
}

/** The agent uses this entry now. */
export function isLive(answer: ProviderListAnswer, { id, cli }: ProviderPublicView): boolean {
  return answer.liveProviderId[cli] === id
}

/** We switched this entry on, and another program has put something else in its place. */
export function isOverridden(answer: ProviderListAnswer, entry: ProviderPublicView): boolean {
  const state = answer.state[entry.cli]
  return state.activeId === entry.id && state.status === 'external' && !isLive(answer, entry)
}

/** Its agent gets what is changed in it. Not so where another program has taken the agent over meanwhile. */
export function isInUse(answer: ProviderListAnswer, entry: ProviderPublicView): boolean {
  return isLive(answer, entry) || (answer.state[entry.cli].activeId === entry.id && !isOverridden(answer, entry))
}

/**
 * The agents that can get their own settings back. What others have written is cleared for Claude Code alone: the other
 * agents' files don't tell it from what the user wants there.
 */
export function restorableKinds(answer: ProviderListAnswer): CliKind[] {
  return CLI_KINDS.filter(
    (cli) => answer.state[cli].activeId !== null || (factsOf(cli).providers.clearsForeign && hasForeign(answer, cli)),
  )
}

/** The agent uses an endpoint that was not put there by us. */
export function hasForeign(answer: ProviderListAnswer, cli: CliKind): boolean {
  return answer.state[cli].activeId === null && Boolean(answer.live[cli]?.trim())
}

/** A gateway that stumbles, or an address that only the agent reaches through its proxy, is no fault of the entry. */
export function isPassing(preflight: NonNullable<ProviderSwitchAnswer['preflight']>): boolean {
  return preflight.transient || /连不上|网络层/.test(preflight.detail)
}

export function describeActivation({ ok, detail, also = '', preflight }: ProviderSwitchAnswer): Message {
  const done = also ? 'warn' : 'good'
  if (!preflight) return { tone: ok ? done : 'bad', text: detail }
  const model = `模型「${preflight.model ?? ''}」`
  if (preflight.ok) return { tone: done, text: `${detail}；预检通过：${model}可调用` }
  return isPassing(preflight)
    ? { tone: 'warn', text: `配置已写入${also}；${model}预检遇到临时问题：${preflight.detail}` }
    : { tone: 'bad', text: `配置已写入${also}，但${model}不可用：${preflight.detail}` }
}

/** `DeepSeek · 主力号`: the name, and what the user has noted behind the first dot. */
export function splitNameRemark(name: string): { readonly main: string; readonly remark: string } {
  const at = name.search(/[·・]/)
  const main = name.slice(0, Math.max(at, 0)).trim()
  return main
    ? {
        main,
        remark: name
          .slice(at)
          .replace(/^[\s·・]+/, '')
          .trimEnd(),
      }
    : { main: name, remark: '' }
}

/** The dragged id takes the place of the one that it was dragged onto. */
export function movedOnto(ids: readonly string[], draggedId: string, ontoId: string): readonly string[] {
  const to = ids.indexOf(ontoId)
  if (to < 0 || draggedId === ontoId || !ids.includes(draggedId)) return ids
  return ids.filter((id) => id !== draggedId).toSpliced(to, 0, draggedId)
}

/** The entries of one agent in a new order, in the places that they had among the others. */
export function withOrder(
  providers: readonly ProviderPublicView[],
  cli: CliKind,
  ids: readonly string[],
): readonly ProviderPublicView[] {
  const ordered = ids.flatMap((id) => providers.find((entry) => entry.id === id) ?? [])
  let next = 0
  return providers.map((entry) => (entry.cli === cli ? (ordered[next++] ?? entry) : entry))
}
