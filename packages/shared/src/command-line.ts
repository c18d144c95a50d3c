import {
  type Command,
  type CommandArgument,
  forEachChild,
  type LogicalOperator,
  type PipeOperator,
  parse,
  type SyntaxNode,
  type TestCommand,
  type WordPart,
} from 'unbash'

/** What a line means to the shell of a server. Apart from the rest of this package: few pages need the parser. */

export interface ShellWord {
  /** Without its quotes. */
  readonly text: string
  /** With them. */
  readonly typed: string
  /** Holds no pattern and no variable: the shell has nothing to fill in. */
  readonly isLiteral: boolean
}

interface Place {
  /** What joins it with the one before it. */
  readonly joint: '' | ';' | LogicalOperator | PipeOperator
  /** In brackets, a loop, a pipe or the background: others may run beside it, and it leads the shell nowhere. */
  readonly isApart: boolean
}

/** One of the programs that a line starts. */
export interface ShellCommand extends Place {
  /** As whom and how it runs, as typed: `sudo -u app nohup`. */
  readonly manner: string
  /** The program with all that it gets, as typed. */
  readonly text: string
  /** Where that stands in the line. */
  readonly at: number
  /** `cp` also for `\cp` and `/bin/cp`, while `./cp` is somebody's own. Empty where only variables are set. */
  readonly program: string
  readonly args: readonly ShellWord[]
  /** The files into which it prints. */
  readonly writes: readonly string[]
}

/** In the order of the line. What is filled into a word, as by `$(date)`, is a part of that word. */
export function commandsIn(line: string): readonly ShellCommand[] {
  const script = parse(line)
  const commands = commandsOf(script, { joint: '', isApart: false }).map(({ node, ...place }): ShellCommand => {
    const { pos, end } = node
    if (node.type === 'TestCommand') {
      return { ...place, manner: '', text: line.slice(pos, end), at: pos, program: '[[', args: [], writes: [] }
    }
    const words = wordsOf(node)
    const at = programAt(words.map(({ text }) => text))
    const start = words[at]?.pos ?? end
    const [program, ...args] = words.slice(at).map(wordFrom)
    return {
      ...place,
      manner: line.slice(pos, start).trim(),
      text: line.slice(start, end),
      at: start,
      program: program?.text.replace(/^\/(?:usr\/)?s?bin\//, '') ?? '',
      args,
      writes: node.redirects.flatMap((to) =>
        to.type === 'Redirect' && /^&?>[>|]?$/.test(to.operator) ? [to.target?.value ?? ''] : [],
      ),
    }
  })
  return script.errors ? [...commands, UNKNOWN] : commands
}

/** A line that is incomplete, or meant for a shell of another kind, may start anything. */
const UNKNOWN: ShellCommand = {
  joint: ';',
  isApart: true,
  manner: '',
  text: '',
  at: 0,
  program: '?',
  args: [],
  writes: [],
}

/** The folder that a line enters first. */
export function cdTargetOf(line: string): string | undefined {
  const [first] = commandsIn(line)
  return first?.program === 'cd' ? first.args.at(-1)?.text : undefined
}

/** Nothing but its status can be meant by it. */
export const ONLY_TESTS = /^(?:test|\[\[?)$/

/**
 * The condition of `[ -f .env ] && source .env`: where it doesn't hold, the line does nothing and ends with 1, as if it had
 * failed.
 */
export function conditionOf(line: string): string | undefined {
  const [first, ...others] = commandsIn(line)
  if (!first || first.isApart || !ONLY_TESTS.test(first.program) || !line.trim().startsWith(first.text))
    return undefined
  // `[ "$(git pull)" = new ]` does something itself, and would not do it twice
  if (/[`(]/.test(first.text)) return undefined
  const dependsOnIt = others.every(({ joint }) => joint === '&&' || joint === '|')
  return dependsOnIt && others.some(({ program }) => !ONLY_TESTS.test(program)) ? first.text : undefined
}

/** A backup by `mv` takes the old files away, where `cp` leaves them. */
export function takesAway(line: string): boolean {
  return commandsIn(line).some(({ program }) => program === 'mv')
}

/** The words of one plain command. Undefined for pipes, redirections, lists and open quotes. */
export function readShellWords(line: string): readonly ShellWord[] | undefined {
  const { commands, errors } = parse(line)
  const [statement, ...others] = commands
  if (errors || others.length > 0 || statement?.background) return undefined
  if (!statement) return []
  const { command } = statement
  if (command.type !== 'Command' || command.redirects.length > 0) return undefined
  const words = wordsOf(command)
  return words.some(hasBrackets) ? undefined : words.map(wordFrom)
}

/** `<(sort a)` is no file, and `*(.)` means something else to each kind of shell. */
function hasBrackets(word: CommandArgument): boolean {
  return (
    word.type === 'Word' && /ProcessSubstitution|ExtendedGlob/.test((word.parts ?? []).map(({ type }) => type).join())
  )
}

function commandsOf(node: SyntaxNode, place: Place): readonly (Place & { readonly node: Command | TestCommand })[] {
  switch (node.type) {
    case 'Command':
    case 'TestCommand':
      return [{ ...place, node }]
    case 'Word':
      return []
    case 'Statement':
      return commandsOf(node.command, { ...place, isApart: place.isApart || node.background === true })
    case 'AndOr':
    case 'Pipeline': {
      const isApart = place.isApart || (node.type === 'Pipeline' && node.commands.length > 1)
      return node.commands.flatMap((part, at) =>
        commandsOf(part, { joint: node.operators[at - 1] ?? place.joint, isApart }),
      )
    }
    default: {
      const parts: SyntaxNode[] = []
      forEachChild(node, (part) => parts.push(part))
      const isApart = place.isApart || node.type !== 'Script'
      return parts.flatMap((part, at) => commandsOf(part, { joint: at === 0 ? place.joint : ';', isApart }))
    }
  }
}

/** With the variables that are set for it. */
function wordsOf({ prefix, name, args }: Command): readonly CommandArgument[] {
  return [...prefix.filter((part) => part.type === 'Assignment'), ...(name ? [name] : []), ...args]
}

function wordFrom(word: CommandArgument): ShellWord {
  if (word.type === 'Assignment') return { text: word.text, typed: word.text, isLiteral: false }
  return { text: word.value, typed: word.text, isLiteral: (word.parts ?? []).every(isLiteral) }
}

function isLiteral(part: WordPart): boolean {
  if (part.type === 'DoubleQuoted') return part.parts.every(isLiteral)
  return part.type === 'Literal' || part.type === 'SingleQuoted' || part.type === 'AnsiCQuoted'
}

/** They say as whom or how a program runs, and not which. Behind these letters of their options stands a value. */
const RUNNERS = new Map([
  ['sudo', 'CDghpRrTtUu'],
  ['doas', 'Cu'],
  ['env', 'CSu'],
  ['nice', 'n'],
  ['exec', 'a'],
  ['nohup', ''],
  ['setsid', ''],
])

function programAt(words: readonly string[]): number {
  let at = 0
  let withValue = ''
  for (;;) {
    const word = words[at] ?? ''
    const isRunner = RUNNERS.has(word)
    if (!isRunner && !/^-|^\w+=/.test(word)) return at
    withValue = RUNNERS.get(word) ?? withValue
    at += !isRunner && /^-\w+$/.test(word) && withValue.includes(word.slice(-1)) ? 2 : 1
  }
}
