import {
  type CliIdleState,
  type CliPermissionEvent,
  PASTE_END,
  PASTE_START,
  type PermMode,
  type TaskQueueState,
  type TerminalSessionInfo,
} from '@kelvaron/shared'
import { steadyNow } from '../kit/clock.ts'
import type { TaskConsumer } from '../sensing/sensing.ts'
import { type QueueSensing, TaskQueue } from './task-queue.ts'
import type { QueueTerminals } from './task-queue-pump.ts'

/** One terminal and what its screen says, for tests of the queue alone. */
export interface StageTerminal extends Partial<TerminalSessionInfo> {
  agent?: CliIdleState
  isAsking?: boolean
  isMenuOpen?: boolean
  isLeaving?: boolean
  /** The menu was opened by the user. */
  isPanelOpen?: boolean
  hasUnsentInput?: boolean
  /** Usually what was pasted last. */
  inputText?: string
  inputLines?: readonly string[]
  hasInputBox?: boolean
  hasEmptyInput?: boolean
  /** Unknown for agents that don't report their state. */
  hasWorked?: boolean
  /** Programs that the agent hasn't waited for. */
  leftRunning?: string
  isBareShell?: boolean
  foreground?: string
  process?: string
  /** The agent was put to sleep with Ctrl+Z. */
  isAsleep?: boolean
  /** The agent was killed before it had read its text. */
  isPasteLost?: boolean
  /** Nothing moves on the screen. */
  isStill?: boolean
  /** An editor lies over the agent's input box. */
  isCovered?: boolean
  /** The user types at this moment. */
  types?: boolean
  /** Letters that he hasn't sent. */
  typedText?: string
  output?: string
  failure?: string
  /** The user has interrupted the agent. */
  wasStopped?: boolean
  /** It was started once more. */
  isLoading?: boolean
  /** The user has refused a part of the task. */
  wasRefused?: boolean
  permMode?: PermMode
}

export function queueStage(storePath = '', eventFolder = '') {
  const open = new Map<string, StageTerminal>()
  const typedAt = new Map<string, number>()
  const written: string[] = []
  const pasted = new Map<string, string>()
  const armed = new Map<string, string>()
  const armedFor: (string | undefined)[] = []
  const published: TaskQueueState[] = []
  let consumer: TaskConsumer | undefined
  let onPermission: (event: CliPermissionEvent) => void = () => {}
  let onAgentState: (sessionId: string, state: CliIdleState) => void = () => {}
  let onRoundEnd: (sessionId: string) => void = () => {}

  const terminals: QueueTerminals = {
    shellStreamList: () =>
      [...open].map(([sessionId, terminal]) => ({
        sessionId,
        cwd: '/code/app',
        label: sessionId,
        permMode: 'confirm',
        idleTimeoutMs: 0,
        doneNotify: true,
        hidden: false,
        cols: 120,
        rows: 30,
        kind: 'cli',
        providerId: null,
        effectiveProviderId: null,
        createdAt: 0,
        cliState: 'idle',
        busy: false,
        ...terminal,
      })),
    shellStreamGetKind: (sessionId) => open.get(sessionId) && (open.get(sessionId)?.kind ?? 'cli'),
    shellStreamGetPermMode: (sessionId) => open.get(sessionId)?.permMode ?? 'confirm',
    shellStreamLastUserStdinAt: (sessionId) => typedAt.get(sessionId) ?? 0,
    shellStreamTypedText: (sessionId) => open.get(sessionId)?.typedText ?? '',
    shellStreamForegroundProgram: (sessionId) => open.get(sessionId)?.foreground ?? 'claude',
    shellStreamForegroundProcess: (sessionId) => open.get(sessionId)?.process ?? '101',
    shellStreamAgentInFront: (sessionId) => {
      const { foreground = 'claude' } = open.get(sessionId) ?? {}
      if (foreground === 'claude') return 'yes'
      return foreground === 'gemini' ? foreground : 'no'
    },
    shellStreamHasSleepingAgent: (sessionId) => open.get(sessionId)?.isAsleep ?? false,
    shellStreamStdin: (sessionId, data) => {
      if (!open.has(sessionId)) return false
      written.push(data)
      pasted.delete(sessionId)
      return true
    },
    shellStreamPaste: (sessionId, text) => {
      if (!open.has(sessionId)) return false
      written.push(PASTE_START + text + PASTE_END)
      pasted.set(sessionId, text)
      return true
    },
    shellStreamPasteRead: () => {},
    shellStreamIsPasteLost: (sessionId) => open.get(sessionId)?.isPasteLost ?? false,
    shellStreamRunCommand: (sessionId, command) => {
      written.push(command)
      return open.has(sessionId)
    },
    shellStreamSetTaskSummary: () => true,
    shellStreamSummarizeInstruction: () => true,
  }
  const sensing: QueueSensing = {
    getCliIdleState: (sessionId) => open.get(sessionId)?.agent ?? 'unknown',
    getCliFailure: (sessionId) => open.get(sessionId)?.failure,
    getCliAnswer: (sessionId) => open.get(sessionId)?.output ?? '',
    getCliOutputTail: (sessionId) => open.get(sessionId)?.output ?? '',
    isCliQuestionOpen: () => false,
    wasStopped: (sessionId) => open.get(sessionId)?.wasStopped ?? false,
    isAgentLoading: (sessionId) => open.get(sessionId)?.isLoading ?? false,
    wasRefused: (sessionId) => open.get(sessionId)?.wasRefused ?? false,
    isCliPromptPending: (sessionId) => open.get(sessionId)?.isAsking ?? false,
    isMenuOpen: (sessionId) => open.get(sessionId)?.isMenuOpen ?? false,
    isAgentLeaving: (sessionId) => open.get(sessionId)?.isLeaving ?? false,
    isPanelOpen: (sessionId) => open.get(sessionId)?.isPanelOpen ?? false,
    hasUnsentInput: (sessionId) => open.get(sessionId)?.hasUnsentInput ?? false,
    getInputText: (sessionId) => open.get(sessionId)?.inputText ?? pasted.get(sessionId) ?? '',
    countOnScreen: (sessionId, text) => (open.get(sessionId)?.output ?? '').replace(/\s/g, '').split(text).length - 1,
    getInputLines: (sessionId) => open.get(sessionId)?.inputLines ?? [],
    hasInputBox: (sessionId) => open.get(sessionId)?.hasInputBox ?? true,
    isInputCovered: (sessionId) => open.get(sessionId)?.isCovered ?? false,
    hasEmptyInput: (sessionId) => open.get(sessionId)?.hasEmptyInput ?? false,
    hasWorkedSince: (sessionId) => open.get(sessionId)?.hasWorked,
    getLeftRunning: (sessionId) => open.get(sessionId)?.leftRunning ?? '',
    wasAnsweredSince: () => false,
    hasDrawnSince: (sessionId) => !open.get(sessionId)?.isStill,
    looksLikeBareShell: (sessionId) => open.get(sessionId)?.isBareShell ?? false,
    armCliTask: (sessionId, taskId, agent) => {
      armed.set(sessionId, taskId)
      armedFor.push(agent)
    },
    disarmCliTask: (sessionId) => void armed.delete(sessionId),
    setCliIdleEvents: (events) => {
      consumer = events
    },
    onCliIdleStateChange: (listener) => {
      onAgentState = listener
      return () => {}
    },
    onCliExecutionComplete: (listener) => {
      onRoundEnd = listener
      return () => {}
    },
    onCliPermissionDetected: (listener) => {
      onPermission = listener
      return () => {}
    },
  }
  const queue = new TaskQueue(terminals, sensing)
  queue.initTaskQueue(storePath, eventFolder)
  const trouble: string[] = []
  queue.setTaskQueueHandlers({
    onState: (_sessionId, state) => published.push(state),
    onSaveFailing: () => trouble.push('not saved'),
  })

  return {
    queue,
    written,
    armed,
    armedFor,
    published,
    trouble,
    /** Opens a terminal, or changes what its screen says. */
    terminal(sessionId: string, change: StageTerminal = {}): void {
      const before = open.get(sessionId)?.agent
      if (change.types) typedAt.set(sessionId, steadyNow())
      open.set(sessionId, { agent: 'idle', ...open.get(sessionId), ...change })
      if (before && change.agent && change.agent !== before) onAgentState(sessionId, change.agent)
    },
    close: (sessionId: string) => void open.delete(sessionId),
    /** The agent ends the armed task. */
    finish(sessionId: string, output = ''): void {
      const taskId = armed.get(sessionId)!
      armed.delete(sessionId)
      open.set(sessionId, { ...open.get(sessionId), output: `${output}\nTASK_DONE_${taskId} ok` })
      consumer?.onTaskDone(sessionId, taskId, true)
    },
    /** The agent looks idle, yet nothing says that it has done the task. */
    looksFinished(sessionId: string): void {
      const taskId = armed.get(sessionId)!
      armed.delete(sessionId)
      consumer?.onTaskDone(sessionId, taskId, false)
    },
    endRound: (sessionId: string) => onRoundEnd(sessionId),
    prompt: (sessionId: string) =>
      onPermission({
        sessionId,
        promptId: 'p1',
        cliKind: 'claude',
        promptText: 'Proceed?',
        options: [],
        notice: false,
      }),
  }
}

export function statuses(state: TaskQueueState): string[] {
  return state.items.map((task) => `${task.title}:${task.status}`)
}
