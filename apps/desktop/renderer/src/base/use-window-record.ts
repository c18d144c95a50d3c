import type { EventMethod, RequestMethod, ValueOf } from '@kelvaron/shared'
import { useEffect, useRef, useState } from 'react'
import { callBridge, useBridgeEvent } from './bridge.ts'

const FIRST_REPEAT_MS = 2_500
const REPEAT_MS = 3_000

/** The record that the main process hands to this window. Asked for until it is there: the first one may come too early. */
export function useWindowRecord<Method extends EventMethod>(
  event: Method,
  ready: Extract<RequestMethod, `${string}WindowReady`>,
  isUsable: (record: ValueOf<Method>) => boolean,
): ValueOf<Method> | undefined {
  const [record, setRecord] = useState<ValueOf<Method>>()
  const missing = useRef(true)
  useBridgeEvent(event, (next) => {
    if (!isUsable(next)) return
    missing.current = false
    setRecord(() => next)
  })
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout>
    const ask = (pause: number) => {
      if (!missing.current) return
      void callBridge(ready)
      timer = setTimeout(ask, pause, REPEAT_MS)
    }
    ask(FIRST_REPEAT_MS)
    return () => clearTimeout(timer)
  }, [ready])
  return record
}
