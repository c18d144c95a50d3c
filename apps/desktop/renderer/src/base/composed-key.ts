/** An input method has taken this key. 229 is how browsers mark one that comes before they know of its letters. */
export function isComposed({ isComposing, keyCode }: KeyboardEvent): boolean {
  return isComposing || keyCode === 229
}
