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

export interface ShellWord {
  /** Without its quotes. */
  readonly text: string
  /** Holds no pattern and no variable: the shell has nothing to fill in. */
  readonly isLiteral: boolean
}

/** A quoted part, an escaped character, a gap, or plain text. */
const PART = /'([^']*)'|"((?:\\[\s\S]|[^"\\])*)"|\\([\s\S])|(\s+)|([^\s'"\\]+)/y

/** The words of one plain command. Undefined for pipes, redirections, lists and open quotes. */
export function readShellWords(command: string): ShellWord[] | undefined {
  const source = command.trim()
  const words: { text: string; isLiteral: boolean }[] = []
  let word: { text: string; isLiteral: boolean } | undefined
  let end = 0
  while (end < source.length) {
    PART.lastIndex = end
    const part = PART.exec(source)
    if (!part) return undefined
    end = PART.lastIndex
    const [, single, double, escaped, gap, plain] = part
    if (gap) {
      word = undefined
      continue
    }
    if (plain && /[|&;<>()]/.test(plain)) return undefined
    if (!word) {
      word = { text: '', isLiteral: true }
      words.push(word)
    }
    word.text += single ?? double?.replace(/\\(["\\$`])/g, '$1') ?? escaped ?? plain
    if ((plain && /[$`*?[{]/.test(plain)) || (double && /[$`]/.test(double.replace(/\\[\s\S]/g, '')))) {
      word.isLiteral = false
    }
  }
  return words
}
