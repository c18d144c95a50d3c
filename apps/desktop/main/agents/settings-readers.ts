import { statSync } from 'node:fs'
import { basename, join } from 'node:path'
import type { CliKind } from '@kelvaron/shared'
import { isMissing } from '../kit/own-file.ts'
import { isAlive } from '../kit/process-tree.ts'
import { environmentOf, type RunningProgram, runningPrograms } from '../kit/running-programs.ts'
import { agentOfProcess } from './agent-process.ts'
import { AGENT_OF } from './agents.ts'
import type { SettingsReader } from './config/agent-settings.ts'
import type { Places } from './places.ts'

/** In the data folder. An agent that was started with settings from there stays with them. */
export const SESSION_SETTINGS_FOLDER = 'cli-provider-sessions'

/**
 * The agents that run now and go along with what changes in these settings, also in terminals that aren't Pelora's. Where
 * the system tells too little, there may be more than that. Rejects where it tells nothing.
 */
export async function settingsReaders(cli: CliKind, places: Places): Promise<SettingsReader[]> {
  const { pkg, providers } = AGENT_OF[cli]
  const { ownSettings } = providers
  if (!ownSettings) return []
  const own = ownSettings.file(places)
  const noted = ownSettings.notedProcesses(places)
  const readerOf = async ({ pid, command }: RunningProgram): Promise<SettingsReader[]> => {
    // a program may have any name, and an editor's extension or a script may have brought the agent along
    const isNoted = noted.has(pid)
    const isNamed = agentOfProcess(command) === cli || command.some((word) => word.includes(basename(pkg)))
    if (!(isNoted || isNamed) || hasOwnSettings(command)) return []
    const environment = await environmentOf(pid)
    if (!environment) return isAlive(pid) ? [{ pid, environment: places.environment }] : []
    const read = ownSettings.file({ home: environment.HOME ?? '', environment })
    return isNoted || isSameFile(own, seenBy(pid, read)) ? [{ pid, environment }] : []
  }
  return (await Promise.all((await runningPrograms()).map(readerOf))).flat()
}

/** They stand above all others that it reads. */
export function hasOwnSettings(command: readonly string[]): boolean {
  return command.some((word) => word.includes(SESSION_SETTINGS_FOLDER))
}

/** In a container it may have another name. */
function seenBy(pid: number, file: string): string {
  return process.platform === 'linux' ? join('/proc', String(pid), 'root', file) : file
}

function isSameFile(one: string, other: string): boolean {
  try {
    const [first, second] = [statSync(one), statSync(other)]
    return first.ino === second.ino && first.dev === second.dev
  } catch (error) {
    return !isMissing(error)
  }
}
