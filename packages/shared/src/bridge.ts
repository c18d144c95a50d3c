import type { AuthState, AuthUser, DeviceInfo, LoginAnswer } from './account.ts'
import type { AttachmentInput, SavedAttachment } from './attachments.ts'
import type { ProjectRecord } from './projects.ts'
import type { ProviderListAnswer } from './providers.ts'
import type { CliIdleStateEvent, CliPermRequest, HookStateAnswer, TaskDoneNotice } from './sensing.ts'
import type { SettingChange, UiThemePatch } from './settings.ts'
import type { TaskAnchorState, TaskDraft, TaskInput, TaskMigrateAnswer, TaskPatch, TaskQueueState } from './tasks.ts'
import type {
  CliIdleState,
  PermMode,
  TerminalCreated,
  TerminalSessionInfo,
  TerminalSpawnAnswer,
  TerminalSpawnOptions,
  TerminalSpawnRequest,
  TermPresetGroup,
} from './terminals.ts'
import type {
  AppView,
  ImagePreview,
  PaneInfo,
  Rect,
  ScheduleDraft,
  TaskDetailNav,
  TaskDetailPayload,
  TaskWindowSession,
  TaskWindowSessions,
  TaskWindowState,
} from './windows.ts'

/** Asked by a page, answered by one handler. `pack` turns the page's arguments into what the handler receives. */
export interface RequestRow<Args extends unknown[], Sent extends unknown[], Answer> {
  readonly kind: 'request'
  readonly pack: (...args: Args) => Sent
  readonly answer?: Answer
}

/** Told by a page; nothing comes back. */
export interface MessageRow<Args extends unknown[], Sent extends unknown[]> {
  readonly kind: 'message'
  readonly pack: (...args: Args) => Sent
}

/** Pushed to pages. `read` shapes the value for the listener where the page needs a fixed type. */
export interface EventRow<Value> {
  readonly kind: 'event'
  readonly read?: (value: unknown) => Value
}

function request<Answer>() {
  return <Args extends unknown[], Sent extends unknown[] | []>(
    pack: (...args: Args) => Sent,
  ): RequestRow<Args, Sent, Answer> => ({ kind: 'request', pack })
}

function message<Args extends unknown[], Sent extends unknown[] | []>(
  pack: (...args: Args) => Sent,
): MessageRow<Args, Sent> {
  return { kind: 'message', pack }
}

function event<Value>(read?: (value: unknown) => Value): EventRow<Value> {
  return read ? { kind: 'event', read } : { kind: 'event' }
}

const nothing = (): [] => []

/** A record whose fields are settled with the feature that it belongs to. */
export type LooseRecord = Readonly<Record<string, unknown>>

export interface Outcome {
  readonly ok: boolean
  readonly error?: string
}

export interface DeployActivity {
  readonly count: number
  /** The first run has just begun. */
  readonly changed: boolean
}

export interface PlanNotice {
  readonly title: string
  readonly body: string
  readonly clickNav?: string
}

/**
 * Everything that pages and the main process say to each other, method by method. The object `window.kelvaron`, the
 * handlers of the main process and the types on both sides come from this table; a method's name is its channel's name.
 */
export const bridgeTable = {
  // Windows and the pet
  toggleMainWindow: request<void>()(nothing),
  showMainWindow: request<void>()(nothing),
  hideMainWindow: request<void>()(nothing),
  maximizeMainWindow: request<{ isMaximized: boolean }>()(nothing),
  closeMainWindow: request<void>()(nothing),
  quitApp: request<void>()(nothing),
  mainVisibilityGet: request<{ visible: boolean }>()(nothing),
  onMainVisibility: event<{ visible: boolean }>(),
  moveFloatingWindow: request<void>()((dx: number, dy: number) => [{ deltaX: dx, deltaY: dy }]),
  onGlobalMousePosition: event<{ x: number; y: number }>(),
  windowSelfControl: request<{ ok: boolean; isMaximized?: boolean }>()((action: 'minimize' | 'maximize' | 'close') => [
    action,
  ]),
  onWindowMaximized: event<boolean>(Boolean),

  // Settings and appearance
  getSetting: request<string | null>()((key: string) => [key]),
  setSetting: request<void>()((key: string, value: unknown) => [key, value]),
  onSettingChanged: event<SettingChange>(),
  onUiThemePatch: event<UiThemePatch>(),
  uiThemePreview: message((patch: UiThemePatch) => [patch]),

  // Diagnostics
  reportRendererError: message((stack: unknown) => [String(stack).slice(0, 8000)]),
  debugLog: message((text: string) => [{ message: text, ts: Date.now() }]),
  listAuditEntries: request<readonly unknown[]>()((limit?: number) => [{ limit }]),

  // Terminals
  shellSpawn: request<TerminalSpawnAnswer>()((cwd: string, opts?: TerminalSpawnOptions): [TerminalSpawnRequest] => [
    { cwd, ...opts },
  ]),
  shellReplayTape: request<string | null>()((sessionId: string) => [sessionId]),
  shellList: request<{ sessions: readonly TerminalSessionInfo[] }>()(nothing),
  shellStdin: request<Outcome>()((sessionId: string, data: string) => [{ sessionId, data }]),
  shellResize: request<Outcome>()((sessionId: string, cols: number, rows: number) => [{ sessionId, cols, rows }]),
  shellRename: request<Outcome>()((sessionId: string, label: string) => [{ sessionId, label }]),
  shellSetGroup: request<Outcome>()((sessionId: string, group: string) => [{ sessionId, group }]),
  shellSetProject: request<Outcome>()((sessionId: string, presetId?: string, projectId?: string) => [
    { sessionId, presetId, projectId },
  ]),
  shellReorder: request<Outcome>()((orderedIds: readonly string[]) => [{ orderedIds }]),
  shellPermMode: request<Outcome>()((sessionId: string, mode: PermMode) => [{ sessionId, mode }]),
  shellSetDoneNotify: request<Outcome>()((sessionId: string, on?: boolean) => [{ sessionId, on: Boolean(on) }]),
  shellSetIdleTimeout: request<Outcome>()((sessionId: string, idleTimeoutMs: number) => [{ sessionId, idleTimeoutMs }]),
  shellKill: request<Outcome>()((sessionId: string) => [{ sessionId }]),
  shellOpenFolder: request<Outcome>()((path: string) => [{ path }]),
  shellOpenExternal: request<Outcome>()((url: string) => [url]),
  pickDirectory: request<{ path: string }>()(nothing),
  safeEncrypt: request<{ data: string }>()((text: string) => [{ text }]),
  syncTermPresetBinds: message((binds: Readonly<Record<string, string>>) => [binds]),
  onShellResized: event<{ sessionId: string; cols: number; rows: number }>(),
  onShellPermChanged: event<{ sessionId: string; permMode: PermMode }>(),
  onShellStdout: event<{ sessionId: string; data: string }>(),
  onShellExit: event<{ sessionId: string; code: number; timeout?: boolean }>(),
  onShellKilled: event<{ sessionId: string }>(),
  onShellCreated: event<TerminalCreated>(),
  onShellRenamed: event<{ sessionId: string; label: string }>(),
  onShellTaskSummary: event<{ sessionId: string; summary: string }>(),

  // Agent state and prompts
  termSenseHookState: request<HookStateAnswer>()(nothing),
  cliIdleStateGet: request<{ state: CliIdleState }>()((sessionId: string) => [{ sessionId }]),
  cliIdleStateAll: request<Readonly<Record<string, 'busy' | 'idle'>>>()(nothing),
  onCliIdleState: event<CliIdleStateEvent>(),
  onCliAsking: event<{ sessionId: string; asking: boolean }>(),
  cliPermDecide: request<Outcome>()((sessionId: string, key: string) => [{ sessionId, key }]),
  cliPermDismiss: request<Outcome>()((sessionId: string) => [{ sessionId }]),
  onCliPermRequest: event<CliPermRequest>(),
  onCliPermExpire: event<{ sessionId: string }>(),
  permPopupReady: message(nothing),
  permPopupSetVisible: message((visible: boolean) => [visible]),
  permPopupResize: message((contentHeight: number) => [contentHeight]),
  onTaskDoneShow: event<TaskDoneNotice>(),
  taskDoneClicked: message((nav?: string) => [nav]),

  // Task queue
  taskGet: request<TaskQueueState>()((sessionId: string) => [{ sessionId }]),
  taskAdd: request<TaskQueueState>()((sessionId: string, item: TaskInput) => [{ sessionId, ...item }]),
  taskAddBulk: request<TaskQueueState>()((sessionId: string, items: readonly TaskInput[]) => [{ sessionId, items }]),
  taskUpdate: request<TaskQueueState>()((sessionId: string, taskId: string, patch: TaskPatch) => [
    { sessionId, taskId, ...patch },
  ]),
  taskRemove: request<TaskQueueState>()((sessionId: string, taskId: string) => [{ sessionId, taskId }]),
  taskMove: request<TaskQueueState>()((sessionId: string, taskId: string, delta: number) => [
    { sessionId, taskId, delta },
  ]),
  taskMoveTo: request<TaskQueueState>()(
    (sessionId: string, taskId: string, refTaskId: string, place: 'before' | 'after') => [
      { sessionId, taskId, refTaskId, place },
    ],
  ),
  taskSetPaused: request<TaskQueueState>()((sessionId: string, taskId: string, paused: boolean) => [
    { sessionId, taskId, paused },
  ]),
  taskStart: request<TaskQueueState>()((sessionId: string) => [{ sessionId }]),
  taskPauseQueue: request<TaskQueueState>()((sessionId: string) => [{ sessionId }]),
  taskResumeQueue: request<TaskQueueState>()((sessionId: string) => [{ sessionId }]),
  taskStop: request<TaskQueueState>()((sessionId: string, abortCurrent?: boolean) => [{ sessionId, abortCurrent }]),
  taskSkipCurrent: request<TaskQueueState>()((sessionId: string) => [{ sessionId }]),
  taskClear: request<TaskQueueState>()((sessionId: string) => [{ sessionId }]),
  taskMarkDone: request<TaskQueueState>()((sessionId: string, taskIds: readonly string[]) => [{ sessionId, taskIds }]),
  taskRetry: request<TaskQueueState>()((sessionId: string, taskId: string) => [{ sessionId, taskId }]),
  taskMigrate: request<TaskMigrateAnswer>()((sessionId: string, taskId: string, toSessionId: string) => [
    { sessionId, taskId, toSessionId },
  ]),
  taskSessionAlive: request<{ ok: boolean }>()((sessionId: string) => [{ sessionId }]),
  taskParseContent: request<{ drafts: readonly TaskDraft[]; error?: string }>()((content: string) => [{ content }]),
  onTaskState: event<TaskQueueState>(),
  onTaskAnchorState: event<TaskAnchorState>(),

  // Task windows
  openTaskWindow: request<{ ok: boolean } & Partial<TaskWindowState>>()(
    (payload?: { sessionId: string; paneInfo?: PaneInfo }) => [payload ?? {}],
  ),
  closeTaskWindow: request<Outcome>()(nothing),
  taskWindowReady: message(nothing),
  taskWindowDragStart: request<Outcome | null>()(nothing),
  taskWindowDrag: request<{ dock: TaskWindowState['dock']; bounds: Rect } | null>()((dx: number, dy: number) => [
    { dx, dy },
  ]),
  taskWindowDragEnd: request<Outcome>()(nothing),
  taskWindowResizeStart: request<{ width: number; min: number } | null>()(nothing),
  taskWindowResize: request<{ width: number; x: number } | null>()((edge: 'left' | 'right', dx: number) => [
    { edge, dx },
  ]),
  taskWindowResizeEnd: request<Outcome>()(nothing),
  onTaskWindowState: event<TaskWindowState>(),
  taskWindowSessions: request<TaskWindowSessions>()(nothing),
  taskWindowSelectSession: request<Outcome>()((sessionId: string) => [{ sessionId }]),
  taskqActiveSession: message((sessionId: string) => [{ sessionId }]),
  onTaskWindowSession: event<TaskWindowSession>(),
  onTermFocusSession: event<{ sessionId: string }>(),
  taskWindowConvertSchedule: request<Outcome>()((draft: ScheduleDraft) => [draft]),
  onTaskWindowConvertSchedule: event<ScheduleDraft>(),
  taskDetailOpen: request<Outcome>()((payload: TaskDetailPayload) => [payload]),
  taskDetailWindowReady: request<Outcome>()(nothing),
  onTaskDetailData: event<TaskDetailPayload>(),
  openImagePreview: request<Outcome>()((payload: ImagePreview) => [payload]),
  imagePreviewWindowReady: request<Outcome>()(nothing),
  onImagePreviewData: event<ImagePreview>(),
  taskDetailNav: request<Outcome>()((payload?: TaskDetailNav) => [payload ?? {}]),
  onTaskDetailNav: event<TaskDetailNav>(),

  // Plans and navigation
  planList: request<{ plans: readonly LooseRecord[] }>()(nothing),
  planCreate: request<{ plan: LooseRecord | null; error?: string }>()((input: LooseRecord) => [input]),
  planUpdate: request<{ plan: LooseRecord | null; error?: string }>()((id: string, patch: LooseRecord) => [
    { id, ...patch },
  ]),
  planDelete: request<Outcome>()((id: string) => [{ id }]),
  planToggle: request<{ plan: LooseRecord | null }>()((id: string, enabled: boolean) => [{ id, enabled }]),
  planRunNow: request<Outcome>()((id: string) => [{ id }]),
  planSuggestName: request<{ ok: boolean; name?: string; error?: string }>()((tasks: readonly unknown[]) => [
    { tasks },
  ]),
  planCloudList: request<{ tasks: readonly LooseRecord[] }>()(nothing),
  planCloudDelete: request<Outcome>()((id: string) => [{ id }]),
  planCloudUpdate: request<Outcome>()((id: string, patch: LooseRecord) => [{ id, ...patch }]),
  onPlanState: event<readonly LooseRecord[]>(),
  onPlanNotify: event<PlanNotice>(),
  onNavSwitchTo: event<AppView>(),

  // Presets and projects
  presetList: request<{ groups: readonly TermPresetGroup[]; serverTime: string }>()(nothing),
  presetReplace: request<boolean>()((groups: readonly TermPresetGroup[]) => [{ groups }]),
  projectList: request<{ projects: readonly ProjectRecord[]; serverTime: string }>()(nothing),
  projectSessions: request<LooseRecord>()(nothing),
  projectCreate: request<{ ok: boolean; project?: ProjectRecord; error?: string }>()((input: LooseRecord) => [input]),
  projectUpdate: request<{ ok: boolean; project?: ProjectRecord; error?: string }>()(
    (id: string, patch: LooseRecord) => [{ id, patch }],
  ),
  projectRemove: request<Outcome>()((id: string) => [{ id }]),

  // Model providers
  cliProviderList: request<ProviderListAnswer>()(nothing),
  cliProviderSave: request<LooseRecord>()((payload: LooseRecord) => [payload]),
  cliProviderDelete: request<Outcome>()((id: string) => [{ id }]),
  cliProviderDuplicate: request<LooseRecord>()((id: string) => [{ id }]),
  cliProviderActivate: request<LooseRecord>()((payload: LooseRecord) => [payload]),
  cliProviderStatus: request<LooseRecord>()(nothing),
  cliProviderRevealKey: request<{ ok: boolean; apiKey?: string; error?: string }>()((id: string) => [{ id }]),
  cliProviderReorder: request<Outcome>()((payload?: LooseRecord) => [payload ?? {}]),
  cliProviderScanCcSwitch: request<LooseRecord>()(nothing),
  cliProviderImportCcSwitch: request<LooseRecord>()((payload?: LooseRecord) => [payload ?? {}]),
  cliProviderDismissCcSwitch: request<Outcome>()((keys: readonly string[]) => [{ keys }]),
  cliProviderScanLocal: request<LooseRecord>()(nothing),
  cliProviderImportLocal: request<LooseRecord>()((clis?: readonly string[]) => [{ clis }]),
  cliProviderTest: request<LooseRecord>()((payload?: LooseRecord) => [payload ?? {}]),
  cliProviderModels: request<LooseRecord>()((payload?: LooseRecord) => [payload ?? {}]),
  cliProviderBalance: request<LooseRecord>()((payload?: LooseRecord) => [payload ?? {}]),
  cliProviderRuntimes: request<LooseRecord>()((payload?: LooseRecord) => [payload ?? {}]),
  cliProviderOpenNodeDownload: request<LooseRecord>()((payload?: LooseRecord) => [payload ?? {}]),
  cliProviderExportProviders: request<LooseRecord>()((payload?: LooseRecord) => [payload ?? {}]),
  cliProviderImportProviders: request<LooseRecord>()(nothing),

  // Reports
  reportGenerateNow: request<LooseRecord>()((date?: string) => [date]),
  reportFetchConfig: request<LooseRecord | null>()(nothing),
  reportResolveSecLabel: request<unknown>()(nothing),
  reportOpenLink: request<Outcome>()((url: string) => [url]),
  reportSessionLive: request<LooseRecord | null>()((sessionId: string) => [sessionId]),
  reportSessionDoc: request<LooseRecord>()((sessionId: string, opts?: LooseRecord) => [sessionId, opts]),
  reportOpenDay: request<LooseRecord>()((payload: LooseRecord) => [payload]),
  reportList: request<readonly LooseRecord[]>()((days?: number) => [days]),
  reportDays: request<readonly LooseRecord[]>()((cwd: string, cliCmd?: string) => [cwd, cliCmd]),
  reportDeleteDays: request<LooseRecord>()((ids: readonly string[]) => [ids]),
  reportDeleteProject: request<LooseRecord>()((cwd: string, cliCmd?: string) => [cwd, cliCmd]),
  reportRecords: request<readonly LooseRecord[]>()((days?: number) => [days]),
  reportRoundCountsByDay: request<Readonly<Record<string, number>>>()((days?: number, scope?: LooseRecord) => [
    days,
    scope,
  ]),

  // Deployment
  deployLocalStatePut: request<Outcome>()((payload: LooseRecord) => [payload]),
  deployStateGet: request<LooseRecord | null>()(nothing),
  deployStateGetLegacy: request<LooseRecord | null>()(nothing),
  deployStatePut: request<Outcome>()((payload: LooseRecord) => [payload]),
  deployExecute: request<LooseRecord>()((payload: LooseRecord) => [payload]),
  deployAnswer: request<Outcome>()((qid: string, action: string, input?: string) => [{ qid, action, input }]),
  deployAbort: request<Outcome>()((targetId?: string) => [targetId]),
  deployRollback: request<LooseRecord>()((payload: LooseRecord) => [payload]),
  deployRestart: request<LooseRecord>()((payload: LooseRecord) => [payload]),
  deployProjectProfile: request<LooseRecord>()((dir: string) => [dir]),
  deployReviewPlan: request<LooseRecord>()((payload: LooseRecord) => [payload]),
  deploySuggestRestart: request<LooseRecord>()((payload: LooseRecord) => [payload]),
  deploySshListDir: request<LooseRecord>()((payload: LooseRecord) => [payload]),
  deploySshMkdir: request<LooseRecord>()((payload: LooseRecord) => [payload]),
  deployExportFile: request<LooseRecord>()((data: unknown, suggestedName?: string) => [{ data, suggestedName }]),
  deployImportFile: request<LooseRecord>()(nothing),
  onDeployProgress: event<LooseRecord>(),
  deployActiveGet: request<DeployActivity>()(nothing),
  onDeployActive: event<DeployActivity>(),

  // Updates and the phone app
  appVersion: request<string>()(nothing),
  updateCheck: request<LooseRecord>()(nothing),
  updatePending: request<LooseRecord | null>()(nothing),
  onUpdateAvailable: event<LooseRecord>(),
  updateDownload: request<LooseRecord>()((info: LooseRecord) => [{ info }]),
  updateInstall: request<Outcome>()((path: string) => [{ path }]),
  onUpdateProgress: event<{ phase: 'upload' | 'download'; pct: number }>(),
  updateList: request<readonly LooseRecord[] | null>()((platform?: string) => [{ platform }]),
  updatePatch: request<LooseRecord | null>()((id: string, fields: LooseRecord) => [{ id, ...fields }]),
  updateDelete: request<Outcome>()((id: string) => [{ id }]),
  updatePickFile: request<LooseRecord | null>()((platform: string) => [{ platform }]),
  updateUpload: request<LooseRecord>()((payload: LooseRecord) => [payload]),
  appMobileLatest: request<LooseRecord>()(nothing),
  appMobileDownload: request<LooseRecord>()((payload?: LooseRecord) => [payload ?? {}]),
  onAppMobileDlProgress: event<{ pct: number }>(),

  // Account and device
  authGetState: request<AuthState>()(nothing),
  authLogin: request<LoginAnswer>()(nothing),
  authLogout: request<Outcome>()(nothing),
  authGetUser: request<AuthUser | null>()(nothing),
  deviceGetInfo: request<DeviceInfo>()(nothing),
  deviceSetName: request<{ ok: boolean; name?: string; error?: string }>()((name: string) => [{ name }]),
  deviceSetId: request<{ ok: boolean; id?: string; error?: string }>()((id: string) => [{ id }]),
  getCloudApiBase: request<string>()(nothing),

  // Attachments
  saveAttachment: request<SavedAttachment>()((payload: AttachmentInput) => [payload]),
  deleteAttachments: request<{ ok: boolean; deleted: number }>()((urls: readonly string[]) => [{ urls }]),
  openAttachment: request<Outcome>()((url: string) => [{ url }]),
  openPath: request<Outcome>()((filePath: string) => [{ path: filePath }]),
  revealFile: request<Outcome>()((url: string) => [{ url }]),
  saveAttachmentAs: request<{ ok: boolean; savedPath?: string; cancelled?: boolean; error?: string }>()(
    (url: string) => [{ url }],
  ),
} as const

export type BridgeTable = typeof bridgeTable
export type BridgeMethod = keyof BridgeTable

type MethodsOfKind<Kind extends 'request' | 'message' | 'event'> = {
  [Method in BridgeMethod]: BridgeTable[Method] extends { readonly kind: Kind } ? Method : never
}[BridgeMethod]

export type RequestMethod = MethodsOfKind<'request'>
export type MessageMethod = MethodsOfKind<'message'>
export type EventMethod = MethodsOfKind<'event'>

/** What a request answers. */
export type AnswerOf<Method extends RequestMethod> =
  BridgeTable[Method] extends RequestRow<infer _Args, infer _Sent, infer Answer> ? Answer : never

/** What an event carries. */
export type ValueOf<Method extends EventMethod> = BridgeTable[Method] extends EventRow<infer Value> ? Value : never

type PageSide<Row> =
  Row extends RequestRow<infer Args, infer _Sent, infer Answer>
    ? (...args: Args) => Promise<Answer>
    : Row extends MessageRow<infer Args, infer _Sent>
      ? (...args: Args) => void
      : Row extends EventRow<infer Value>
        ? (listener: (value: Value) => void) => () => void
        : never

/** The object `window.kelvaron` of every page. */
export type PageBridge = { readonly [Method in BridgeMethod]: PageSide<BridgeTable[Method]> }

type MainSide<Row, Window> =
  Row extends RequestRow<infer _Args, infer Sent, infer Answer>
    ? (...args: [...sent: Sent, from: Window]) => Answer | Promise<Answer>
    : Row extends MessageRow<infer _Args, infer Sent>
      ? (...args: [...sent: Sent, from: Window]) => void
      : never

/**
 * The main process's side: one handler for each request and message. A handler receives what the page packed, then the
 * window that sent it; what comes from a page is only claimed to have these types.
 */
export type BridgeHandlers<Window> = {
  readonly [Method in RequestMethod | MessageMethod]: MainSide<BridgeTable[Method], Window>
}
