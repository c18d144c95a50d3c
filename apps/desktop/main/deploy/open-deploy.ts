import { join } from 'node:path'
import type { UserNotice } from '@kelvaron/shared'
import type { CloudAuth } from '../cloud/cloud-auth.ts'
import { CloudClient } from '../cloud/cloud-request.ts'
import type { Host, HostWindow } from '../host/host.ts'
import { sendToAll } from '../host/send.ts'
import type { LlmChat } from '../llm/llm-chat.ts'
import type { BridgeClient } from '../relay/bridge-client.ts'
import type { TaskQueue } from '../tasks/task-queue.ts'
import type { Terminals } from '../terminals/terminals.ts'
import { DeployLlm } from './advice/llm.ts'
import { DeployCloud } from './deploy-cloud.ts'
import { deployHandlers } from './deploy-handlers.ts'
import { LocalDeployState } from './deploy-local-state.ts'
import { DeployRuns } from './deploy-runs.ts'
import { phoneDeployHandlers } from './phone-handlers.ts'
import { clientOpener } from './remote/client-terminals.ts'
import { openDeployTrace } from './remote/deploy-trace.ts'
import { RemoteFolderBrowser } from './remote/remote-fs.ts'
import { DeploySsh } from './remote/ssh.ts'
import { transportOver } from './run/open-transport.ts'
import { DeployRunner } from './run/runner.ts'
import { RunHistory } from './run-history.ts'
import { RunNotice } from './run-notice.ts'

/** After a registration, so that not everything asks the cloud at once. */
const PENDING_RUNS_DELAY_MS = 4000

/** Publishes projects to servers, restarts them there, and goes back to earlier versions. */
export function openDeploy(options: {
  readonly host: Host
  readonly dataFolder: string
  readonly environment: NodeJS.ProcessEnv
  readonly auth: CloudAuth
  readonly getDeviceId: () => string
  readonly relay: BridgeClient
  readonly llm: LlmChat
  readonly terminals: Terminals
  readonly queue: Pick<TaskQueue, 'taskQueueMarkMachineSession'>
  readonly mainWindow: () => HostWindow | undefined
  readonly tell: (notice: UserNotice) => void
}) {
  const { host, dataFolder, auth, relay, terminals, queue } = options
  const inDataFolder = (name: string) => join(dataFolder, name)
  const trace = openDeployTrace(dataFolder)
  const ssh = new DeploySsh(
    clientOpener(terminals, (sessionId) => queue.taskQueueMarkMachineSession(sessionId)),
    (data) => host.secrets.unprotect(data),
  )
  const folders = new RemoteFolderBrowser(ssh, trace)
  const llm = new DeployLlm(() => options.llm.getQwenConfig())
  const state = new LocalDeployState(inDataFolder('deploy-state.json'))
  const cloud = new DeployCloud(new CloudClient(auth), options.getDeviceId)
  const tellPhone: BridgeClient['sendBridgeEvent'] = (frame) => relay.sendBridgeEvent(frame)
  const files = { file: inDataFolder('deploy-runs.json'), openFile: inDataFolder('deploy-open-runs.json') }
  const history = new RunHistory({ ...files, cloud, getUserId: () => auth.getEffectiveUserId(), tellPhone })
  const cutOff = history.addCutOff()
  const openTransport = transportOver(ssh, options.environment)
  const executors = new DeployRunner({ openTransport, llm, trace })
  const notice = new RunNotice(options.tell)
  const { mainWindow } = options
  const runs = new DeployRuns({ executors, trace, state, history, tellPhone, mainWindow, notice })

  let lastCount = 0
  runs.onActiveDeployRunsChange((count) => {
    sendToAll(host, 'onDeployActive', { count, changed: lastCount === 0 && count > 0 })
    lastCount = count
  })
  relay.afterRegistration(PENDING_RUNS_DELAY_MS, () => void history.flushPendingDeployRuns())
  relay.onRegistered(({ isFirstOnConnection }) => {
    if (isFirstOnConnection) runs.tellPhoneAgain()
  })

  return {
    /** The names of the configurations that have a run. */
    active: () => runs.activeNames(),
    stopAll: () => runs.stopAll(),
    handlers: deployHandlers({ dialogs: host.dialogs, state, cloud, llm, runs, folders, notice, cutOff }),
    phoneHandlers: phoneDeployHandlers({ state, runs }),
    dispose() {
      const isBusy = runs.getActiveDeployRunCount() > 0
      void runs.stopAll()
      if (isBusy) ssh.endCommands()
      folders.dispose()
      history.dispose()
      state.dispose()
    },
  }
}
