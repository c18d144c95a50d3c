import type {
  DeployProgressEvent,
  DeployQuestion,
  DeployQuestionAnswer,
  DeployServer,
  DeployStepKind,
  DeployTarget,
  Outcome,
} from '@kelvaron/shared'
import type { PublishedArtifact } from './readiness.ts'

/** Each line that a user may want to see, without anything that steers a terminal. */
export type LineListener = (line: string) => void

/** What one run carries through all of its steps. */
export interface DeployRunContext {
  /** Fires when the run is stopped. Whatever waits then ends at once; whoever waited looks here before going on. */
  readonly signal: AbortSignal
  emit(event: DeployProgressEvent): void
  /** Stops the run, as the user's own button does. The reason is what the user gets to read. */
  stop(reason?: string): void
  /**
   * `abort` without a question when the run is stopped. The question goes away, as `retry`, when `withdrawn` fires: it
   * has settled itself.
   */
  askUser(question: Omit<DeployQuestion, 'qid'>, withdrawn?: AbortSignal): Promise<DeployQuestionAnswer>
}

export interface CommandResult {
  /** It has ended well, or it is a service that now runs in the foreground. */
  readonly ok: boolean
  /** Without the typed command, the prompt, colours and the like. */
  readonly output: string
  /** What the user should know about how it ended. */
  readonly note?: string
  /** It has not ended. Nothing may start it again by itself; the user's own retry calls `interrupt` first. */
  readonly isRunning: boolean
}

export interface CommandOptions {
  readonly onLine?: LineListener
  /** Without it the user is asked whether to go on waiting: after 15 min, or 90 s where it prints nothing and is no backup. */
  readonly limitMs?: number
  /** Of the step that the command belongs to. */
  readonly kind?: DeployStepKind
  /** What keeps this port open is the service itself, and nobody has to be asked about it. Empty: any port. */
  readonly servicePort?: string | undefined
}

/**
 * The one shell of a run. It logs in at the first command and asks the user what the server asks. When it is lost or busy,
 * a fresh login goes on exactly where it stood, as the same user and with the same variables, or the run ends.
 */
export interface MainSession {
  /** Where its commands have led, as the server itself says it. Empty while they run in the home folder. */
  readonly folder: string
  /** Logs in now, so that what is in the way of it shows before long work is done. */
  open(): Promise<void>
  sshExec(command: string, options?: CommandOptions): Promise<CommandResult>
  /** Types the command that starts a service, and waits until that is ready. */
  startService(start: ServiceStart): Promise<ReadyResult>
  /** How many shells there are in each other: commands may have opened some, as `su` and `docker exec` do. */
  readonly depth: number
  /** Leaves those that were opened since. */
  leaveTo(depth: number): Promise<void>
  /**
   * Other runs that are at work in the folder, from whichever computer. Where there are none, others are told of this one
   * from now on. `lostAreOver`: whoever has lost his line won't come back.
   */
  othersIn(folder: string, lostAreOver: boolean): Promise<readonly OtherRun[]>
  /** Ctrl-C for a command that still runs. Only for a retry that the user has chosen. */
  interrupt(): Promise<void>
  /**
   * Ends the login, and after a stop first the command that still runs, unless that starts a service. Answers that command
   * where it may go on all the same.
   */
  close(): Promise<string | undefined>
}

export interface OtherRun {
  /** On the server. */
  readonly user: string
  readonly startedAt: number
  /** Its line is lost, as after a crash, and what it has begun goes on. */
  readonly isLeft: boolean
}

export interface OneShotOptions {
  readonly limitMs?: number
  readonly onLine?: LineListener
}

export interface OneShotResult {
  readonly ok: boolean
  readonly output: string
  /** It did not run, or not to its end. */
  readonly error?: string
}

/** `how`: one line for the user. */
export interface CheckResult {
  readonly ok: boolean
  readonly how: string
}

export interface ReadyResult extends CheckResult {
  /** Of the last probe. */
  readonly output: string
  /** The command has ended well, and nobody could see whether the service runs. */
  readonly isUnseen?: boolean
}

export interface ServiceStart {
  readonly target: DeployTarget
  readonly command: string
  /** Where the service lives, for a run that has gone nowhere yet. */
  readonly folder: string
  readonly limitMs: number
  readonly artifact?: PublishedArtifact
  readonly onLine: LineListener
}

export interface Copy {
  readonly localPath: string
  readonly remotePath: string
  readonly isFolder: boolean
  readonly withoutPackages?: boolean
}

/** `isCut`: the line was lost, and the same may succeed once it is there again. */
export type CopyResult = Outcome & { readonly isCut?: boolean }

/** How one run reaches its server and builds on this computer. Nothing here throws, and every session ends with its job. */
export interface DeployTransport {
  openMainSession(): MainSession
  /** One command in a login beside the run's shell, 40 s unless told otherwise. */
  sshOnce(command: string, options?: OneShotOptions): Promise<OneShotResult>
  /** The same to put something in order, which also works after a stop. */
  tidyUp(command: string): Promise<unknown>
  /** Copies a file, or what is in a folder. */
  runScp(copy: Copy, onLine: LineListener): Promise<CopyResult>
  verifyDirUpload(localFolder: string, remoteFolder: string, withoutPackages?: boolean): Promise<CheckResult>
  /** The build command on this computer. `code` is null when it was ended or never began. */
  runLocal(
    folder: string,
    command: string,
    onLine: LineListener,
  ): Promise<{ readonly ok: boolean; readonly code: number | null }>
}

export type OpenTransport = (run: DeployRunContext, server: DeployServer) => DeployTransport
