import { AGENTS, agentIn, commandWithoutKeys, DEFAULT_AGENT_COMMAND } from '@kelvaron/shared'

/** What a plan can start: it has several tasks to give. */
export const CLI_LAUNCH_OPTIONS = AGENTS.map(({ key, label, commands }) => ({
  key,
  label,
  commands: commands.filter(({ oneAnswer }) => !oneAnswer),
}))

/** A command without a known agent counts as the first one's. */
export function launchOptionOf(command: string) {
  return CLI_LAUNCH_OPTIONS.find(({ key }) => key === agentIn(command)?.key) ?? CLI_LAUNCH_OPTIONS[0]!
}

export function cliLabelOf(command: string): string {
  return agentIn(command)?.label ?? (commandWithoutKeys(command).trim().split(' ')[0] || 'CLI')
}

export function cliSpecOf(command: string): { readonly cmd: string; readonly label: string } {
  const cmd = command.trim() || DEFAULT_AGENT_COMMAND
  return { cmd, label: cliLabelOf(cmd) }
}
