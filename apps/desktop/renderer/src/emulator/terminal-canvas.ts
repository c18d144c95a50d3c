import { WebglAddon } from '@xterm/addon-webgl'
import type { Terminal } from '@xterm/xterm'

/** Programs that stand in for a graphics card. */
const SOFTWARE = /swiftshader|llvmpipe|softpipe|basic render/i

let hasGraphicsCard: boolean | undefined

/** Without a graphics card the browser's own text is drawn faster than any canvas. */
export function canvasIsFast(): boolean {
  if (hasGraphicsCard === undefined) {
    const probe = document.createElement('canvas').getContext('webgl2', { failIfMajorPerformanceCaveat: true })
    const details = probe?.getExtension('WEBGL_debug_renderer_info')
    const card = details ? String(probe?.getParameter(details.UNMASKED_RENDERER_WEBGL)) : ''
    hasGraphicsCard = probe !== null && !SOFTWARE.test(card)
    probe?.getExtension('WEBGL_lose_context')?.loseContext()
  }
  return hasGraphicsCard
}

/**
 * Draws the terminal on a canvas, where boxes have no gaps between their lines. A page may have only a few of them, so
 * the returned function takes it away while the terminal is hidden.
 */
export function drawOnCanvas(terminal: Terminal): () => void {
  if (!canvasIsFast()) return () => {}
  try {
    const canvas = new WebglAddon()
    canvas.onContextLoss(() => canvas.dispose())
    terminal.loadAddon(canvas)
    return () => canvas.dispose()
  } catch {
    hasGraphicsCard = false
    return () => {}
  }
}
