import { hostname } from 'node:os'
import { join } from 'node:path'
import { KelvaronMemoryStore, StoreAuditLog } from '@kelvaron/server'
import { attachmentHandlers } from '../attachments/attachment-handlers.ts'
import { AttachmentStore } from '../attachments/attachment-store.ts'
import { OssUpload, readObjectStorageConfig } from '../attachments/oss-upload.ts'
import { CompletionNotices } from '../attention/completion-notices.ts'
import { PromptRouting } from '../attention/prompt-routing.ts'
import { accountHandlers } from '../cloud/account-handlers.ts'
import { AuthSession } from '../cloud/auth-session.ts'
import { CloudApiConfig } from '../cloud/cloud-api-config.ts'
import { CloudAuth, LOCAL_USER_ID } from '../cloud/cloud-auth.ts'
import { DeviceIdentity, pickHomeDataFolder } from '../cloud/device-identity.ts'
import { AccountSettingsSync } from '../cloud/settings-sync.ts'
import { appFolder } from '../host/app-folder.ts'
import { sendTo, sendToAll } from '../host/send.ts'
import { WindowStateFile } from '../kit/window-state.ts'
import { LlmChat } from '../llm/llm-chat.ts'
import { projectHandlers } from '../plans/project-handlers.ts'
import { ProjectStore } from '../plans/project-store.ts'
import { openProviders } from '../providers/providers.ts'
import { taskHandlers } from '../queue/task-handlers.ts'
import { TaskQueue } from '../queue/task-queue.ts'
import { deliverDesktopTaskState, newestState, slimTaskStateForBridge } from '../queue/task-state-delivery.ts'
import { BridgeClient } from '../relay/bridge-client.ts'
import { EventSpool } from '../sensing/cli-event-spool.ts'
import { HookInstaller } from '../sensing/cli-hook-install.ts'
import { ScreenWatcher } from '../sensing/screen-watch.ts'
import { TermSense } from '../sensing/term-sense.ts'
import { DesktopTools } from '../terminals/desktop-tools.ts'
import { presetList } from '../terminals/preset-api.ts'
import { ShellBridge } from '../terminals/shell-bridge.ts'
import { findOpenSsh } from '../terminals/spawn-shell.ts'
import { TermPresetStore } from '../terminals/term-preset-store.ts'
import { TermTape } from '../terminals/term-tape.ts'
import { mobileAppHandlers } from '../updates/mobile-app.ts'
import type { Run } from './app-startup.ts'
import { attentionHandlers, showView } from './attention-handlers.ts'
import { ImagePreviewWindow, TaskDetailWindow } from './content-window.ts'
import { FloatingWindow } from './floating-window.ts'
import { MainWindow } from './main-window.ts'
import { PermPopupWindow } from './perm-popup-window.ts'
import { serveBridge } from './serve-bridge.ts'
import { SettingsSurface } from './settings-surface.ts'
import { startStoreSync } from './store-sync.ts'
import { TaskWindow } from './task-window.ts'
import { TaskWindowSwitch } from './task-window-switch.ts'
import { terminalHandlers } from './terminal-handlers.ts'
import { createTray } from './tray.ts'
import { windowHandlers } from './window-handlers.ts'

export interface App {
  /** The tray, the main window and the pet. The main window stays hidden until somebody wants it. */
  openWindows(options: { showMain: boolean }): void
  /** Shows the main window, as a second start does. */
  reveal(): void
  /** Saves everything and lets go of the outside world. Runs at every wish to quit, so it may run twice. */
  shutDown(): void
}

/**
 * Puts Pelora together. The whole wiring stands here, from the top to the bottom in the order in which it happens: the
 * settings with the login, the rooms from the terminals to the task queue, the windows, what one room tells another, the
 * pages.
 */
export async function runReadySequence(run: Run): Promise<App> {
  const { host, dataFolder, home, environment, readEnv, lifecycleLog, state, devServer, requestQuit } = run
  const inDataFolder = (name: string) => join(dataFolder, name)
  const icon = join(appFolder, 'assets', 'icon.png')
  host.app.setUserModelId('com.kelvaron.desktop')

  // Who this computer and its user are
  const device = new DeviceIdentity(pickHomeDataFolder(home, environment), hostname())
  const cloudConfig = new CloudApiConfig(readEnv)
  const auth = new CloudAuth({ config: cloudConfig, openExternal: (url) => host.openExternal(url) })
  const relay = new BridgeClient(auth, device)
  relay.setBridgeLogger(lifecycleLog)
  const accountSettings = new AccountSettingsSync(auth, device)
  const llm = new LlmChat(readEnv)
  const ossConfig = readObjectStorageConfig(readEnv)
  const attachments = new AttachmentStore(dataFolder, ossConfig && new OssUpload(ossConfig))
  attachments.initAttachmentStore()
  host.serveAttachments((url) => attachments.serve(url))

  // The settings, then the login, then whatever asks the cloud: nothing may speak to it as somebody else
  const hooks = new HookInstaller({
    home,
    dataFolder,
    executable: host.app.executable,
    isPackaged: host.app.isPackaged,
  })
  const windowState = new WindowStateFile(dataFolder)
  const pet = new FloatingWindow({ host, state, windowState })
  const settings = new SettingsSurface({
    host,
    state,
    setPetEnabled: (enabled) => pet.setEnabled(enabled),
    setHooksInstalled: (installed) => (installed ? hooks.installCliHooks() : hooks.uninstallCliHooks()),
    onAccountSettingChanged: (key) => accountSettings.onAccountSettingChanged(key),
  })
  const store = new KelvaronMemoryStore(inDataFolder('kelvaron-memory.sqlite'), device.getDeviceId())
  settings.open(store)
  hooks.reconcileCliHooks(settings.cliHooksEnabled())
  store.getOrCreateUser(LOCAL_USER_ID, '本机用户')
  const audit = new StoreAuditLog()
  audit.setStore(store)
  const session = new AuthSession(auth, settings, host.secrets)
  await session.restoreAuthSession()
  void accountSettings.initAccountSettingsSync(settings, (key, value) =>
    settings.applyAccountSettingSideEffects(key, value),
  )
  const storeSync = startStoreSync(run, store, auth, cloudConfig)
  session.identityChanged.add(({ token, userId }) => {
    audit.record(auth.isLoggedIn() ? 'login' : 'logout')
    storeSync.setAuth(token, userId)
    relay.reconnectBridge()
  })
  settings.loadLiveSettings()

  // The rooms, each standing on the ones before it
  const presets = new TermPresetStore(inDataFolder('term-presets.json'), settings)
  const providers = await openProviders({ home, dataFolder, environment, secrets: host.secrets })
  await presets.migrateCloudPresetsToLocal(() => presetList(auth))
  const projects = new ProjectStore({
    file: inDataFolder('projects.json'),
    settings,
    getDeviceId: () => device.getDeviceId(),
  })
  projects.migrateProjectsFromPresets(() => presets.termPresetGroupsGet())

  const tapes = new TermTape(inDataFolder('term-tapes'), environment)
  tapes.initTermTape()
  const desktopTools = new DesktopTools({ home })
  const screens = new ScreenWatcher({
    reply: (sessionId, data) => terminals.shellStreamStdin(sessionId, data),
    hookState: () => hooks.getHookInstallState(),
  })
  const terminals: ShellBridge = new ShellBridge({
    dataFolder,
    home,
    environment,
    hookProgram: host.app.executable,
    screens,
    providers,
    tapes,
    sshClients: { openSsh: findOpenSsh, plink: () => desktopTools.findPlink() },
    presetGroups: () => presets.termPresetGroupsGet(),
    broadcast: (event, value) => sendToAll(host, event, value),
  })
  terminals.registerTaskSummarizer((text) => llm.summarizeCliInstruction(text))
  const spool = new EventSpool(inDataFolder('cli-events'))
  const rounds = new TermSense({ sensing: screens, spool, terminals, home })
  spool.initCliEventSpool()
  const queue = new TaskQueue(terminals, screens)

  // The windows
  const main: MainWindow = new MainWindow({
    host,
    state,
    requestQuit,
    pet,
    onCreated: (window) => tasks.followMainWindow(window),
    consoleLog: inDataFolder('renderer-console.log'),
    icon,
  })
  const mainWindow = () => main.window
  const reveal = () => main.revealMainWindow()
  const tasks: TaskWindow = new TaskWindow({
    host,
    state,
    mainWindow,
    terminals,
    windowState,
    lifecycleLog,
    devServer,
    icon,
  })
  const taskSwitch = new TaskWindowSwitch({ taskWindow: tasks, mainWindow, terminals, queue })
  const detail = new TaskDetailWindow({ host, lifecycleLog, devServer, icon })
  const preview = new ImagePreviewWindow({ host, lifecycleLog, devServer, icon })
  const popup: PermPopupWindow = new PermPopupWindow({
    host,
    mainWindow,
    isStillPending: (sessionId) => prompts.isPending(sessionId),
  })

  // What the rooms tell each other and the user
  const prompts: PromptRouting = new PromptRouting({
    terminals,
    sensing: screens,
    popup,
    phone: relay,
    notifyWhenAway: (title, body) => {
      if (main.window?.isFocused() === false) host.notify({ title, body, onClick: reveal })
    },
    expireCard: (sessionId) => sendToAll(host, 'onCliPermExpire', { sessionId }),
  })
  const notices = new CompletionNotices({
    terminals,
    sensing: screens,
    queue,
    popup,
    pushIdleState: (event) => sendToAll(host, 'onCliIdleState', event),
    notify: (title, body) => host.notify({ title, body, onClick: () => showView(host, reveal, 'terminal') }),
    logFile: inDataFolder('task-done-notify.log'),
  })
  queue.initTaskQueue(inDataFolder('task-queues.sqlite3'))
  const showQueue = newestState((queueState) => {
    const { sessionId } = queueState
    deliverDesktopTaskState(queueState, {
      terminalWindow: main.window,
      taskWindow: tasks.window,
      taskWindowSessionId: tasks.sessionId ?? undefined,
    })
    if (relay.isBridgeConnected()) {
      relay.sendBridgeEvent({ type: 'task:state', sessionId, state: slimTaskStateForBridge(queueState) })
    }
  })
  queue.setTaskQueueHandlers({
    onState: (_sessionId, queueState) => showQueue(queueState),
    onTaskDone: (sessionId, task, remaining) => notices.queuedTaskDone(sessionId, task, remaining),
  })
  terminals.onCliInstruction((sessionId, text) => void queue.taskQueueLogCliInstruction(sessionId, text))
  screens.onCliIdleStateChange((sessionId, idleState) => notices.idleStateChanged(sessionId, idleState))
  screens.onCliPermissionDetected((event) => prompts.dispatch(event))
  screens.onCliAsking((sessionId, asking) => sendTo(main.window, 'onCliAsking', { sessionId, asking }))
  relay.setCliPermDecideHandler(({ sessionId, key }) => prompts.resolveCliPerm(sessionId, key))

  // The pages: every request has its handler before the first window is there
  serveBridge(host, {
    account: accountHandlers({
      auth,
      session,
      device,
      onDeviceChanged: () => relay.reconnectBridge(),
      hostName: hostname(),
    }),
    attachments: attachmentHandlers({ store: attachments, host }),
    attention: attentionHandlers({
      host,
      terminals,
      sensing: screens,
      prompts,
      popup,
      revealMainWindow: reveal,
      hookState: () => ({ ...hooks.getHookInstallState(), lastEventAt: spool.getLastHookEventAt() }),
      chatDebugLog: inDataFolder('chat-debug.log'),
    }),
    app: { appVersion: () => host.app.version },
    mobileApp: mobileAppHandlers({ access: auth, host }),
    projects: projectHandlers(projects, presets),
    providers: providers.handlers(),
    settings: settings.handlers(),
    tasks: taskHandlers(queue, {
      parseTaskList: (content) => llm.parseTaskListWithLlm(content),
      attachmentPath: (url) => attachments.taskFileOf(url),
    }),
    terminals: terminalHandlers({
      host,
      terminals,
      queue,
      projects,
      taskWindow: tasks,
      findPreset: (id) => presets.findPreset(id),
      readTapeTail: (sessionId) => tapes.readTapeTail(sessionId),
      keyPages: providers.keyPages,
    }),
    windows: windowHandlers({ main, pet, tasks, taskSwitch, detail, preview }, requestQuit),
  })

  void desktopTools.prewarmPlink()
  relay.startBridgeClient()

  return {
    openWindows({ showMain }) {
      state.tray = createTray(host, join(appFolder, 'assets', 'tray.png'), {
        openMain: () => main.createMainWindow(),
        showPet: () => pet.show(),
        hideMain: () => main.hide(),
        quit: requestQuit,
      })
      main.createMainWindow({ showOnReady: showMain })
      if (state.showFloatingPet) pet.createFloatingWindow()
      pet.startCursorBroadcast()
    },
    reveal,
    shutDown() {
      const steps = [
        () => queue.flushTaskQueue(),
        () => presets.flush(),
        () => projects.flush(),
        () => tapes.dispose(),
        () => pet.stopCursorBroadcast(),
        () => prompts.dispose(),
        () => notices.dispose(),
        () => rounds.dispose(),
        () => spool.dispose(),
        () => relay.stopBridgeClient(),
        // before the store closes: a closed store looks empty, and an empty copy would replace the cloud's
        () => accountSettings.dispose(),
        () => storeSync.stop(),
        () => audit.setStore(undefined),
        () => settings.close(),
      ]
      for (const step of steps) {
        try {
          step()
        } catch (error) {
          console.warn('[main] shutdown:', error) // the other steps save as well
        }
      }
    },
  }
}
