import { type RefObject, useEffect, useLayoutEffect, useRef } from 'react'

type Close = () => void

const DOUBLE_PRESS_MS = 400

/** What lies over the page, topmost last. Escape goes to the topmost layer alone. */
const layers: { readonly close: Close }[] = []

function onKeyDown(event: KeyboardEvent): void {
  // While an input method is composing, Escape belongs to it.
  if (event.key !== 'Escape' || event.isComposing) return
  const top = layers.at(-1)
  if (!top) return
  event.preventDefault()
  event.stopImmediatePropagation()
  top.close()
}

/** Puts a layer on top. The returned function takes it away again, wherever it lies by then. */
function pushLayer(close: Close): () => void {
  const layer = { close }
  if (layers.length === 0) window.addEventListener('keydown', onKeyDown, true)
  layers.push(layer)
  return () => {
    const at = layers.indexOf(layer)
    if (at < 0) return
    layers.splice(at, 1)
    if (layers.length === 0) window.removeEventListener('keydown', onKeyDown, true)
  }
}

/** While `open`, Escape closes this layer before anything that was opened earlier. */
export function useEscape(open: boolean, onClose: Close): void {
  const latest = useRef(onClose)
  latest.current = onClose
  // at once: an Escape may come as soon as there is something to see
  useLayoutEffect(() => (open ? pushLayer(() => latest.current()) : undefined), [open])
}

/**
 * Calls back for a mouse press outside all of the given elements. A press in a menu that was opened from inside them
 * counts as inside: menus hang on the body.
 */
export function useOutsidePress(open: boolean, inside: readonly RefObject<Element | null>[], onPress: Close): void {
  const latest = useRef({ inside, onPress })
  latest.current = { inside, onPress }
  useEffect(() => {
    if (!open) return
    const listen = ({ target }: MouseEvent) => {
      if (!(target instanceof Element) || target.closest('[data-sf-menu]')) return
      if (latest.current.inside.some((element) => element.current?.contains(target))) return
      latest.current.onPress()
    }
    document.addEventListener('mousedown', listen, true)
    return () => document.removeEventListener('mousedown', listen, true)
  }, [open])
}

const FOCUSABLE =
  'button:not(:disabled), a[href], input:not(:disabled), textarea:not(:disabled), select:not(:disabled), [contenteditable="true"], [tabindex]:not([tabindex="-1"])'

export function focusableIn(element: Element): HTMLElement[] {
  return [...element.querySelectorAll<HTMLElement>(FOCUSABLE)].filter((found) => found.getClientRects().length > 0)
}

/** Of several radio buttons Tab stops only at the chosen one. */
function isTabStop(control: HTMLElement, _: number, all: readonly HTMLElement[]): boolean {
  if (control.tabIndex < 0) return false
  const isRadio = (other: HTMLElement) => other instanceof HTMLInputElement && other.type === 'radio'
  if (!isRadio(control) || control.matches(':checked')) return true
  const name = control.getAttribute('name')
  return !all.some((other) => isRadio(other) && other.getAttribute('name') === name && other.matches(':checked'))
}

/** For `onKeyDown` of what lies over the page: Tab goes round inside it. */
export function keepFocusInside(event: Pick<KeyboardEvent, 'key' | 'shiftKey' | 'preventDefault'>, box: Element): void {
  const focused = document.activeElement
  // React also brings the keys of a dialog that was opened from this one
  if (event.key !== 'Tab' || !box.contains(focused)) return
  const items = focusableIn(box).filter(isTabStop)
  // what has the focus may be no stop itself, such as the box
  const ahead = event.shiftKey ? Node.DOCUMENT_POSITION_PRECEDING : Node.DOCUMENT_POSITION_FOLLOWING
  if (items.some((item) => focused && focused.compareDocumentPosition(item) & ahead)) return
  event.preventDefault()
  const next = event.shiftKey ? items.at(-1) : items[0]
  next?.focus()
}

/**
 * Gives the focus to a control because something was opened or closed. When a key did that, its press ends here: it
 * would otherwise go on to the control, and an Enter that confirms one dialog would open the next.
 */
export function passFocus(target: HTMLElement): void {
  const { event } = window
  if (event instanceof KeyboardEvent) event.preventDefault()
  target.focus({ preventScroll: true })
}

/** A key press, or the click that a key makes on a button: that one has no pointer. */
export function isFromKeyboard(event: Event | undefined): boolean {
  return event instanceof KeyboardEvent || (event instanceof PointerEvent && event.pointerType === '')
}

/** For each open layer the places that its focus may go back to, the best first. */
const waysBack: (readonly Element[])[] = []

/** The focused control and what lies around it; then where the layer would give the focus back to that it lies in. */
function wayBack(): readonly Element[] {
  const places: Element[] = []
  for (let at = document.activeElement; at && at !== document.body; at = at.parentElement) places.push(at)
  return [...places, ...(waysBack.at(-1) ?? [])]
}

/**
 * While `open`, remembers who had the focus before and gives it back at the end. If that one has gone, its neighbour gets
 * it, or whoever had it before the layer that has gone with it.
 */
export function useFocusReturn(open: boolean): void {
  const before = useRef<readonly Element[]>([])
  const wasOpen = useRef(false)
  // Read while drawing: once the layer stands, the focus may already be inside it.
  if (open && !wasOpen.current) before.current = wayBack()
  wasOpen.current = open
  useEffect(() => {
    if (!open) return
    const places = before.current
    waysBack.push(places)
    let enteredAt = Number.NEGATIVE_INFINITY
    const note = (event: KeyboardEvent) => {
      if (event.key === 'Enter') enteredAt = event.timeStamp
    }
    window.addEventListener('keydown', note, true)
    return () => {
      window.removeEventListener('keydown', note, true)
      waysBack.splice(waysBack.indexOf(places), 1)
      // Somebody who took the focus meanwhile on purpose keeps it.
      const free = document.activeElement === null || document.activeElement === document.body
      const place = places.find((element) => element.isConnected)
      const back = place === places[0] || place?.matches(FOCUSABLE) ? place : place && focusableIn(place)[0]
      if (!free || !(back instanceof HTMLElement)) return
      passFocus(back)
      if (back instanceof HTMLButtonElement) dropNextEnter(back, enteredAt)
    }
  }, [open])
}

/**
 * Two quick presses of Enter, or one that is held, mean one. The next would open the dialog again that the first has closed,
 * or answer the one that it has opened, before anybody has read it.
 */
export function dropNextEnter(button: HTMLElement, enteredAt: number): void {
  let until = enteredAt + DOUBLE_PRESS_MS
  const drop = (event: KeyboardEvent) => {
    if (event.key !== 'Enter' || (!event.repeat && event.timeStamp > until)) {
      button.removeEventListener('keydown', drop)
      return
    }
    if (!event.repeat) until = 0
    event.preventDefault()
    event.stopPropagation()
  }
  button.addEventListener('keydown', drop)
}

/**
 * When the first click of a double click opens or closes this layer, page or card, the second one ends here: it would
 * undo the first, or hit whatever lay under it or moves into its place, and might switch or delete something there.
 */
export function useWholeDoubleClick(): void {
  useLayoutEffect(() => {
    const dropSecond = (event: MouseEvent) => {
      if (event.detail < 2) return
      event.preventDefault()
      event.stopImmediatePropagation()
    }
    const awaitSecond = () => window.addEventListener('click', dropSecond, { capture: true, once: true })
    awaitSecond()
    return awaitSecond
  }, [])
}

/** The arrow keys, Home and End go through what can be focused in `list`, and past the buttons within its rows. */
export function moveFocus(event: Pick<KeyboardEvent, 'key' | 'preventDefault'>, list: Element): void {
  const items = focusableIn(list).filter((item) => !item.parentElement?.closest(FOCUSABLE))
  const at = items.indexOf(document.activeElement as HTMLElement)
  const steps: Record<string, number> = {
    ArrowDown: at + 1,
    ArrowUp: at < 0 ? items.length - 1 : at - 1,
    Home: 0,
    End: items.length - 1,
  }
  const step = steps[event.key]
  if (step === undefined || items.length === 0) return
  event.preventDefault()
  items[(step + items.length) % items.length]?.focus()
}
