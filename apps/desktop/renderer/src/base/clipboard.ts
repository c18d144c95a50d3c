/** Answers whether the clipboard took the text. */
export async function copyText(text: string): Promise<boolean> {
  try {
    await navigator.clipboard.writeText(text)
    return true
  } catch {
    return false
  }
}

/**
 * The browser copies a text in the colours that it has at that moment. Those of a dark page can't be read on the white
 * paper of a document, so all is black on nothing until the page is drawn again.
 */
export function copyWithoutColours(): void {
  const { dataset } = document.documentElement
  const blacken = () => {
    dataset.copying = ''
    requestAnimationFrame(() => {
      delete dataset.copying
      // buttons fade from one colour to another, and would come back out of the black
      for (const fading of document.getAnimations()) if (fading instanceof CSSTransition) fading.finish()
    })
  }
  for (const type of ['copy', 'cut']) addEventListener(type, blacken)
}
