import {
  findPreset,
  type OpenRequest,
  type PermMode,
  requestForPreset,
  type SessionPreset,
  type TerminalCreated,
  type TerminalSpawnAnswer,
  type ValueOf,
} from '@kelvaron/shared'
import { callBridge, onBridgeEvent } from '../base/bridge.ts'
import { onPageEvent } from '../base/page-events.ts'
import { PageState } from '../base/page-state.ts'
import { withPermMode } from '../presets/preset-form.ts'
import { PresetBinds } from '../presets/preset-sync.ts'
import type { PresetEdit } from '../presets/preset-types.ts'
import { showToast } from '../widgets/toasts.ts'
import { requestForAgent, requestForPane } from './open-requests.ts'
import { dropProblem, showProblem } from './opening-problem.ts'
import { PaneActivity } from './pane-activity.ts'
import { lastLayout, saveLayout } from './panel-layout.ts'
import { keepPresetUses, PanelPresets, rememberedPresets } from './panel-presets.ts'
import { type PanelAccess, type PanelState, withSelection } from './panel-state.ts'
import {
  addPane,
  changePane,
  findPane,
  type GridSize,
  hasEnded,
  movePane,
  type PaneRecord,
  paneFromAnswer,
  paneFromInfo,
  replacePane,
  visiblePanes,
} from './panes.ts'
import { ProviderRestarts } from './provider-restarts.ts'
import { SessionOutput } from './session-output.ts'

/** Tabs are still on the move: the main process hears the order afterwards. */
const REORDER_MS = 400

/** The terminals of the main window: in step with the main process, which owns them, plus how they are laid out. */
export class PanelStore extends PageState<PanelState> implements PanelAccess {
  readonly output = new SessionOutput((sessionId) => this.#activity.notePrinting(sessionId))
  readonly #binds = new PresetBinds()
  readonly #presets = new PanelPresets(this)
  readonly #activity = new PaneActivity(this)
  readonly #providerRestarts = new ProviderRestarts(this, (sessionId) => void this.#replace(sessionId, true))
  /** Will be shown as soon as it is there. */
  #awaitedId = ''
  #activeTold: string | undefined
  #reorderTimer: ReturnType<typeof setTimeout> | undefined

  constructor() {
    super({
      isListed: false,
      panes: [],
      selectedId: '',
      focusId: '',
      focusTurn: 1,
      gridSize: 0,
      ...rememberedPresets(),
    })
  }

  /** Follows the main process until the returned function is called. */
  start(): () => void {
    const stops = [
      this.output.start(),
      onBridgeEvent('onShellCreated', (info) => this.#created(info)),
      onBridgeEvent('onShellKilled', ({ sessionId }) => this.#killed(sessionId)),
      onBridgeEvent('onShellExit', ({ sessionId, timeout }) =>
        this.#activity.ended(sessionId, timeout ? 'timeout' : 'exited'),
      ),
      onBridgeEvent('onShellRenamed', ({ sessionId, label }) => this.changePane(sessionId, { label })),
      onBridgeEvent('onShellTaskSummary', ({ sessionId, summary }) => this.changePane(sessionId, { summary })),
      onBridgeEvent('onShellPermChanged', ({ sessionId, permMode }) => this.#permModeChanged(sessionId, permMode)),
      onBridgeEvent('onProvidersChanged', () => void this.#providersChanged()),
      onBridgeEvent('onShellProviderChanged', (info) => this.#providerChanged(info)),
      onBridgeEvent('onCliIdleState', ({ sessionId, state }) => this.changePane(sessionId, { agentState: state })),
      onBridgeEvent('onCliAsking', ({ sessionId, asking }) => this.changePane(sessionId, { isAsking: asking })),
      onBridgeEvent('onTermFocusSession', ({ sessionId }) => this.showPane(sessionId)),
      onPageEvent('kelvaron:show-terminal', (sessionId) => this.#showSoon(sessionId)),
      this.#providerRestarts.start(),
    ]
    void this.#list()
    void this.#presets.load()
    return () => {
      for (const stop of stops) stop()
      this.#activity.stop()
      this.#presets.stop()
      clearTimeout(this.#reorderTimer)
    }
  }

  // Layout

  /** Selects a terminal and gives it the keyboard. */
  select(sessionId: string): void {
    if (!this.pane(sessionId)) return
    this.set({ selectedId: sessionId, focusId: sessionId, focusTurn: this.state().focusTurn + 1 })
  }

  /** Selects a terminal; the keyboard stays where it is, also when the one that had it is shown again. */
  mark(sessionId: string): void {
    if (this.pane(sessionId)) this.set({ selectedId: sessionId, focusId: '' })
  }

  /** Selects a terminal that the user wants to see now, also when the grid has no cell for it. */
  showPane(sessionId: string): void {
    const { panes, gridSize } = this.state()
    if (!this.pane(sessionId)) return
    if (gridSize !== 0 && !visiblePanes(panes, gridSize, sessionId).includes(sessionId)) this.set({ gridSize: 0 })
    this.select(sessionId)
  }

  /** Its notice may still be on its way. */
  #showSoon(sessionId: string): void {
    if (this.pane(sessionId)) this.showPane(sessionId)
    else this.#awaitedId = sessionId
  }

  /** The next or previous of the terminals, in their order; in a grid, of those that it shows. */
  selectNeighbour(step: 1 | -1): void {
    const { panes, gridSize, selectedId } = this.state()
    const ids = gridSize === 0 ? panes.map((pane) => pane.sessionId) : visiblePanes(panes, gridSize, selectedId)
    const next = ids[(ids.indexOf(selectedId) + step + ids.length) % ids.length]
    if (next) this.select(next)
  }

  setGridSize(gridSize: GridSize): void {
    const { gridSize: current, focusTurn } = this.state()
    this.set({ gridSize: gridSize === current ? 0 : gridSize, focusTurn: focusTurn + 1 })
  }

  movePane(from: number, to: number): void {
    const panes = movePane(this.state().panes, from, to)
    if (panes === this.state().panes) return
    this.set({ panes })
    this.#tellOrder()
  }

  #tellOrder(): void {
    clearTimeout(this.#reorderTimer)
    this.#reorderTimer = setTimeout(() => {
      void callBridge(
        'shellReorder',
        this.state().panes.map((pane) => pane.sessionId),
      )
    }, REORDER_MS)
  }

  // Opening

  /**
   * Opens the preset's terminal, or shows it when it is open. One that has ended is opened again in its place, as by
   * Enter there: else each closed agent and each lost login would leave one more pane of that name.
   */
  async openPreset(preset: SessionPreset): Promise<void> {
    const running = (await callBridge('shellList'))?.sessions.filter((session) => session.presetId === preset.id) ?? []
    const newest = running.toSorted((a, b) => b.createdAt - a.createdAt)[0]
    if (newest && this.pane(newest.sessionId)) return this.showPane(newest.sessionId)
    const { panes, presets } = this.state()
    const ended = panes.findLast((pane) => pane.presetId === preset.id && hasEnded(pane))
    const sessionId = ended
      ? await this.#replace(ended.sessionId, ended.agentState === 'timeout')
      : await this.#open(requestForPreset(preset, presets))
    if (!sessionId) return
    this.showPane(sessionId)
    this.#presets.countUse(preset.id, sessionId)
  }

  async openPresets(presets: readonly SessionPreset[]): Promise<void> {
    for (const preset of presets) await this.openPreset(preset)
  }

  openLocalTerminal(folder: string): Promise<string> {
    return this.#open({ cwd: folder.trim(), opts: { kind: 'local' } })
  }

  openCliTerminal(command: string, folder: string): Promise<string> {
    return this.#open(requestForAgent(command, folder, this.state()))
  }

  /** Answers the new terminal's id. Empty when there is none; the user then knows why. */
  async #open(request: OpenRequest): Promise<string> {
    const answer = await callBridge('shellSpawn', request.cwd, request.opts)
    if (!answer?.sessionId) {
      console.log('[terminal] spawn failed:', answer?.error)
      showProblem('终端创建失败', answer?.error)
      return ''
    }
    dropProblem()
    this.set({ panes: this.#withOpened(answer, request) })
    this.showPane(answer.sessionId)
    return answer.sessionId
  }

  /** The notice of a new terminal may have come before the answer. */
  #withOpened(answer: TerminalSpawnAnswer, request: OpenRequest): readonly PaneRecord[] {
    const panes = addPane(this.state().panes, paneFromAnswer(answer, request.opts))
    return changePane(panes, answer.sessionId, { request })
  }

  /** As its user wants it. One that was closed for idleness goes on with its conversation. */
  async restartTerminal(sessionId: string, continues = this.pane(sessionId)?.agentState === 'timeout'): Promise<void> {
    this.select(await this.#replace(sessionId, continues))
  }

  /** Opens the same terminal again, in its place. Answers the new one's id, empty when there is none. */
  async #replace(sessionId: string, continues: boolean): Promise<string> {
    const pane = this.pane(sessionId)
    if (!pane || pane.isRestarting) return ''
    this.changePane(sessionId, { isRestarting: true })
    const request = requestForPane(pane, this.state().presets)
    const answer = await callBridge('shellSpawn', request.cwd, { ...request.opts, replaces: sessionId, continues })
    this.changePane(sessionId, { isRestarting: false })
    if (answer?.sessionId) this.#replaced(sessionId, answer, request)
    else showProblem('终端重启失败', answer?.error || '未知错误')
    return answer?.sessionId ?? ''
  }

  #replaced(oldId: string, answer: TerminalSpawnAnswer, request: OpenRequest): void {
    const { selectedId, focusId } = this.state()
    const { sessionId } = answer
    this.set({
      panes: replacePane(this.#withOpened(answer, request), oldId, sessionId),
      selectedId: selectedId === oldId ? sessionId : selectedId,
      focusId: focusId === oldId ? sessionId : focusId,
    })
    // there it comes last
    this.#tellOrder()
  }

  /** Whoever presses Enter in a terminal that has ended wants it back. */
  typedInto(sessionId: string, data: string): void {
    const pane = this.pane(sessionId)
    if (!pane || !hasEnded(pane)) void callBridge('shellStdin', sessionId, data)
    else if (data === '\r') void this.restartTerminal(sessionId)
  }

  // Closing and settings of one terminal

  /** `clicks`: the second one of a double click meets the terminal that has just slid under the pointer. */
  closePane(sessionId: string, clicks = 1): void {
    if (clicks <= 1) void this.#closeOrAsk([sessionId])
  }

  closeAllPanes(): void {
    void this.#closeOrAsk(this.state().panes.map((pane) => pane.sessionId))
  }

  /** The answer to the question that `closing` stands for. */
  readonly answerClosing = (isWanted: boolean): void => {
    const { closing } = this.state()
    this.set({ closing: undefined })
    if (isWanted && closing) this.#close(closing.sessionIds)
  }

  async #closeOrAsk(sessionIds: readonly string[]): Promise<void> {
    const busy = await callBridge('agentsAtWork')
    const atWork = sessionIds.filter((id) => busy?.includes(id))
    if (atWork.length > 0) this.set({ closing: { sessionIds, atWork } })
    else this.#close(sessionIds)
  }

  #close(sessionIds: readonly string[]): void {
    for (const sessionId of sessionIds) {
      void callBridge('shellKill', sessionId)
      this.#removePane(sessionId)
    }
    if (this.state().panes.length === 0) this.set({ gridSize: 0 })
  }

  rename(sessionId: string, label: string): void {
    void callBridge('shellRename', sessionId, label)
    this.changePane(sessionId, { label })
  }

  setPermMode(sessionId: string, permMode: PermMode): void {
    if (this.pane(sessionId)?.permMode === permMode) return
    void callBridge('shellPermMode', sessionId, permMode)
    this.#permModeChanged(sessionId, permMode)
  }

  setIdleTimeout(sessionId: string, idleTimeoutMs: number): void {
    this.changePane(sessionId, { idleTimeoutMs })
    void callBridge('shellSetIdleTimeout', sessionId, idleTimeoutMs)
  }

  setDoneNotify(sessionId: string, doneNotify: boolean): void {
    this.changePane(sessionId, { doneNotify })
    void callBridge('shellSetDoneNotify', sessionId, doneNotify)
  }

  toggleGridExcluded(sessionId: string): void {
    this.changePane(sessionId, { gridExcluded: !this.pane(sessionId)?.gridExcluded })
  }

  includeAllInGrid(): void {
    this.set({ panes: this.state().panes.map((pane) => ({ ...pane, gridExcluded: false })) })
  }

  /** Which model provider the terminal uses; null follows the settings. Takes effect at its next start. */
  applyPaneProvider(sessionId: string, providerId: string | null, restartNow: boolean): void {
    this.changePane(sessionId, { providerId })
    // the other provider is to get none of what was said before, as its user was told
    if (restartNow) void this.restartTerminal(sessionId, false)
  }

  // Presets

  readonly editPresets = (edit: PresetEdit): void => this.#presets.edit(edit)

  /** The terminal was saved as a preset. */
  bindPreset(sessionId: string, presetId: string): void {
    this.changePane(sessionId, { presetId })
  }

  forgetPresetUse(presetId: string): void {
    this.#presets.forgetUse(presetId)
  }

  // What the main process tells

  async #list(): Promise<void> {
    const answer = await callBridge('shellList')
    if (!answer) return
    const { selectedId, gridSize, excluded, cols } = lastLayout()
    const listed = answer.sessions
      .filter((session) => !session.hidden)
      .map((info) => {
        const { sessionId } = info
        return { ...this.#paneOf(info), gridExcluded: excluded.includes(sessionId), ownCols: cols[sessionId] }
      })
    const isSameWindow = listed.some((pane) => pane.sessionId === selectedId)
    this.set({
      isListed: true,
      panes: listed.reduce(addPane, this.state().panes),
      ...(isSameWindow && { gridSize, selectedId, focusId: selectedId }),
    })
  }

  /** Its user has started the agent anew from the shell, and may not know to whom it talks now. */
  #providerChanged({ sessionId, ...provider }: ValueOf<'onShellProviderChanged'>): void {
    const pane = this.pane(sessionId)
    this.changePane(sessionId, provider)
    if (!pane?.providerId || provider.providerId) return
    showToast(`「${pane.label}」里手动启动的 CLI 用的是设置里的默认模型，不是给这个终端选的那个`, 'warn')
  }

  /** A switch may have left an agent that runs with the provider of before. */
  async #providersChanged(): Promise<void> {
    for (const { sessionId, effectiveProviderId } of (await callBridge('shellList'))?.sessions ?? []) {
      this.changePane(sessionId, { effectiveProviderId })
    }
  }

  #created(info: TerminalCreated): void {
    this.set({ panes: addPane(this.state().panes, this.#paneOf(info)) })
    if (info.sessionId === this.#awaitedId) this.showPane(info.sessionId)
    if (!info.group || !info.label) return
    const { presets } = this.state()
    const namesake = presets.find(({ name }) => name === info.group)?.sessions.find(({ name }) => name === info.label)
    const preset = findPreset(presets, info.presetId) ?? namesake
    if (preset) this.#presets.countUse(preset.id, info.sessionId)
  }

  #paneOf(info: TerminalCreated): PaneRecord {
    const pane = paneFromInfo(info)
    return { ...pane, presetId: pane.presetId || this.#binds.presetOf(pane.sessionId) }
  }

  #killed(sessionId: string): void {
    if (!this.pane(sessionId)?.isRestarting) this.#removePane(sessionId)
  }

  #removePane(sessionId: string): void {
    this.set({ panes: this.state().panes.filter((pane) => pane.sessionId !== sessionId) })
  }

  #permModeChanged(sessionId: string, permMode: PermMode): void {
    const pane = this.pane(sessionId)
    if (!pane || pane.permMode === permMode) return
    this.changePane(sessionId, { permMode })
    this.editPresets((groups) => withPermMode(groups, pane.presetId, permMode))
  }

  // State

  pane(sessionId: string): PaneRecord | undefined {
    return findPane(this.state().panes, sessionId)
  }

  changePane(sessionId: string, change: Partial<PaneRecord>): void {
    const panes = changePane(this.state().panes, sessionId, change)
    if (panes !== this.state().panes) this.set({ panes })
  }

  override set(change: Partial<PanelState>): void {
    const before = this.state()
    this.put(withSelection(before.panes, { ...before, ...change }))
    this.#follow(before)
    this.draw()
  }

  /** Tells the main process what it has to know of a change, and looks after what waits for one. */
  #follow(before: PanelState): void {
    const { isListed, panes, presets, selectedId, gridSize } = this.state()
    const isLaidOutAnew = panes !== before.panes || selectedId !== before.selectedId || gridSize !== before.gridSize
    if (isLaidOutAnew && isListed) saveLayout(this.state())
    for (const { sessionId } of panes) {
      if (!findPane(before.panes, sessionId)) void this.#activity.lookAtAgent(sessionId)
    }
    if ((panes !== before.panes || presets !== before.presets) && isListed && panes.length > 0) {
      this.#binds.update(panes, presets)
    }
    if (selectedId !== this.#activeTold) {
      this.#activeTold = selectedId
      // a shell has no tasks; an agent has them also once its terminal is closed
      if (this.pane(selectedId)?.kind === 'cli') void callBridge('taskqActiveSession', selectedId)
    }
    const presetUses = keepPresetUses(before, this.state())
    if (presetUses !== this.state().presetUses) this.put({ presetUses })
    this.#providerRestarts.lookSoon()
  }
}
