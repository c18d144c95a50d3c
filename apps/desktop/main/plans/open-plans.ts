import { join } from 'node:path'
import { filledText, read, type TaskQueueState, type UserNotice } from '@kelvaron/shared'
import type { CloudAuth } from '../cloud/cloud-auth.ts'
import type { Host } from '../host/host.ts'
import { sendToAll } from '../host/send.ts'
import type { SettingAccess } from '../kit/setting-access.ts'
import type { LlmChat } from '../llm/llm-chat.ts'
import type { BridgeClient } from '../relay/bridge-client.ts'
import type { Sensing } from '../sensing/sensing.ts'
import type { TaskQueue } from '../tasks/task-queue.ts'
import type { TermPresetStore } from '../terminals/term-preset-store.ts'
import type { TerminalOwner, Terminals } from '../terminals/terminals.ts'
import { ConversationApi } from './conversation-api.ts'
import { PlanCloudSync } from './plan-cloud-sync.ts'
import { planHandlers } from './plan-handlers.ts'
import { phoneProjectHandlers, projectHandlers } from './project-handlers.ts'
import { ProjectStore } from './project-store.ts'
import { ScheduledPlanEngine } from './scheduled-plan-engine.ts'
import { ScheduledPlans } from './scheduled-plans.ts'

const RECONCILE_DELAY_MS = 3000

/** The user's projects, and the plans: work that starts by itself. */
export function openPlans(options: {
  readonly host: Host
  readonly dataFolder: string
  readonly settings: SettingAccess
  readonly presets: TermPresetStore
  readonly getDeviceId: () => string
  readonly terminals: Terminals
  readonly sensing: Sensing
  readonly queue: TaskQueue
  readonly auth: CloudAuth
  readonly relay: BridgeClient
  readonly llm: LlmChat
  readonly mainWindow: () => TerminalOwner | undefined
  readonly tell: (notice: UserNotice) => void
}) {
  const { host, dataFolder, settings, presets, getDeviceId, terminals, sensing, queue, auth, relay, llm } = options
  const presetGroups = () => presets.termPresetGroupsGet()
  const projects = new ProjectStore({ file: join(dataFolder, 'projects.json'), settings, getDeviceId })
  projects.migrateProjectsFromPresets(presetGroups)

  const plans = new ScheduledPlans(join(dataFolder, 'scheduled-plans.json'))
  const engine = new ScheduledPlanEngine({
    plans,
    terminals,
    sensing,
    queue,
    presetGroups,
    projectOf: (cwd, command) => projects.deriveProjectId(cwd, 'cli', command),
    mainWindow: options.mainWindow,
    tell: options.tell,
  })
  const api = new ConversationApi(auth)
  const sync = new PlanCloudSync({
    plans,
    api,
    getUserId: () => auth.getEffectiveUserId(),
    getDeviceId,
    hasLogin: () => auth.getEffectiveToken() !== '',
  })

  terminals.sessionEndSubscribers.add(() => engine.terminalClosed())
  plans.changed.add(() => sendToAll(host, 'onPlanState', plans.scheduledPlanList()))
  relay.onRegistered(({ deviceId }) => sync.setPlanDeviceOwner(deviceId))
  relay.afterRegistration(RECONCILE_DELAY_MS, () => void sync.planCloudPullAndMerge())
  relay.onFrame('plan:created', ({ plan }) => sync.scheduledPlanMergeRemote(plan))
  relay.onFrame('plan:updated', ({ plan }) => sync.scheduledPlanMergeRemote(plan))
  relay.onFrame('plan:deleted', ({ planId }) => sync.scheduledPlanRemoveRemote(read(filledText, planId) ?? ''))

  return {
    projects,
    handlers: planHandlers({ plans, engine, api, llm }),
    projectHandlers: projectHandlers({ projects, presets, terminals, queue }),
    phoneHandlers: phoneProjectHandlers({ projects, presets }),
    queueChanged: (sessionId: string, state: TaskQueueState) => engine.scheduledPlanHandleQueueState(sessionId, state),
    /** Whether a plan works in that terminal. It then tells itself that it waits for its user. */
    isAtWork: (sessionId: string) =>
      plans.scheduledPlanList().some(({ activeRunSessionId }) => activeRunSessionId === sessionId),
    userChanged: () => sync.userChanged(),
    /** From now on plans run. */
    start() {
      engine.initScheduledPlans()
      sync.initPlanCloudSync()
    },
    dispose() {
      engine.dispose()
      sync.dispose()
      plans.dispose()
      projects.flush()
    },
  }
}
