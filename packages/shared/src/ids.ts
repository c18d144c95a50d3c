/** `prefix` + `_` + base-36 milliseconds + `_` + random base-36 characters. */
export function makeId(prefix: string, tailLength: number, now = Date.now()): string {
  return `${prefix}_${now.toString(36)}_${randomTail(tailLength)}`
}

export function randomTail(length: number): string {
  let tail = ''
  while (tail.length < length) tail += Math.floor(Math.random() * 36).toString(36)
  return tail
}
