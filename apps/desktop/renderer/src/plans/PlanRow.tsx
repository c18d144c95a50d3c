/*
 * Renders one plan as a row and derives from its status and last run what the row shows: colour,
 * badge, explanation, times and usable buttons. The status arrives already decided, and a few
 * flags computed from it steer all the slots, so that they agree with each other. Every press
 * leaves through one callback with the name of the action and the plan; the row changes nothing
 * itself. Two small components below draw the link to the terminal and the note on the last run.
 */
import type { ScheduledPlan } from '@kelvaron/shared'
import { memo } from 'react'
import { classNames } from '../widgets/class-names.ts'
import { Icon } from '../widgets/Icon.tsx'
import { cliLabelOf } from './cli-launch-options.ts'
import { DEFAULT_FOLDER } from './PlanTerminalField.tsx'
import { formatShortDateTime, type PlanStatusKey, repeatNameOf, triggerTimeOf, troubleOf } from './plan-status.ts'
import { DeleteButton, RowButton, ScheduleRow } from './ScheduleRow.tsx'

/**
 * The row's whole vocabulary towards its parent. 'toggle' carries no wanted value, so the receiver
 * has to work it out from plan.enabled.
 */
export type PlanAction = 'open' | 'terminal' | 'toggle' | 'run' | 'copy' | 'delete'

interface PlanRowProps {
  readonly plan: ScheduledPlan
  readonly status: PlanStatusKey
  readonly label: string
  /** When it runs next, in words. */
  readonly nextText: string
  /**
   * The plan is passed along, so one function can serve all rows. It should keep its identity
   * between renders, because the row is memoised and a new function would make it render again.
   */
  readonly onAction: (action: PlanAction, plan: ScheduledPlan) => void
}

/** One plan: whether it is on, when it runs, and what can be done with it. */
export const PlanRow = memo(function PlanRow({ plan, status, label, nextText, onAction }: PlanRowProps) {
  const { name, enabled, trigger, cli, cwd, tasks, source, lastRun, kind, nextFireAt } = plan
  const isAsking = status === 'asking'
  // A run that waits for an answer is still a run: its buttons for running and editing are
  // disabled like those of any other.
  const isRunning = status === 'running' || isAsking
  const isOver = status === 'done' || status === 'expired'
  // 'expired' is both over and resting: the row is dimmed and has no switch. 'off' is resting only
  // and keeps its switch unless a one-time plan has no next run left.
  const isResting = status === 'off' || status === 'expired'
  // A finished plan can still be bad. With the status 'done' and trouble in its last run it gets
  // the 'fail' tone and the explanation line.
  const isBad = status === 'warn' || (status === 'done' && lastRun !== undefined && troubleOf(lastRun) !== undefined)
  // the run that goes on has kept the next one from starting
  const hasSkipped = isRunning && lastRun?.missed && lastRun.sessionId !== undefined
  // The order matters: isRunning is also true while asking, so 'wait' has to be tested first or it
  // would never show. Undefined means a plain badge and a dot that is 'off' or 'idle'.
  const tone = isAsking ? 'wait' : isRunning ? 'busy' : isBad ? 'fail' : undefined
  // Needs a last run, since the explanation shows that run's time and summary. The column for
  // times leaves the last run out whenever this is true, so it is not told twice.
  const hasWhy = lastRun !== undefined && (isBad || status === 'expired' || hasSkipped)
  // A plan for one time that has begun has nothing left to switch off.
  const canSwitch = !isOver && (trigger.kind !== 'once' || nextFireAt !== undefined)
  // Decided by the kind of plan alone; its status and switch play no part.
  const canCopy = kind === 'cli_run'
  const act = (action: PlanAction) => onAction(action, plan)

  // The time column has two forms. During a run it holds just the terminal link, and only once a
  // session id is known. Otherwise it holds the next time, unless the plan is over, off or has
  // none, followed by the last run. A plan that has a next time but never ran shows the next time
  // alone.
  return (
    <ScheduleRow
      id={plan.id}
      name={name}
      look={classNames(isRunning && 'is-now', isResting && 'is-dim')}
      dot={tone ?? (isResting ? 'off' : 'idle')}
      onOpen={() => act('open')}
      badges={
        <>
          <span className={`badge badge--${tone ?? 'plain'}`}>{label}</span>
          {source === 'mobile' ? (
            <span className="badge badge--line" title="手机端创建">
              <Icon name="phone" size={12} />
              手机
            </span>
          ) : null}
        </>
      }
      details={
        <>
          <span title={trigger.kind}>{repeatNameOf(trigger)}</span>
          <Icon name="clock" size={12} />
          <b>{triggerTimeOf(trigger)}</b>
          <span>·</span>
          <span>{cli && cli.label !== cli.cmd ? cli.label : cliLabelOf(cli?.cmd ?? '')}</span>
          <span className="mono plan__cmd">{cli?.cmd}</span>
          {cwd ? (
            <span className="mono cut plan__folder" title={cwd}>
              <bdi>{cwd}</bdi>
            </span>
          ) : (
            <span className="cut">{DEFAULT_FOLDER}</span>
          )}
          <span>·</span>
          <span>{tasks.length} 项</span>
        </>
      }
      why={
        hasWhy ? (
          <>
            <span>{formatShortDateTime(lastRun.at)}</span>
            <span className="cut" title={lastRun.summary}>
              {lastRun.summary}
            </span>
            {lastRun.sessionId && !isRunning ? <GotoTerminal onClick={() => act('terminal')} /> : null}
          </>
        ) : null
      }
      when={
        isRunning ? (
          plan.activeRunSessionId && <GotoTerminal onClick={() => act('terminal')} />
        ) : (
          <>
            {isOver || status === 'off' || nextFireAt === undefined ? null : (
              <span title={`下次 ${formatShortDateTime(nextFireAt)}`}>下次 {nextText}</span>
            )}
            {hasWhy || (nextFireAt !== undefined && !lastRun) ? null : <LastRun plan={plan} isOver={isOver} />}
          </>
        )
      }
      actions={
        <>
          <RowButton
            icon="play"
            disabled={isRunning}
            title={isRunning ? '正在执行中' : '立即执行一次（测试）'}
            onClick={() => act('run')}
          >
            {isOver ? '再次执行' : '立即执行'}
          </RowButton>
          <RowButton
            disabled={!canCopy}
            title={canCopy ? '复制成一条新任务' : '存量会话任务不支持复制'}
            onClick={() => act('copy')}
          >
            复制
          </RowButton>
          <RowButton disabled={isRunning} onClick={() => act('open')}>
            编辑
          </RowButton>
          <DeleteButton onClick={() => act('delete')} />
        </>
      }
      end={
        canSwitch ? (
          <button
            type="button"
            className="switch"
            role="switch"
            aria-checked={enabled}
            aria-label={`启用「${name}」`}
            title={enabled ? '已启用（点击停用）' : '已停用（点击启用）'}
            onClick={() => act('toggle')}
          />
        ) : null
      }
    />
  )
})

/**
 * Used in two slots but never in both at once: the explanation shows it only when no run goes on,
 * the time column only during one.
 */
function GotoTerminal({ onClick }: { readonly onClick: () => void }) {
  return (
    <button type="button" className="plan__goto" data-own-press="" onClick={onClick}>
      查看终端 →
    </button>
  )
}

function LastRun({ plan: { lastRun }, isOver }: { readonly plan: ScheduledPlan; readonly isOver: boolean }) {
  // Reached without a last run only if there is no next time either, as the row otherwise leaves
  // this component out.
  if (!lastRun) return isOver ? '未执行' : '尚未执行过'
  const { at, summary } = lastRun
  // The wording claims completion only for a plan that is not over and whose last run had no
  // trouble. A plan that is 'off' after a troubled run reads '上次', not '上次完成'. For one that is
  // over, the summary is written out as well, not just kept in the tooltip.
  return (
    <>
      <span title={summary}>
        {isOver || troubleOf(lastRun) ? '上次' : '上次完成'} {formatShortDateTime(at)}
      </span>
      {isOver ? <span className="cut">{summary}</span> : null}
    </>
  )
}
