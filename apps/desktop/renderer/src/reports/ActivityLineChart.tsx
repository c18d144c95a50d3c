import { type KeyboardEvent, type PointerEvent, useEffect, useRef, useState } from 'react'
import { classNames } from '../widgets/class-names.ts'
import { labelsThatFit } from './chart-labels.ts'
import { activeText, axisDurationText } from './stats-shared.ts'
import { highestOf, type Series } from './trend-series.ts'

/** Where the highest value and 0 lie in the drawing, which is 120 pixels high and as wide as there is room. */
const TOP = 12
const BOTTOM = 108
const MIDDLE = (TOP + BOTTOM) / 2
const DRAWN_WIDTH = 1000
/** Until the page has been laid out. */
const USUAL_WIDTH = 700
const LEAST_WIDTH = 180

/** Many points need smaller dots. */
function dotSize(count: number): number {
  if (count > 60) return 4
  return count > 36 ? 5.6 : 7
}

const round = (value: number) => Math.round(value * 10) / 10

interface ActivityLineChartProps {
  readonly label: string
  readonly series: Series
}

/** Active time over time. Its values show under the pointer, and with the arrow keys. */
export function ActivityLineChart({ label, series }: ActivityLineChartProps) {
  const { points, tick } = series
  const plot = useRef<HTMLDivElement>(null)
  const width = useWidth(plot)
  const [chosen, setChosen] = useState<number>()
  const highest = highestOf(series)
  if (highest <= 0) return null

  const last = points.length - 1
  /** From 0 at the left to 1 at the right. */
  const placeOf = (index: number) => (last === 0 ? 0.5 : index / last)
  const heightOf = (ms: number) => round(BOTTOM - (ms / highest) * (BOTTOM - TOP))
  const dots = points.map(({ ms }, index) => `${round(placeOf(index) * DRAWN_WIDTH)} ${heightOf(ms)}`)
  const line = dots.length > 1 ? `M${dots.join('L')}` : ''
  const worked = dots.filter((_, index) => (points[index]?.ms ?? 0) > 0)
  const labels = labelsThatFit(
    points.map((point) => point.label),
    width,
    tick,
  )
  const at = chosen === undefined ? undefined : Math.min(chosen, last)
  const shown = at === undefined ? undefined : points[at]

  function follow(event: PointerEvent<HTMLDivElement>) {
    const { left, width } = event.currentTarget.getBoundingClientRect()
    setChosen(Math.max(0, Math.min(last, Math.round(((event.clientX - left) / width) * last))))
  }
  function move(event: KeyboardEvent) {
    const from = at ?? last
    const places: Record<string, number> = { ArrowLeft: from - 1, ArrowRight: from + 1, Home: 0, End: last }
    const place = places[event.key]
    if (place === undefined) return
    event.preventDefault()
    setChosen(Math.max(0, Math.min(last, place)))
  }

  return (
    <div className="chart">
      <div className="chart__y" aria-hidden="true">
        <span style={{ top: TOP }}>{axisDurationText(highest)}</span>
        <span style={{ top: MIDDLE }}>{axisDurationText(highest / 2)}</span>
        <span style={{ top: BOTTOM }}>0</span>
      </div>
      <div
        ref={plot}
        className="chart__plot"
        role="slider"
        tabIndex={0}
        aria-label={label}
        aria-valuemin={0}
        aria-valuemax={last}
        aria-valuenow={at ?? last}
        aria-valuetext={valueText(shown ?? points[last])}
        onPointerMove={follow}
        onPointerLeave={() => setChosen(undefined)}
        onFocus={(event) => {
          if (event.currentTarget.matches(':focus-visible')) setChosen(at ?? points.findLastIndex(({ ms }) => ms > 0))
        }}
        onBlur={() => setChosen(undefined)}
        onKeyDown={move}
      >
        <svg viewBox={`0 0 ${DRAWN_WIDTH} 120`} preserveAspectRatio="none" aria-hidden="true">
          <path
            className="chart__grid"
            d={`M0 ${TOP}H${DRAWN_WIDTH}M0 ${MIDDLE}H${DRAWN_WIDTH}`}
            strokeDasharray="2 4"
          />
          <path className="chart__grid" d={`M0 ${BOTTOM}H${DRAWN_WIDTH}`} />
          {line ? <path className="chart__area" d={`${line}V${BOTTOM}H0Z`} /> : null}
          <path d={line} />
          <path
            className="chart__dots"
            style={{ strokeWidth: dotSize(points.length) }}
            d={worked.map((dot) => `M${dot}h.01`).join('')}
          />
        </svg>
        {shown && at !== undefined ? (
          <div
            className={classNames('chart__at', placeOf(at) > 0.5 && 'chart__at--left')}
            style={{ left: `${placeOf(at) * 100}%` }}
          >
            <i style={{ top: heightOf(shown.ms) - TOP }} />
            <span className="num" style={{ top: Math.max(0, heightOf(shown.ms) - TOP - 14) }}>
              {valueText(shown)}
            </span>
          </div>
        ) : null}
      </div>
      <div className="chart__x" aria-hidden="true">
        {points.map((point, index) =>
          labels.has(index) ? (
            <span key={point.title} style={{ left: `${placeOf(index) * 100}%` }}>
              {point.label}
            </span>
          ) : null,
        )}
      </div>
    </div>
  )
}

function valueText(point: Series['points'][number] | undefined): string {
  return point ? `${point.title} — ${point.ms > 0 ? activeText(point.ms) : '无活跃'}` : ''
}

function useWidth(box: React.RefObject<HTMLElement | null>): number {
  const [width, setWidth] = useState(USUAL_WIDTH)
  useEffect(() => {
    const element = box.current
    if (!element) return
    // Hidden behind another view it has no width at all.
    const watch = new ResizeObserver(() => setWidth(Math.max(LEAST_WIDTH, element.offsetWidth || USUAL_WIDTH)))
    watch.observe(element)
    return () => watch.disconnect()
  }, [box])
  return width
}
