import type { ReportUnit } from '@kelvaron/shared'
import { type ReactNode, useMemo } from 'react'
import { Spinner } from '../widgets/Feedback.tsx'
import { ActivityLineChart } from './ActivityLineChart.tsx'
import { figuresOf, rankUnits, unitsOf } from './report-aggregate.ts'
import { durationText, METRICS, type Metric, projectName, type UnitTotals, unitKey } from './stats-shared.ts'
import { type Bounds, rangeLabel, type TimeRange } from './time-range.ts'
import { highestOf, trendOf } from './trend-series.ts'
import { type DetailsTab, UsageDetails } from './UsageDetails.tsx'
import type { FilteredUsage } from './usage-filter.ts'

interface UsageTabProps {
  readonly units: readonly ReportUnit[]
  readonly usage: FilteredUsage
  readonly range: TimeRange
  readonly bounds: Bounds | undefined
  readonly loadedDays: number
  /** Older sessions are still to come. */
  readonly isLoadingDays: boolean
  readonly choices: UsageChoices
  readonly onChoose: (choices: UsageChoices) => void
  readonly news: ReactNode
}

/** How the figures are looked at. It outlasts a look at the other tab. */
interface UsageChoices {
  readonly metric: Metric
  readonly details: DetailsTab
}

export const USUAL_CHOICES: UsageChoices = { metric: METRICS[0], details: 'logs' }

export function UsageTab(props: UsageTabProps) {
  const { units, usage, range, bounds, loadedDays, isLoadingDays, choices, onChoose, news } = props
  const { sessions, isFiltered } = usage
  // The cloud's own sums go back further than the sessions that are loaded.
  const isOverall = !bounds && !isFiltered
  const totals = useMemo(() => (isOverall ? units : unitsOf(sessions)), [isOverall, units, sessions])
  const series = useMemo(() => trendOf(sessions, range, bounds, Date.now()), [sessions, range, bounds])
  const label = rangeLabel(range)

  return (
    <div className="sheet scroll">
      <div className="page stats">
        {news}
        <UsageFigures units={totals} isOverall={isOverall} />
        <section className="group">
          <header className="group__head">
            <h2>
              活跃趋势 · <span className="num">{label}</span>
            </h2>
            {isLoadingDays ? <Spinner label="正在加载更早的明细…" /> : null}
          </header>
          {bounds ? null : (
            <p className="hint chart-note">
              {isFiltered
                ? `全部档的模型/供应商筛选基于最近 ${loadedDays} 天的明细。`
                : `全部档卡片/排行为项目全量汇总；趋势按最近 ${loadedDays} 天的记录按月展示。`}
            </p>
          )}
          {highestOf(series) > 0 ? (
            <ActivityLineChart label={`活跃趋势 · ${label}`} series={series} />
          ) : (
            <p className="hint">该范围内没有活跃记录。</p>
          )}
        </section>
        <ProjectRanking
          units={totals}
          all={units}
          metric={choices.metric}
          onMetric={(metric) => onChoose({ ...choices, metric })}
        />
        <UsageDetails
          usage={usage}
          range={range}
          tab={choices.details}
          onTab={(details) => onChoose({ ...choices, details })}
        />
      </div>
    </div>
  )
}

function UsageFigures({ units, isOverall }: { readonly units: readonly UnitTotals[]; readonly isOverall: boolean }) {
  const { projects, sessions, activeMs, tokens } = figuresOf(units)
  const all = isOverall ? '总' : ''
  return (
    <dl className="figures">
      <div>
        <dt>项目</dt>
        <dd>{projects}</dd>
      </div>
      <div>
        <dt>{all}场次</dt>
        <dd>{sessions}</dd>
      </div>
      <div>
        <dt>{all}活跃时长</dt>
        <dd>{withSmallUnits(durationText(activeMs))}</dd>
      </div>
      <div title="输入含缓存读取/写入（与 cc-switch 等 CLI 用量统计同口径）">
        <dt>{isOverall ? '总 token' : 'token'}</dt>
        <dd>{tokens.toLocaleString()}</dd>
      </div>
    </dl>
  )
}

/** `3 小时 47 分`, with the numbers large and the words small. */
function withSmallUnits(text: string): ReactNode {
  return text.split(/( \D+)/).map((part) => (/\d/.test(part) ? part : <small key={part}>{part}</small>))
}

interface ProjectRankingProps {
  readonly units: readonly UnitTotals[]
  /** Of any time, so that a project keeps its name. */
  readonly all: readonly ReportUnit[]
  readonly metric: Metric
  readonly onMetric: (metric: Metric) => void
}

function ProjectRanking({ units, all, metric, onMetric }: ProjectRankingProps) {
  const ranked = useMemo(() => rankUnits(units, metric), [units, metric])
  const most = ranked[0]?.value ?? 0
  return (
    <section className="group">
      <header className="group__head">
        <h2>项目排行</h2>
        <span className="grow" />
        {/* biome-ignore lint/a11y/useSemanticElements: a fieldset cannot be laid out as one line of buttons */}
        <div className="seg seg--s" role="group" aria-label="排行指标">
          {METRICS.map((choice) => (
            <button
              key={choice.key}
              type="button"
              aria-pressed={choice.key === metric.key}
              onClick={() => onMetric(choice)}
            >
              {choice.label}
            </button>
          ))}
        </div>
      </header>
      {ranked.length === 0 ? <p className="hint">该指标还没有数据。</p> : null}
      <ol>
        {ranked.map(({ unit, value }) => {
          const name = projectName(unit, all)
          const text = metric.format(value)
          return (
            <li key={unitKey(unit)} className="rank" title={`${name} · ${unit.cliCmd || '终端'} — ${text}`}>
              <span className="line project__name">
                <span className="cut">{name}</span>
                {unit.cliCmd ? <span className="badge badge--line mono">{unit.cliCmd}</span> : null}
              </span>
              <span className="rank__bar">
                <i style={{ width: `${Math.max(2, (value / most) * 100)}%` }} />
              </span>
              <span className="num">{text}</span>
            </li>
          )
        })}
      </ol>
    </section>
  )
}
