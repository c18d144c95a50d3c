/** What a page and the Chromium stand-in write to each other. Both sides speak JSON. */

/** The function that takes a page's words to the main process. */
export const PORT_BINDING = 'peloraPort'
/** The function through which the main process's words come in. */
export const PORT_RECEIVER = 'peloraReceive'

/** `args` is a record by position, since a list would turn missing values into null. */
export type PageWord =
  | { readonly kind: 'request'; readonly id: number; readonly method: string; readonly args: PackedArgs }
  | { readonly kind: 'message'; readonly method: string; readonly args: PackedArgs }
  | { readonly kind: 'listen' | 'unlisten'; readonly event: string }
  | { readonly kind: 'grabHeader' | 'doubleClickHeader' }
  /** How far the pointer is from where it grabbed the header. */
  | { readonly kind: 'dragHeader'; readonly dx: number; readonly dy: number }

interface PackedArgs {
  readonly count: number
  readonly values: Readonly<Record<number, unknown>>
}

export type HostWord =
  | { readonly kind: 'answer'; readonly id: number; readonly value?: unknown }
  | { readonly kind: 'failure'; readonly id: number; readonly error: string }
  | { readonly kind: 'event'; readonly event: string; readonly value?: unknown }
  | { readonly kind: 'rest'; readonly isAtRest: boolean }
  /** A long word comes as pieces of its JSON text. */
  | { readonly kind: 'part'; readonly text: string; readonly isLast: boolean }

export function packArgs(args: readonly unknown[]): PackedArgs {
  return { count: args.length, values: { ...args } }
}

export function unpackArgs(packed: PackedArgs): unknown[] {
  return Array.from({ length: packed.count }, (_, index) => packed.values[index])
}
