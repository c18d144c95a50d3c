import { join } from 'node:path'
import {
  type CliKind,
  cliKeyFromCommand,
  collapseSpace,
  type EventMethod,
  isTerminalAnswer,
  isTerminalReport,
  PASTE_END,
  PASTE_START,
  type PermMode,
  stripControlSequences,
  type TerminalSessionInfo,
  type TerminalSessionStats,
  type TerminalSpawnAnswer,
  type TerminalSpawnRequest,
  type TermPresetGroup,
  type ValueOf,
} from '@kelvaron/shared'
import { SESSION_SETTINGS_FOLDER } from '../agents/settings-readers.ts'
import { sendTo } from '../host/send.ts'
import { steadyNow } from '../kit/clock.ts'
import { Listeners } from '../kit/listeners.ts'
import { logOf } from '../kit/log.ts'
import { endTreesNow, killTree } from '../kit/process-tree.ts'
import { goingOn } from './agent-command.ts'
import { hasSettingsFromHere, openConversation } from './agent-in-front.ts'
import { ForcedRedraws } from './forced-redraws.ts'
import { isShell, worksBehind } from './foreground-program.ts'
import { EndedTerminals, IdleReaper, idleNotice } from './idle-reaper.ts'
import { typeInitialCommand } from './initial-command.ts'
import { OutputJoiner } from './output-joiner.ts'
import { identityOf } from './session-identity.ts'
import { applyProvider, type SessionProviders } from './session-provider.ts'
import {
  createdNotice,
  describeSession,
  endSnapshot,
  normalGroup,
  normalIdleTimeout,
  optional,
  type Session,
  SessionTable,
} from './session-table.ts'
import { noticingDeadLine, resolveSpawnShell, type SpawnProgram, type SshClients } from './spawn-shell.ts'
import { StallWatchdog } from './stall-watchdog.ts'
import { type SessionSurroundings, startSession } from './start-session.ts'
import { TaskLabels } from './task-labels.ts'
import type { TermTape } from './term-tape.ts'
import {
  type EndedTerminal,
  NO_TERMINAL,
  type ScreenWatch,
  type SpawnOptions,
  type Terminal,
  type TerminalEndSnapshot,
  type TerminalOwner,
  type Terminals,
} from './terminals.ts'
import { SHORTEST_INSTRUCTION, TAKES_PASTES } from './typed-line.ts'
import { noteWrittenKeys } from './written-keys.ts'

const log = logOf('Shell')

/** What runs over there can't be seen from here, but a shell that waits says so at the end of its line. */
const AT_PROMPT = /[$#%>❯]\s*$/
/** Editors and agents end in such signs too. They draw their screen, and name the place of what they write. */
const PLACED = /\x1b\[\d+;\d+H/
const SCREEN_GIVEN_BACK = '\x1b[?1049l'

/** It becomes a part of a command. */
const CONVERSATION = /^\w[\w-]*$/

export interface ShellBridgeOptions extends SessionSurroundings {
  readonly dataFolder: string
  readonly screens: ScreenWatch
  readonly providers: SessionProviders
  readonly tapes: TermTape
  readonly sshClients: SshClients
  readonly presetGroups: () => readonly TermPresetGroup[]
  /** To every window. */
  readonly broadcast: <Event extends EventMethod>(event: Event, value: ValueOf<Event>) => void
}

/** The live terminals and everything that is done with them. */
export class ShellBridge implements Terminals {
  readonly outputSubscribers = new Listeners<[string, string]>('[Shell] output')
  readonly sseSubscribers = new Listeners<[string, string, boolean?]>('[Shell] output')
  readonly sessionEndSubscribers = new Listeners<[string, TerminalEndSnapshot]>('[Shell] end')
  readonly sessionCreatedSubscribers = new Listeners<[{ sessionId: string; cwd: string; label: string }]>(
    '[Shell] created',
  )
  readonly resizeSubscribers = new Listeners<[string, number, number]>('[Shell] resize')
  readonly termOrderSubscribers: Listeners<[]>
  readonly termChangedSubscribers = new Listeners<[]>('[Shell] change')
  readonly termEndedSubscribers: Listeners<[]>

  readonly #options: ShellBridgeOptions
  readonly #sessions: SessionTable
  readonly #ended: EndedTerminals
  readonly #reaper: IdleReaper
  readonly #watchdog: StallWatchdog
  readonly #redraws: ForcedRedraws
  readonly #labels = new TaskLabels((sessionId, label) => this.shellStreamSetTaskSummary(sessionId, label))
  /** Which preset each terminal came from, as the terminal page last said. */
  #presetOf: Readonly<Record<string, string>> = {}
  readonly #instructionListeners = new Listeners<[string, string]>('[Shell] instruction')
  /** By terminal, also of those that were closed for idleness: their users may want to go on. */
  readonly #conversations = new Map<string, string>()
  #isAwaited = (_sessionId: string): boolean => false
  #isOver = false

  constructor(options: ShellBridgeOptions) {
    this.#options = options
    this.#sessions = new SessionTable()
    this.termOrderSubscribers = this.#sessions.orderListeners
    this.#ended = new EndedTerminals()
    this.termEndedSubscribers = this.#ended.listeners
    this.#reaper = new IdleReaper(this.#sessions, (session) => this.#closeIdle(session))
    this.#redraws = new ForcedRedraws((session, cols, rows) => this.#resize(session, cols, rows))
    this.#watchdog = new StallWatchdog(this.#sessions, options.screens, (session) => this.#redraws.start(session))
  }

  /** Ends every terminal with what was started in it, before it returns: nothing may outlive the application. */
  dispose(): void {
    this.#reaper.dispose()
    this.#watchdog.dispose()
    this.#isOver = true
    const sessions = this.#sessions.live()
    for (const session of sessions) {
      session.isKilled = true
      session.resumeFallback?.dispose()
      session.heldShells.dispose()
      session.writer.close()
    }
    endTreesNow(sessions.map(({ pty }) => pty.pid))
  }

  // Start

  async resolveSpawnShell(request: TerminalSpawnRequest): Promise<SpawnProgram> {
    return noticingDeadLine(resolveSpawnShell(request, this.#options.sshClients))
  }

  shellStreamSpawn(owner: TerminalOwner, cwd: string, options: SpawnOptions): TerminalSpawnAnswer {
    const { tapes, providers, dataFolder, home, screens } = this.#options
    const provided = applyProvider(options, providers, join(dataFolder, SESSION_SETTINGS_FOLDER))
    const { providerId, effectiveProviderId } = provided
    const conversation = options.continues ? this.#conversationIn(options.replaces) : undefined
    const command = options.continues ? goingOn(provided.command, conversation) : provided.command
    if (options.replaces) this.shellStreamKill(options.replaces)
    const { session, env } = startSession({ owner, cwd, options, provided, surroundings: this.#options })
    const { id, kind, cwd: folder, pty } = session
    // it may be replaced again before its agent has said anything
    if (conversation) this.#conversations.set(id, conversation)
    if (command && kind !== 'ssh') {
      const isAtShell = (started: Session) => this.#isAtShell(started)
      session.isOpening = true
      const typed = typeInitialCommand(session, command, env, { home, isAtShell, provided, conversation })
      void typed.finally(() => {
        session.isOpening = false
      })
    }
    tapes.tapeOpen(id, { kind, cwd: folder, ...optional('cmd', options.meta?.cmd) })
    const output = new OutputJoiner(
      pty,
      (data) => this.#fanOut(session, data),
      () => (session.isKilled ? undefined : screens.catchingUp(id)),
    )
    pty.onExit(({ exitCode, signal }) => {
      output.end()
      this.#exited(session, exitCodeOf(exitCode, signal))
    })
    // whoever hears of it asks for more at once
    this.#sessions.add(session)
    if (!session.hidden) this.#announce(session)
    const settings = `permMode=${session.permMode} idleTimeoutMs=${session.idleTimeoutMs}`
    const provider = `provider=${providerId ?? '-'} effective=${effectiveProviderId ?? '-'}`
    log.info(`spawned ${id} kind=${kind} ${settings} ${provider} in ${folder}`)
    return { sessionId: id, cwd: folder, label: session.label, idleTimeoutMs: session.idleTimeoutMs }
  }

  #announce(session: Session): void {
    const { id: sessionId, cwd, label } = session
    sendTo(session.owner, 'onShellCreated', createdNotice(session))
    this.sessionCreatedSubscribers.emit({ sessionId, cwd, label })
  }

  // Output and end

  #fanOut(session: Session, data: string): void {
    const { id, kind, cols, rows, permMode } = session
    const { tapes, screens } = this.#options
    tapes.tapeFeed(id, data)
    this.#sessions.noteActivity(session)
    session.outputBytes += data.length
    session.lastOutputAt = steadyNow()
    session.window.add(data)
    this.sseSubscribers.emit(id, data)
    this.outputSubscribers.emit(id, data)
    session.ssh?.feed(data)
    if (session.isKilled) return
    const noticesOnly = permMode === 'off'
    if (kind === 'cli' || (kind === 'local' && !noticesOnly)) screens.feed(id, data, { kind, cols, rows, noticesOnly })
    if (kind !== 'cli') {
      session.typedLine.printed(data)
      return
    }
    if (data.includes(TAKES_PASTES)) void this.#lookAtProvider(session)
    session.resumeFallback?.feed(data)
    this.#watchdog.start()
  }

  #exited(session: Session, code: number): void {
    if (this.#isOver) return
    const { id: sessionId } = session
    if (session.exitReason === 'timeout') this.#showIdleNotice(session)
    this.sseSubscribers.emit(sessionId, `\r\n[进程已退出, code=${code}]`, true)
    this.#options.tapes.tapeClose(sessionId)
    this.#sessions.noteActivity(session)
    // the listeners may still ask for the terminal's screen, so it is given up after them
    this.sessionEndSubscribers.emit(sessionId, endSnapshot(session, Date.now(), code))

    this.#tellWindowOfExit(session, code)
    this.#stopWatching(session)
    this.#sessions.remove(sessionId)
    session.writer.close()
    session.ssh?.dispose()
    this.#labels.forget(sessionId)
  }

  /** The window hears of it after the program's last words. */
  #tellWindowOfExit(session: Session, code: number): void {
    const timeout = session.exitReason === 'timeout'
    const tell = () =>
      sendTo(session.owner, 'onShellExit', { sessionId: session.id, code, ...(timeout && { timeout }) })
    const drained = session.window.drained()
    if (drained) void drained.then(tell)
    else tell()
  }

  #stopWatching(session: Session): void {
    this.#options.screens.unwatch(session.id)
    session.resumeFallback?.dispose()
    this.#redraws.forget(session.id)
    session.heldShells.dispose()
  }

  shellStreamKill(sessionId: string): boolean {
    this.#conversations.delete(sessionId)
    const session = this.#sessions.get(sessionId)
    if (!session) return this.shellStreamDismissEnded(sessionId)
    session.isKilled = true
    this.#stopWatching(session)
    void this.#killSessionTree(session)
    this.#sessions.remove(sessionId)
    sendTo(session.owner, 'onShellKilled', { sessionId })
    return true
  }

  #killSessionTree(session: Session): Promise<void> {
    session.writer.close()
    return killTree(session.pty.pid, () => {
      try {
        session.pty.kill()
      } catch {
        // it has ended by itself
      }
    })
  }

  setAwaited(isAwaited: (sessionId: string) => boolean): void {
    this.#isAwaited = isAwaited
  }

  #closeIdle(session: Session): void {
    const { id } = session
    if (this.#mayBeAtWork(session) || this.#isAwaited(id)) return
    const conversation = this.#conversationIn(id)
    // nobody could go on with it: Gemini deletes one that is still empty when another begins in its folder
    const { isAtShell, lastRound } = this.#options.screens.agent(id)
    if (conversation === undefined && !isAtShell && lastRound) return
    session.exitReason = 'timeout'
    this.shellStreamNoteConversation(id, conversation)
    this.#ended.add(session)
    void this.#killSessionTree(session)
    this.#sessions.remove(session.id)
  }

  /** A silent one may write into a file, or serve others. Only a shell or an agent that rests, with nothing behind it, is idle. */
  #mayBeAtWork(session: Session): boolean {
    const { id, kind, hidden, pty } = session
    const { screens, tapes } = this.#options
    const { state, isAtRest, leftRunning } = screens.agent(id)
    // one that asks can't go on before somebody answers, perhaps only the next morning
    if (!isAtRest || leftRunning) return true
    if (kind === 'ssh') return !hidden && !isRemotePrompt(tapes.readTapeTail(id) ?? '')
    const agent = session.agentInFront()
    const isAgentAtRest = agent === 'unknown' ? state === 'idle' : agent !== 'no'
    return !(isAgentAtRest || this.#isAtShell(session)) || worksBehind(pty.pid)
  }

  /**
   * Shown like output: written to the program it would be input and run what stands at the prompt. It comes after the
   * program's end, since an agent takes its whole screen with it.
   */
  #showIdleNotice(session: Session): void {
    const notice = idleNotice(session.idleTimeoutMs)
    this.#options.tapes.tapeFeed(session.id, notice)
    session.window.add(notice)
    this.sseSubscribers.emit(session.id, notice)
  }

  shellStreamEndedList(): EndedTerminal[] {
    return this.#ended.list()
  }

  shellStreamIsEnded(sessionId: string): boolean {
    return this.#ended.get(sessionId) !== undefined
  }

  shellStreamDismissEnded(sessionId: string): boolean {
    if (!this.#ended.remove(sessionId)) return false
    this.#options.broadcast('onShellKilled', { sessionId })
    this.termEndedSubscribers.emit()
    return true
  }

  // Input

  shellStreamUserInput(sessionId: string, data: string): boolean {
    const session = this.#sessions.get(sessionId)
    if (!session) return false
    if (data === '') {
      // somebody writes, and his input method still has the letters
      session.lastUserStdinAt = steadyNow()
      return true
    }
    // a busy window answers so late that an agent listens no more, and takes the answer for typing
    if (isTerminalAnswer(data) && this.#options.screens.answersProgram(sessionId)) return true
    // where it asks, an Enter that comes late would answer the next question, which nobody has seen yet
    const isMessage = session.kind === 'cli' && !this.#options.screens.agent(sessionId).hasDialog
    if (!isTerminalReport(data)) this.#noteTyping(session, data)
    if (isMessage) session.writer.type(data)
    else session.writer.write(data)
    return true
  }

  #noteTyping(session: Session, data: string): void {
    this.#sessions.noteActivity(session)
    session.lastUserStdinAt = steadyNow()
    session.ssh?.userTyped()
    session.heldShells.keyCame(data)
    const { screens } = this.#options
    screens.noteUserInput(session.id, data)
    if (session.kind === 'cli' && screens.agent(session.id).hasDialog) return
    const instruction = session.typedLine.add(data)
    if (session.kind !== 'cli' || instruction === undefined || !this.#isToldAgent(session)) return
    this.#labels.add(session.id, instruction)
    this.#instructionListeners.emit(session.id, instruction)
  }

  /**
   * Instructions are kept, shown and summed up: a password for `sudo`, or a key that the agent's own login asks for, must
   * not be among them. Only an agent that nobody but its user knows draws a box of an unknown form.
   */
  #isToldAgent(session: Session): boolean {
    if (this.#isAtShell(session)) return false
    return this.#options.screens.agent(session.id).hasInputBox || session.agentInFront() === 'yes'
  }

  /** No agent runs. Shell prompts come in all forms, so the system is asked first. */
  #isAtShell(session: Session): boolean {
    const program = session.foregroundProgram()
    return program === undefined ? this.#options.screens.agent(session.id).isAtShell : isShell(program)
  }

  shellStreamRunCommand(sessionId: string, command: string): boolean {
    const session = this.#sessions.get(sessionId)
    if (!session) return false
    this.#sessions.noteActivity(session)
    session.lastUserStdinAt = steadyNow()
    session.ssh?.userTyped()
    if (session.kind !== 'cli') {
      session.writer.write(`${command}\r`)
      return true
    }
    this.#options.screens.noteUserInput(sessionId, command)
    session.heldShells.hold()
    this.#writeInto(session, command, 'command that the user chose')
    return true
  }

  shellStreamStdin(sessionId: string, data: string, reason: string): boolean {
    const session = this.#sessions.get(sessionId)
    if (!session) return false
    this.#sessions.noteActivity(session)
    this.#writeInto(session, data, reason)
    return true
  }

  shellStreamPaste(sessionId: string, text: string, reason: string): boolean {
    const session = this.#sessions.get(sessionId)
    if (!session) return false
    session.heldShells.hold()
    if (!this.#isAtShell(session)) return this.shellStreamStdin(sessionId, PASTE_START + text + PASTE_END, reason)
    session.heldShells.release()
    return false
  }

  shellStreamPasteRead(sessionId: string): void {
    this.#sessions.get(sessionId)?.heldShells.release()
  }

  #writeInto(session: Session, data: string, reason: string): void {
    noteWrittenKeys(session, data, reason)
    session.writer.write(data)
  }

  shellStreamResize(sessionId: string, cols: number, rows: number): boolean {
    const session = this.#sessions.get(sessionId)
    if (!session || !isSize(cols) || !isSize(rows)) return false
    this.#redraws.forget(sessionId)
    return this.#resize(session, cols, rows)
  }

  #resize(session: Session, cols: number, rows: number): boolean {
    if (session.cols === cols && session.rows === rows) return true
    try {
      session.pty.resize(cols, rows)
    } catch {
      // the program has just ended, and its exit is on the way
      return false
    }
    session.cols = cols
    session.rows = rows
    this.#options.screens.resize(session.id, cols, rows)
    this.#options.broadcast('onShellResized', { sessionId: session.id, cols, rows })
    this.resizeSubscribers.emit(session.id, cols, rows)
    return true
  }

  onCliInstruction(listener: (sessionId: string, text: string) => void): () => void {
    return this.#instructionListeners.add(listener)
  }

  registerTaskSummarizer(summarize: (text: string) => Promise<string>): void {
    this.#labels.register(summarize)
  }

  shellStreamSummarizeInstruction(sessionId: string, text: string): boolean {
    const instruction = collapseSpace(text)
    if (!this.#sessions.get(sessionId) || instruction.length < SHORTEST_INSTRUCTION) return false
    this.#labels.add(sessionId, instruction)
    return true
  }

  shellStreamSetTaskSummary(sessionId: string, summary: string): boolean {
    return this.#change(sessionId, (session) => {
      session.lastTaskSummary = summary
      sendTo(session.owner, 'onShellTaskSummary', { sessionId, summary })
    })
  }

  // The table

  terminal(sessionId: string): Readonly<Terminal> {
    const lastUserStdinAt = this.#ended.get(sessionId)?.lastUserStdinAt ?? 0
    return this.#sessions.get(sessionId) ?? { ...NO_TERMINAL, lastUserStdinAt }
  }

  shellStreamList(): TerminalSessionInfo[] {
    const now = steadyNow()
    return this.#sessions.live().map((session) => describeSession(session, now, this.#options.screens))
  }

  shellStreamGetStats(sessionId: string): TerminalSessionStats | null {
    const session = this.#sessions.get(sessionId)
    return session ? { ...this.#sessions.stats(session), now: Date.now() } : null
  }

  /** The one that its agent has open now, where that can be seen, or else the last one that it has reported. */
  #conversationIn(sessionId = ''): string | undefined {
    const session = this.#sessions.get(sessionId)
    const open = session && openConversation(session.pty.pid, session.meta?.cmd, this.#options)
    return open ?? this.#conversations.get(sessionId)
  }

  shellStreamNoteConversation(sessionId: string, conversation: string | undefined): void {
    // an agent that is ended along with its terminal says good-bye as well
    if (!this.#sessions.get(sessionId)) return
    if (conversation && CONVERSATION.test(conversation)) this.#conversations.set(sessionId, conversation)
    else this.#conversations.delete(sessionId)
  }

  shellStreamProviderSwitched(cli: CliKind, keptId: string | null): string[] {
    const followers = this.#sessions.live().filter((session) => {
      if (!session.goesAlong) return false
      const inFront = session.agentInFront()
      return inFront === cli || (inFront !== 'no' && cliKeyFromCommand(session.meta?.cmd ?? '') === cli)
    })
    for (const session of followers) session.effectiveProviderId = keptId
    return followers.map(({ label }) => label)
  }

  /**
   * An agent stays with the provider that it was started with. Whoever has ended it may start it again from the shell,
   * without those settings: then it goes along with whatever is switched on.
   */
  async #lookAtProvider(session: Session): Promise<void> {
    const { id: sessionId, pty, meta, started } = session
    if (started.effectiveProviderId === null) return
    const hasSettings = await hasSettingsFromHere(pty.pid, meta?.cmd)
    // some give themselves another name, and their command line then says nothing
    session.namesSettings ||= hasSettings
    if (hasSettings === undefined || !session.namesSettings || session.goesAlong !== hasSettings) return
    this.#change(sessionId, () => {
      session.goesAlong = !hasSettings
      session.providerId = hasSettings ? started.providerId : null
      session.effectiveProviderId = hasSettings ? started.effectiveProviderId : null
      const { providerId, effectiveProviderId } = session
      sendTo(session.owner, 'onShellProviderChanged', { sessionId, providerId, effectiveProviderId })
    })
  }

  shellStreamSetPermMode(sessionId: string, mode: PermMode): boolean {
    return this.#change(sessionId, (session) => {
      log.info(`${sessionId} permMode ${session.permMode} -> ${mode}`)
      session.permMode = mode
    })
  }

  shellStreamSetDoneNotify(sessionId: string, on: boolean): boolean {
    return this.#change(sessionId, (session) => {
      log.info(`${sessionId} doneNotify ${session.doneNotify} -> ${on}`)
      session.doneNotify = on
    })
  }

  shellStreamSetIdleTimeout(sessionId: string, idleTimeoutMs: number): boolean {
    return this.#change(sessionId, (session) => {
      const timeout = normalIdleTimeout(idleTimeoutMs)
      log.info(`${sessionId} idleTimeoutMs ${session.idleTimeoutMs} -> ${timeout}`)
      session.idleTimeoutMs = timeout
    })
  }

  shellStreamRename(sessionId: string, label: string): boolean {
    const name = label.trim()
    if (!name) return false
    return this.#change(sessionId, (session) => {
      session.label = name
      sendTo(session.owner, 'onShellRenamed', { sessionId, label: name })
    })
  }

  shellStreamSetGroup(sessionId: string, group: string): boolean {
    return this.#change(sessionId, (session) => {
      session.group = normalGroup(group) ?? session.group
    })
  }

  /** What a terminal was started with stays; only gaps are filled. */
  shellStreamSetProject(sessionId: string, presetId?: string, projectId?: string): boolean {
    return this.#change(sessionId, (session) => {
      session.presetId ||= presetId || undefined
      session.projectId ||= projectId || undefined
    })
  }

  #change(sessionId: string, change: (session: Session) => void): boolean {
    const session = this.#sessions.get(sessionId)
    if (!session) return false
    change(session)
    this.termChangedSubscribers.emit()
    return true
  }

  shellStreamReorder(orderedIds: readonly string[]): boolean {
    return this.#sessions.reorder(orderedIds)
  }

  // Names

  syncTermPresetBinds(binds: Readonly<Record<string, string>>): void {
    this.#presetOf = binds
  }

  sessionIdentity(sessionId: string): { group: string; name: string } {
    return identityOf(this.#sessions.get(sessionId), this.#presetOf[sessionId], this.#options.presetGroups())
  }

  describeTermSession(sessionId: string): string {
    const { group, name } = this.sessionIdentity(sessionId)
    return group ? `${group} · ${name}` : name
  }
}

function isRemotePrompt(output: string): boolean {
  const line = output.slice(output.lastIndexOf('\n') + 1)
  return (
    AT_PROMPT.test(stripControlSequences(line)) && !PLACED.test(line.slice(line.lastIndexOf(SCREEN_GIVEN_BACK) + 1))
  )
}

function isSize(value: number): boolean {
  return Number.isInteger(value) && value >= 1
}

/** As shells count: a program that was ended by a signal has not succeeded. */
function exitCodeOf(exitCode: number, signal: number | undefined): number {
  return signal ? 128 + signal : exitCode
}
