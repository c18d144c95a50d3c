import type { GivenTo, ReadBy, Reader } from '../readers.ts'

type Readers = readonly Reader[]

/** Asked by a page, answered by one handler. `args` read the page's arguments, each at its place. */
export interface RequestRow<Args extends Readers = Readers, Answer = unknown> {
  readonly kind: 'request'
  readonly args: Args
  /** Answered when the arguments can't be read; the page gets no answer where this is missing. */
  readonly refusal?: Answer
}

/** Told by a page; nothing comes back. */
export interface MessageRow<Args extends Readers = Readers> {
  readonly kind: 'message'
  readonly args: Args
}

/** Pushed to pages. */
export interface EventRow<Value = unknown> {
  readonly kind: 'event'
  /** Only a type. */
  readonly value?: Value
}

export type BridgeRow = RequestRow | MessageRow | EventRow

/** `request<Answer>()(…readers)`: the readers say their types themselves, the answer's has to be named. */
export function request<Answer>(refusal?: Answer) {
  return <const Args extends Readers>(...args: Args): RequestRow<Args, Answer> => ({ kind: 'request', args, refusal })
}

export function message<const Args extends Readers>(...args: Args): MessageRow<Args> {
  return { kind: 'message', args }
}

export function event<Value>(): EventRow<Value> {
  return { kind: 'event' }
}

/** What a page gives: an argument that may be undefined may be left out. */
type GivenArgs<Args extends Readers> = Args extends readonly [infer First extends Reader, ...infer Rest extends Readers]
  ? undefined extends GivenTo<First>
    ? [value?: GivenTo<First>, ...rest: GivenArgs<Rest>]
    : [value: GivenTo<First>, ...rest: GivenArgs<Rest>]
  : []

type ReadArgs<Args extends Readers> = { -readonly [Place in keyof Args]: ReadBy<Args[Place]> }

/** A method as pages call it. */
export type PageSide<Row> =
  Row extends RequestRow<infer Args, infer Answer>
    ? (...args: GivenArgs<Args>) => Promise<Answer>
    : Row extends MessageRow<infer Args>
      ? (...args: GivenArgs<Args>) => void
      : Row extends EventRow<infer Value>
        ? (listener: (value: Value) => void) => () => void
        : never

type MainSide<Row, Window> =
  Row extends RequestRow<infer Args, infer Answer>
    ? (...args: [...read: ReadArgs<Args>, from: Window]) => Answer | Promise<Answer>
    : Row extends MessageRow<infer Args>
      ? (...args: [...read: ReadArgs<Args>, from: Window]) => void
      : never

/** One handler for each request and message of a family. It gets the arguments, read, then the window that sent them. */
export type FamilyHandlers<Rows, Window> = {
  readonly [Method in keyof Rows as Rows[Method] extends EventRow ? never : Method]: MainSide<Rows[Method], Window>
}

export interface Outcome {
  readonly ok: boolean
  readonly error?: string
}
