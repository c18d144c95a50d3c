import {
  type Command,
  type CommandArgument,
  forEachChild,
  type LogicalOperator,
  type PipeOperator,
  parse,
  type Redirection,
  type SyntaxNode,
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
  /** `apart`: in brackets, a loop or a pipe. Others may run beside it, and it leads the shell nowhere. */
  readonly runs: 'in turn' | 'apart' | 'in background'
  /** The files into which it prints, as typed. */
  readonly writes: readonly string[]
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
}

/** In the order of the line. What is filled into a word, as by `$(date)`, is a part of that word. */
export function commandsIn(line: string): readonly ShellCommand[] {
  const script = parse(line)
  const commands = commandsOf(script, { joint: '', runs: 'in turn', writes: [] }, line)
  return script.errors ? [...commands, UNKNOWN] : commands
}

/** A line that is incomplete, or meant for a shell of another kind, may start anything. */
const UNKNOWN: ShellCommand = {
  joint: ';',
  runs: 'apart',
  writes: [],
  manner: '',
  text: '',
  at: 0,
  program: '?',
  args: [],
}

/** The commands of a pasted script, each in one line: an `if` is one with all that belongs to it. */
export function commandLinesIn(script: string): string[] {
  const lines = script.split('\n').map((line) => line.trim())
  const rest = lines.filter(Boolean)
  const commands: string[] = []
  while (rest.length > 0) commands.push(inOneLine(rest.splice(0, linesOfFirst(rest))))
  return commands
}

/** What never comes to its end is left as it is, and so is a text in quotes: it would lose its lines. */
function linesOfFirst(lines: readonly string[]): number {
  for (let count = 1; count <= lines.length; count++) {
    const command = inOneLine(lines.slice(0, count))
    const { errors = [] } = parse(command)
    if (errors.some(({ message }) => message.includes('quote'))) break
    if (errors.length === 0 && !command.endsWith('\\')) return count
  }
  return 1
}

/** Comments would take the rest along. */
export function inOneLine(lines: readonly string[]): string {
  const commands = lines.filter((line, at) => at === 0 || !line.startsWith('#'))
  return commands.reduce((all, line) => {
    if (all.endsWith('\\')) return `${all.slice(0, -1).trimEnd()} ${line}`
    return /(?:[({|;&]|\b(?:do|then|else|in))$/.test(all) ? `${all} ${line}` : `${all}; ${line}`
  })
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
  return wordsOf(command).map(wordFrom)
}

function commandsOf(node: SyntaxNode, place: Place, line: string): readonly ShellCommand[] {
  const apart = { ...place, runs: place.runs === 'in background' ? place.runs : 'apart' } as const
  switch (node.type) {
    case 'Command':
      return [commandFrom(node, place, line)]
    case 'TestCommand':
      return [{ ...place, manner: '', text: line.slice(node.pos, node.end), at: node.pos, program: '[[', args: [] }]
    case 'Word':
      return []
    case 'Statement':
      return commandsOf(node.command, node.background ? { ...place, runs: 'in background' } : place, line)
    case 'AndOr':
    case 'Pipeline': {
      const around = node.type === 'Pipeline' && node.commands.length > 1 ? apart : place
      return node.commands.flatMap((part, at) =>
        commandsOf(part, { ...around, joint: node.operators[at - 1] ?? place.joint }, line),
      )
    }
    case 'Redirected':
      return commandsOf(node.command, { ...place, writes: [...place.writes, ...filesIn(node.redirects)] }, line)
    default: {
      const parts: SyntaxNode[] = []
      forEachChild(node, (part) => parts.push(part))
      const around = node.type === 'Script' ? place : apart
      return parts.flatMap((part, at) => commandsOf(part, { ...around, joint: at === 0 ? place.joint : ';' }, line))
    }
  }
}

function commandFrom(node: Command, place: Place, line: string): ShellCommand {
  const words = wordsOf(node)
  const at = programAt(words.map(({ text }) => text))
  const start = words[at]?.pos ?? node.end
  const [program, ...args] = words.slice(at).map(wordFrom)
  return {
    ...place,
    writes: [...place.writes, ...filesIn(node.redirects)],
    manner: line.slice(node.pos, start).trim(),
    text: line.slice(start, node.end),
    at: start,
    program: program?.text.replace(/^\/(?:usr\/)?s?bin\//, '') ?? '',
    args,
  }
}

function filesIn(redirects: readonly Redirection[]): readonly string[] {
  return redirects.flatMap((to) =>
    to.type === 'Redirect' && /^&?>[>|]?$/.test(to.operator) ? [to.target?.text ?? ''] : [],
  )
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
  ['timeout', 'ks'],
  ['xargs', 'adEILnPs'],
])

/** `sudo -i` runs no other program than itself. */
function programAt(words: readonly string[]): number {
  let at = 0
  let runner = words.length
  for (;;) {
    const word = words[at]
    if (word === undefined) return runner
    const isRunner = RUNNERS.has(word)
    // `timeout 60`
    if (!isRunner && !/^-|^\w+=|^\d+[smh]?$/.test(word)) return at
    if (isRunner) runner = at
    const withValue = RUNNERS.get(words[runner] ?? '') ?? ''
    at += !isRunner && /^-\w+$/.test(word) && withValue.includes(word.slice(-1)) ? 2 : 1
  }
}
