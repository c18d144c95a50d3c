import { useEffect, useState } from 'react'
import { Button } from '../widgets/Button.tsx'
import { DEPLOY_RUN_LABELS, formatDeployAgo, formatElapsed } from './deploy-words.ts'
import { currentSteps, type DeployRunView, type RunStepView } from './run-views.ts'
import { StepList } from './StepList.tsx'

interface DeployRunCardProps {
  readonly run: DeployRunView
  readonly isWaiting: boolean
  /** The view is shown. */
  readonly active: boolean
  readonly onToggle: () => void
  readonly onToggleLog: (key: string) => void
  /** Missing when the run has left everything as it was, or nobody knows the way back. */
  readonly onPutBack: (() => void) | undefined
}

/** The last run of the selected target: what happens now, for how long, and what comes next. */
export function DeployRunCard({ run, isWaiting, active, onToggle, onToggleLog, onPutBack }: DeployRunCardProps) {
  const { kind, steps, error, warnings = [], isOver, isOpen, openLogs } = run
  const hasFailed = Boolean(error) || steps.some(({ status }) => status === 'fail')
  const title = isOver ? `本次${DEPLOY_RUN_LABELS[kind]}` : `${DEPLOY_RUN_LABELS[kind]}进行中`
  const notStarted: RunStepView = { key: '', label: '启动失败', status: 'fail', lines: [`✗ ${error}`] }
  return (
    <section className="card run" aria-label={title}>
      <header className="run__head">
        <h2>{title}</h2>
        {!isOver ? <span className="badge badge--busy">执行中</span> : null}
        {isOver && hasFailed ? <span className="badge badge--fail">有失败项</span> : null}
        {isOver && !hasFailed && warnings.length > 0 ? <span className="badge badge--busy">已完成，有警告</span> : null}
        {isOver && !hasFailed && warnings.length === 0 ? (
          <span className="badge badge--idle">已完成 · {formatDeployAgo(run.endedAt ?? run.startedAt)}</span>
        ) : null}
        <span className="grow" />
        {isOver && hasFailed && onPutBack ? (
          <Button size="s" icon="rollback" title="把发布前的内容放回去" onClick={onPutBack}>
            还原
          </Button>
        ) : null}
        {isOver ? (
          <Button size="s" look="quiet" aria-expanded={isOpen} onClick={onToggle}>
            {isOpen ? '收起' : '展开'}
          </Button>
        ) : (
          <RunNow run={run} isWaiting={isWaiting} active={active} />
        )}
      </header>
      {error && steps.length > 0 ? <p className="hint hint--bad">✗ {error}</p> : null}
      {isOver && warnings.length > 0 ? <p className="hint">⚠ {warnings.join(' · ')}</p> : null}
      {isOver && !isOpen ? null : (
        <StepList
          steps={steps.length === 0 && error ? [notStarted] : steps}
          isLogOpen={({ key }) => key === '' || openLogs.has(key)}
          onToggle={({ key }) => onToggleLog(key)}
        />
      )}
    </section>
  )
}

/** The clock ticks only while somebody looks. */
function RunNow({ run, isWaiting, active }: Pick<DeployRunCardProps, 'run' | 'isWaiting' | 'active'>) {
  const [now, setNow] = useState(Date.now)
  useEffect(() => {
    if (!active || isWaiting) return
    const timer = setInterval(() => setNow(Date.now()), 1000)
    return () => clearInterval(timer)
  }, [active, isWaiting])
  if (isWaiting) return <span className="hint">等你处理下面的问题</span>
  const current = currentSteps(run)
  const elapsed = formatElapsed(now - (current.now?.startedAt ?? run.startedAt))
  return (
    <span className="hint cut">
      {current.now?.label ?? '正在准备'}，已 <span className="num">{elapsed}</span>
      {current.next ? <span className="run__next"> · 接下来：{current.next.label}</span> : null}
    </span>
  )
}
