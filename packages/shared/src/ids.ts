/** `prefix` + `_` + base-36 milliseconds + `_` + random base-36 characters. */
export function makeId(
  prefix: string,
  tailLength: number,
  now = Date.now(),
  random: () => number = Math.random,
): string {
  return `${prefix}_${now.toString(36)}_${randomTail(tailLength, random)}`
}

export function randomTail(length: number, random: () => number = Math.random): string {
  let tail = ''
  while (tail.length < length) tail += Math.floor(random() * 36).toString(36)
  return tail
}
