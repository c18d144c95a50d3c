/*
 * The statistics screen: it owns the one report store, the chosen tab, the time range and the
 * filters, and hands the results to the usage or coding tab. The store loads on mount and catches
 * up whenever the screen is active and shown. Its usage then passes through the bounds of the
 * range and the provider and model filter before the usage tab draws it. A custom range that
 * reaches further back than the loaded days has the store load more first.
 */
import { DAY_MS, MOST_REPORT_DAYS } from '@kelvaron/shared'
import './statistics.css'
import './day-reports.css'
import { useEffect, useMemo, useState, useSyncExternalStore } from 'react'
import { useLocalDayKey } from '../base/day-key.ts'
import { whileShown } from '../base/rest.ts'
import { Button, IconButton } from '../widgets/Button.tsx'
import { Tabs } from '../widgets/Choice.tsx'
import { Empty, Spinner } from '../widgets/Feedback.tsx'
import { TitlebarTools, type ViewProps } from '../widgets/FrameView.tsx'
import { CodingTab } from './CodingTab.tsx'
import { ReportFilterMenu } from './ReportFilterMenu.tsx'
import { ReportNews } from './ReportNews.tsx'
import { ReportSettingsDialog } from './ReportSettingsDialog.tsx'
import { timeOf } from './range-draft.ts'
import { ReportStore } from './report-store.ts'
import { TimeRangePicker } from './TimeRangePicker.tsx'
import { boundsOf, type TimeRange } from './time-range.ts'
import { USUAL_CHOICES, UsageTab } from './UsageTab.tsx'
import { ALL, filterUsage, type UsageFilter } from './usage-filter.ts'

/** How far a time range that ends now may lag behind. */
const CLOCK_MS = 30_000

/**
 * Kept literal by as const, so the tab state below can only be one of these values.
 */
const TABS = [
  { value: 'usage', label: '用量统计' },
  { value: 'coding', label: '编程统计' },
] as const

/** What was done, and what it took. The screen stays for the life of the page; other views only hide it. */
export function ReportPanel({ active }: Pick<ViewProps, 'active'>) {
  // The initializer runs once per mounted screen, so all children share the same store and its
  // subscription stays put.
  const [store] = useState(() => new ReportStore())
  const state = useSyncExternalStore(store.subscribe, store.state)
  const [tab, setTab] = useState<(typeof TABS)[number]['value']>('usage')
  const [range, setRange] = useState<TimeRange>('today')
  // Picking a provider sets the model back to ALL, as a model of the former provider might match
  // nothing under the new one.
  const [chosen, setChosen] = useState<UsageFilter>({ provider: ALL, model: ALL })
  // Held here and not in the usage tab, which is unmounted when the other tab shows and would lose
  // them.
  const [choices, setChoices] = useState(USUAL_CHOICES)
  const [areSettingsOpen, setAreSettingsOpen] = useState(false)
  const [isLoadingDays, setIsLoadingDays] = useState(false)
  const { units, hasFailed, isRefreshing, settings, loadedDays } = state

  // The void drops the promise, because an effect may only return a cleanup function or nothing.
  useEffect(() => void store.reload(), [store])
  const today = useLocalDayKey()
  // biome-ignore lint/correctness/useExhaustiveDependencies: looked at again with every new answer, and each new day
  useEffect(() => {
    if (!active) return
    // What whileShown returns becomes the cleanup of the effect. The callback has to return one of
    // its own too, and catching up leaves nothing to undo.
    return whileShown(() => {
      store.catchUp()
      return () => {}
    })
  }, [store, active, units, hasFailed, today])

  const bounds = useBounds(range, active)
  const usage = useMemo(() => filterUsage(state.usage, bounds, chosen), [state.usage, bounds, chosen])

  // The range takes effect at once, so what is already loaded shows while older days are still on
  // their way.
  async function changeRange(next: TimeRange) {
    setRange(next)
    // Ranges given by name need no further days from here; only a custom one goes on.
    if (typeof next === 'string') return
    // A start 2.5 days back is rounded up to 3, plus 1 makes 4 days. Nothing is fetched if that
    // many are loaded.
    const days = Math.ceil((Date.now() - next.start) / DAY_MS) + 1
    if (days <= loadedDays) return
    setIsLoadingDays(true)
    const isLoaded = await store.loadDays(Math.min(days, MOST_REPORT_DAYS))
    setIsLoadingDays(false)
    // The failure is checked first, so the note about the 10 year limit only appears once the
    // capped load has worked. An ordinary success clears an older message.
    if (!isLoaded) store.say('更早的历史明细拉取失败，当前只显示已加载范围', true)
    else if (days > MOST_REPORT_DAYS) store.say('自定义范围超过 10 年，已加载最近 10 年明细')
    else store.hush()
  }

  // No units yet, zero units and a failed load all come out falsy, and each leads to NoFigures. It
  // may be undefined or 0, hence the Boolean() where a real flag is needed.
  const hasFigures = units?.length && !hasFailed
  // Built once and placed by whichever of the three screens below is drawn. The hint about report
  // times is meant for the coding tab alone.
  const news = <ReportNews store={store} state={state} hasDays={Boolean(hasFigures) && tab === 'coding'} />
  return (
    <>
      <TitlebarTools>
        <Tabs
          label="统计类型"
          look="segment"
          value={tab}
          choices={TABS}
          onChange={(next) => {
            setTab(next)
            store.hush()
          }}
        />
        <span className="grow cut hint refreshing">{isRefreshing ? '刷新中…' : null}</span>
        {tab === 'usage' ? (
          <>
            <ReportFilterMenu
              label="供应商"
              options={usage.providers}
              value={usage.provider}
              onPick={(provider) => setChosen({ provider, model: ALL })}
            />
            <ReportFilterMenu
              label="模型"
              options={usage.models}
              value={usage.model}
              onPick={(model) => setChosen({ ...chosen, model })}
            />
            <TimeRangePicker range={range} isLoading={isLoadingDays} onChange={(next) => void changeRange(next)} />
          </>
        ) : null}
        <IconButton icon="refresh" label="刷新统计数据" busy={isRefreshing} onClick={() => void store.refresh()} />
        <IconButton
          icon="settings"
          label="报告设置"
          className={!settings.isRecording || settings.isLabelled === false ? 'is-warn' : undefined}
          aria-haspopup="dialog"
          onClick={() => setAreSettingsOpen(true)}
        />
      </TitlebarTools>
      {hasFigures ? (
        tab === 'usage' ? (
          <UsageTab
            {...{ units, usage, range, bounds, loadedDays, isLoadingDays, choices, news }}
            onChoose={setChoices}
          />
        ) : (
          <CodingTab store={store} state={state} units={units} news={news} />
        )
      ) : (
        <div className="sheet scroll">
          <div className="page stats stats--none">
            {news}
            <NoFigures
              isLoading={!units}
              hasFailed={hasFailed}
              isRefreshing={isRefreshing}
              onRetry={() => store.refresh()}
            />
          </div>
        </div>
      )}
      {areSettingsOpen ? (
        <ReportSettingsDialog store={store} settings={settings} onClose={() => setAreSettingsOpen(false)} />
      ) : null}
    </>
  )
}

/** The time that counts. It moves on at midnight, and one that ends now goes on with the clock while somebody looks. */
function useBounds(range: TimeRange, active: boolean) {
  const today = useLocalDayKey()
  const [clock, setClock] = useState(Date.now)
  const isFollowing = typeof range !== 'string' && range.isFollowing
  useEffect(() => {
    // The timer runs only for a range that ends now on an active screen; otherwise nothing ticks
    // and nothing is drawn again for it.
    if (!active || !isFollowing) return
    const timer = setInterval(() => setClock(Date.now()), CLOCK_MS)
    return () => clearInterval(timer)
  }, [active, isFollowing])
  // Without following, the moment depends on the day key alone. It stays the same until the date
  // changes, so the memo keeps the same bounds and the filtering isn't repeated on each render.
  const now = isFollowing ? clock : timeOf({ date: today, time: '' })
  return useMemo(() => boundsOf(range, now), [range, now])
}

interface NoFiguresProps {
  readonly isLoading: boolean
  readonly hasFailed: boolean
  readonly isRefreshing: boolean
  readonly onRetry: () => void
}

function NoFigures({ isLoading, hasFailed, isRefreshing, onRetry }: NoFiguresProps) {
  // Waiting comes before the failure, so a retry under way replaces the error and its button with
  // a spinner. The label then tells a first read, a retry after a failure and a plain refresh
  // apart.
  if (isLoading || isRefreshing) {
    const label = isLoading ? '读取中…' : hasFailed ? '正在重新拉取统计数据…' : '正在拉取统计数据…'
    return (
      <div className="empty">
        <Spinner label={label} />
      </div>
    )
  }
  return hasFailed ? (
    <Empty icon="cloud" title="统计数据拉取失败（离线或未登录云端账号）。">
      <Button onClick={onRetry}>重试</Button>
    </Empty>
  ) : (
    <Empty icon="stats" title="还没有编程会话记录">
      <p>开一个 CLI 终端（claude / codex）开始编码后，这里会自动汇聚出本机统计、趋势图和每个项目的日报。</p>
    </Empty>
  )
}
