import { dayKeyOf, exactClockText } from '@kelvaron/shared'
import { useMemo, useState } from 'react'
import { IconButton } from '../widgets/Button.tsx'
import { Tabs } from '../widgets/Choice.tsx'
import { groupLog, type RequestGroup } from './report-aggregate.ts'
import { applicationText, type LogRow } from './sessions.ts'
import { tableCount } from './stats-shared.ts'
import type { TimeRange } from './time-range.ts'
import type { FilteredUsage } from './usage-filter.ts'

const PAGE_ROWS = 20

const TABS = [
  { value: 'logs', label: '请求日志' },
  { value: 'providers', label: '供应商' },
  { value: 'models', label: '模型' },
] as const

export type DetailsTab = (typeof TABS)[number]['value']

const NO_PRICE = '暂未采集模型定价'
const NO_SPEED = '暂未采集单请求耗时'

interface UsageDetailsProps {
  readonly usage: FilteredUsage
  readonly range: TimeRange
  readonly tab: DetailsTab
  readonly onTab: (tab: DetailsTab) => void
}

/** Round by round, or added up by provider or model. */
export function UsageDetails({ usage, range, tab, onTab }: UsageDetailsProps) {
  const { log, provider, model } = usage
  const groups = useMemo(
    () => (tab === 'logs' ? [] : groupLog(log, tab === 'providers' ? 'provider' : 'model')),
    [log, tab],
  )
  const count = tab === 'logs' ? log.length : groups.length
  // Anything else on show begins with its first page.
  const shown = JSON.stringify([tab, range, provider, model])
  const [turned, setTurned] = useState({ shown, page: 0 })
  const lastPage = Math.max(0, Math.ceil(count / PAGE_ROWS) - 1)
  const page = turned.shown === shown ? Math.min(turned.page, lastPage) : 0
  const onPage = <Row,>(rows: readonly Row[]) => rows.slice(page * PAGE_ROWS, (page + 1) * PAGE_ROWS)

  return (
    <section className="group">
      <header className="group__head">
        <h2>用量明细</h2>
        <Tabs label="用量明细" look="segment" value={tab} choices={TABS} onChange={onTab} />
        <span className="grow" />
        <span>{tab === 'logs' ? '按时间倒序' : '按请求数排序'}</span>
      </header>
      <div className="card scroll">
        {tab === 'logs' ? (
          <LogTable rows={onPage(log)} hasDays={isOverDays(log)} />
        ) : (
          <GroupTable name={tab === 'providers' ? '供应商' : '模型'} groups={onPage(groups)} />
        )}
      </div>
      <div className="line hint pager">
        <span className="grow">
          共 {count} 条记录 · {tab === 'logs' ? '成本 / 速度暂未采集' : '成本 / 速度 / 成功率暂未采集'}
        </span>
        <IconButton
          size="s"
          icon="chevron-left"
          label="上一页"
          disabled={page === 0}
          onClick={() => setTurned({ shown, page: page - 1 })}
        />
        <span className="num">
          {page + 1} / {lastPage + 1}
        </span>
        <IconButton
          size="s"
          icon="chevron-right"
          label="下一页"
          disabled={page === lastPage}
          onClick={() => setTurned({ shown, page: page + 1 })}
        />
      </div>
      {tab === 'logs' ? (
        <p className="hint">
          本表按「轮」汇总：一行是一轮任务，可能包含几十次 API
          调用；缓存命中是该轮每次调用重读上下文的总和，因此通常远大于新增输入/输出。cc-switch
          等工具的一行是单次请求，可按「调用数」换算平均缓存。
        </p>
      ) : null}
    </section>
  )
}

/** The rows come in the order of their time. */
function isOverDays(log: readonly LogRow[]): boolean {
  const [newest, oldest] = [log[0], log.at(-1)]
  return newest !== undefined && oldest !== undefined && dayKeyOf(newest.at) !== dayKeyOf(oldest.at)
}

function LogTable({ rows, hasDays }: { readonly rows: readonly LogRow[]; readonly hasDays: boolean }) {
  const timeText = (at: number) => (hasDays ? `${dayKeyOf(at).slice(5)} ${exactClockText(at)}` : exactClockText(at))
  return (
    <table className="table">
      <thead>
        <tr>
          <th>时间</th>
          <th>应用</th>
          <th>供应商</th>
          <th>模型</th>
          <th title="本轮包含的 API 调用次数（一次工具调用 = 一次）">调用数</th>
          <th>新增输入</th>
          <th>输出</th>
          <th title="本轮所有 API 调用的缓存读取总量（每次调用都会重读上下文）；不是新增输入">缓存命中</th>
          <th title={NO_PRICE}>成本</th>
          <th title={NO_SPEED}>速度</th>
        </tr>
      </thead>
      <tbody>
        {rows.map((row, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: rounds have nothing that tells them apart, and rows no state
          <tr key={index}>
            <td>{row.at > 0 ? timeText(row.at) : '—'}</td>
            <td className="table__name" title={`${applicationText(row.session)}\n${row.provider} · ${row.model}`}>
              {applicationText(row.session)}
            </td>
            <td>{row.provider}</td>
            <td>
              <span className="mono">{row.model}</span>
            </td>
            <td>{row.requests ?? '—'}</td>
            <td>{tableCount(row.input)}</td>
            <td>{tableCount(row.output)}</td>
            <td title={cacheText(row)}>{tableCount(row.cacheRead)}</td>
            <td>—</td>
            <td>—</td>
          </tr>
        ))}
        {rows.length === 0 ? (
          <tr>
            <td colSpan={10} className="table__none">
              该筛选范围内没有请求日志（仅统计有轮次明细的请求）。
            </td>
          </tr>
        ) : null}
      </tbody>
    </table>
  )
}

function cacheText({ cacheRead, cacheCreate, requests }: LogRow): string {
  const average = requests && tableCount(Math.round(cacheRead / requests))
  const calls = average ? ` · 本轮 ${requests} 次调用，平均 ${average}/次` : ''
  return `缓存读取 ${tableCount(cacheRead)}${calls} · 缓存写入 ${tableCount(cacheCreate)}`
}

function GroupTable({ name, groups }: { readonly name: string; readonly groups: readonly RequestGroup[] }) {
  return (
    <table className="table table--groups">
      <thead>
        <tr>
          <th>{name}</th>
          <th title="按轮计数：一轮可能包含几十次 API 调用">请求数（轮）</th>
          <th>Tokens</th>
          <th title={NO_PRICE}>成本</th>
          <th title="暂未采集请求失败事件">成功率</th>
          <th title={NO_SPEED}>速度</th>
        </tr>
      </thead>
      <tbody>
        {groups.map((group) => (
          <tr key={group.name}>
            <td>{group.name}</td>
            <td>{group.count}</td>
            <td>{tableCount(group.tokens)}</td>
            <td>—</td>
            <td>—</td>
            <td>—</td>
          </tr>
        ))}
        {groups.length === 0 ? (
          <tr>
            <td colSpan={6} className="table__none">
              该筛选范围内没有可统计的请求。
            </td>
          </tr>
        ) : null}
      </tbody>
    </table>
  )
}
