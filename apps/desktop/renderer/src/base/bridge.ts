import type { AnswerOf, EventMethod, MessageMethod, PageBridge, RequestMethod, ValueOf } from '@kelvaron/shared'
import { useEffect, useRef } from 'react'

declare global {
  /** Installed by the desktop host before the page runs; absent when the page is opened anywhere else. */
  var kelvaron: Partial<PageBridge> | undefined
}

type Call = RequestMethod | MessageMethod
type CallAnswer<Method extends Call> = Method extends RequestMethod ? AnswerOf<Method> : undefined

/** `answer` is missing when nobody answered; `failure` then says why, as far as that is known. */
export interface BridgeResult<Answer> {
  readonly answer: Answer | undefined
  readonly failure: string
}

/** Like `callBridge`, for screens that show the reason of a failure. */
export async function askBridge<Method extends Call>(
  method: Method,
  ...args: Parameters<PageBridge[Method]>
): Promise<BridgeResult<CallAnswer<Method>>> {
  const call = globalThis.kelvaron?.[method] as ((...sent: unknown[]) => unknown) | undefined
  if (typeof call !== 'function') return { answer: undefined, failure: '' }
  try {
    return { answer: (await call(...args)) as CallAnswer<Method>, failure: '' }
  } catch (error) {
    return { answer: undefined, failure: error instanceof Error ? error.message : String(error ?? '') }
  }
}

/** Asks or tells the main process. A missing bridge, a missing method and a failure all count as no answer. */
export async function callBridge<Method extends Call>(
  method: Method,
  ...args: Parameters<PageBridge[Method]>
): Promise<CallAnswer<Method> | undefined> {
  return (await askBridge(method, ...args)).answer
}

/** Listens until the returned function is called. */
export function onBridgeEvent<Method extends EventMethod>(
  method: Method,
  listener: (value: ValueOf<Method>) => void,
): () => void {
  const subscribe = globalThis.kelvaron?.[method] as
    | ((listener: (value: ValueOf<Method>) => void) => () => void)
    | undefined
  return typeof subscribe === 'function' ? subscribe(listener) : () => {}
}

/** Listens while the component is mounted; always calls the listener of the latest drawing. */
export function useBridgeEvent<Method extends EventMethod>(
  method: Method,
  listener: (value: ValueOf<Method>) => void,
): void {
  const latest = useRef(listener)
  latest.current = listener
  useEffect(() => onBridgeEvent(method, (value) => latest.current(value)), [method])
}
