import { useEffect, useRef } from 'react'
import { Button, IconButton } from '../widgets/Button.tsx'
import { classNames } from '../widgets/class-names.ts'
import { Icon, type IconName } from '../widgets/Icon.tsx'
import type { CheckTone } from './target-check.ts'
import type { PlanReview } from './use-plan-review.ts'

interface CheckResultsProps {
  readonly review: PlanReview
  /** Commands can go to an update card; else they become a card of their own. */
  readonly hasUpdateCard: boolean
  readonly onApply: (commands: readonly string[]) => void
}

/** Red keeps the flow from being marked as checked; the rest is advice and keeps nothing back. */
export function CheckResults({ review, hasUpdateCard, onApply }: CheckResultsProps) {
  const { items, isRunning, applied } = review
  const panel = useRef<HTMLElement>(null)
  // into sight when it begins, and again with what the model says, unless the user has gone on elsewhere
  useEffect(() => {
    const box = panel.current
    if (box && (isRunning || box.getBoundingClientRect().top < innerHeight)) {
      box.scrollIntoView({ behavior: 'smooth', block: 'nearest' })
    }
  }, [isRunning])
  if (!items) return null
  return (
    <section ref={panel} className="card checks" aria-label="检查结果">
      <IconButton
        className="checks__close"
        size="s"
        icon="close"
        label="关闭检查结果"
        title="关闭检查结果（下次点「AI模拟检查」再更新）"
        onClick={review.close}
      />
      <ul aria-live="polite">
        {items.map((item, at) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: results are replaced as a whole
          <li key={at} className={classNames('check-line', `check-line--${item.tone}`)}>
            <Icon name={ICONS[item.tone]} />
            <div className="grow">
              {item.ai ? <span className="badge">AI</span> : null} {item.text}
              {item.suggestion ? <p className="hint">建议：{item.suggestion}</p> : null}
            </div>
            {item.commands ? (
              <Button
                size="s"
                title={item.commands.join('\n')}
                disabled={applied.has(at)}
                onClick={() => {
                  onApply(item.commands ?? [])
                  review.markApplied(at)
                }}
              >
                {applied.has(at) ? '已填入' : hasUpdateCard ? '填入「更新部署」' : '添加为命令步骤'}
              </Button>
            ) : null}
          </li>
        ))}
        {isRunning ? (
          <li className="check-line check-line--busy">
            <Icon name="spinner" spin />
            <div className="grow">AI 正在按这份编排模拟走一遍…</div>
          </li>
        ) : null}
      </ul>
    </section>
  )
}

const ICONS: Readonly<Record<CheckTone, IconName>> = {
  bad: 'x-circle',
  warn: 'alert',
  ok: 'check-circle',
  note: 'info',
}
