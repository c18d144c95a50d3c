import { roundDotLevel } from '../base/day-key.ts'
import { classNames } from '../widgets/class-names.ts'

const LEVELS = [1, 2, 3, 4, 5]

/** A cell for every 20 rounds, up to five. Standing, it also shows the cells that are still missing. */
export function Heat({ rounds, isStanding }: { readonly rounds: number; readonly isStanding?: boolean }) {
  const lit = roundDotLevel(rounds)
  return (
    <span className={classNames('heat', isStanding && 'heat--bar')} title={isStanding ? `${rounds} 轮` : undefined}>
      {LEVELS.map((level) =>
        level <= lit ? <i key={level} data-level={level} /> : isStanding ? <i key={level} /> : null,
      )}
    </span>
  )
}
