import { join } from 'node:path'
import type { PhoneHandlers } from '@kelvaron/shared'
import type { HostWindow } from '../host/host.ts'
import { isAlive } from '../host/window-common.ts'
import type { EnvReader } from '../kit/env-utils.ts'
import { logOf } from '../kit/log.ts'
import type { LifecycleLog } from '../kit/log-file.ts'
import type { BridgeClient } from '../relay/bridge-client.ts'
import type { Sensing } from '../sensing/sensing.ts'
import type { TermTape } from '../terminals/term-tape.ts'
import { terminalEnvironment } from '../terminals/terminal-environment.ts'
import { AgentBridge } from './agent-bridge.ts'
import type { AgentRouteDeps } from './agent-routes.ts'
import { BridgeForward } from './bridge-forward.ts'
import { CommandShells } from './command-shells.ts'
import { DevServerDetect, type PreviewPortEntry } from './dev-server-detect.ts'
import { OneCommands } from './one-command.ts'
import { type PhoneTerminalsDeps, phoneTerminalHandlers } from './phone-terminals.ts'
import { PreviewProxy } from './preview-proxy.ts'

const log = logOf('Preview')

/** After a registration, so that not everything is told at once. */
const PORTS_DELAY_MS = 5000

type Options = Omit<PhoneTerminalsDeps, 'shells' | 'window' | 'redraw'> &
  Omit<AgentRouteDeps, 'shells' | 'commands' | 'window'> & {
    readonly dataFolder: string
    readonly environment: NodeJS.ProcessEnv
    readonly readEnv: EnvReader
    readonly lifecycleLog: LifecycleLog
    readonly relay: BridgeClient
    readonly sensing: Sensing
    readonly tapes: TermTape
    readonly mainWindow: () => HostWindow | undefined
  }

/** What the paired phone and programs on this computer see and may do. */
export function openPhone(options: Options) {
  const { host, dataFolder, environment, relay, sensing, terminals, mainWindow } = options
  const window = () => {
    const main = mainWindow()
    return isAlive(main) ? main : host.windows().find(isAlive)
  }
  const commandEnvironment = terminalEnvironment(environment)
  const shells = new CommandShells(commandEnvironment)
  const commands = new OneCommands(commandEnvironment)
  const ports = new DevServerDetect(join(dataFolder, 'preview-ports.json'), terminals, sensing)
  const preview = new PreviewProxy(ports, relay, join(dataFolder, 'preview-proxy.log'))
  const forward = new BridgeForward(options)
  const endpoint = new AgentBridge({ ...options, shells, commands, window })
  const previewHandlers: PhoneHandlers<'preview'> = {
    'web:addPort': ({ port }) => ports.addManualPort(port),
    'web:removePort': ({ port }) => ports.removeManualPort(port),
    'web:proxy': (request) => preview.handleWebProxy(request),
  }

  /** Several projects run the same framework, so the terminal's name tells their ports apart. */
  const announce = ({ port, source, online, sessionId, label }: PreviewPortEntry) => {
    const isLive = sessionId && terminals.terminal(sessionId).kind
    const title = isLive ? terminals.describeTermSession(sessionId) : ''
    relay.sendBridgeEvent({ type: 'preview:port', port, label: title || label, source, online })
  }
  ports.changed.add(announce)
  relay.afterRegistration(PORTS_DELAY_MS, async () => {
    for (const entry of await ports.refreshAndListOnline()) announce(entry)
  })

  let isOver = false
  return {
    terminalHandlers: phoneTerminalHandlers({
      ...options,
      shells,
      window,
      redraw: (sessionId) => forward.redraw(sessionId),
    }),
    previewHandlers,
    /** Opens the doors: for programs on this computer, then for the phone. */
    async start() {
      const port = await endpoint.start()
      if (port === undefined || isOver) return
      ports.addInternalPortToBlocklist(port)
      terminals.outputSubscribers.add((sessionId, data) => ports.noteOutput(sessionId, data))
      terminals.sessionEndSubscribers.add((sessionId) => void ports.onTerminalSessionEnded(sessionId))
      void ports.initDevServerDetect()
      log.info('开发服务器端口探测已启用')
      relay.startBridgeClient()
    },
    dispose() {
      isOver = true
      endpoint.dispose()
      forward.dispose()
      ports.dispose()
      preview.dispose()
      commands.dispose()
      shells.dispose()
    },
  }
}
