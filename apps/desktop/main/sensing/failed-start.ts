import { CLI_NOT_FOUND_RE } from '../terminals/cli-first-run.ts'

/** Where a shell says that it doesn't know a command, right above its new prompt. */
const SHELL_ANSWER_LINES = 6

/** The shell has just said that it doesn't know the agent's command. */
export function saysNotInstalled(shown: string): boolean {
  return CLI_NOT_FOUND_RE.test(shown.split('\n').slice(-SHELL_ANSWER_LINES).join('\n'))
}

/** The agent's command has run: the shell has drawn the prompt at which it was typed once more. */
export function repeatsPrompt(shown: string): boolean {
  const lines = shown.split('\n')
  const prompt = lines.at(-1)?.trim()
  return Boolean(prompt) && lines.some((line) => line.trim().startsWith(`${prompt} `))
}
