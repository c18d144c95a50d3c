export type ToastTone = 'good' | 'warn' | 'bad'

interface Toast {
  readonly id: number
  readonly tone: ToastTone
  readonly text: string
}

/** More than these at once nobody reads; the oldest goes. */
const MOST_TOASTS = 3
/** Bad news stays long enough to be read twice. */
const LIFE_MS: Record<ToastTone, number> = { good: 3_000, warn: 6_000, bad: 8_000 }

let toasts: readonly Toast[] = []
let lastId = 0
const listeners = new Set<() => void>()

function change(next: readonly Toast[]): void {
  toasts = next
  for (const listener of listeners) listener()
}

/**
 * The result of a press, in one line at the top of the window. The same text again only starts its time anew. Answers
 * its id, for `dropToast`.
 */
export function showToast(text: string, tone: ToastTone = 'good', lifeMs = LIFE_MS[tone]): number {
  lastId += 1
  const toast = { id: lastId, tone, text }
  change([...toasts.filter((shown) => shown.text !== text), toast].slice(-MOST_TOASTS))
  setTimeout(() => dropToast(toast.id), lifeMs)
  return toast.id
}

export function dropToast(id: number): void {
  if (toasts.some((toast) => toast.id === id)) change(toasts.filter((toast) => toast.id !== id))
}

export function listToasts(): readonly Toast[] {
  return toasts
}

export function onToasts(listener: () => void): () => void {
  listeners.add(listener)
  return () => listeners.delete(listener)
}
