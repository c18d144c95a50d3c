import { useEffect } from 'react'

/** So long a system waits for the second press of a double click, unless its user has changed that. */
const DOUBLE_CLICK_MS = 500

/**
 * A button in the title bar may go with its click, such as the last terminal's ×. The second press of a double click then
 * hits the bare bar, which would enlarge the window.
 */
export function useStillTitlebar(): void {
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined
    const onClick = ({ target }: MouseEvent) => {
      const button = target instanceof Element ? target.closest('button') : null
      const titlebar = button?.closest<HTMLElement>('.titlebar')
      if (!titlebar) return
      clearTimeout(timer)
      titlebar.style.setProperty('-webkit-app-region', 'no-drag')
      timer = setTimeout(() => titlebar.style.removeProperty('-webkit-app-region'), DOUBLE_CLICK_MS)
    }
    window.addEventListener('click', onClick, true)
    return () => window.removeEventListener('click', onClick, true)
  }, [])
}
