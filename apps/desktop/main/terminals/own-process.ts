import { execFile } from 'node:child_process'
import { basename } from 'node:path'
import { cliKeyFromCommand, splitCommand } from '@kelvaron/shared'
import { AGENT_OF } from '../agents/agents.ts'
import { withOwnHandles } from '../kit/own-handles.ts'
import { withSwitch } from './agent-command.ts'
import { platformShell } from './spawn-shell.ts'

/** Who doesn't wait for the answer shares the server after all. A busy machine has taken more than five seconds. */
const HELP_TIMEOUT_MS = 60_000

/**
 * Some agents share one background server, which then reports the turns of every terminal under the name of the first.
 * Answers the way to add the switch that prevents it, where the installed version knows it. The question goes through the
 * same kind of shell as the command itself: only there is it certain which program is meant. Start files that call another
 * shell swallow it, so that one is asked as well; `shellInFront` answers once its prompt is there.
 */
export async function ownProcessSwitch(
  command: string,
  options: { cwd: string; env: Record<string, string> },
  shellInFront: () => Promise<string | undefined>,
): Promise<(command: string) => string> {
  const program = splitCommand(command)?.program
  const cli = cliKeyFromCommand(command)
  const ownProcess = cli && AGENT_OF[cli].ownProcessSwitch
  if (!ownProcess || !program || command.includes(ownProcess)) return (same) => same
  const { file, args } = platformShell({}, process.platform, options.env)
  const ask = process.platform === 'win32' ? [...args.filter((arg) => arg !== '-NoExit'), '-Command'] : [...args, '-ic']
  // start files call no multiplexer where one is already
  const env = { ...options.env, TMUX: '-' }
  const isKnownTo = async (shell: string) => {
    const help = await new Promise<string>((resolve) => {
      const child = execFile(
        ...withOwnHandles(shell, [...ask, `${program} --help`]),
        { ...options, ...QUIET, env },
        (_error, output) => resolve(output),
      )
      child.stdin?.end()
    })
    return help.includes(ownProcess)
  }
  let isKnown = await isKnownTo(file)
  const called = isKnown ? undefined : await shellInFront()
  if (called && basename(called) !== basename(file)) isKnown = await isKnownTo(called)
  return (command) => (isKnown ? withSwitch(command, ownProcess) : command)
}

/** Without a terminal of its own an interactive shell would reach for the one that Pelora was started from. */
const QUIET = { encoding: 'utf8', timeout: HELP_TIMEOUT_MS, windowsHide: true, detached: true } as const
