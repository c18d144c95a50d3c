import { shq, splitCommand } from '@kelvaron/shared'
import type { ShellKey } from '../agents/agent.ts'
import { withSwitch } from './agent-command.ts'
import type { ProvidedCommand } from './session-provider.ts'

const IS_WINDOWS = process.platform === 'win32'

/**
 * Holds the name of the agent's own settings in its terminal. So the line is the same for all of them, and what a shell
 * remembers of it starts the agent in any terminal, on any day.
 */
export const SETTINGS_VARIABLE = 'PELORA_SETTINGS'

/** Holds the folder that the terminal was opened in. */
export const FOLDER_VARIABLE = 'PELORA_FOLDER'
/** For a shell whose start files have led it elsewhere. */
export const BACK_TO_FOLDER = `cd "$${FOLDER_VARIABLE}" && `

/** Shells that read `"$NAME"`. fish has no `unset`. */
const SHELL = /(?:^|\/)-?(?:(?:ba|z|k|da)?sh|(fish))$/

type StartNeeds = Pick<ProvidedCommand, 'settings' | 'unwantedVariables' | 'keptKey'>

/**
 * The line that starts an agent, in the words of whoever reads it: `front`, the program in front of the terminal. Its
 * user's start files may have called another shell, or a multiplexer whose shells have an environment of their own.
 */
export function startLine(command: string, needs: StartNeeds, front = ''): string {
  const { settings, unwantedVariables, keptKey } = needs
  const [shell, fish] = SHELL.exec(front) ?? []
  const variable = IS_WINDOWS ? `"$Env:${SETTINGS_VARIABLE}"` : shell && `"$${SETTINGS_VARIABLE}"`
  const whole = settings ? withSwitch(command, `${settings.option} ${variable ?? shq(settings.file)}`) : command
  const first = without(unwantedVariables) + keeping(keptKey)
  const isPlain = IS_WINDOWS || (shell && !fish)
  if (!first || isPlain) return first + whole
  // its user's shell knows functions that `sh` doesn't; behind `exec` only `env` takes variables
  const { steps, before, name, rest } = splitCommand(whole)!
  return `${steps}sh -c ${shq(`${first}exec env ${before}${name} ${rest}`.trimEnd())}`
}

function without(variables: readonly string[]): string {
  if (variables.length === 0) return ''
  return IS_WINDOWS
    ? `Remove-Item ${variables.map((name) => `Env:${name}`).join(',')} -ErrorAction Ignore; `
    : `unset ${variables.join(' ')}; `
}

/** Where the shell exports the key alone, its address is named as well. */
function keeping(kept: ShellKey | undefined): string {
  if (!kept) return ''
  const { key, address, usualAddress } = kept
  return IS_WINDOWS
    ? `if ($Env:${key} -and !$Env:${address}) { $Env:${address} = '${usualAddress}' }; `
    : `[ -z "\${${key}-}" ] || [ "\${${address}-}" ] || export ${address}=${usualAddress}; `
}
