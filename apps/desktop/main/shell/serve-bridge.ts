import { type BridgeFamily, type BridgeMethod, bridgeTable, tryRead } from '@kelvaron/shared'
import type { Handlers } from '../host/handlers.ts'
import type { Host } from '../host/host.ts'
import { logOf } from '../kit/log.ts'

const log = logOf('Bridge')

/** Each family is served whole. */
export type ServedFamilies = { readonly [Family in BridgeFamily]: Handlers<Family> }

type AnyHandler = (...args: unknown[]) => unknown

/**
 * Connects the pages. What a page sends is read here, once, so that handlers get what their type says. Where it can't be
 * read, or nobody serves the method, the page gets no answer.
 */
export function serveBridge(host: Pick<Host, 'setBridge'>, families: ServedFamilies): void {
  const handlers: ReadonlyMap<string, AnyHandler> = new Map(
    Object.values(families).flatMap((family) => Object.entries(family)),
  )
  host.setBridge((method, sent, from) => {
    const handler = handlers.get(method)
    const row = bridgeTable[method as BridgeMethod]
    if (!handler || row.kind === 'event') return undefined
    const args = row.args.map((reader, place) => tryRead(reader, sent[place]))
    const faulty = args.findIndex(({ fault }) => fault)
    if (faulty < 0) return handler(...args.map(({ value }) => value), from)
    log.warn(`${method} refused, argument ${faulty + 1}: ${args[faulty]?.fault}`)
    return row.kind === 'request' ? row.refusal : undefined
  })
}
