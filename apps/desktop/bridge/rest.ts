/** On Electron, how a page hears of it. */
export const REST_CHANNEL = 'pelora:rest'

/** Nobody sees a hidden page, so nothing in it moves. Its timers go on: it has to be right when it is shown again. */
export function setAtRest(isAtRest: boolean): void {
  document.documentElement.toggleAttribute('data-at-rest', isAtRest)
}
