import { type BridgeRow, bridgeTable, type PageBridge } from '@kelvaron/shared'

/** How a page reaches the main process on one desktop. */
export interface PageTransport {
  invoke(method: string, args: readonly unknown[]): Promise<unknown>
  send(method: string, args: readonly unknown[]): void
  /** Answers the way to stop listening. */
  on(event: string, listener: (value: unknown) => void): () => void
}

type AnyMethod = (...args: never[]) => unknown

/** The object `window.kelvaron`, made row by row from the table of all methods. */
export function createPageBridge(transport: PageTransport): PageBridge {
  const methods = Object.entries(bridgeTable).map(([name, { kind }]) => [name, createMethod(name, kind, transport)])
  return Object.fromEntries(methods)
}

function createMethod(name: string, kind: BridgeRow['kind'], transport: PageTransport): AnyMethod {
  switch (kind) {
    case 'request':
      return (...args) => transport.invoke(name, args)
    case 'message':
      return (...args) => transport.send(name, args)
    case 'event':
      return (listener: (value: unknown) => void) => transport.on(name, (value) => listener(value))
  }
}
