import { type BridgeMethod, bridgeTable, type PageBridge } from '@kelvaron/shared'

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
  const methods = Object.keys(bridgeTable).map((name): [string, AnyMethod] => [
    name,
    createMethod(name as BridgeMethod, transport),
  ])
  return Object.fromEntries(methods) as unknown as PageBridge
}

function createMethod(name: BridgeMethod, transport: PageTransport): AnyMethod {
  const row = bridgeTable[name]
  switch (row.kind) {
    case 'request': {
      const pack: (...args: never[]) => readonly unknown[] = row.pack
      return (...args) => transport.invoke(name, pack(...args))
    }
    case 'message': {
      const pack: (...args: never[]) => readonly unknown[] = row.pack
      return (...args) => transport.send(name, pack(...args))
    }
    case 'event': {
      const read: (value: unknown) => unknown = row.read ?? ((value) => value)
      return (listener: (value: unknown) => void) => transport.on(name, (value) => listener(read(value)))
    }
  }
}
