import './attention.css'
import { useCallback, useEffect, useLayoutEffect, useRef, useState } from 'react'
import { callBridge } from '../base/bridge.ts'
import { useWindowTheme } from '../base/use-window-theme.ts'
import { CliPermissionPrompt } from './CliPermissionPrompt.tsx'
import { TaskDoneCards } from './TaskDoneCards.tsx'

/** What the window shows above and below the cards. */
const INSET_PX = 8
/** A press that was meant for what stood here before the cards changed comes within this time. */
const SETTLE_MS = 600
/** A card that arrives comes from a few pixels below. */
const ARRIVAL_PX = 8

/** The cards at the corner of the screen. The window is as tall as they are, and there only while there are any. */
export function PermPopupApp() {
  const stack = useRef<HTMLDivElement>(null)
  const [done, setDone] = useState('')
  const [prompts, setPrompts] = useState('')
  useWindowTheme()

  const tellHeight = useCallback(() => {
    if (stack.current) void callBridge('permPopupResize', stack.current.offsetHeight + INSET_PX)
  }, [])
  const cards = `${done} ${prompts}`.trim()
  useEffect(() => {
    // The observer below sleeps while the window is hidden.
    tellHeight()
    void callBridge('permPopupSetVisible', cards !== '')
  }, [tellHeight, cards])

  // biome-ignore lint/correctness/useExhaustiveDependencies: it runs whenever the cards change
  useLayoutEffect(() => {
    const element = stack.current
    if (!element) return
    element.inert = true
    // the window may still be growing; what has room now is shown at once, and takes no press yet
    const arrange = () => showWholeCards(element.children, !element.inert)
    arrange()
    const settle = () => {
      element.inert = false
      arrange()
    }
    let timer = setTimeout(settle, SETTLE_MS)
    // who goes on pressing hasn't read the new card yet
    const pressed = () => {
      if (!element.inert) return
      clearTimeout(timer)
      timer = setTimeout(settle, SETTLE_MS)
    }
    addEventListener('pointerdown', pressed, true)
    addEventListener('resize', arrange)
    // it is the list around the cards that scrolls, and its events don't bubble
    addEventListener('scroll', arrange, true)
    return () => {
      clearTimeout(timer)
      removeEventListener('pointerdown', pressed, true)
      removeEventListener('resize', arrange)
      removeEventListener('scroll', arrange, true)
    }
  }, [cards])

  // effects of the lists run first: both listen before the waiting cards are asked for
  useEffect(() => {
    void callBridge('permPopupReady')
    const observer = new ResizeObserver(tellHeight)
    if (stack.current) observer.observe(stack.current)
    return () => observer.disconnect()
  }, [tellHeight])

  return (
    <div className="popups">
      <div className="popups__cards" id="perm-popup-cards" ref={stack}>
        <TaskDoneCards onCards={setDone} />
        <CliPermissionPrompt onCards={setPrompts} />
      </div>
    </div>
  )
}

/** Nobody may allow a command that is cut off: its card waits until there is room, or until it is scrolled to. */
function showWholeCards(cards: Iterable<Element>, hidesOthers: boolean): void {
  for (const card of cards) {
    const { top, bottom } = card.getBoundingClientRect()
    const isWhole = top >= 0 && bottom <= innerHeight + ARRIVAL_PX
    if (isWhole || hidesOthers) card.classList.toggle('is-cut', !isWhole)
  }
}
