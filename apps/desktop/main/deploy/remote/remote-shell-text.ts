import { shq } from '@kelvaron/shared'

/** Escape sequences, also one that lacks its end yet, then single characters. */
const TOKEN = /\x1b\[([0-?]*)[ -/]*([@-~]|$)|\x1b\][^\x07\x1b]*(?:\x07|\x1b\\|$)|\x1b[()][0-9A-B]|\x1b[\s\S]?|[\s\S]/gu

/** One line as a terminal shows it in the end: a progress bar draws the same line again and again. */
export function shown(line: string): string {
  if (!/[\x00-\x1f]/.test(line)) return line
  return drawn(line).cells.join('')
}

/** What stands left of the cursor. Some prompts have a part at the right end of the line. */
export function shownToCursor(line: string): string {
  const { cells, at } = drawn(line)
  return cells.slice(0, at).join('')
}

function drawn(line: string): { readonly cells: readonly string[]; readonly at: number } {
  const cells: string[] = []
  let at = 0
  for (const [token, count, kind] of line.matchAll(TOKEN)) {
    if (token === '\r') at = 0
    else if (token === '\b') at = Math.max(0, at - 1)
    else if (kind === 'K' && count === '2') cells.fill(' ')
    else if (kind === 'K' || kind === 'J') cells.length = Math.min(cells.length, at)
    else if (kind === 'C') at += Number(count) || 1
    else if (kind === 'D') at = Math.max(0, at - (Number(count) || 1))
    else if (kind === 'G') at = Math.max(0, Number(count) - 1)
    else if (token >= ' ' || token === '\t') cells[at++] = token
  }
  return { cells: Array.from(cells, (cell) => cell ?? ' '), at }
}

export function shownLines(text: string): string {
  const lines = text.split('\n')
  return lines.map((line) => shown(line.endsWith('\r') ? line.slice(0, -1) : line)).join('\n')
}

/**
 * Where the output begins behind the echo of what was typed, or -1. The remote line editor breaks long lines, repeats
 * characters at the break and may show `?` for what it can't print.
 */
export function afterEcho(output: string, typed: string): number {
  const letters = Array.from(typed.replace(/\s/g, ''))
  let at = 0
  for (const { 0: token, index } of output.matchAll(TOKEN)) {
    if (at === letters.length) return output.indexOf('\n', index) + 1 || -1
    if (token.length > 2 || token <= ' ' || token === '\x7f') continue
    if (token === letters[at] || (token === '?' && letters[at]! > '~')) at += 1
    else if (token !== letters[at - 1] && token !== '?') return -1
  }
  return -1
}

export type Question = 'password' | 'choice' | 'more input'

const PASSWORD = /(?:passw(?:or)?d|passphrase|密码|口令)[^:：]*[:：]\s*$/i
const YES_OR_NO = /[?？]\s*$/
const CHOICE = /[([]y(?:es)?\s*[/|)\]].*[:)\]]\s*$/i

/** How often a login has asked, as far as each stands at the end of its line. */
export function passwordQuestionsIn(output: string): number {
  return output.match(/(?:password|passphrase)[^:：\n]*[:：]\s*$/gim)?.length ?? 0
}

/** What the unfinished line at the end of an output asks. */
export function questionIn(line: string): Question | undefined {
  if (PASSWORD.test(line)) return 'password'
  return YES_OR_NO.test(line) || CHOICE.test(line) ? 'choice' : undefined
}

/** The last line of a program that may be asking, or only says what it is busy with: `Name: `, `Unpacking: `. */
export function mayAsk(line: string): boolean {
  return /[:：>]\s*$/.test(line)
}

/** `45%` is progress, and `db=#` a database. */
const PROMPT_END = /(?:[$❯➜]|(?<![#=\-(*'"])#|(?<!(?:^|[^\w-])(?:100|\d?\d)(?:\.\d+)?\s?)%)\s?$/
/** `[user@host folder]#` or `user@host:folder$`: nothing else looks like this. */
const USUAL_PROMPT = /^(?:\[[^\]]{2,80}\]|[\w.-]+@[\w.-]+:.{0,60})[#$]\s?$/

export function looksLikePrompt(line: string): 'certainly' | 'perhaps' | 'no' {
  if (USUAL_PROMPT.test(line)) return 'certainly'
  return PROMPT_END.test(line) ? 'perhaps' : 'no'
}

/**
 * A line of our own: the blank keeps it out of the user's history, as a part of a condition it may fail without ending the
 * shell where `set -e` is on, after `set -x` it would show itself, and what the user's prompt works out takes its time.
 */
export const ours = (line: string) => ` { pl_quiet=1; { ${line.trim()}; } && :; } 2>/dev/null`

/** For a command of our own whose output is read. In their shells people have a `cd` that lists the folder, and the like. */
export const inPlainShell = (command: string) => `sh -c ${shq(command)}`

/**
 * One line that bash, zsh, dash and busybox understand alike. Some set their prompt anew each time, so ours is set
 * behind that. It shows the last command's status; the line itself doesn't, so its echo is no prompt. A `-` behind the
 * status says that the shell is busybox. Whatever `pl_note` names runs before each prompt and stands in it: the
 * pseudo-terminal of Windows brings nothing but what is shown. What is started here goes on when the connection ends, and
 * what begins with a blank stays out of the user's history.
 */
export function promptRequest(name: string, serial: number): string {
  // it would end what is left running, or refuse to be left
  const zsh =
    'setopt promptsubst nopromptcr nopromptsp rmstarsilent histignorespace nocheckjobs nohup; ' +
    'pl_ps() { { PS1=$pl_ps RPS1= pl_turn=$((pl_turn+1)); } 2>/dev/null; }; precmd_functions+=(pl_ps)'
  // after `set -x` it would show itself
  const hook = `{ [ "\${pl_note-}\${pl_quiet-}" != pl_save ] || eval "\${pl_hook-}"; pl_quiet= PS1=\${pl_ps-$PS1}; } 2>/dev/null`
  // unless the user keeps such lines out as well, this one is in the history by now
  const history = `case $(history 1) in *${name}*) history -d -1;; esac 2>/dev/null; HISTCONTROL=ignorespace:\${HISTCONTROL-}`
  // a shell inside may have inherited it, and must not call it from itself
  const bash = `*pl_hook*) ;; *) pl_hook=\${PROMPT_COMMAND-} PROMPT_COMMAND='${hook}';; esac`
  return [
    ` pl=${serial} PS1='[${name}:$pl:$?'$([ "\${BASH_VERSION-}\${ZSH_VERSION-}" ] || case $(readlink /proc/$$/exe) in *busybox) echo -;; esac 2>/dev/null)'$({ \${pl_note-:} $-; } 2>/dev/null)]$ ' PS2='[${name}]> '`,
    "trap '' HUP",
    'pl_ps=$PS1',
    `[ "\${ZSH_VERSION-}" ] && eval '${zsh}'`,
    `[ "\${BASH_VERSION-}" ] && { ${history}; case \${PROMPT_COMMAND-} in ${bash}; }`,
    // where root's `cp` asks about each file, no copy would ever end, and no name with colours is found again
    'unalias cp mv rm ls grep cat 2>/dev/null',
    // nobody is there to leave a pager or an editor; `sudo` keeps no variables, but what fits on the screen needs no pager
    'export PAGER=cat LESS=FRX GIT_MERGE_AUTOEDIT=no; stty rows 999 2>/dev/null',
    // the status that the prompt shows next must not be that of this line
    ':',
  ].join('; ')
}
