import type { SpawnOptions } from 'node:child_process'

/** A command for Windows' own shell, as it is written; what it prints comes in UTF-8, whatever the console is set to. */
export function windowsCommand(command: string): [program: string, args: string[]] {
  return ['cmd.exe', ['/d', '/s', '/c', `"chcp 65001>nul & ${command}"`]]
}

/** That shell takes quotes in another way than Node would write them. */
export const AS_WRITTEN: SpawnOptions = { windowsHide: true, windowsVerbatimArguments: true }
