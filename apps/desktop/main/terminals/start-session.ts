import type { TerminalKind } from '@kelvaron/shared'
import { spawn } from '@lydell/node-pty'
import { sendTo } from '../host/send.ts'
import { steadyNow } from '../kit/clock.ts'
import { withOwnHandles } from '../kit/own-handles.ts'
import { typedFolder } from '../kit/typed-folder.ts'
import { activityInFront, agentInFront, hasSleepingAgent, readableFile } from './agent-in-front.ts'
import { foregroundProgram, lineForKeys } from './foreground-program.ts'
import { HeldShells } from './held-shells.ts'
import { keyReading } from './key-reading.ts'
import { PacedWriter } from './paced-writer.ts'
import { servesPort } from './served-port.ts'
import type { ProvidedCommand } from './session-provider.ts'
import {
  defaultLabel,
  makeSessionId,
  normalGroup,
  normalIdleTimeout,
  optional,
  publicMeta,
  type Session,
} from './session-table.ts'
import { platformShell } from './spawn-shell.ts'
import { SshLogin } from './ssh-login.ts'
import { FOLDER_VARIABLE, SETTINGS_VARIABLE } from './start-line.ts'
import { terminalEnvironment } from './terminal-environment.ts'
import type { SpawnOptions, TerminalOwner } from './terminals.ts'
import { TypedLine } from './typed-line.ts'
import { WindowFeed } from './window-feed.ts'

const DEFAULT_COLS = 120
const DEFAULT_ROWS = 30

/** An agent that a shell remembers with settings of its own starts without them here. */
const NO_SETTINGS = '{}'

export interface SessionSurroundings {
  readonly home: string
  /** The application's own environment; terminals get it without anything secret. */
  readonly environment: Readonly<Record<string, string | undefined>>
  /** Agents' hooks find this application by it. */
  readonly agentEnvironment: Readonly<Record<string, string>>
}

interface SessionStart {
  readonly owner: TerminalOwner
  readonly cwd: string
  readonly options: SpawnOptions
  readonly provided: ProvidedCommand
  readonly surroundings: SessionSurroundings
}

/** Starts a terminal's program. Nobody listens to it yet. */
export function startSession({ owner, cwd, options, provided, surroundings }: SessionStart): {
  readonly session: Session
  readonly env: Record<string, string>
} {
  const { home } = surroundings
  const { command, providerId, effectiveProviderId, settings } = provided
  const now = Date.now()
  const id = makeSessionId(now)
  const kind = options.kind ?? 'local'
  // a login on another machine has no folder here
  const folder = typedFolder(cwd, home) || (kind === 'ssh' ? '' : process.cwd())
  const cols = options.cols ?? DEFAULT_COLS
  const rows = options.rows ?? DEFAULT_ROWS
  const env = environmentFor(kind, id, folder, surroundings, settings?.file)
  const { file, args } = platformShell(options, process.platform, env)
  const meta = publicMeta(options.meta)
  const pty = spawn(...withOwnHandles(file, args), { name: env.TERM, cols, rows, cwd: folder || home, env })
  const writer = new PacedWriter(pty, id, () => session.outputBytes)
  const heldShells = new HeldShells(pty, writer)
  const session: Session = {
    id,
    pty,
    writer,
    heldShells,
    ...(kind === 'ssh' && {
      ssh: new SshLogin({
        sessionId: id,
        host: options.meta?.host?.trim() ?? '',
        user: options.meta?.user?.trim() ?? '',
        ...optional('password', options.meta?.password),
        ...optional('keyPath', options.meta?.keyPath),
        ...optional('initialCommand', command || undefined),
        write: (data) => writer.writeNow(data),
        keyReading: () => keyReading(pty),
      }),
    }),
    owner,
    window: new WindowFeed(owner, (data) => sendTo(owner, 'onShellStdout', { sessionId: id, data })),
    cwd: folder,
    kind,
    ...optional('meta', meta),
    hidden: options.hidden === true,
    createdAt: now,
    started: { providerId, effectiveProviderId },
    providerId,
    effectiveProviderId,
    goesAlong: effectiveProviderId === null,
    label: defaultLabel(options, folder),
    permMode: options.permMode || 'confirm',
    idleTimeoutMs: normalIdleTimeout(options.idleTimeoutMs),
    doneNotify: options.doneNotify !== false,
    ...optional('group', normalGroup(options.group)),
    ...optional('presetId', options.presetId || undefined),
    ...optional('projectId', options.projectId || undefined),
    cols,
    rows,
    lastActivity: steadyNow(),
    lastUserStdinAt: 0,
    typedLine: new TypedLine(),
    isOpening: false,
    activeMs: 0,
    outputBytes: 0,
    isKilled: false,
    get isPasteLost() {
      return heldShells.isLost
    },
    agentInFront: () => agentInFront(pty.pid, meta?.cmd),
    foregroundProgram: () => foregroundProgram(pty.pid),
    foregroundProcess: () => lineForKeys(pty.pid)?.agent,
    hasSleepingAgent: () => hasSleepingAgent(pty.pid, meta?.cmd),
    activityInFront: () => activityInFront(pty.pid, meta?.cmd),
    servesPort: (port) => servesPort(port, id, pty.pid),
    readableFile: (file) => readableFile(file, session, surroundings),
  }
  return { session, env }
}

function environmentFor(
  kind: TerminalKind,
  sessionId: string,
  folder: string,
  { environment, agentEnvironment }: SessionSurroundings,
  settingsFile = NO_SETTINGS,
): Record<string, string> {
  const env = { ...terminalEnvironment(environment), [SETTINGS_VARIABLE]: settingsFile, [FOLDER_VARIABLE]: folder }
  return kind === 'cli' ? { ...env, ...agentEnvironment, KELVARON_SESSION_ID: sessionId } : env
}
