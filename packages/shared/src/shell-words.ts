/** One word for the shell of a server, whatever it contains. */
export function shq(text: string): string {
  return `'${text.replaceAll("'", "'\\''")}'`
}

/** A path on a server as one word. `~` and `~user` stay outside the quotes, where they mean a home folder. */
export function shellPath(path: string): string {
  const trimmed = path.trim()
  const [home = ''] = /^~[\w.-]*(?:\/|$)/.exec(trimmed) ?? []
  const rest = trimmed.slice(home.length)
  return home && !rest ? home : home + shq(rest)
}

/** `~` and a variable at the start of a path are for the shell to fill in, so they stay outside the quotes. */
const PATH_OPENING = /^(?:~[\w.-]*|\$\w+|\$\{\w+\})(?:\/|$)/
const SPECIAL = /[\s'"`\\$&|;<>()*?[{!]|^[#~]/

/** One word for the shell of a server. Ordinary text stays as it is. */
export function shellWord(text: string): string {
  const opening = PATH_OPENING.exec(text)?.[0] ?? ''
  const rest = text.slice(opening.length)
  return SPECIAL.test(rest) ? opening + shq(rest) : text
}
