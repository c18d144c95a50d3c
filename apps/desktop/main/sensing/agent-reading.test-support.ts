import type { AgentReading } from './sensing.ts'

/** It waits at its empty input box. */
const atRest: AgentReading = {
  state: 'idle',
  armedTaskId: '',
  lastRound: undefined,
  presence: 'there',
  isAtShell: false,
  isNotInstalled: false,
  isBackAtPrompt: false,
  word: undefined,
  saidReadySince: () => false,
  lastMessage: { text: '', wasStopped: false },
  failure: undefined,
  wasStopped: false,
  wasRefused: false,
  hasWorkedSince: () => undefined,
  wasAnsweredSince: () => false,
  hasDrawnSince: () => false,
  tail: () => '',
  countOnScreen: () => 0,
  hasBusyHint: false,
  leftRunning: '',
  awaitsLimit: false,
  isBlank: false,
  hasPrompt: false,
  isPromptOpen: () => false,
  isPromptCursorAway: false,
  isWorking: false,
  hasDialog: false,
  asksItself: false,
  waitsForAnswer: false,
  hasPanel: false,
  isInTurn: false,
  hasInputBox: true,
  boxText: '',
  boxLines: [],
  hasUnsentInput: false,
  isAtRest: true,
  hasEmptyBox: true,
  isCovered: false,
  hasTakenBoxAway: false,
  isLoading: false,
  isLoadingSince: () => false,
  isStarting: false,
  isGettingReady: false,
  isLeaving: false,
}

/** An agent at rest, but for what a test says of it. */
export function agentReading(said: Partial<AgentReading>): AgentReading {
  return { ...atRest, ...said }
}
