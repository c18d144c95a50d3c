export interface DropPlace {
  readonly referenceId: string
  readonly place: 'before' | 'after'
}

/** The list itself where one of the two isn't in it. */
export function moveBeside<Item extends { readonly id: string }>(
  items: readonly Item[],
  id: string,
  { referenceId, place }: DropPlace,
): readonly Item[] {
  const moved = items.find((item) => item.id === id)
  const others = items.filter((item) => item.id !== id)
  const reference = others.findIndex((item) => item.id === referenceId)
  if (!moved || reference < 0) return items
  return others.toSpliced(place === 'after' ? reference + 1 : reference, 0, moved)
}
