import { type CliKind, cliKeyFromCommand, splitCommand } from '@kelvaron/shared'

const RESUME_SWITCHES = new Set(['-c', '--continue', '-r', '--resume'])
/** These name the conversation in the word behind them. */
const SWITCHES_WITH_ARGUMENT = new Set(['-r', '--resume'])
/** Switches that only `codex resume` knows. */
const CODEX_RESUME_SWITCHES = new Set(['--last', '--all'])

/** As written, with their quotes. */
function wordsOf(text: string): string[] {
  return text.match(/(?:"(?:\\[\s\S]|[^"\\])*"?|'[^']*'?|[^\s"'])+/g) ?? []
}

export function isResumeStyleCommand(command: string, cli = cliKeyFromCommand(command)): boolean {
  if (!cli) return false
  const words = splitCommand(command)?.rest.split(/\s+/) ?? []
  if (cli === 'codex') return words[0]?.toLowerCase() === 'resume'
  return words.some((word) => RESUME_SWITCHES.has(word.toLowerCase()))
}

/** The same command as a fresh conversation. */
export function toBareCommand(command: string, cli: CliKind | undefined): string {
  const line = splitCommand(command)
  if (!cli || !line) return command.trim()
  const written = wordsOf(line.rest)
  const words = cli === 'codex' ? withoutCodexResume(written) : withoutResumeSwitches(written)
  return [line.program, ...words].join(' ')
}

function withoutCodexResume(words: readonly string[]): readonly string[] {
  if (words[0]?.toLowerCase() !== 'resume') return words
  const rest = words.slice(1).filter((word) => !CODEX_RESUME_SWITCHES.has(word))
  // behind `--last` comes no conversation, but what the user wants to say in it
  return isArgument(rest[0]) && !words.includes('--last') ? rest.slice(1) : rest
}

function withoutResumeSwitches(words: readonly string[]): readonly string[] {
  return words.filter((word, index) => {
    if (RESUME_SWITCHES.has(word.toLowerCase())) return false
    const before = words[index - 1]?.toLowerCase() ?? ''
    if (!RESUME_SWITCHES.has(before) || !isArgument(word)) return true
    // a quoted text behind "continue" is what the user wants to say there
    return !SWITCHES_WITH_ARGUMENT.has(before) && (index > 1 || /^["']/.test(word))
  })
}

function isArgument(word: string | undefined): boolean {
  return word !== undefined && !word.startsWith('-')
}
