import { scrubbedEnv } from '../kit/env-safety.ts'

/**
 * What says where this application was started from, such as npm, a test, a terminal multiplexer or another agent
 * terminal. Programs would take it for their own surroundings.
 */
const OWN_SURROUNDINGS =
  /^(?:npm_.*|PELORA_.*|KELVARON_(?:SESSION_ID|HOOK_EXE|HOOK_DIR|SPOOL_DIR)|TMUX|TMUX_PANE|STY|WINDOWID|TERMCAP|COLUMNS|LINES|CHROME_DESKTOP)$/i

export function terminalEnvironment(base: Readonly<Record<string, string | undefined>>): Record<string, string> {
  const env = Object.entries(scrubbedEnv(base)).filter(([name]) => !OWN_SURROUNDINGS.test(name))
  return { ...Object.fromEntries(env), TERM: 'xterm-256color', COLORTERM: 'truecolor' }
}
