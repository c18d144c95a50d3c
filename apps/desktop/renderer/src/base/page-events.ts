import type { CliKind } from '@kelvaron/shared'

/** What the views of one page tell each other. */
interface PageEvents {
  /** The terminals' view selects what another view has opened. */
  'kelvaron:show-terminal': string
  /** The models view has changed a provider; `global`: and with it the agent's own configuration. */
  'kelvaron:cli-provider-updated': { readonly id: string; readonly cli: CliKind; readonly global: boolean }
}

export function tellPage<Name extends keyof PageEvents>(name: Name, detail: PageEvents[Name]): void {
  window.dispatchEvent(new CustomEvent(name, { detail }))
}

/** Calls back until the returned function is called. */
export function onPageEvent<Name extends keyof PageEvents>(
  name: Name,
  listener: (detail: PageEvents[Name]) => void,
): () => void {
  const listen = (event: Event) => listener((event as CustomEvent<PageEvents[Name]>).detail)
  window.addEventListener(name, listen)
  return () => window.removeEventListener(name, listen)
}
