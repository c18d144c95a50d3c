/** The words of whatever was thrown. */
export function messageOf(error: unknown): string {
  return error instanceof Error ? error.message : String(error)
}

/** The first `length` characters, one less where the cut would halve a character outside the basic plane. */
export function cutText(text: string, length: number): string {
  if (text.length <= length) return text
  const last = text.charCodeAt(length - 1)
  const isHighSurrogate = last >= 0xd800 && last <= 0xdbff
  return text.slice(0, isHighSurrogate ? length - 1 : length)
}

/** As `cutText`, with an ellipsis where something is missing. */
export function shorten(text: string, length: number): string {
  return text.length > length ? `${cutText(text, length)}…` : text
}

/** Beginning and end, with a note between them that says how much is missing: not longer than `length` altogether. */
export function cutMiddle(text: string, length: number, noteOn: (hidden: number) => string): string {
  if (text.length <= length) return text
  const half = Math.floor((length - noteOn(text.length).length) / 2)
  const [begin, end] = [cutText(text, half), text.slice(-half).replace(/^[\udc00-\udfff]/, '')]
  return begin + noteOn(text.length - begin.length - end.length) + end
}

/** Runs of white space become one blank; none at the ends. */
export function collapseSpace(text: string): string {
  return text.replace(/\s+/g, ' ').trim()
}

/** Orders names as people do: `app-9` before `app-10`, and Chinese ones by their sound. */
export const compareNames = new Intl.Collator('zh', { numeric: true }).compare

/** The name of a file or folder: the last part of its path on any system. */
export function nameInPath(path: string): string {
  return path.split(/[/\\]/).findLast(Boolean) ?? ''
}

/** What a folder can be called, the shortest name first: `web`, then `shop/web`. */
export function namesOfFolder(folder: string): string[] {
  const way = folder.split(/[/\\]/).filter(Boolean)
  return way.map((_, index) => way.slice(index).join('/')).reverse()
}

/** The same folder, however it was written: separators and letter case don't count. */
export function sameFolder(a: string, b: string): boolean {
  return folderKey(a) === folderKey(b)
}

/** Also stands in stored task queues, so its form is there to stay. */
export function folderKey(folder: string): string {
  return folder
    .trim()
    .replace(/[/\\]+$/, '')
    .replaceAll('/', '\\')
    .toLowerCase()
}
