import { hostname } from 'node:os'
import { join } from 'node:path'
import { openAttachments } from '../attachments/open-attachments.ts'
import { openAttention } from '../attention/open-attention.ts'
import { DeviceIdentity, pickHomeDataFolder } from '../cloud/device-identity.ts'
import { openCloud } from '../cloud/open-cloud.ts'
import { sendTo } from '../host/send.ts'
import { LlmChat } from '../llm/llm-chat.ts'
import { openPlans } from '../plans/open-plans.ts'
import { openProviders } from '../providers/open-providers.ts'
import { openQueue } from '../queue/open-queue.ts'
import { BridgeClient } from '../relay/bridge-client.ts'
import { openRounds, openScreens } from '../sensing/open-sensing.ts'
import { openTerminals } from '../terminals/open-terminals.ts'
import { openUpdates } from '../updates/open-updates.ts'
import { appHandlers } from './app-handlers.ts'
import type { Run } from './app-startup.ts'
import { attentionHandlers, showView } from './attention-handlers.ts'
import { OpenRooms } from './open-rooms.ts'
import { openSettings } from './open-settings.ts'
import { openWindows } from './open-windows.ts'
import { serveBridge } from './serve-bridge.ts'
import { startStoreSync } from './store-sync.ts'
import { showTaskStates } from './task-states.ts'
import { terminalHandlers } from './terminal-handlers.ts'

export interface App {
  /** The tray, the main window and the pet. The main window stays hidden until somebody wants it. */
  openWindows(options: { showMain: boolean }): void
  /** Shows the main window, as a second start does. */
  reveal(): void
  /** Saves everything and lets go of the outside world. Runs at every wish to quit, so it may run twice. */
  shutDown(): void
}

/**
 * Puts Pelora together: opens the rooms, each with what it needs of those before it, then connects what one room tells
 * another, then the pages. At the end the rooms are left in the reverse order.
 */
export async function runReadySequence(run: Run): Promise<App> {
  const { host, home, dataFolder, environment, readEnv } = run
  const inDataFolder = (name: string) => join(dataFolder, name)
  const rooms = new OpenRooms()
  host.app.setUserModelId('com.kelvaron.desktop')

  // This computer and its user
  const device = new DeviceIdentity(pickHomeDataFolder(home, environment), hostname())
  const deviceId = device.getDeviceId()
  const { settings, store, audit } = rooms.add(
    'settings',
    openSettings({ host, file: inDataFolder('kelvaron-memory.sqlite'), deviceId }),
  )
  const cloud = rooms.add('cloud', await openCloud({ host, readEnv, settings, device, hostName: hostname() }))
  const storeSync = rooms.add('store sync', startStoreSync(run, store, cloud.auth, cloud.config))

  // The rooms
  const relay = rooms.add('relay', new BridgeClient(cloud.auth, device))
  relay.setBridgeLogger(run.lifecycleLog)
  const attachments = rooms.add('attachments', openAttachments({ host, dataFolder, readEnv }))
  const updates = rooms.add('updates', openUpdates({ access: cloud.auth, host }))
  const llm = new LlmChat(readEnv)
  const providers = rooms.add(
    'providers',
    await openProviders({ home, dataFolder, environment, secrets: host.secrets }),
  )
  const { screens, hooks } = rooms.add(
    'screens',
    openScreens({ host, home, dataFolder, hooksEnabled: settings.getSetting('term.sense.cliHooks') }),
  )
  const { terminals, presets, tapes } = rooms.add(
    'terminals',
    await openTerminals({
      host,
      home,
      dataFolder,
      environment,
      agentEnvironment: hooks.agentEnvironment,
      screens,
      providers,
      settings,
      cloud: cloud.auth,
    }),
  )
  const rounds = rooms.add('rounds', openRounds({ screens, terminals, home, eventFolder: hooks.eventFolder }))
  const { queue, handlers: taskHandlers } = rooms.add(
    'queue',
    openQueue({
      terminals,
      screens,
      file: inDataFolder('task-queues.sqlite3'),
      eventFolder: hooks.eventFolder,
      services: {
        parseTaskList: (content) => llm.parseTaskListWithLlm(content),
        attachmentPath: (url) => attachments.store.taskFileOf(url),
      },
    }),
  )
  const { projects, handlers: projectHandlers } = rooms.add(
    'plans',
    openPlans({ file: inDataFolder('projects.json'), settings, presets, getDeviceId: () => device.getDeviceId() }),
  )
  const windows = rooms.add('windows', openWindows(run, { settings, terminals, queue }))
  const reveal = () => windows.main.revealMainWindow()
  const { prompts, notices } = rooms.add(
    'attention',
    openAttention({
      host,
      terminals,
      screens,
      queue,
      popup: windows.popup,
      phone: relay,
      isMainFocused: () => windows.main.window?.isFocused() !== false,
      revealMain: reveal,
      showTerminals: () => showView(host, reveal, 'terminal'),
      noticeLog: inDataFolder('task-done-notify.log'),
    }),
  )

  // What one room tells another
  cloud.deviceChanged.add(() => relay.reconnectBridge())
  cloud.session.identityChanged.add(({ token, userId }) => {
    audit.record(cloud.auth.isLoggedIn() ? 'login' : 'logout')
    storeSync.setAuth(token, userId)
    relay.reconnectBridge()
  })
  settings.written.add((name) => cloud.accountSettings.onAccountSettingChanged(name))
  settings.onChosen('ui.showFloatingPet', (isShown) => windows.pet.setEnabled(isShown))
  settings.onChosen('term.sense.cliHooks', (isOn) => (isOn ? hooks.installCliHooks() : hooks.uninstallCliHooks()))
  screens.setAgentInFront((sessionId) => terminals.shellStreamAgentInFront(sessionId))
  screens.replies.add((sessionId, data) => terminals.shellStreamStdin(sessionId, data))
  screens.onCliIdleStateChange((sessionId, idleState) => notices.idleStateChanged(sessionId, idleState))
  screens.onCliPermissionDetected((event) => prompts.dispatch(event))
  screens.onCliPromptGone((sessionId, promptId) => prompts.promptGone(sessionId, promptId))
  screens.onCliQuestion((sessionId, question) => prompts.tellOfQuestion(sessionId, question))
  screens.onCliAsking((sessionId, asking) => sendTo(windows.main.window, 'onCliAsking', { sessionId, asking }))
  terminals.registerTaskSummarizer((text) => llm.summarizeCliInstruction(text))
  terminals.onCliInstruction((sessionId, text) => void queue.taskQueueLogCliInstruction(sessionId, text))
  queue.setTaskQueueHandlers({
    onState: showTaskStates(windows, relay),
    onTaskDone: (sessionId, task, remaining) => notices.queuedTaskDone(sessionId, task, remaining),
  })
  relay.setCliPermDecideHandler((decision) => prompts.resolveCliPerm(decision))

  // The pages: every request has its handler before the first window is there
  serveBridge(host, {
    app: appHandlers({
      version: host.app.version,
      requestQuit: run.requestQuit,
      listAuditEntries: (limit) => settings.listAuditEntries(limit),
      chatDebugLog: inDataFolder('chat-debug.log'),
    }),
    windows: windows.handlers,
    settings: settings.handlers(),
    account: cloud.handlers,
    phoneApp: updates.handlers,
    terminals: terminalHandlers({
      host,
      terminals,
      queue,
      projects,
      taskWindow: windows.tasks,
      findPreset: (id) => presets.findPreset(id),
      readTapeTail: (sessionId) => tapes.readTapeTail(sessionId),
      keyPages: providers.keyPages,
    }),
    attention: attentionHandlers({
      host,
      terminals,
      sensing: screens,
      prompts,
      popup: windows.popup,
      revealMainWindow: reveal,
      hookState: () => ({ ...hooks.getHookInstallState(), lastEventAt: rounds.lastEventAt() }),
    }),
    tasks: taskHandlers,
    taskWindows: windows.taskHandlers,
    projects: projectHandlers,
    providers: providers.handlers,
    plans: undefined,
    providerTools: undefined,
    agentPrograms: undefined,
    attachments: attachments.handlers,
    reports: undefined,
    deployment: undefined,
    updates: undefined,
  })

  // Everybody listens: now the outside may speak
  void cloud.accountSettings.initAccountSettingsSync(settings.texts, (name) => settings.runEffects(name))
  rounds.start()
  relay.startBridgeClient()

  return { openWindows: (options) => windows.show(options), reveal, shutDown: () => rooms.dispose() }
}
