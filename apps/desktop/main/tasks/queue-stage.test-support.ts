import {
  type CliIdleState,
  type CliPermissionEvent,
  PASTE_END,
  PASTE_START,
  type TaskQueueState,
  type TerminalSessionInfo,
} from '@kelvaron/shared'
import { steadyNow } from '../kit/clock.ts'
import { agentReading } from '../sensing/agent-reading.test-support.ts'
import { repeatsPrompt, saysNotInstalled } from '../sensing/failed-start.ts'
import type { AgentReading, TaskConsumer } from '../sensing/sensing.ts'
import { type AgentInFront, NO_TERMINAL } from '../terminals/terminals.ts'
import type { LineEnd } from '../terminals/typed-line.ts'
import { type QueueSensing, TaskQueue } from './task-queue.ts'
import type { QueueTerminals } from './task-queue-pump.ts'

/** One terminal and what its screen says, for tests of the queue alone. Whatever a test doesn't say of an agent isn't so. */
export interface StageTerminal extends Partial<TerminalSessionInfo>, Partial<AgentReading> {
  /** Unknown for agents that don't report their state. */
  hasWorked?: boolean
  /** The agent in front, where it is one that we know. */
  agentInFront?: AgentInFront
  process?: string
  /** Its shell still reads its start files. */
  isOpening?: boolean
  /** The agent was killed before it had read its text. */
  isPasteLost?: boolean
  /** Nothing moves on the screen. */
  isStill?: boolean
  /** The user types at this moment. */
  types?: boolean
  /** What he has made of the text in the box. */
  lineEnd?: LineEnd
  /** Letters that he hasn't sent. */
  typedText?: string
  output?: string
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
    terminal: (sessionId) => {
      const terminal = open.get(sessionId)
      if (!terminal) return NO_TERMINAL
      const { agentInFront = 'yes', process = '101', typedText = '', lineEnd, ...said } = terminal
      const lastUserStdinAt = typedAt.get(sessionId) ?? 0
      return {
        ...NO_TERMINAL,
        kind: 'cli',
        ...said,
        lastUserStdinAt,
        typedLine: {
          ...NO_TERMINAL.typedLine,
          text: typedText,
          endSince: (time) => (lastUserStdinAt > time ? lineEnd : undefined),
        },
        agentInFront: () => agentInFront,
        foregroundProcess: () => process,
      }
    },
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
    shellStreamRunCommand: (sessionId, command) => {
      written.push(command)
      return open.has(sessionId)
    },
    shellStreamSetTaskSummary: () => true,
    shellStreamSummarizeInstruction: () => true,
  }
  const sensing: QueueSensing = {
    agent: (sessionId) => {
      const said: StageTerminal = open.get(sessionId) ?? {}
      const { output = '', waitsForAnswer = false, isAtShell = false } = said
      return agentReading({
        state: 'unknown',
        presence: isAtShell ? 'gone' : 'there',
        // usually what was pasted last
        boxText: pasted.get(sessionId) ?? '',
        hasDialog: waitsForAnswer,
        ...said,
        isAtRest: !waitsForAnswer && !said.hasDialog && !said.hasUnsentInput && said.state !== 'busy',
        lastMessage: { text: output, wasStopped: false },
        tail: () => output,
        isNotInstalled: saysNotInstalled(output),
        isBackAtPrompt: repeatsPrompt(output),
        countOnScreen: (text) => output.replace(/\s/g, '').split(text.replace(/\s/g, '')).length - 1,
        hasWorkedSince: () => said.hasWorked,
        wasAnsweredSince: () => false,
        hasDrawnSince: () => !said.isStill,
      })
    },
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
    sensing,
    written,
    armed,
    armedFor,
    published,
    trouble,
    /** Opens a terminal, or changes what its screen says. */
    terminal(sessionId: string, change: StageTerminal = {}): void {
      const before = open.get(sessionId)?.state
      if (change.types) typedAt.set(sessionId, steadyNow())
      open.set(sessionId, { state: 'idle', ...open.get(sessionId), ...change })
      if (before && change.state && change.state !== before) onAgentState(sessionId, change.state)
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
