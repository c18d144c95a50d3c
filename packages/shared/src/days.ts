export const MINUTE_MS = 60_000
export const HOUR_MS = 60 * MINUTE_MS
export const DAY_MS = 24 * HOUR_MS

export const twoDigits = (value: number) => String(value).padStart(2, '0')

/** The local date as `2026-03-09`; such keys sort like their days. */
export function dayKeyOf(time: number | Date): string {
  const date = new Date(time)
  return `${date.getFullYear()}-${twoDigits(date.getMonth() + 1)}-${twoDigits(date.getDate())}`
}

/** The local time of day as `09:05`. */
export function clockText(time: number | Date): string {
  const date = new Date(time)
  return `${twoDigits(date.getHours())}:${twoDigits(date.getMinutes())}`
}

/** With its seconds, as in `14:32:07`. */
export function exactClockText(time: number): string {
  return `${clockText(time)}:${twoDigits(new Date(time).getSeconds())}`
}

/** The local minute as `v20260918-1530`, which names a published version and its backup. */
export function versionStamp(time: number): string {
  return `v${dayKeyOf(time).replaceAll('-', '')}-${clockText(time).replace(':', '')}`
}

export function isDayKey(text: string): boolean {
  return /^\d{4}-\d{2}-\d{2}$/.test(text)
}
