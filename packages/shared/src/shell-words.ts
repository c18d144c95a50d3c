/** One word for the shell of a server, whatever it contains. */
export function shq(text: string): string {
  return `'${text.replaceAll("'", "'\\''")}'`
}

/** A path on a server as one word. `~` stays outside the quotes, where it means the home folder. */
export function shellPath(path: string): string {
  const trimmed = path.trim()
  if (trimmed === '~') return trimmed
  return trimmed.startsWith('~/') ? `~/${trimmed.length > 2 ? shq(trimmed.slice(2)) : ''}` : shq(trimmed)
}
