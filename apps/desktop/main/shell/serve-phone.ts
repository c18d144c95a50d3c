import { type PhoneFamily, type PhoneHandlers, phoneRequests, type Reader } from '@kelvaron/shared'
import type { BridgeClient } from '../relay/bridge-client.ts'

type AnyHandler = (request: unknown) => unknown

/** Connects the paired phone: each request has its reader in the table, and its handler in a room. */
export function servePhone(
  relay: Pick<BridgeClient, 'onRequest'>,
  families: { readonly [Family in PhoneFamily]: PhoneHandlers<Family> },
): void {
  const handlers = Object.assign({}, ...Object.values(families)) as Readonly<Record<string, AnyHandler>>
  for (const family of Object.values(phoneRequests)) {
    for (const [method, reader] of Object.entries<Reader>(family)) relay.onRequest(method, reader, handlers[method]!)
  }
}
