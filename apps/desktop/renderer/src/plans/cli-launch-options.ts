import { AGENTS, DEFAULT_AGENT_COMMAND } from '@kelvaron/shared'

/** Ends after one answer, so that no second task would reach it. */
const ONE_ANSWER = 'claude -p "提示词"'

/** What a plan can start. */
export const CLI_LAUNCH_OPTIONS = AGENTS.map(({ key, label, commands }) => ({
  key,
  label,
  commands: commands.filter(({ cmd }) => cmd !== ONE_ANSWER),
}))

function optionOf(command: string) {
  return CLI_LAUNCH_OPTIONS.find(({ key }) => command.trim().startsWith(key))
}

/** A command without a known agent counts as the first one's. */
export function launchOptionOf(command: string) {
  return optionOf(command) ?? CLI_LAUNCH_OPTIONS[0]
}

export function cliLabelOf(command: string): string {
  return optionOf(command)?.label ?? (command.trim().split(' ')[0] || 'CLI')
}

export function cliSpecOf(command: string): { readonly cmd: string; readonly label: string } {
  const cmd = command.trim() || DEFAULT_AGENT_COMMAND
  return { cmd, label: cliLabelOf(cmd) }
}
