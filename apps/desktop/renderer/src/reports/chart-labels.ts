/** How the points of a series lie in time, which says how much room their labels need. */
export type Tick = '24h' | '7d' | '30d'

/** Labels of hours are short. */
const LEAST_DISTANCE: Readonly<Record<Tick, number>> = { '24h': 30, '7d': 40, '30d': 40 }
const MOST_DISTANCE = 54
const CHARACTER_WIDTH = 7
const LABEL_GAP = 8
/** The labels of a series are about equally long, so a few tell the length. */
const MEASURED_LABELS = 6

/** Which of the labels under a chart have room: always the first and the last one, and between them what fits. */
export function labelsThatFit(labels: readonly string[], width: number, tick: Tick): ReadonlySet<number> {
  const last = labels.length - 1
  if (last < 1) return new Set(labels.keys())
  const longest = Math.max(...labels.slice(0, MEASURED_LABELS).map((label) => label.length))
  const distance = Math.max(LEAST_DISTANCE[tick], Math.min(MOST_DISTANCE, longest * CHARACTER_WIDTH + LABEL_GAP))
  const step = width / last
  const shown = new Set([0, last])
  let lastShown = 0
  for (let index = 1; index < last; index++) {
    const at = index * step
    if (at - lastShown < distance || width - at < distance) continue
    shown.add(index)
    lastShown = at
  }
  return shown
}
