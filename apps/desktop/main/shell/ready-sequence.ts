import { hostname } from 'node:os'
import { join } from 'node:path'
import { openAttachments } from '../attachments/open-attachments.ts'
import { openAttention } from '../attention/open-attention.ts'
import { storageNotices } from '../attention/storage-notices.ts'
import { UserNotices } from '../attention/user-notices.ts'
import { DeviceIdentity, pickHomeDataFolder, protectHomeDataFolder } from '../cloud/device-identity.ts'
import { openCloud } from '../cloud/open-cloud.ts'
import { openDeploy } from '../deploy/open-deploy.ts'
import { sendTo } from '../host/send.ts'
import { savesFailing, storeDamaged } from '../kit/json-store.ts'
import { LlmChat } from '../llm/llm-chat.ts'
import { openPhone } from '../phone/open-phone.ts'
import { openPlans } from '../plans/open-plans.ts'
import { openProviders } from '../providers/open-providers.ts'
import { BridgeClient } from '../relay/bridge-client.ts'
import { openReports } from '../reports/open-reports.ts'
import { openRounds, openSensing } from '../sensing/open-sensing.ts'
import { openQueue } from '../tasks/open-queue.ts'
import { openTerminals } from '../terminals/open-terminals.ts'
import { openUpdates } from '../updates/open-updates.ts'
import { appHandlers } from './app-handlers.ts'
import { attentionHandlers } from './attention-handlers.ts'
import { OpenRooms } from './open-rooms.ts'
import { openSettings } from './open-settings.ts'
import { openWindows } from './open-windows.ts'
import type { Run } from './run.ts'
import { serveBridge } from './serve-bridge.ts'
import { servePhone } from './serve-phone.ts'
import { startStoreSync } from './store-sync.ts'
import { showTaskStates } from './task-states.ts'
import { terminalHandlers } from './terminal-handlers.ts'
import { tellOfUnseenEdits } from './unseen-edits.ts'

/** The comparison that comes with a login has ended by then. */
const SETTINGS_DELAY_MS = 7000

export interface App {
  /** The tray, the main window and the pet. The main window stays hidden until somebody wants it. */
  openWindows(options: { showMain: boolean }): void
  /** Shows the main window, as a second start does. */
  reveal(): void
  /** Ends what must not be cut off, which may take some seconds. */
  finishWork(): Promise<void>
  /** Saves everything and lets go of the outside world. Runs at every wish to quit, so it may run twice. */
  shutDown(): void
}

/**
 * Puts Pelora together: opens the rooms, each with what it needs of those before it, then connects what one room tells
 * another, then the pages. At the end the rooms are left in the reverse order.
 */
export async function runReadySequence(run: Run): Promise<App> {
  const { host, dataFolder } = run
  const inDataFolder = (name: string) => join(dataFolder, name)
  const rooms = new OpenRooms()
  const damagedStores: string[] = []
  storeDamaged.add((file) => damagedStores.push(file))
  host.app.setUserModelId('com.kelvaron.desktop')

  // This computer and its user
  protectHomeDataFolder(run.home)
  const device = new DeviceIdentity(pickHomeDataFolder(run.home, run.environment), hostname())
  const getDeviceId = () => device.getDeviceId()
  const { settings, store, audit } = rooms.add(
    openSettings({ host, file: inDataFolder('kelvaron-memory.sqlite'), deviceId: getDeviceId() }),
  )
  const cloud = rooms.add(await openCloud({ ...run, settings, device, hostName: hostname() }))
  const storeSync = rooms.add(startStoreSync(store, cloud.auth, cloud.config))

  // The rooms, each with what it needs of the ones before it
  const relay = rooms.add(new BridgeClient(cloud.auth, device))
  relay.setBridgeLogger(run.lifecycleLog)
  const attachments = rooms.add(openAttachments(run))
  const updates = rooms.add(openUpdates({ ...run, access: cloud.auth, config: cloud.config }))
  const llm = new LlmChat(run.readEnv)
  const providers = rooms.add(await openProviders(run))
  const { sensing, hooks } = rooms.add(
    openSensing({
      ...run,
      hooksEnabled: settings.getSetting('term.sense.cliHooks'),
      theme: () => settings.getSetting('ui.theme'),
    }),
  )
  const { agentEnvironment, eventFolder } = hooks
  const { terminals, presets, tapes } = rooms.add(
    await openTerminals({ ...run, agentEnvironment, screens: sensing, providers, settings, cloud: cloud.auth }),
  )
  const rounds = rooms.add(openRounds({ ...run, sensing, terminals, eventFolder }))
  const tasks = rooms.add(
    openQueue({
      terminals,
      sensing,
      file: inDataFolder('task-queues.sqlite3'),
      eventFolder,
      auth: cloud.auth,
      services: {
        parseTaskList: (content, tell) => llm.parseTaskListWithLlm(content, tell),
        attachmentPath: (url) => attachments.store.taskFileOf(url),
      },
    }),
  )
  const { queue } = tasks
  const windows = rooms.add(
    openWindows(run, { settings, sensing, terminals, queue, deployments: (): readonly string[] => deploy.active() }),
  )
  const { popup, showView } = windows
  const { tell } = new UserNotices({ popup, showView, notify: (notice) => host.notify(notice) })
  const plans = rooms.add(
    openPlans({
      ...run,
      ...{ settings, presets, getDeviceId, terminals, sensing, queue, relay, llm },
      auth: cloud.auth,
      mainWindow: () => windows.main.window,
      tell,
    }),
  )
  const reports = rooms.add(
    openReports({
      ...run,
      ...{ settings, getDeviceId, relay, llm, providers, terminals, sensing, queue },
      auth: cloud.auth,
      attachments: attachments.store,
      rounds: rounds.rounds,
    }),
  )
  const deploy = rooms.add(
    openDeploy({
      ...run,
      ...{ getDeviceId, relay, llm, terminals, queue },
      auth: cloud.auth,
      mainWindow: () => windows.main.window,
      tell,
    }),
  )
  const noticeLog = inDataFolder('task-done-notify.log')
  const attention = rooms.add(
    openAttention({ host, terminals, sensing, queue, windows, plans, phone: relay, noticeLog, tell }),
  )
  const { prompts, notices } = attention

  const terminalRequests = terminalHandlers({
    ...{ host, terminals, queue, presets, tapes },
    projects: plans.projects,
    taskWindow: windows.tasks,
    keyPages: providers.keyPages,
  })
  const phone = rooms.add(
    openPhone({
      ...run,
      ...{ relay, terminals, sensing, tapes, queue },
      spawn: terminalRequests.shellSpawn,
      tellQuestions: () => prompts.tellPhoneAgain(),
      mainWindow: () => windows.main.window,
    }),
  )

  // What one room tells another
  cloud.deviceChanged.add(() => relay.reconnectBridge())
  cloud.auth.loginPageShown.add((page) => sendTo(windows.main.window, 'onLoginPage', page))
  cloud.session.identityChanged.add(({ token, userId, isOtherUser }) => {
    const isLogin = cloud.auth.isLoggedIn()
    if (!isLogin) audit.record('logout')
    storeSync.setAuth(token, userId)
    if (isLogin) audit.record('login')
    plans.userChanged()
    relay.reconnectBridge()
    const user = cloud.auth.getCurrentUser() ?? null
    sendTo(windows.main.window, 'onAuthState', { loggedIn: user !== null, user })
    if (!user) windows.closeOthers()
    if (isOtherUser && cloud.auth.isLoggedIn()) void cloud.accountSettings.compareWithCloud()
  })
  const { settingsReset, storesDamaged, copiedFromOther, notSaved } = storageNotices(tell)
  savesFailing.add(notSaved)
  if (store.keptAside) settingsReset(store.keptAside)
  storesDamaged(damagedStores)
  if (device.isCopied) copiedFromOther()
  relay.refused.add(() => void cloud.session.checkAuthState())
  settings.written.add((name) => cloud.accountSettings.onAccountSettingChanged(name))
  settings.onChosen('ui.showFloatingPet', (isShown) => windows.pet.setEnabled(isShown))
  settings.onChosen('term.sense.cliHooks', (isOn) => (isOn ? hooks.installCliHooks() : hooks.uninstallCliHooks()))
  settings.onChosen('feishu.report.enabled', reports.recordingChosen)
  settings.onChosen('feishu.report.autoTime', (autoTime) => void reports.pushReportConfig({ autoTime }))
  sensing.setTerminals(terminals)
  sensing.replies.add((sessionId, data) => terminals.shellStreamStdin(sessionId, data, 'the terminal’s answer'))
  sensing.onCliIdleStateChange((sessionId, idleState) => notices.idleStateChanged(sessionId, idleState))
  sensing.onCliPermissionDetected((event) => prompts.dispatch(event))
  sensing.onCliPromptGone((sessionId, promptId) => prompts.promptGone(sessionId, promptId))
  sensing.onCliQuestion((sessionId, question) => prompts.tellOfQuestion(sessionId, question))
  sensing.onCliAsking((sessionId, asking) => sendTo(windows.main.window, 'onCliAsking', { sessionId, asking }))
  providers.store.changed.add(() => sendTo(windows.main.window, 'onProvidersChanged', null))
  providers.providerSwitch.setFollowers((cli, keptId) => terminals.shellStreamProviderSwitched(cli, keptId))
  terminals.registerTaskSummarizer((text) => llm.summarizeCliInstruction(text))
  terminals.onCliInstruction((sessionId, text) => void queue.taskQueueLogCliInstruction(sessionId, text))
  const showTaskState = showTaskStates(tasks.followers, windows, relay)
  const tellOfEdit = tellOfUnseenEdits({
    ...{ taskWindow: windows.tasks, terminals, tell },
    getUserId: () => cloud.auth.getEffectiveUserId(),
  })
  terminals.setAwaited((sessionId) => queue.taskQueueIsAwaited(sessionId))
  queue.setTaskQueueHandlers({
    onState: (sessionId, state) => {
      plans.queueChanged(sessionId, state)
      reports.queueChanged(sessionId)
      showTaskState(state)
      tellOfEdit(sessionId, state)
    },
    onTaskEnd: (sessionId, task, remaining) => notices.queuedTaskEnded(sessionId, task, remaining),
    onSaveFailing: notSaved,
  })
  windows.main.created.add((window) => window.on('show', () => void updates.trigger.autoCheckUpdate('window-shown')))
  updates.trigger.found.add((result) => sendTo(windows.main.window, 'onUpdateAvailable', result))
  relay.onRegistered(({ isFirstOnConnection }) => {
    if (isFirstOnConnection) prompts.tellPhoneAgain()
  })
  relay.afterRegistration(SETTINGS_DELAY_MS, () => void cloud.accountSettings.catchUp())

  // The pages: every request has its handler before the first window is there
  serveBridge(host, {
    app: appHandlers({
      currentVersion: updates.currentVersion,
      hasTray: host.capabilities.tray,
      workInProgress: windows.workInProgress,
      requestQuit: run.requestQuit,
      listAuditEntries: (limit) => settings.listAuditEntries(limit),
      chatDebugLog: inDataFolder('chat-debug.log'),
    }),
    windows: windows.handlers,
    settings: settings.handlers(),
    account: cloud.handlers,
    phoneApp: updates.phoneAppHandlers,
    terminals: terminalRequests,
    attention: attentionHandlers({
      terminals,
      sensing,
      queue,
      prompts,
      windows,
      hookState: () => ({ agents: hooks.getHookStates(), lastEventAt: rounds.lastEventAt() }),
    }),
    tasks: tasks.handlers,
    taskWindows: windows.taskHandlers,
    projects: plans.projectHandlers,
    providers: providers.handlers,
    plans: plans.handlers,
    providerTools: providers.toolHandlers,
    agentPrograms: providers.programHandlers,
    attachments: attachments.handlers,
    reports: reports.handlers,
    deploy: deploy.handlers,
    updates: updates.handlers,
  })

  // The phone
  servePhone(relay, {
    terminals: phone.terminalHandlers,
    attention: attention.phoneHandlers,
    tasks: tasks.phoneHandlers,
    projects: plans.phoneHandlers,
    providers: providers.phoneHandlers,
    attachments: attachments.phoneHandlers,
    deploy: deploy.phoneHandlers,
    preview: phone.previewHandlers,
  })

  // Everybody listens: now the outside may speak
  void cloud.accountSettings.initAccountSettingsSync(settings.texts, (name, text) => settings.announce(name, text))
  rounds.start()
  plans.start()
  updates.start()
  void phone.start()

  return {
    openWindows: (options) => windows.show(options),
    reveal: () => windows.reveal(),
    finishWork: () => deploy.stopAll(),
    shutDown: () => rooms.dispose(),
  }
}
