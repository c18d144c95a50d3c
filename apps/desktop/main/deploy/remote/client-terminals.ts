import type { DeployServer } from '@kelvaron/shared'
import { findOpenSsh } from '../../terminals/spawn-shell.ts'
import type { TerminalOwner, Terminals } from '../../terminals/terminals.ts'

interface ClientRequest {
  readonly program: 'ssh' | 'scp'
  readonly args: readonly string[]
  /** Where it works on this computer. */
  readonly folder?: string
  readonly server: Pick<DeployServer, 'host' | 'port' | 'user' | 'authType' | 'keyPath'>
  /** Or the key's passphrase. Typed at the login's first question, and kept nowhere else. */
  readonly password?: string | undefined
  readonly label: string
  /** 0: it is never closed for idleness. */
  readonly idleTimeoutMs?: number | undefined
  readonly onOutput: (data: string) => void
  readonly onExit: (code: number) => void
}

/** A program in a terminal that nobody sees. */
export interface ClientTerminal {
  /** False: it has ended. */
  write(keys: string): boolean
  close(): void
}

/** Throws when the program can't be started. */
export type OpenClient = (request: ClientRequest) => ClientTerminal

/** No window has a view for these terminals, so none is sent their output. */
const NOBODY: TerminalOwner = {
  id: 0,
  isDestroyed: () => true,
  send: () => undefined,
  catchingUp: () => undefined,
}

/** Opens SSH clients as hidden terminals. `markMachine` keeps the task queues away from them. */
export function clientOpener(
  terminals: Pick<
    Terminals,
    'shellStreamSpawn' | 'shellStreamStdin' | 'shellStreamKill' | 'sseSubscribers' | 'sessionEndSubscribers'
  >,
  markMachine: (sessionId: string) => void,
): OpenClient {
  return ({ program, args, folder = '', server, password, label, idleTimeoutMs = 0, onOutput, onExit }) => {
    const { host, port, user, authType, keyPath } = server
    // the pseudo-terminal of Windows finds nothing by a bare name
    const shellBin = findOpenSsh(program)
    if (!shellBin) throw new Error(`未找到 ${program} 客户端`)
    const { sessionId } = terminals.shellStreamSpawn(NOBODY, folder, {
      shellBin,
      shellArgs: args,
      kind: 'ssh',
      meta: { host, port, user, ...(authType === 'key' && keyPath && { keyPath }), ...(password && { password }) },
      label,
      idleTimeoutMs,
      hidden: true,
    })
    markMachine(sessionId)
    const listeners = [
      terminals.sseSubscribers.add((id, data, isExitNotice) => {
        if (id === sessionId && !isExitNotice) onOutput(data)
      }),
      terminals.sessionEndSubscribers.add((id, { exitCode }) => {
        if (id !== sessionId) return
        stopListening()
        onExit(exitCode)
      }),
    ]
    const stopListening = () => {
      for (const stop of listeners) stop()
    }
    return {
      write: (keys) => terminals.shellStreamStdin(sessionId, keys, 'server work'),
      close() {
        stopListening()
        terminals.shellStreamKill(sessionId)
      },
    }
  }
}
