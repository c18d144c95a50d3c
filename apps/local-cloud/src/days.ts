/** The local date of a moment, as `yyyy-MM-dd`. */
export function dayOf(time: number, timeZone: string): string {
  return new Date(time + offsetAt(time, timeZone)).toISOString().slice(0, 10)
}

/** The local time of a moment, as `HH:mm`. */
export function clockOf(time: number, timeZone: string): string {
  return new Date(time + offsetAt(time, timeZone)).toISOString().slice(11, 16)
}

/** The moment at which the clocks of a time zone show this. One that summer time leaves out becomes the next one. */
export function timeOf(day: string, hour: number, minute: number, timeZone: string): number {
  const asUtc = Date.parse(`${day}T00:00Z`) + (hour * 60 + minute) * 60_000
  const guess = asUtc - offsetAt(asUtc, timeZone)
  return asUtc - offsetAt(guess, timeZone)
}

export function isTimeZone(name: unknown): name is string {
  try {
    return typeof name === 'string' && name !== '' && Boolean(new Intl.DateTimeFormat('en', { timeZone: name }))
  } catch {
    return false
  }
}

const formats = new Map<string, Intl.DateTimeFormat>()

/** How far the clocks of a time zone are ahead of UTC. */
function offsetAt(time: number, timeZone: string): number {
  let format = formats.get(timeZone)
  if (!format) {
    format = new Intl.DateTimeFormat('sv-SE', { timeZone, dateStyle: 'short', timeStyle: 'medium' })
    formats.set(timeZone, format)
  }
  const shown = Date.parse(`${format.format(time).replace(' ', 'T')}Z`)
  return shown - Math.floor(time / 1000) * 1000
}
