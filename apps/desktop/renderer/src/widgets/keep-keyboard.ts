import type { MouseEvent } from 'react'

const TOOLS = ':is(.titlebar, .pane__head, .tasks__bar, .compose__tools) :is(button, .tab)'

/** For `onMouseDown` around tools: a press on one leaves the keyboard with whatever the user works in. */
export function keepKeyboard(event: MouseEvent): void {
  if (event.target instanceof Element && event.target.closest(TOOLS)) event.preventDefault()
}
