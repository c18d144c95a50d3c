import type { ITheme } from '@xterm/xterm'

const ANSI = ['black', 'red', 'green', 'yellow', 'blue', 'magenta', 'cyan', 'white'] as const

/** The terminal's colours, from the page's tokens. The pane paints the ground, so that a wallpaper shows through. */
export function paneTerminalTheme(): ITheme {
  const style = getComputedStyle(document.documentElement)
  const token = (name: string) => style.getPropertyValue(name).trim()
  // The emulator reads fewer ways of writing a colour than a browser, and the build shortens them.
  const ground = token('--term-bg').replace(/^#(.)(.)(.)$/, '#$1$1$2$2$3$3')
  const ink = (strength: number) => `rgba(${token('--ink').split(/\s+/).join(',')},${strength})`
  const theme: ITheme = {
    background: `${ground}00`,
    foreground: token('--term-fg'),
    cursor: token('--term-cursor'),
    cursorAccent: ground,
    selectionBackground: token('--term-sel'),
    selectionInactiveBackground: token('--term-sel-off'),
    scrollbarSliderBackground: ink(0.2),
    scrollbarSliderHoverBackground: ink(0.3),
    scrollbarSliderActiveBackground: ink(0.4),
  }
  for (const name of ANSI) {
    const bright: keyof ITheme = `bright${name.charAt(0).toUpperCase()}${name.slice(1)}` as keyof ITheme
    Object.assign(theme, { [name]: token(`--ansi-${name}`), [bright]: token(`--ansi-${name}`) })
  }
  return { ...theme, brightBlack: token('--ansi-dim'), brightWhite: token('--ansi-bright') }
}

export function monospaceFont(): string {
  return getComputedStyle(document.documentElement).getPropertyValue('--font-mono').trim()
}

const listeners = new Set<() => void>()
let observer: MutationObserver | undefined

/** Calls back when the page changes its theme, until the returned function is called. */
export function onPageTheme(listener: () => void): () => void {
  listeners.add(listener)
  if (!observer) {
    observer = new MutationObserver(() => {
      for (const changed of listeners) changed()
    })
    observer.observe(document.documentElement, { attributes: true, attributeFilter: ['class'] })
  }
  return () => {
    listeners.delete(listener)
    if (listeners.size > 0) return
    observer?.disconnect()
    observer = undefined
  }
}
