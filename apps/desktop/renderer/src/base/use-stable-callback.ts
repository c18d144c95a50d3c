import { useRef, useState } from 'react'

/** One function for the whole life of a component that always does what the latest drawing says. For memoised children. */
export function useStableCallback<Args extends unknown[], Value>(
  callback: (...args: Args) => Value,
): (...args: Args) => Value {
  const latest = useRef(callback)
  latest.current = callback
  const [stable] = useState(
    () =>
      (...args: Args) =>
        latest.current(...args),
  )
  return stable
}
