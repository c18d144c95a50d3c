import type { ReactNode } from 'react'
import { Button, IconButton } from '../widgets/Button.tsx'
import { classNames } from '../widgets/class-names.ts'
import type { IconName } from '../widgets/Icon.tsx'

interface ScheduleRowProps {
  readonly id: string
  readonly name: string
  readonly look: string | undefined
  readonly dot: 'wait' | 'busy' | 'idle' | 'fail' | 'off'
  /** Behind the name. */
  readonly badges: ReactNode
  readonly details: ReactNode
  /** What went wrong the last time, for whoever comes back the next morning. */
  readonly why?: ReactNode
  readonly when: ReactNode
  /** Shown while the row is pointed at or has the keyboard. */
  readonly actions: ReactNode
  readonly end?: ReactNode
  readonly onOpen: () => void
}

/** One line of the plans' view. A press anywhere but on its own buttons opens it. */
export function ScheduleRow({
  id,
  name,
  look,
  dot,
  badges,
  details,
  why,
  when,
  actions,
  end,
  onOpen,
}: ScheduleRowProps) {
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: the name is a button
    <li
      className={classNames('plan', look)}
      title="点击查看/编辑"
      data-row={id}
      onClick={({ target, detail: clicks }) => {
        // the second one of a double click on a button may meet the row, which that has moved
        if (clicks < 2 && target instanceof Element && !target.closest('[data-own-press]')) onOpen()
      }}
    >
      <span className={`dot dot--${dot}`} />
      <div className="cut">
        <div className="plan__name">
          <button type="button" className="plan__open cut" title={name}>
            {name}
          </button>
          {badges}
        </div>
        <div className="plan__more">{details}</div>
        {why ? <div className="plan__why">{why}</div> : null}
      </div>
      <div className="plan__acts" data-own-press="">
        {actions}
      </div>
      <div className="plan__when">{when}</div>
      <div className="plan__end" data-own-press="">
        {end}
      </div>
    </li>
  )
}

interface RowButtonProps {
  readonly icon?: IconName
  readonly title?: string
  readonly disabled?: boolean
  readonly onClick: () => void
  readonly children: ReactNode
}

/** Says also while it is disabled what it waits for. A double click is one wish: two copies of a plan would both run. */
export function RowButton({ title, onClick, ...rest }: RowButtonProps) {
  return (
    <span title={title}>
      <Button size="s" look="quiet" {...rest} onClick={({ detail }) => detail < 2 && onClick()} />
    </span>
  )
}

export function DeleteButton({ onClick }: { readonly onClick: () => void }) {
  return <IconButton size="s" icon="trash" label="删除" className="btn--danger" onClick={onClick} />
}
