import { exactClockText, type ReportFigures, type ReportUnit, type SettingName } from '@kelvaron/shared'
import { askBridge, callBridge } from '../base/bridge.ts'
import { PageState } from '../base/page-state.ts'
import { getSetting } from '../base/settings.ts'
import { showToast } from '../widgets/toasts.ts'
import { NO_GROUPS, type PresetGroups, presetGroupsOf } from './projects.ts'
import { failureText, type Message } from './report-actions.ts'
import { NO_USAGE, type Usage, usageOf } from './sessions.ts'
import { unitKey } from './stats-shared.ts'

const REFRESH_FAILED = '统计刷新失败：云端数据没拉下来（离线或未登录），稍后再试'

/** Marks in the page's timeline when the figures came, for whoever wonders where the time goes. */
const ANSWERED = 'reports-answered'
/** So much is always there; a longer time range loads what it needs. */
const USUAL_DAYS = 90
/** A service that has just woken up often answers the second time. */
const SECOND_TRY_MS = 400
const MESSAGE_MS = 8000
/** A view without anything in it looks again when it is shown, but not at every glance. */
const SELF_REFRESH_MS = 60_000
/** Older figures say nothing of what happened meanwhile, as in a night. */
const OLD_MS = 5 * 60_000

export interface ReportSettings {
  /** Whether new sessions are recorded. */
  readonly isRecording: boolean
  /** When the day reports are made, as `18:30`; empty: only by hand. */
  readonly autoTime: string
  /** Whether the documents' level of secrecy is settled; nothing until that is known. */
  readonly isLabelled: boolean | undefined
  readonly isLoaded: boolean
}

export interface ReportState {
  /** What was ever done, by project; nothing until the first answer. */
  readonly units: readonly ReportUnit[] | undefined
  readonly hasFailed: boolean
  readonly usage: Usage
  /** How many days back the sessions go. */
  readonly loadedDays: number
  readonly groups: PresetGroups
  readonly settings: ReportSettings
  readonly isRefreshing: boolean
  readonly message: Message | undefined
  /** The project whose days are shown: the first one at first. It stays when the projects come in another order. */
  readonly selectedUnit: string | undefined
  /** Grows when there may be other day reports than before. */
  readonly dayTurn: number
  readonly isMakingToday: boolean
  /** The earlier day whose reports are being made: one at a time. */
  readonly madeDate: string | undefined
}

/** What the statistics are made of. It stays in memory only: each start of the application loads it afresh. */
export class ReportStore extends PageState<ReportState> {
  #messageTimer: ReturnType<typeof setTimeout> | undefined
  #selfRefreshedAt = Number.NEGATIVE_INFINITY
  /** By the wall clock: the others stand still while the computer sleeps. */
  #loadedAt = 0
  /** How often the user has changed a setting. */
  #choices = 0

  constructor() {
    super({
      units: undefined,
      hasFailed: false,
      usage: NO_USAGE,
      loadedDays: USUAL_DAYS,
      groups: NO_GROUPS,
      settings: { isRecording: true, autoTime: '', isLabelled: undefined, isLoaded: false },
      isRefreshing: false,
      message: undefined,
      selectedUnit: undefined,
      dayTurn: 0,
      isMakingToday: false,
      madeDate: undefined,
    })
  }

  /** Loads everything anew, at least as far back as before. Answers whether all of it came. */
  async reload({ keepsOld = false } = {}): Promise<boolean> {
    this.#loadedAt = Date.now()
    const [isComplete] = await Promise.all([this.#loadFigures(this.state().loadedDays, keepsOld), this.#loadSettings()])
    return isComplete
  }

  /** `isAsked`: somebody has pressed the button, and hears how it went. The view itself says what it lacks. */
  async refresh(isAsked = true): Promise<void> {
    if (this.state().isRefreshing) return
    this.set({ isRefreshing: true })
    this.hush()
    const isComplete = await this.reload()
    if (isComplete) this.dayReportsChanged()
    if (isAsked && isComplete) this.say(`统计已刷新 · ${exactClockText(Date.now())}`)
    else if (isAsked) this.say(REFRESH_FAILED, true)
    this.set({ isRefreshing: false })
  }

  /** Whoever looks at an empty, failed or old view shouldn't have to press a button. */
  catchUp(): void {
    const { units, hasFailed } = this.state()
    const now = performance.now()
    if (!units) return
    if (units.length > 0 && !hasFailed) {
      if (Date.now() - this.#loadedAt >= OLD_MS) void this.#renew()
      return
    }
    if (now - this.#selfRefreshedAt < SELF_REFRESH_MS) return
    this.#selfRefreshedAt = now
    void this.refresh(false)
  }

  /** Without the cloud, what is shown stays. */
  async #renew(): Promise<void> {
    if (await this.reload({ keepsOld: true })) this.dayReportsChanged()
    else this.say(REFRESH_FAILED, true)
  }

  /** Loads the sessions of so many days. */
  async loadDays(days: number): Promise<boolean> {
    const records = await callBridge('reportRecords', days)
    this.set(this.#loaded(records, days))
    return Boolean(records)
  }

  dayReportsChanged(): void {
    this.set({ dayTurn: this.state().dayTurn + 1 })
  }

  selectUnit(selectedUnit: string): void {
    this.set({ selectedUnit })
  }

  /** Has the reports of all projects made for today. */
  async makeToday(): Promise<void> {
    this.set({ isMakingToday: true })
    const result = await this.#make()
    if (result.answer?.ok) {
      this.say(`已生成 ${result.answer.count ?? 0} 篇今日项目日报（点击日期在浏览器查看 HTML）`)
    }
    await this.reload()
    this.set({ isMakingToday: false })
  }

  async makeDay(date: string): Promise<void> {
    if (this.state().madeDate) return
    this.set({ madeDate: date })
    const result = await this.#make(date)
    if (result.answer?.ok) this.say(`已生成 ${result.answer.count ?? 0} 篇 ${date} 的日报`)
    this.set({ madeDate: undefined })
  }

  async #make(date?: string) {
    this.hush()
    const result = await askBridge('reportGenerateNow', date)
    if (result.answer?.ok) this.dayReportsChanged()
    else this.say(failureText(result, '生成失败'), true)
    return result
  }

  /** One line above the content, which goes by itself. */
  say(text: string, isBad = false): void {
    this.hush()
    this.set({ message: { text, isBad } })
    this.#messageTimer = setTimeout(() => this.hush(), MESSAGE_MS)
  }

  hush(): void {
    clearTimeout(this.#messageTimer)
    if (this.state().message) this.set({ message: undefined })
  }

  setRecording(isRecording: boolean): Promise<void> {
    return this.#choose('feishu.report.enabled', String(isRecording), { isRecording })
  }

  setAutoTime(autoTime: string): Promise<void> {
    return this.#choose('feishu.report.autoTime', autoTime, { autoTime })
  }

  setLabelled(): void {
    this.#changeSettings({ isLabelled: true })
  }

  /** Shown at once, and put back when it couldn't be stored: recording must never go on behind a switch that is off. */
  async #choose(name: SettingName, text: string, chosen: Partial<ReportSettings>): Promise<void> {
    const { isRecording, autoTime } = this.state().settings
    this.#choices += 1
    const choice = this.#choices
    this.#changeSettings(chosen)
    const { failure } = await askBridge('setSetting', name, text)
    if (!failure) return
    if (choice === this.#choices) this.#changeSettings({ isRecording, autoTime })
    showToast('设置没有保存成功，请重试', 'bad')
  }

  async #loadFigures(days: number, keepsOld: boolean): Promise<boolean> {
    const [units, records, presets] = await Promise.all([
      callBridge('reportList'),
      this.#askRecords(days),
      callBridge('presetList'),
    ])
    performance.mark(ANSWERED)
    if (!units && keepsOld) return false
    const { selectedUnit } = this.state()
    const isThere = units?.some((unit) => unitKey(unit) === selectedUnit)
    this.set({
      ...this.#loaded(records, days),
      units: units ?? [],
      hasFailed: !units,
      selectedUnit: isThere || !units?.[0] ? selectedUnit : unitKey(units[0]),
      ...(presets && { groups: presetGroupsOf(presets.groups) }),
    })
    return Boolean(units && records)
  }

  /** Answers overtake each other: one that goes back less far than what is shown would take sessions away from it. */
  #loaded(records: readonly ReportFigures[] | null | undefined, days: number): Partial<ReportState> {
    return records && days >= this.state().loadedDays ? { usage: usageOf(records), loadedDays: days } : {}
  }

  async #askRecords(days: number) {
    const first = await callBridge('reportRecords', days)
    if (first) return first
    await new Promise((resolve) => setTimeout(resolve, SECOND_TRY_MS))
    return callBridge('reportRecords', days)
  }

  async #loadSettings(): Promise<void> {
    const choices = this.#choices
    const config = await callBridge('reportFetchConfig')
    const isRecording = config?.enabled ?? (await getSetting('feishu.report.enabled'))
    // What was chosen meanwhile is newer than this answer.
    const isCurrent = choices === this.#choices
    this.#changeSettings({
      isLoaded: true,
      isLabelled: config?.secLabelResolved ?? this.state().settings.isLabelled,
      ...(isCurrent && { isRecording, autoTime: config?.autoTime ?? this.state().settings.autoTime }),
    })
  }

  #changeSettings(part: Partial<ReportSettings>): void {
    this.set({ settings: { ...this.state().settings, ...part } })
  }
}
